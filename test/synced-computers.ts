/** Computers that hold the same world and are signed in to the same account, each with a real core of its own. */
import { cp, mkdir, readdir, readFile, rm, writeFile } from "node:fs/promises";
import { basename, dirname, join, relative } from "node:path";

import { assert, onTestFinished } from "vitest";

import { type ImageRef, resolveImageRefPath } from "../common/assets.ts";
import type { PageCrossFamilyMember } from "../common/cross-family.ts";
import type { FrontMatter } from "../common/entries.ts";
import { parseMarkdownUncached } from "../common/markdown-text.ts";
import type { SyncSummary } from "../common/sync/sync-results.ts";
import { textOrEmpty } from "../common/unknown-values.ts";
import { entryByteHash } from "../core/disk/byte-token.ts";
import { turnHistoryOn } from "./history-on.ts";
import { buildPack, packEntry, putInCache, TEST_PACK } from "./packs/build-pack.ts";
import { accountStandIn } from "./services/account.ts";
import { startStandIns } from "./services/frame/stand-ins.ts";
import { signIn } from "./signed-in.ts";
import { startWindowlessCore } from "./windowless-core.ts";
import { worldOnDisk } from "./world-on-disk.ts";

export type Computer = Awaited<ReturnType<typeof computerWith>>;

const FOLDERS = { place: "places", song: "songs", character: "characters" };
export type EntryType = keyof typeof FOLDERS;
export const fileOf = (type: EntryType, id: string) => `${FOLDERS[type]}/${id}.md`;
export const placeFile = (id: string) => fileOf("place", id);
const SONGS = "_schemas/song.yaml";
const INSTALLED_PACKS = "_config/installed-packs.yaml";

const PACK = {
  "characters/ada.md": packEntry("ada", "Ada: of the river.\n\nAda is the heir.", {
    images: [{ path: "images/ada.png" }],
  }),
  "images/ada.png": "A picture of Ada",
};

/** The second has a copy of the first one's folder, and both have synced once. */
export async function twoComputers({ history = false, places = ["harbour", "mill"] } = {}) {
  const standIns = await startStandIns();
  onTestFinished(() => standIns[Symbol.asyncDispose]());
  const { server } = await standIns.use(accountStandIn);
  const desk = await computerWith(standIns.env);
  for (const id of places) await desk.save(id, "As it began.");
  if (history) await turnHistoryOn(desk.bridge());
  else await desk.bridge().worldIdentityAdopt();
  const laptop = await computerWith(standIns.env, desk.world);
  await desk.sync();
  await laptop.sync();
  return { desk, laptop, server };
}

