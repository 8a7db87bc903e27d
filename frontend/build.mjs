// Builds the pages into a folder, with the list that packs them into the executable:
//   node build.mjs FOLDER
import { build } from "esbuild";
import { copyFile, cp, mkdir, readdir, rm, writeFile } from "node:fs/promises";
import { dirname, join, relative, resolve } from "node:path";
import { fileURLToPath } from "node:url";

const here = dirname(fileURLToPath(import.meta.url));
const out = resolve(process.argv[2] ?? join(here, "dist"));

await rm(out, { recursive: true, force: true });
await build({
  absWorkingDir: here,
  entryPoints: {
    main: "src/main/page.tsx",
    indicator: "src/indicator/page.tsx",
    tray: "src/tray/page.tsx",
  },
  outdir: join(out, "assets"),
  bundle: true,
  splitting: true,
  format: "esm",
  minify: true,
  target: "es2022",
  jsx: "automatic",
  loader: { ".svg": "dataurl", ".woff2": "file" },
  assetNames: "[name]",
  chunkNames: "[name]-[hash]",
  define: { "process.env.NODE_ENV": '"production"' },
  logLevel: "warning",
});
for (const page of ["index.html", "src/indicator/index.html", "src/tray/index.html"]) {
  await mkdir(dirname(join(out, page)), { recursive: true });
  await copyFile(join(here, page), join(out, page));
}
// What GTK draws by itself: messages, and the tray's icons and menu.
await cp(join(here, "locales"), join(out, "locales"), { recursive: true });
const icons = join(out, "icons/scalable/status");
await mkdir(icons, { recursive: true });
for (const icon of await readdir(join(here, "src/tray/icons"))) {
  await copyFile(join(here, "src/tray/icons", icon), join(icons, icon));
  // Under this name GTK draws it in the colour of the panel's text.
  await copyFile(
    join(here, "src/tray/icons", icon),
    join(icons, icon.replace(".svg", "-symbolic.svg")),
  );
}
await mkdir(join(out, "icons/scalable/apps"));
await copyFile(
  join(here, "src/controls/brand_mark.svg"),
  join(out, "icons/scalable/apps/quillvox.svg"),
);

const files = (await readdir(out, { recursive: true, withFileTypes: true }))
  .filter((entry) => entry.isFile())
  .map((entry) => relative(out, join(entry.parentPath ?? entry.path, entry.name)))
  .sort();
await writeFile(
  join(out, "pages.gresource.xml"),
  `<gresources><gresource>${files.map((file) => `<file${file.endsWith(".json") ? ' compressed="true"' : ""}>${file}</file>`).join("")}</gresource></gresources>\n`,
);
