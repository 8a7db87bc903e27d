// The built pages in WebKitGTK, as the program shows them, in front of a core that a test scripts.
// Run it on a desktop: tests/support/desktop.py --size 1300x1000 -- node TEST.mjs DIST
//   QUILLVOX_SCREENSHOTS=FOLDER also leaves pictures
import { spawn, spawnSync } from "node:child_process";
import { createServer } from "node:http";
import { mkdir, readFile, writeFile } from "node:fs/promises";
import { dirname, join, normalize } from "node:path";
import { text } from "node:stream/consumers";
import { fileURLToPath } from "node:url";

const here = dirname(fileURLToPath(import.meta.url));
const MACHINE = process.arch === "arm64" ? "aarch64" : "x86_64";
const MINI_BROWSER = `/usr/lib/${MACHINE}-linux-gnu/webkit2gtk-4.1/MiniBrowser`;
const TYPES = { js: "text/javascript", css: "text/css", woff2: "font/woff2", html: "text/html" };
const PATIENCE = 20000 * (process.env.QUILLVOX_SLOWNESS ?? 1);
const KEYS = {
  Escape: "\uE00C",
  Enter: "\uE007",
  Tab: "\uE004",
  ArrowDown: "\uE015",
  ArrowUp: "\uE013",
};

const pause = (time) => new Promise((later) => setTimeout(later, time));

// That a Whisper model knows.
const LANGUAGES = (
  "en zh de es ru ko fr ja pt tr pl ca nl ar sv it id hi fi vi he uk el ms cs ro da hu ta nb th ur hr " +
  "bg lt la mi ml cy sk te fa lv bn sr az sl kn et mk br eu is hy ne mn bs kk sq sw gl mr pa si km sn " +
  "yo so af oc ka be tg sd gu am yi lo uz fo ht ps tk nn mt sa lb my bo fil mg as tt haw ln ha ba jv su"
).split(" ");

/** The core's own sample, as a state to begin with. */
export const sample = async () => {
  const snapshot = JSON.parse(await readFile(join(here, "snapshot.json"), "utf8"));
  Object.assign(snapshot.preparation, { languages: LANGUAGES });
  return { ...snapshot, trayOpenLast: null };
};

export const idle = (revision) => ({
  token: null,
  revision: String(revision),
  phase: "idle",
  style: null,
  kind: null,
  origin: null,
  elapsedMs: null,
  canFinish: false,
  canRequestOriginal: false,
  originalReady: false,
  originalRequested: false,
  publicationState: "none",
});

export const NO_UPDATES = {
  phase: "disabled",
  automatic: false,
  portable: false,
  version: null,
  notes: [],
  progress: 0,
  installedNotes: [],
  unread: false,
  busy: false,
};

export class Core {
  calls = [];
  /** The system's, for whoever chose no language. */
  locale = "";
  settings = {
    theme: "light",
    app_language: "en",
    dictation_mode: "raw",
    history_enabled: true,
    history_retention_days: null,
    suggestions_enabled: false,
    spoken_languages: ["en", "ru"],
  };
  /** What a command answers: a value, or a function that may throw the core's error. */
  answers = {
    get_app_settings: () => this.settings,
    get_active_notices: [],
    is_window_maximized: false,
    window_action: null,
    product_snapshot: () => this.snapshot,
    last_result: () => this.snapshot.lastResult,
    dictation_copy_surface: null,
    dictation_indicator_action: null,
    copy_result: null,
    history_audio_status: { days: 7, bytes: 0, limitBytes: 536870912, count: 0, recordings: [] },
    query_history: { entries: [], nextCursor: null },
    word_learning_enabled: true,
    list_rules: { entries: [], nextCursor: null },
    stop_capture: null,
    desktop_update: () => ({ ...NO_UPDATES, models: this.models }),
    get_selected_microphone: () => this.settings.selected_microphone ?? "default",
    get_available_microphones: [
      { index: "default", name: "Default", is_default: true },
      { index: "usb.1", name: "USB Mic", is_default: false },
      { index: "usb.2", name: "USB Mic", is_default: false },
    ],
    get_windows_microphone_permission_status: {
      supported: true,
      overall_access: "allowed",
      device_access: "allowed",
      app_access: "allowed",
      desktop_app_access: "allowed",
    },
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
    for (let tries = 0; this.named(name).length < count && tries < 500; tries++) await pause(20);
    return this.named(name);
  }
  /** Those of its last call, once they are so. */
  async lastly(name, holds) {
    for (let tries = 0; !holds(this.named(name).at(-1)) && tries < 500; tries++) await pause(20);
    return this.named(name).at(-1);
  }
}