async function computerWith(env: Record<string, string>, copyOf?: string) {
  const home = await worldOnDisk({});
  if (copyOf) await cp(copyOf, home.world, { recursive: true });
  const start = async () => {
    const started = await startWindowlessCore({ dataFolder: home.dataFolder, env });
    const recovery = await started.bridge.recoverInterruptedSaves(home.world);
    assert.oneOf(recovery.state, ["nothing-to-do", "recovered"], JSON.stringify(recovery));
    return started;
  };
  let core = await start();
  onTestFinished(async () => {
    await core.kill();
    await home[Symbol.asyncDispose]();
  });
  await signIn(core.bridge);
  const textOf = (id: string, type: EntryType) => home.read(fileOf(type, id)).catch(() => null);

  /** The page asks about a file that shares its identity with another one, here or in the Bin: it gets one of its own. */
  async function answerAbout(path: string) {
    for (;;) {
      const { asks } = await core.bridge.identityResolveOnLoad(home.world);
      const ask = asks.find((one) =>
        one.kind === "bin-clash" ? one.livePath === path : one.paths.includes(path),
      );
      if (!ask) return;
      const answer = await core.bridge.identityReidentify({ path, fromUid: ask.fromUid });
      if (!answer.ok) assert.fail(answer.detail);
    }
  }

  async function removalOf(id: string, type: EntryType) {
    const path = fileOf(type, id);
    await answerAbout(path);
    const expected = entryByteHash(await home.read(path));
    return {
      family: "entry-lifecycle",
      action: "trash",
      type,
      id,
      expected,
      derivation: "authored",
    } as const;
  }

  async function persist(intent: string, members: readonly PageCrossFamilyMember[]) {
    const answer = await core.bridge.crossFamilySaveIntent({ intent, subsystem: "entry-editor", members });
    if (!answer.ok) assert.fail(answer.error);
  }

  return {
    ...home,
    bridge: () => core.bridge,
    async killAndRestart(meanwhile: () => Promise<unknown> = async () => {}) {
      await core.kill();
      await meanwhile();
      core = await start();
    },
    async sync(): Promise<SyncSummary> {
      const result = await core.bridge.personalSyncRun();
      return result.ok ? result : assert.fail(result.message);
    },
    /** Null when there is no such entry. */
    async bodyOf(id: string, type: EntryType = "place") {
      const text = await textOf(id, type);
      return text === null ? null : parseMarkdownUncached(text).content.trim();
    },
    async save(id: string, body: string, type: EntryType = "place", fields: FrontMatter = {}) {
      const text = await textOf(id, type);
      const expected = text === null ? "absent" : entryByteHash(text);
      const frontmatter = { id, type, name: id, ...fields, updated: new Date().toISOString() };
      const answer = await core.bridge.saveEntry(type, id, frontmatter, body, expected);
      if (!answer.ok) assert.fail(answer.error);
    },
    /** An earlier text of the entry comes back as it was, with the time that it was saved at. */
    async bringBack(id: string, earlier: string, type: EntryType = "place") {
      const { data, content } = parseMarkdownUncached(earlier);
      const expected = entryByteHash(await home.read(fileOf(type, id)));
      const answer = await core.bridge.saveEntry(type, id, data, content, expected);
      if (!answer.ok) assert.fail(answer.error);
    },
    async rename(fromId: string, toId: string, type: EntryType = "place") {
      const text = await home.read(fileOf(type, fromId));
      const { data, content } = parseMarkdownUncached(text);
      const member = {
        family: "entry-rename",
        type,
        fromId,
        toId,
        frontmatter: { ...data, id: toId, updated: new Date().toISOString() },
        body: content,
        expected: entryByteHash(text),
        derivation: "authored",
      } as const;
      const packs = await home.read(INSTALLED_PACKS).catch(() => "");
      const { object_uid } = data;
      if (!new RegExp(`entry_id: ${fromId}\n +object_uid: ${textOrEmpty(object_uid)}\n`).test(packs))
        return persist("Rename", [member]);
      const renameEntry = { type, from: fromId, to: toId, object_uid };
      await persist("Rename", [
        member,
        {
          family: "singleton",
          action: { family: "installed-packs", renameEntry },
          expected: entryByteHash(packs),
          derivation: "generated",
          causedByIndex: 0,
        },
      ]);
    },
    async moveToBin(id: string, type: EntryType = "place") {
      await persist("Move to the Bin", [await removalOf(id, type)]);
    },
    hasSongs: () =>
      home.read(SONGS).then(
        () => true,
        () => false,
      ),
    async addSongs() {
      const type = { id: "song", name: "Song", folder: "songs", sort_order: 145, custom: true, fields: [] };
      await core.bridge.schemasSave(type, "absent");
    },
    /** With all songs. */
    async removeSongs() {
      await answerAbout(SONGS);
      const type = {
        family: "one-file-lifecycle",
        action: "trash",
        address: { kind: "schema", id: "song" },
        expected: entryByteHash(await home.read(SONGS)),
        derivation: "authored",
      } as const;
      const songs = await readdir(join(home.world, "songs")).catch(() => []);
      const entries = [];
      for (const song of songs.filter((name) => name.endsWith(".md")))
        entries.push(await removalOf(basename(song, ".md"), "song"));
      await persist("Move songs to the Bin", [type, ...entries]);
    },
    /** Answers where it lies. */
    async addPicture(name: string, content: string) {
      const bytes = Buffer.from(content);
      const request = { lane: "image", sourcePath: `${name}.png`, bytes, destSubfolder: "" } as const;
      const answer = await core.bridge.assetsImportIntent(request);
      return answer.ok ? answer.relativePath : assert.fail(answer.error);
    },
    /** As from the clipboard, with an entry of its own. Answers how others name it. */
    async pastePicture(name: string, content: string) {
      const entry = {
        type: "asset",
        idBase: name,
        avoidIds: [],
        frontmatter: { name, file_path: null },
        body: content,
      };
      const answer = await core.bridge.assetsImportIntent({
        lane: "image",
        sourcePath: `${name}.png`,
        bytes: Buffer.from(content),
        destSubfolder: "assets",
        entry,
      });
      if (!answer.ok || !answer.entry) return assert.fail(answer.ok ? "no entry" : answer.error);
      return { link: `[[${answer.entry.id}]]`, path: answer.relativePath, asset_uid: answer.assetUid };
    },
    async draw(name: string, drawing: string) {
      const answer = await core.bridge.writeMapDrawing(`images/maps/${name}.map.svg`, drawing);
      if (!answer.ok) assert.fail(answer.reason);
    },
    /** What a variable of the world says. */
    async saying() {
      const variables = await core.bridge.variablesList();
      return textOrEmpty(variables.find(({ name }) => name === "saying")?.default);
    },
    async say(text: string) {
      const token = await home.read("_world/variables.yaml").then(entryByteHash, () => "absent");
      const saying = { name: "saying", type: "string", scope: "global", default: text } as const;
      await core.bridge.variablesSave(saying, token);
    },
    /** With Ada and these others. */
    async installPack(...names: readonly string[]) {
      const others = names.map((name) => {
        const id = name.toLowerCase();
        return [fileOf("character", id), packEntry(id, `${name}: of the river.\n\n${name} is the heir.`)];
      });
      const pack = await buildPack({ ...PACK, ...Object.fromEntries(others) });
      await putInCache(home.dataFolder, TEST_PACK, "1.0.0", pack);
      return core.bridge.marketplaceInstallPack(TEST_PACK, "1.0.0", "skip-all");
    },
    /** What each entry shows, by its path and the link in its text if there is one; null for a picture that is not found. */
    async picturesShown() {
      const manifest = await core.bridge.assetManifestLoad();
      const assets = manifest.state === "valid" ? manifest.assets : [];
      const entries = await entriesIn(home.world);
      const shown: Record<string, string | null> = {};
      const show = async (where: string, path: string) =>
        (shown[where] = await home.read(path).catch(() => null));
      for (const [path, { data, content }] of Object.entries(entries)) {
        for (const image of (data["images"] ?? []) as ImageRef[])
          await show(path, resolveImageRefPath(assets, image));
        if (data["file_path"]) await show(path, textOrEmpty(data["file_path"]));
        for (const [link, id] of content.matchAll(/\[\[(.+?)\]\]/g))
          await show(`${path} ${link}`, textOrEmpty(entries[`assets/${id}.md`]?.data["file_path"]));
      }
      return shown;
    },
    /** As another program would. */
    async put(path: string, content: string | Buffer) {
      await mkdir(dirname(join(home.world, path)), { recursive: true });
      await writeFile(join(home.world, path), content);
    },
    erase: (path: string) => rm(join(home.world, path)),
    bytesOf: (path: string) => readFile(join(home.world, path)),
    /** All that the world's Bin and the computer's hold, as one text. */
    async binText() {
      const kept = [await textsBelow(join(home.world, ".trash")), await textsBelow(home.dataFolder)];
      const isBinned = ([path]: [string, string]) =>
        /\.(?:md|png|svg|yaml)$/.test(path) && !path.startsWith("personal-sync");
      return kept
        .flatMap((texts) =>
          Object.entries(texts)
            .filter(isBinned)
            .map(([, text]) => text),
        )
        .join("\n");
    },
  };
}

/** By their paths. */
export async function entriesIn(world: string) {
  const texts = Object.entries(await textsBelow(world)).filter(([path]) =>
    /^[^._][^/]*\/[^/]+\.md$/.test(path),
  );
  return Object.fromEntries(texts.map(([path, text]) => [path, parseMarkdownUncached(text)]));
}

export async function textsBelow(folder: string): Promise<Record<string, string>> {
  const texts: Record<string, string> = {};
  for (const item of await readdir(folder, { recursive: true, withFileTypes: true }).catch(() => [])) {
    const file = join(item.parentPath, item.name);
    if (item.isFile() && /\.(?:md|yaml|json|png|svg)$/.test(file))
      texts[relative(folder, file)] = await readFile(file, "utf8");
  }
  return texts;
}
