/*
 * Exercises the asset channels on real files, with the system's opener and the file dialog
 * replaced by recorders. The world is a subfolder of the temporary folder, which leaves room
 * beside it for files that lie outside. What register hands back shows which dialogs were shown,
 * which files reached the system and what was counted, so a refusal can be checked for side
 * effects as well as for its words. The active world is state shared by the whole module, set
 * before each test and cleared after it, so these tests must not run at the same time.
 */
import { execFileSync } from "node:child_process";
import { mkdir, mkdtemp, readdir, rm, symlink, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import path from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";

import { supplyPath } from "../base/supplied-paths.ts";
import { bridgeCalls } from "../../common/bridge/calls.ts";
import type { MessageSender, OpenDialogOptions } from "../../runtime/index.ts";
import { setActiveWorld } from "../world/world-lease.ts";
import { registerAssetChannels } from "./asset-channels.ts";
import { createTestBridge } from "./registry-testing.ts";

let folder: string;
let world: string;
beforeEach(async () => {
  folder = await mkdtemp(path.join(tmpdir(), "asset-channels-"));
  world = path.join(folder, "world");
  await mkdir(world);
  setActiveWorld(world);
  for (const method of ["log", "warn"] as const) vi.spyOn(console, method).mockImplementation(() => {});
});
afterEach(async () => {
  // Cleared first, so that no active world points to a folder that is being removed.
  setActiveWorld(null);
  vi.restoreAllMocks();
  await rm(folder, { recursive: true, force: true });
});

/** `chosen` is what the person picks in every file dialog. */
function register(chosen: readonly string[] = []) {
  const asked: OpenDialogOptions[] = [];
  const opened: string[] = [];
  const counted: unknown[] = [];
  const bridge = createTestBridge();
  registerAssetChannels(bridge.registry, {
    system: {
      // The path is noted before the outcome is known, so an attempt that fails is listed too. Any
      // text in the answer means failure, and odd.pdf is the file that brings it about.
      openFile: async (file) => {
        opened.push(file);
        return file.endsWith("odd.pdf") ? "no program" : "";
      },
    },
    dialogs: {
      // An empty list is what a person who gives up leaves behind, and it is what register answers
      // by default.
      showOpen: async (options) => {
        asked.push(options);
        return chosen;
      },
    },
    recordAssetAddedAchievement: async (result) => void counted.push(result),
  });
  return { ...bridge, asked, opened, counted };
}

test("opens only files of the open world, and says why it did not", async () => {
  // The file ..x.pdf does lie in the world, but its name begins with two dots and it gets the same
  // refusal as a path that climbs out.
  for (const name of ["tide.pdf", "odd.pdf", "..x.pdf"]) await writeFile(path.join(world, name), "");
  const { ask, opened } = register();
  const open = (relativePath: unknown) => ask(bridgeCalls.openAssetFile, relativePath);

  expect(await open("tide.pdf")).toEqual({ opened: true });
  expect(await open("odd.pdf")).toEqual({ error: "Your computer could not open that file." });
  expect(await open("gone.pdf")).toEqual({ error: "That file is no longer where Tavro left it." });
  expect(await open("../other.pdf")).toEqual({ error: "That file is not inside this world folder." });
  expect(await open("..x.pdf")).toEqual({ error: "That file is not inside this world folder." });
  expect(await open("")).toEqual({ error: "No file path was given." });
  expect(opened).toEqual([path.join(world, "tide.pdf"), path.join(world, "odd.pdf")]);
});

test.skipIf(process.platform === "win32")(
  "hands no pipe to the system, whose programs would wait for it",
  async () => {
    // A named pipe looks like a file by name and place, but whoever opens it for reading waits
    // until somebody writes. Windows has no mkfifo, hence the skip.
    execFileSync("mkfifo", [path.join(world, "tide.pdf")]);
    const { ask, opened } = register();
    expect(await ask(bridgeCalls.openAssetFile, "tide.pdf")).toEqual({
      error: "Your computer could not open that file.",
    });
    expect(opened).toEqual([]);
  },
);

test("reads a file back; a missing one is nothing, an unreadable one an error", async () => {
  await writeFile(path.join(world, "tides.csv"), "high,low");
  const { ask } = register();
  const read = (relativePath: string) => ask(bridgeCalls.readAttachmentText, relativePath);
  expect(await read("tides.csv")).toBe("high,low");
  expect(await read("gone.csv")).toBeNull();
  expect(await read("../tides.csv")).toBeNull();
  // The path "." is the world folder itself: it is there but cannot be read as a file. Such a
  // failure is passed on, because null would claim that nothing is there.
  await expect(read(".")).rejects.toThrow("EISDIR");
});

// The long name below has 304 characters with its ending, more than common file systems allow, so
// the lookup fails without proving that the file is absent.
test("missing is what is proven not to be there, and nothing once the world itself is away", async () => {
  await mkdir(path.join(world, "images"));
  await writeFile(path.join(world, "images/map.png"), "map");
  const { ask } = register();
  // The last path looks for something beneath map.png, which is a file and can hold nothing, so it
  // is as surely missing as one in a folder that does not exist.
  const look = () =>
    ask(bridgeCalls.assetsMissing, ["images/map.png", "images/gone.png", "gone/a.png", "images/map.png/b"]);
  expect(await look()).toEqual(["images/gone.png", "gone/a.png", "images/map.png/b"]);
  // The disk refuses to look, as it does for a folder that is closed to this person.
  expect(await ask(bridgeCalls.assetsMissing, [`images/${"x".repeat(300)}.png`, "../gone.png"])).toEqual([]);
  // Without the world folder every path would look missing. The call rejects, so a page does not
  // take a world that is away for one that has lost all its files.
  await rm(world, { recursive: true });
  await expect(look()).rejects.toThrow("is not there");
});

test("a chosen picture comes in, a dropped one too, and a refusal is a sentence", async () => {
  const map = path.join(folder, "map.png");
  await writeFile(map, "map");
  const { ask, askFrom, asked } = register([map]);
  const window = { id: 7 } as MessageSender["window"];
  const sender = { window } as MessageSender;
  const stored = { relativePath: "images/maps/map.png", sourceFilename: "map.png" };
  expect(await askFrom(sender, bridgeCalls.importImage, "maps")).toMatchObject(stored);
  expect(asked[0]).toMatchObject({ title: "Choose an image" });
  // The same content goes to the same subfolder a second time, so the copy already stored is
  // reported and no second one made.
  expect(await ask(bridgeCalls.importImageFromPath, map, "maps")).toMatchObject({
    ...stored,
    deduplicated: true,
  });
  // The given name replaces the file's own and the ending stays: map.png becomes notes.png.
  expect(await ask(bridgeCalls.importAttachmentFromPath, map, "sheets", "notes")).toMatchObject({
    relativePath: "attachments/sheets/notes.png",
  });
  // Neither the dialog nor supplyPath has named this path, unlike map.png, which the person chose.
  // It is refused for that, though its ending would do.
  expect(await ask(bridgeCalls.importImageFromPath, path.join(folder, "song.png"), "maps")).toEqual({
    error: expect.stringContaining("choose the file again"),
  });
  // Supplying the folder covers the files in it, so the next path gets past that check and is
  // refused for its ending instead.
  supplyPath(folder);
  expect(await ask(bridgeCalls.importImageFromPath, path.join(folder, "song.mp3"), "maps")).toEqual({
    error: expect.stringContaining('unsupported image extension ".mp3"'),
  });
  expect(await ask(bridgeCalls.importImageFromPath, undefined, "maps")).toHaveProperty("error");
});

test("a pasted picture has no file, and comes in all the same", async () => {
  const { ask } = register();
  // With the bytes at hand, sourcePath only lends its name and no file is looked for there. The
  // slash and the blank come out as hyphens, which keeps the picture within images/assets.
  const request = { lane: "image", destSubfolder: "assets", sourcePath: "../Old map.png" };
  const bytes = new TextEncoder().encode("map");
  expect(await ask(bridgeCalls.assetsImportIntent, { ...request, bytes })).toMatchObject({
    relativePath: "images/assets/image..-Old-map-60be9861.png",
  });
  expect(await ask(bridgeCalls.assetsImportIntent, { ...request, bytes: "map" })).toMatchObject({
    ok: false,
  });
});

test("asks for no file when no world is open, and changes nothing when the person gives up", async () => {
  const { ask, asked } = register();
  expect(await ask(bridgeCalls.importAttachment, "maps")).toBeNull();
  expect(await ask(bridgeCalls.assetsChooseImportSource, "image")).toBeNull();
  setActiveWorld(null);
  await expect(ask(bridgeCalls.importImage, "maps")).rejects.toThrow("no doverodiz folder");
  // Three requests, but only two dialogs: without an open world the call fails before the person
  // is asked to pick a file that could go nowhere.
  expect(asked.map(({ title }) => title)).toEqual(["Add a file", "Choose an image"]);
});

test("an entry of a page never brings its own identity", async () => {
  const { ask, counted } = register();
  // No map.png is written in this test, and still the answer is about object_uid and not about a
  // missing file.
  const request = {
    lane: "image",
    sourcePath: path.join(folder, "map.png"),
    destSubfolder: "assets",
    entry: { type: "asset", idBase: "map", avoidIds: [], frontmatter: { object_uid: "mine" }, body: "" },
  };
  expect(await ask(bridgeCalls.assetsImportIntent, request)).toEqual({
    ok: false,
    status: "invalid-intent",
    error: "'object_uid' is minted by the Entry boundary and cannot be supplied",
  });
  expect(counted).toEqual([]);
});

test("nothing that the system would run is handed to it, whatever it is called", async () => {
  // The first four are recognised by their names, where neither capitals nor a trailing dot and
  // blank may hide the ending. The others have ordinary endings and are given away by their
  // content, even where a comment line comes first, as in chart.map. In jar.map the 4 characters
  // of the mark and 26 blanks fill the 30 bytes of a ZIP entry's header, after which the entry's
  // name begins. The tool lies outside the world, as the target of a link.
  const files = {
    "x.exe": "",
    "map.desktop": "",
    "Setup.MSI": "",
    "y.bat. ": "",
    "notes.txt": "#!/bin/sh\n",
    "handout.map": "MZ\x90\0\x03",
    "chart.map": "# A map\n[Desktop Entry]\nExec=x",
    "link.map": "L\0\0\0\x01\x14\x02\0",
    "jar.map": `PK\x03\x04${" ".repeat(26)}META-INF/MANIFEST.MF`,
    "../tool": "",
  };
  for (const [name, text] of Object.entries(files)) await writeFile(path.join(world, name), text);
  // Neither the name nor the text of this file tells anything; the permission to execute is what
  // marks it.
  await writeFile(path.join(world, "run"), "rm x", { mode: 0o755 });
  await mkdir(path.join(world, "Atlas.app"));
  // A link is judged by where it leads: this one ends at a program within the world, the next one
  // outside it, and that is a different refusal.
  await symlink("x.exe", path.join(world, "inner.pdf"));
  await symlink("../tool", path.join(world, "outer.pdf"));
  const { ask, opened } = register();
  // Going through the folder itself covers each case added above without a second list. The name
  // is part of the compared pair so that a failure shows which file it was.
  for (const name of await readdir(world)) {
    expect([name, await ask(bridgeCalls.openAssetFile, name)]).toEqual([
      name,
      { error: expect.stringContaining(name === "outer.pdf" ? "not inside" : "is a program") },
    ]);
  }
  expect(opened).toEqual([]);
});