/** Runs in each page before its own scripts. */
function prepare(ownClock, locale) {
  window.__system = { platform: "linux", version: "1.0", locale };
  window.errors = [];
  addEventListener("error", (event) => window.errors.push(String(event.message)));
  addEventListener("unhandledrejection", (event) => window.errors.push(String(event.reason)));
  console.error = (...parts) => window.errors.push(parts.join(" "));
  if (!ownClock) return;
  let now = 0;
  let last = 0;
  const timers = new Map();
  window.setTimeout = (run, time = 0) => (timers.set(++last, { run, due: now + time }), last);
  window.clearTimeout = (timer) => timers.delete(timer);
  window.pass = (time) => {
    now += time;
    for (const [timer, { run, due }] of [...timers]) if (due <= now && timers.delete(timer)) run();
  };
}

class Page {
  constructor(driver) {
    this.driver = driver;
  }
  /** What the function answers there. */
  run(work, ...args) {
    const script = `return (${work}).apply(null, arguments)`;
    return this.driver("POST", "/execute/sync", { script, args });
  }
  /** Waits until the text is to be read, or until the function answers with something true. */
  async until(what, ...args) {
    const holds =
      typeof what === "string" ? (text) => document.body.innerText.includes(text) : what;
    const end = Date.now() + PATIENCE;
    while (!(await this.run(holds, ...(typeof what === "string" ? [what] : args)))) {
      if (Date.now() > end)
        throw new Error(
          `waited for ${what} ${args}\n${await this.run(() => document.body.innerText)}`,
        );
      await pause(10);
    }
  }
  /** The element, once it is there; `name` is its whole text, or what it tells screen readers. */
  async find(selector, name = null) {
    const first = (selector, name) =>
      [...document.querySelectorAll(selector)].find(
        (one) => name === null || one.ariaLabel === name || one.textContent.trim() === name,
      );
    for (;;) {
      try {
        await this.until(first, selector, name);
        const element = await this.run(first, selector, name);
        if (element) return element;
      } catch (error) {
        if (!/stale element/.test(error.message)) throw error; // the page drew it anew meanwhile
      }
    }
  }
  gone(selector) {
    return this.until((selector) => !document.querySelector(selector), selector);
  }
  async click(selector, name) {
    const element = await this.find(selector, name);
    // What still moves can slip away from under the pointer.
    for (let before, tries = 0; tries < 50; tries++) {
      const now = await this.run((element) => {
        element.scrollIntoView({ block: "nearest" });
        const { x, y } = element.getBoundingClientRect();
        return `${x} ${y}`;
      }, element);
      if (now === before) break;
      before = now;
    }
    await this.driver("POST", `/element/${Object.values(element)[0]}/click`, {});
  }
  async point(selector) {
    const move = {
      type: "pointerMove",
      duration: 0,
      x: 0,
      y: 0,
      origin: await this.find(selector),
    };
    const actions = [
      { type: "pointer", id: "mouse", parameters: { pointerType: "mouse" }, actions: [move] },
    ];
    // What still moves can slip away from under the pointer.
    for (let tries = 0; tries < 50; tries++) {
      await this.driver("POST", "/actions", { actions });
      if (
        await this.run((selector) => document.querySelector(selector).matches(":hover"), selector)
      )
        return;
      await pause(20);
    }
    throw new Error(`The pointer isn't over ${selector}`);
  }
  /** A key by its name, or text. */
  async press(key) {
    const value = KEYS[key] ?? key;
    const actions = [...value].flatMap((value) => [
      { type: "keyDown", value },
      { type: "keyUp", value },
    ]);
    await this.driver("POST", "/actions", { actions: [{ type: "key", id: "keys", actions }] });
  }
  send(event, payload) {
    return this.run((event, payload) => window.__event(event, payload), event, payload);
  }
  /** For a page with a clock of its own. */
  pass(time) {
    return this.run((time) => window.pass(time), time);
  }
  errors() {
    return this.run(() => window.errors);
  }
  async look(name) {
    const folder = process.env.QUILLVOX_SCREENSHOTS;
    if (!folder) return;
    await this.driver("POST", "/execute/async", {
      script:
        "const done = arguments[0]; requestAnimationFrame(() => requestAnimationFrame(() => done()))",
      args: [],
    });
    const size = await this.run(() => `${innerWidth}x${innerHeight}+0+0`);
    await this.driver("POST", "/frame/parent", {});
    const input = Buffer.from(await this.driver("GET", "/screenshot"), "base64");
    spawnSync("convert", ["-", "-crop", size, join(folder, `${name}.png`)], { input });
    await this.driver("POST", "/frame", { id: 0 });
  }
}

