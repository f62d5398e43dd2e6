/*
 * The page that shows every widget in every state. For development only.
 *   node tools/gallery.mjs                            serves it and prints its address
 *   node tools/gallery.mjs --pictures FOLDER [theme…] takes a picture of each page in each theme, then ends
 */
import { build } from "esbuild";
import { createServer } from "node:http";
import { mkdir, mkdtemp, readFile, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { extname, join, normalize, sep } from "node:path";
import { fileURLToPath } from "node:url";

const project = fileURLToPath(new URL("..", import.meta.url));
const types = { ".html": "text/html", ".js": "text/javascript", ".css": "text/css", ".webp": "image/webp" };
const page = `<!doctype html><html lang="en-GB"><meta charset="utf-8"><title>Widgets</title>
<link rel="stylesheet" href="gallery.css"><div id="root"></div><script type="module" src="gallery.js"></script></html>`;

async function serveGallery() {
  const folder = await mkdtemp(join(tmpdir(), "tavro-gallery-"));
  await build({
    absWorkingDir: project,
    entryPoints: ["ui/gallery/gallery.tsx"],
    outdir: folder,
    bundle: true,
    format: "esm",
    jsx: "automatic",
    loader: { ".woff2": "file" },
    define: { "process.env.NODE_ENV": '"development"' },
    logLevel: "warning",
  });
  const server = createServer((request, response) => {
    const path = normalize(decodeURIComponent(new URL(request.url ?? "/", "http://localhost").pathname));
    if (path === sep) return void response.setHeader("content-type", "text/html").end(page);
    const from = path.startsWith(`${sep}brand${sep}`) ? join(project, "resources") : folder;
    readFile(join(from, path)).then(
      (bytes) =>
        response.setHeader("content-type", types[extname(path)] ?? "application/octet-stream").end(bytes),
      () => response.writeHead(404).end(),
    );
  });
  await new Promise((ready) => server.listen(0, "127.0.0.1", ready));
  const close = async () => {
    server.closeAllConnections();
    server.close();
    await rm(folder, { recursive: true, force: true });
  };
  return { address: `http://127.0.0.1:${server.address().port}/`, close };
}

async function takePictures(address, folder, themes) {
  const { chromium } = await import("playwright-core");
  await mkdir(folder, { recursive: true });
  const browser = await chromium.launch({ executablePath: "/usr/bin/chromium", args: ["--no-sandbox"] });
  try {
    const tab = await browser.newPage({ viewport: { width: 1200, height: 800 } });
    tab.on("pageerror", (error) => console.error(String(error)));
    for (const theme of themes) {
      for (const name of ["controls", "floating", "library", "entry", "reading"]) {
        await tab.goto(`${address}?bare&theme=${theme}&page=${name}`);
        await tab.evaluate(() => document.fonts.ready);
        await tab.waitForTimeout(400);
        await tab.screenshot({ path: join(folder, `${name}-${theme}.png`), fullPage: true });
      }
    }
  } finally {
    await browser.close();
  }
}

const gallery = await serveGallery();
const [option, folder, ...themes] = process.argv.slice(2);
if (option === "--pictures" && folder) {
  await takePictures(gallery.address, folder, themes.length > 0 ? themes : ["hearth", "vellum"]);
  await gallery.close();
} else {
  console.log(`The widgets are at ${gallery.address} until you press Ctrl C.`);
  process.once("SIGINT", () => void gallery.close());
}
