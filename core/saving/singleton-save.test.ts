/*
 * Runs the save pipeline of settings files against real files in a temporary world, so the checks
 * of tokens, the landing and the strict read meet actual bytes. Most cases go through
 * `persistSingletonIntent` and compare the answer with what the disk holds afterwards.
 * `saveSingleton` is tried for how it turns a refusal into a throw or a warning. The last tests
 * exercise the strict reader, the check for lost content and the listing that pairs items with a
 * token.
 */
import { mkdir, mkdtemp, readdir, readFile, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import path from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { reasonOfSettingsRefusal } from "../../common/one-file.ts";
import { entryByteHash } from "../disk/byte-token.ts";
import { listSingletonWithToken } from "../singletons/singleton-listing.ts";
import { persistSingletonIntent, refuseUnlessDecisionHolds, saveSingleton } from "./singleton-save.ts";
import type { SingletonSaveRequest, SingletonSaveSpec } from "./singleton-save.ts";
import {
  refuseIfLossy,
  requireWritablePriorState,
  SingletonWriteRefused,
} from "../formats/singleton-write-gate.ts";

let world: string;
let file: string;
// Makes the folder but not the file, so a test starts from the absent state unless it writes the
// file itself.
beforeEach(async () => {
  world = await mkdtemp(path.join(tmpdir(), "singleton-"));
  file = path.join(world, "_world/variables.yaml");
  await mkdir(path.dirname(file));
});
// Puts back `console.warn`, which one test replaces.
afterEach(async () => {
  vi.restoreAllMocks();
  await rm(world, { recursive: true, force: true });
});

/**
 * The default `prepare` appends to what it is given, so the final text shows how many saves landed
 * and that each built on the one before. No `expected` is set: a case that wants the comparison
 * passes its own.
 */
const save = (more: Partial<SingletonSaveRequest>): SingletonSaveRequest => ({
  family: "variables",
  intent: "Save a variable",
  subsystem: "test",
  derivation: "authored",
  prepare: (prior) => `${prior ?? ""}more`,
  ...more,
});

test("a save prepares from the very bytes it replaces", async () => {
  const token = entryByteHash("more");
  expect(await persistSingletonIntent(world, save({ expected: "absent" }))).toEqual({
    ok: true,
    status: "saved",
    token,
  });
  // The token answered by the first save is the `expected` of the second, which makes "moremore";
  // the third names no version and plans from that.
  await persistSingletonIntent(world, save({ expected: token }));
  await persistSingletonIntent(world, save({}));
  expect(await readFile(file, "utf8")).toBe("moremoremore");
  // Returning the prior text counts as no change, and the answer carries the token of the bytes
  // already there.
  expect(await persistSingletonIntent(world, save({ prepare: (prior) => prior }))).toEqual({
    ok: true,
    status: "unchanged",
    token: entryByteHash("moremoremore"),
  });
  // With no file and nothing to write, the token is "absent" and no file comes into being.
  expect(await persistSingletonIntent(world, save({ family: "world-profile", prepare: () => null }))).toEqual(
    {
      ok: true,
      status: "unchanged",
      token: "absent",
    },
  );
  // The saves leave nothing of their own at the top of the world's folder.
  expect(await readdir(world)).toEqual(["_world"]);
});

test("what another program writes while a save is prepared is not overwritten", async () => {
  await writeFile(file, "ours");
  // Writes straight to disk, as a program that knows nothing of the world's lock would. The
  // comparison with `expected` is over by then, so it is the landing that must notice: it was told
  // the hash of "ours" and finds "theirs".
  const prepare = async (): Promise<string> => {
    await writeFile(file, "theirs");
    return "ours, changed";
  };

  expect(await persistSingletonIntent(world, save({ prepare }))).toMatchObject({ status: "editor-stale" });
  expect(await readFile(file, "utf8")).toBe("theirs");
});

// Columns: the file's content, null for no file; what differs from the default request; the
// status; part of the error. "unread" is a token that matches no text here. The byte 0xff is not
// valid UTF-8, so decoding it would lose what the file held. The last row is also wrong in its
// derivation, but the writer is checked first.
test.each<[string | Buffer | null, Partial<SingletonSaveRequest>, string, string]>([
  ["x", { expected: "absent" }, "target-exists", "the file was created by something else after"],
  ["x", { expected: "unread" }, "editor-stale", "the file changed on disk after"],
  [null, { expected: entryByteHash("x") }, "editor-stale", "the file was deleted by something else after"],
  [Buffer.from([0x78, 0xff]), {}, "unreadable-target", "Tavro could not read _world/variables.yaml"],
  [null, { family: "readme" as "variables" }, "invalid-intent", "'readme' is not a singleton family"],
  [null, { intent: " " }, "invalid-intent", "every singleton save states its action and subsystem"],
  [
    null,
    { derivation: "automatic-system" },
    "invalid-intent",
    "only a system writer makes automatic-system changes",
  ],
  [
    null,
    { origin: { kind: "system", writer: "x" } },
    "invalid-intent",
    "'x' is not a system writer with a policy",
  ],
])("a save that cannot prove what it overwrites is refused (%#)", async (content, more, status, sentence) => {
  if (content !== null) await writeFile(file, content);
  expect(await persistSingletonIntent(world, save(more))).toMatchObject({
    ok: false,
    status,
    error: expect.stringContaining(sentence),
  });
  expect(await readdir(path.dirname(file))).toEqual(content === null ? [] : ["variables.yaml"]);
  // Without a file there is nothing to read back, and the first half of the condition keeps
  // `readFile` from throwing.
  expect(content === null || (await readFile(file)).equals(Buffer.from(content))).toBe(true);
});

test("a family writer gets its own error back, and a repair that may decline only a warning", async () => {
  const spec: SingletonSaveSpec = {
    family: "variables",
    intent: "Save a variable",
    subsystem: "test",
    prepare: () => {
      throw new RangeError("too many variables");
    },
  };
  await expect(saveSingleton(world, spec)).rejects.toThrow(RangeError);
  // The token is compared before `prepare` runs, so the RangeError never arises and the refusal
  // has no cause to rethrow.
  await expect(saveSingleton(world, { ...spec, expected: "unread" })).rejects.toThrow(
    new SingletonWriteRefused(
      "variables",
      file,
      "the file was deleted by something else after this save was prepared",
      "editor-stale",
    ),
  );
  const warn = vi.spyOn(console, "warn").mockImplementation(() => {});
  expect(await saveSingleton(world, { ...spec, expected: "unread", onRefusal: "skip" })).toBeNull();
  // The warning carries the short reason, without the path and advice of the full error.
  expect(warn.mock.calls).toEqual([
    ["[variables] file left unchanged: the file was deleted by something else after this save was prepared"],
  ]);
});

test("only what the strict reader understands may be rewritten", async () => {
  // Stands in for a family's parser: "{" makes it throw, while "null" parses but yields nothing to
  // build on, and the two are refused in different words.
  const understand = (bytes: string): unknown => JSON.parse(bytes);
  expect(await requireWritablePriorState(file, "variables", understand)).toEqual({ kind: "absent" });
  await writeFile(file, "{}");
  const prior = await requireWritablePriorState(file, "variables", understand);
  expect(prior).toEqual({ kind: "understood", bytes: "{}", value: {} });
  expect(() => refuseUnlessDecisionHolds(prior, entryByteHash("{}"), "variables", file)).not.toThrow();
  expect(() => refuseUnlessDecisionHolds(prior, "absent", "variables", file)).toThrow(SingletonWriteRefused);

  await writeFile(file, "null");
  const refusal = `variables: refusing to write "${file}": the existing file is not in a form this version of Tavro can safely rewrite. The existing file is unchanged. A save that cannot prove what it would overwrite must not overwrite it.`;
  await expect(requireWritablePriorState(file, "variables", understand)).rejects.toThrow(refusal);
  // The reason is cut out of the long sentence for display; a message of another form comes back
  // as it is.
  expect(reasonOfSettingsRefusal(refusal)).toBe(
    "The existing file is not in a form this version of Tavro can safely rewrite.",
  );
  expect(reasonOfSettingsRefusal("EACCES: permission denied")).toBe("EACCES: permission denied");
  await writeFile(file, "{");
  await expect(requireWritablePriorState(file, "variables", understand)).rejects.toThrow(
    /the existing file could not be read \(.+\)\. The existing/,
  );
  await expect(requireWritablePriorState(path.dirname(file), "variables", understand)).rejects.toThrow(
    "EISDIR",
  );
});

test("a salvage that lost something is no base for a save; another key order is", () => {
  const model = { types: [{ id: "a", name: "A" }] };
  // `toBe` asks for the very model passed in, not a copy. An extra key such as `later` would
  // vanish if the model were written back, hence null.
  expect(refuseIfLossy({ types: [{ name: "A", id: "a" }] }, model)).toBe(model);
  expect(refuseIfLossy({ types: [{ name: "A", id: "a", later: 1 }] }, model)).toBeNull();
  expect(refuseIfLossy({ types: [{ name: "A", id: "a", size: Infinity }] }, model)).toBeNull();
});

test("a list is answered with the token of the bytes it was read from", async () => {
  let version = 0;
  // The first call changes the file while it is being listed, as a repairing read may; later calls
  // leave it alone. The token must belong to "version 1", the text the items came from.
  const repairing = async (): Promise<string> => {
    if (version < 1) await writeFile(file, `version ${++version}`);
    return readFile(file, "utf8");
  };
  expect(await listSingletonWithToken(world, "variables", repairing, () => true)).toEqual({
    items: "version 1",
    token: entryByteHash("version 1"),
  });
  // Writes a new text at every call, so no read is ever followed by a quiet file and the listing
  // has to give up.
  const restless = (): Promise<void> => writeFile(file, `version ${++version}`);
  await expect(listSingletonWithToken(world, "variables", restless, () => true)).rejects.toThrow(
    "_world/variables.yaml kept changing while it was read; try again",
  );
});
