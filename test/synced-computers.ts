/** Computers that hold the same world and are signed in to the same account, each with a real core of its own. */
import { cp, mkdir, readdir, readFile, rm, writeFile } from "node:fs/promises";
import { dirname, join, relative } from "node:path";

import { assert, onTestFinished } from "vitest";

import { parseMarkdownUncached } from "../common/markdown-text.ts";
import type { SyncSummary } from "../common/sync/sync-results.ts";
import { entryByteHash } from "../core/disk/byte-token.ts";
import { turnHistoryOn } from "./history-on.ts";
import { accountStandIn } from "./services/account.ts";
import { startStandIns } from "./services/frame/stand-ins.ts";
import { signIn } from "./signed-in.ts";
import { startWindowlessCore } from "./windowless-core.ts";
import { worldOnDisk } from "./world-on-disk.ts";

export type Computer = Awaited<ReturnType<typeof computerWith>>;

export const placeFile = (id: string) => `places/${id}.md`;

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
  const textOf = (id: string) => home.read(placeFile(id)).catch(() => null);

  return {
    ...home,
    bridge: () => core.bridge,
    async killAndRestart() {
      await core.kill();
      core = await start();
    },
    async sync(): Promise<SyncSummary> {
      const result = await core.bridge.personalSyncRun();
      return result.ok ? result : assert.fail(result.message);
    },
    /** Null when there is no such place. */
    async bodyOf(id: string) {
      const text = await textOf(id);
      return text === null ? null : parseMarkdownUncached(text).content.trim();
    },
    async save(id: string, body: string) {
      const text = await textOf(id);
      const expected = text === null ? "absent" : entryByteHash(text);
      const answer = await core.bridge.saveEntry(
        "place",
        id,
        { id, type: "place", name: id },
        body,
        expected,
      );
      if (!answer.ok) assert.fail(answer.error);
    },
    async rename(fromId: string, toId: string) {
      const text = await home.read(placeFile(fromId));
      const { data, content } = parseMarkdownUncached(text);
      const member = {
        family: "entry-rename",
        type: "place",
        fromId,
        toId,
        frontmatter: { ...data, id: toId },
        body: content,
        expected: entryByteHash(text),
        derivation: "authored",
      } as const;
      const request = { intent: "Rename", subsystem: "entry-editor", members: [member] };
      const answer = await core.bridge.crossFamilySaveIntent(request);
      if (!answer.ok) assert.fail(answer.error);
    },
    async moveToBin(id: string) {
      // An entry that outlived its removal elsewhere shares its identity with the Bin. The page asks, and the person agrees.
      for (const ask of (await core.bridge.identityResolveOnLoad(home.world)).asks) {
        if (ask.kind !== "bin-clash" || ask.livePath !== placeFile(id)) continue;
        await core.bridge.identityReidentify({ path: ask.livePath, fromUid: ask.fromUid });
      }
      const expected = entryByteHash(await home.read(placeFile(id)));
      const answer = await core.bridge.crossFamilySaveIntent({
        intent: "Move to the Bin",
        subsystem: "entry-editor",
        members: [
          {
            family: "entry-lifecycle",
            action: "trash",
            type: "place",
            id,
            expected,
            derivation: "authored",
          },
        ],
      });
      if (!answer.ok) assert.fail(answer.error);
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
        path.endsWith(".md") && !path.startsWith("personal-sync-kept");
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

export async function textsBelow(folder: string): Promise<Record<string, string>> {
  const texts: Record<string, string> = {};
  for (const item of await readdir(folder, { recursive: true, withFileTypes: true }).catch(() => [])) {
    const file = join(item.parentPath, item.name);
    if (item.isFile() && /\.(?:md|yaml|json)$/.test(file))
      texts[relative(folder, file)] = await readFile(file, "utf8");
  }
  return texts;
}