/** `run` gets a function that opens a page with a core of its own, in place of the page before. */
export async function browse(dist, run) {
  let core;
  let ownClock;
  let arrived = Promise.resolve();
  const server = createServer(async (request, response) => {
    const path = new URL(request.url, "http://localhost").pathname;
    if (path.startsWith("/ipc/")) {
      // In the order in which the page called.
      const body = text(request);
      const args = await (arrived = arrived.then(() => body));
      const [status, value] = await core.answer(path.slice(5), JSON.parse(args)).then(
        (result) => [200, result],
        (error) => [400, error],
      );
      response.writeHead(status, { "content-type": "application/json" });
      response.end(JSON.stringify(value ?? null));
      return;
    }
    if (path === "/window") {
      response.writeHead(200, { "content-type": "text/html" });
      return response.end(
        "<!doctype html><style>body{margin:0} iframe{border:0;display:block}</style>",
      );
    }
    try {
      const file = join(dist, normalize(path));
      const type = TYPES[file.split(".").pop()];
      let body = await readFile(file);
      if (type === TYPES.html)
        body = String(body).replace(
          "<head>",
          `<head><script>(${prepare})(${ownClock}, "${core.locale}")</script>`,
        );
      response.writeHead(200, { "content-type": type });
      response.end(body);
    } catch {
      response.writeHead(path === "/favicon.ico" ? 204 : 404).end();
    }
  });
  await new Promise((listening) => server.listen(0, "127.0.0.1", listening));

  // Pictures and waits shouldn't catch anything half way.
  const settings = join(process.env.HOME, ".config/gtk-3.0");
  await mkdir(settings, { recursive: true });
  await writeFile(join(settings, "settings.ini"), "[Settings]\ngtk-enable-animations=false\n");

  const port = 20000 + (process.pid % 12000); // below those that the system gives out
  const program = spawn("WebKitWebDriver", [`--port=${port}`], { stdio: "inherit" });
  const ask = async (method, path, body) => {
    const reply = await fetch(`http://127.0.0.1:${port}${path}`, {
      method,
      body: body && JSON.stringify(body),
      signal: AbortSignal.timeout(2 * PATIENCE),
    });
    const { value } = await reply.json();
    if (!reply.ok) throw new Error(`${path}: ${value.error} ${value.message}`);
    return value;
  };
  let session;
  try {
    for (let tries = 0; ; tries++) {
      const ready = await ask("GET", "/status").catch(() => null);
      if (ready || tries > 200) break;
      await pause(25);
    }
    const browser = { binary: MINI_BROWSER, args: ["--automation"] };
    const capabilities = { alwaysMatch: { "webkitgtk:browserOptions": browser } };
    session = `/session/${(await ask("POST", "/session", { capabilities })).sessionId}`;
    const driver = (method, path, body) => ask(method, session + path, body);
    const page = new Page(driver);
    await driver("POST", "/window/maximize", {});

    const open = async (path, newCore, { width, height, clock = false }) => {
      core = newCore;
      ownClock = clock;
      await driver("POST", "/url", { url: `http://127.0.0.1:${server.address().port}/window` });
      await page.run(
        (path, width, height) => {
          // The page sees this frame as its window, which may so be smaller than the browser can be.
          const frame = document.createElement("iframe");
          Object.assign(frame, { src: path, width, height });
          document.body.append(frame);
          frame.focus();
        },
        path,
        width,
        height,
      );
      await driver("POST", "/frame", { id: 0 });
      await page.until(() => document.getElementById("root")?.childElementCount > 0);
      // From its first look at the state on it also hears of changes.
      const looked = () =>
        core.calls.some(({ name }) => ["product_snapshot", "tray_snapshot"].includes(name));
      for (let tries = 0; !looked() && tries < 500; tries++) await pause(20);
      return page;
    };
    await run(open);
  } finally {
    if (session) await ask("DELETE", session).catch(() => {});
    program.kill();
    server.close();
    server.closeAllConnections();
  }
}

/** Texts that don't fit into the window or into their box, what scrolls sideways, and keys that have no text. */
export const misfits = (page) =>
  page.run(() => {
    const wrong = [];
    for (const box of document.querySelectorAll("*")) {
      const scrolls =
        box === document.documentElement || /auto|scroll/.test(getComputedStyle(box).overflowX);
      if (scrolls && box.scrollWidth > box.clientWidth + 1)
        wrong.push(`scrolls sideways: ${box.tagName} ${box.className}`);
    }
    const walker = document.createTreeWalker(document.body, NodeFilter.SHOW_TEXT);
    for (let node; (node = walker.nextNode()); ) {
      const element = node.parentElement;
      if (
        !node.data.trim() ||
        element.closest("script, .consumer-offscreen, .action-hint, .indicator-fading")
      )
        continue;
      if (/\b(consumer|v7|errors|settings|consent)\.\w/.test(node.data))
        wrong.push(`bare key: ${node.data}`);
      const range = document.createRange();
      range.selectNodeContents(node);
      const text = range.getBoundingClientRect();
      if (text.width === 0) continue; // not shown now
      const box = element.closest(
        "button, .voice-badge, .consumer-disc, article, section, li, main, div",
      );
      const around = box.getBoundingClientRect();
      const scrolls =
        document.documentElement.scrollHeight > innerHeight ||
        element.closest("main, aside, dialog, .pop");
      if (text.left < -0.5 || text.right > innerWidth + 0.5)
        wrong.push(`off the window: ${node.data}`);
      if ((text.top < 0 || text.bottom > innerHeight) && !scrolls)
        wrong.push(`above or below the window: ${node.data}`);
      if (text.left < around.left - 1 || text.right > around.right + 1)
        wrong.push(`wider than its box: ${node.data}`);
    }
    return wrong;
  });
