// The built pages in headless Chromium, in front of a core that a test scripts.
//   QUILLVOX_SCREENSHOTS=FOLDER also leaves pictures
import { createServer } from "node:http";
import { readFile } from "node:fs/promises";
import { createRequire } from "node:module";
import { dirname, join, normalize } from "node:path";
import { fileURLToPath } from "node:url";

const here = dirname(fileURLToPath(import.meta.url));
const { chromium } = createRequire(join(here, "../../frontend/package.json"))("playwright-core");

const TYPES = { js: "text/javascript", css: "text/css", woff2: "font/woff2", html: "text/html" };

/** The core's own sample, as a state to begin with. */
export const sample = async () =>
  JSON.parse(await readFile(join(here, "snapshot.json"), "utf8"));

export const idle = (revision) => ({
  token: null, revision: String(revision), phase: "idle", style: null, kind: null, origin: null,
  elapsedMs: null, canFinish: false, canRequestOriginal: false, originalReady: false,
  originalRequested: false, publicationState: "none",
});

export class Core {
  calls = [];
  settings = {
    theme: "system", app_language: "en", dictation_mode: "raw", history_enabled: true,
    history_retention_days: null, suggestions_enabled: false,
  };
  /** What a command answers: a value, or a function that may throw the core's error. */
  answers = {
    get_app_settings: () => this.settings,
    get_active_notices: [],
    product_snapshot: () => this.snapshot,
    last_result: () => this.snapshot.lastResult,
    get_available_microphones: [{ index: "0", name: "Desk microphone", is_default: true }],
    dictation_copy_surface: null,
    dictation_indicator_action: null,
    copy_result: null,
    stop_capture: null,
  };

  async answer(name, args) {
    this.calls.push({ name, args });
    if (!(name in this.answers)) throw `Command ${name} not found`;
    const answer = this.answers[name];
    return typeof answer === "function" ? await answer(args) : answer;
  }
  named(name) {
    return this.calls.filter((call) => call.name === name).map((call) => call.args);
  }
  /** The arguments of the command's calls, once there are so many. */
  async called(name, count = 1) {
    for (let tries = 0; this.named(name).length < count && tries < 500; tries++)
      await new Promise((later) => setTimeout(later, 20));
    return this.named(name);
  }
}

export async function browse(dist, run) {
  let core;
  const server = createServer(async (request, response) => {
    const path = new URL(request.url, "http://localhost").pathname;
    if (path.startsWith("/ipc/")) {
      let body = "";
      for await (const part of request) body += part;
      const [status, value] = await core.answer(path.slice(5), JSON.parse(body)).then(
        (result) => [200, result],
        (error) => [400, error],
      );
      response.writeHead(status, { "content-type": "application/json" });
      response.end(JSON.stringify(value ?? null));
      return;
    }
    try {
      const file = join(dist, normalize(path));
      const body = await readFile(file);
      response.writeHead(200, { "content-type": TYPES[file.split(".").pop()] });
      response.end(body);
    } catch {
      response.writeHead(path === "/favicon.ico" ? 204 : 404).end();
    }
  });
  await new Promise((listening) => server.listen(0, "127.0.0.1", listening));
  const browser = await chromium.launch({
    executablePath: process.env.CHROMIUM ?? "/usr/bin/chromium",
    args: ["--no-sandbox"],
  });
  try {
    /** Opens a page with a core of its own; any error on its console fails the test. */
    const open = async (path, newCore, options = {}) => {
      core = newCore;
      const context = await browser.newContext({ viewport: { width: 280, height: 112 }, ...options });
      const page = await context.newPage();
      page.errors = [];
      page.on("console", (message) => {
        // A refused command shows there by itself.
        if (message.type() === "error" && !/status of 400/.test(message.text()))
          page.errors.push(message.text());
      });
      page.on("pageerror", (error) => page.errors.push(String(error)));
      await page.goto(`http://127.0.0.1:${server.address().port}${path}`);
      page.send = (event, payload) =>
        page.evaluate(([name, value]) => window.__event(name, value), [event, payload]);
      page.look = async (name) => {
        if (process.env.QUILLVOX_SCREENSHOTS)
          await page.screenshot({ path: join(process.env.QUILLVOX_SCREENSHOTS, `${name}.png`) });
      };
      return page;
    };
    await run(open);
  } finally {
    await browser.close();
    server.close();
    server.closeAllConnections();
  }
}

/** Texts that don't fit into the window or into their box, and keys that have no text. */
export const misfits = (page) =>
  page.evaluate(() => {
    const wrong = [];
    const walker = document.createTreeWalker(document.body, NodeFilter.SHOW_TEXT);
    for (let node; (node = walker.nextNode()); ) {
      const element = node.parentElement;
      if (!node.data.trim() || element.closest(".consumer-offscreen, .action-hint, .indicator-fading"))
        continue;
      if (/\b(consumer|v7|errors|settings)\.\w/.test(node.data)) wrong.push(`bare key: ${node.data}`);
      const range = document.createRange();
      range.selectNodeContents(node);
      const text = range.getBoundingClientRect();
      const box = element.closest("button, .voice-badge, .consumer-disc, article, section, li, main, div");
      const around = box.getBoundingClientRect();
      const scrolls = document.documentElement.scrollHeight > innerHeight;
      if (text.left < -0.5 || text.right > innerWidth + 0.5 || text.top < 0)
        wrong.push(`off the window: ${node.data}`);
      if (text.bottom > innerHeight && !scrolls) wrong.push(`below the window: ${node.data}`);
      if (text.left < around.left - 1 || text.right > around.right + 1)
        wrong.push(`wider than its box: ${node.data}`);
    }
    return wrong;
  });
