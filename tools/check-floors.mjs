/*
 * Imports go one way: a folder imports only from the floors below it. The order is written here and nowhere else.
 * Tests and their helpers are exempt, because a test stands where the caller stands: above what it tries.
 */
import { readdirSync, readFileSync } from "node:fs";
import { dirname, join, posix } from "node:path";
import { fileURLToPath } from "node:url";

/** Top first. */
const FLOORS = {
  core: [
    "start",
    "bridge",
    "owner",
    "capture",
    "discord",
    "campaign",
    "collab",
    "studio",
    "packs",
    "documents",
    "maps",
    "world-builder",
    "languages",
    "ai",
    "community",
    "sync",
    "account",
    "history",
    "identity",
    "schemas",
    "git",
    "entries",
    "world",
    "singletons",
    "saving",
    "formats",
    "disk",
    "shell",
    "base",
  ],
  ui: [
    "gallery",
    "shell",
    "owner",
    "capture",
    "discord",
    "campaign",
    "collab",
    "studio",
    "world-builder",
    "packs",
    "documents",
    "maps",
    "languages",
    "ai",
    "community",
    "account",
    "history",
    "editors",
    "graphs",
    "git",
    "views",
    "editing",
    "entries",
    "store",
    "services",
    "widgets",
    "bridge",
    "styles",
  ],
};

const projectFolder = join(dirname(fileURLToPath(import.meta.url)), "..");
const IMPORT = /\b(?:from|import)\s*\(?\s*"(\.\.?\/[^"]+)"/g;
const isForTests = (file) => /\.test\.tsx?$|testing(\.tsx?$|\/)/.test(file);

function sourceFiles(side) {
  return readdirSync(join(projectFolder, side), { recursive: true })
    .map((name) => `${side}/${name.replaceAll("\\", "/")}`)
    .filter((file) => /\.tsx?$/.test(file) && !isForTests(file));
}

function problemsOf(file) {
  const [side, folder, ...rest] = file.split("/");
  const floors = FLOORS[side];
  // A file directly in `ui/` or `core/` is a front door, above every floor.
  const isFrontDoor = rest.length === 0;
  if (!isFrontDoor && !floors.includes(folder)) {
    return [`${side}/${folder}/ has no floor: give it its place in tools/check-floors.mjs`];
  }
  const imported = [...readFileSync(join(projectFolder, file), "utf8").matchAll(IMPORT)].map(([, path]) =>
    posix.join(posix.dirname(file), path),
  );
  return imported.flatMap((target) => {
    const [targetSide, targetFolder] = target.split("/");
    if (targetSide === "test" || isForTests(target)) return [`${file} imports ${target}, which is for tests`];
    const goesUp =
      targetSide === side && !isFrontDoor && floors.indexOf(targetFolder) < floors.indexOf(folder);
    return goesUp ? [`${file} imports ${target}, but ${targetFolder} stands above ${folder}`] : [];
  });
}

const problems = new Set(Object.keys(FLOORS).flatMap(sourceFiles).flatMap(problemsOf));
for (const problem of problems) console.error(problem);
process.exit(problems.size === 0 ? 0 : 1);
