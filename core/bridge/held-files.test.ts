/** Another program, such as a virus scanner, holds every file that was just saved: the disk lets nobody read it. */
import fs from "node:fs";
import { writeFile } from "node:fs/promises";
import { syncBuiltinESMExports } from "node:module";
import { join } from "node:path";

import { afterEach, beforeEach, expect, test, vi } from "vitest";

import { entryCalls } from "../../common/bridge/entries.ts";
import { oneFileCalls } from "../../common/bridge/one-file.ts";
import { schemaCalls } from "../../common/bridge/schemas.ts";
import { GREGORIAN_DEFINITION } from "../../common/built-in-calendars.ts";
import type { OneFileObjectKind, SingletonFamily } from "../../common/one-file.ts";
import { UNREAD } from "../../common/persistence.ts";
import { turnHistoryOnIn } from "../../test/history-on.ts";
import { worldOnDisk } from "../../test/world-on-disk.ts";
import { readCampaignBytes, writeCampaignBytes } from "../campaign/campaign-files.ts";
import { campaignFileRelativePath } from "../world/bin/campaign-paths.ts";
import { sha256OfBytes } from "../disk/file-content-hash.ts";
import { commitPreparedWrites } from "../disk/landing.ts";
import { readEntryFile, readEntryFiles, readEntryFileStrictly } from "../disk/world-file-access.ts";
import { serialiseCalendarYaml } from "../formats/calendar-format.ts";
import { loadAllEntries } from "../formats/entry-file-format.ts";
import { revisionStatePath } from "../history/journal/revision-state.ts";
import { requireActiveWorldRoot, setActiveWorld } from "../world/world-lease.ts";
import { disposeOccupancyIndex } from "../world/occupancy/occupancy-index.ts";
import { registerCalendarChannels } from "./calendar-channels.ts";
import { registerEntryChannels } from "./entry-channels.ts";
import { registerOneFileChannels } from "./one-file-channels.ts";
import { createTestBridge, type TestBridge } from "./registry-testing.ts";
import { registerSchemaChannels } from "./schema-channels.ts";
import { registerSettingsFilesChannels } from "./settings-files-channels.ts";

/**
 * Serves as the campaign's id and its world's uid, and as the history uid in the runs that have no
 * history.
 */
const UID = "22222222-2222-4222-8222-222222222222";
let bridge: TestBridge;

// A new bridge for each test, with the real handlers registered on it. Achievements are replaced
// by functions that do nothing, as they play no part here.
beforeEach(() => {
  bridge = createTestBridge();
  const nothing = async () => undefined;
  registerCalendarChannels(bridge.registry);
  registerEntryChannels(bridge.registry, {
    recordNewEntryAchievements: nothing,
    recordMapPinAchievements: nothing,
  });
  registerOneFileChannels(bridge.registry);
  registerSchemaChannels(bridge.registry, {
    protectedPaths: () => [],
    recordAchievementCandidate: nothing,
  });
  registerSettingsFilesChannels(bridge.registry);
});

afterEach(() => {
  vi.restoreAllMocks();
  // Must follow the restoring: the named imports of node:fs are refreshed from the module object,
  // and in the other order they would keep the refusing functions.
  syncBuiltinESMExports();
  setActiveWorld(null);
});

/** Nobody can open the files, as long as they are there. */
function hold(...files: string[]): void {
  // Throws what the system would throw for a locked file. Only an exact path string counts, and a
  // file that does not exist yet passes through, so the first save still finds it absent and is
  // held from the moment it lands.
  const refuse = (path: unknown) => {
    if (typeof path !== "string" || !files.includes(path) || !fs.existsSync(path)) return;
    throw Object.assign(new Error("held"), { code: "EACCES", syscall: "open", path });
  };
  // The real functions are taken before the spies replace them. Calling fs.openSync from inside
  // its own replacement would run in a circle.
  const { openSync, readFileSync } = fs;
  const { readFile } = fs.promises;
  vi.spyOn(fs, "openSync").mockImplementation((path, ...how) => {
    refuse(path);
    return openSync(path, ...how);
  });
  vi.spyOn(fs, "readFileSync").mockImplementation(((path: string, how: never) => {
    refuse(path);
    return readFileSync(path, how);
  }) as never);
  // Being async, this replacement turns the thrown refusal into a rejected promise, as a caller of
  // readFile expects.
  vi.spyOn(fs.promises, "readFile").mockImplementation((async (path: string, how: never) => {
    refuse(path);
    return readFile(path, how);
  }) as never);
  // Spying changes only the module object. This call carries the change over to code that imported
  // the functions by name, which would otherwise go on reading the held files.
  syncBuiltinESMExports();
}

/**
 * What a test needs to know of a listing: the content as text to search in, and the token that the
 * next save must present.
 */
interface Listed {
  text: string;
  token: string | undefined;
}

/**
 * Lists all objects of one kind and keeps the one with this id. If it is missing the text is []
 * and the token is whatever the listing gives for that id, undefined if nothing.
 */
const oneFile = (kind: OneFileObjectKind, id: string) => async (): Promise<Listed> => {
  const { items, tokens } = await bridge.ask(oneFileCalls.oneFileListWithTokens, kind);
  return {
    text: JSON.stringify(items.filter((item) => (item as { id: string }).id === id)),
    token: tokens[id],
  };
};
/**
 * A family of settings shares one file and so one token, which is why nothing is filtered by id
 * here.
 */
const settings = (family: SingletonFamily) => async (): Promise<Listed> => {
  const { items, token } = await bridge.ask(oneFileCalls.singletonsListWithToken, family);
  return { text: JSON.stringify(items), token };
};

/**
 * Each case names a file, a way to save it under a given name and token, and a way to list it. The
 * shapes differ, but all of them bring the name into the text, so one test can check every kind.
 */
const cases: [
  file: string,
  save: (name: string, token: string) => Promise<unknown>,
  list: (root: string) => Promise<Listed>,
][] = [
  [
    "places/mill.md",
    (name, expectedByteHash) =>
      bridge.ask(entryCalls.saveEntryIntent, {
        intent: "Save",
        subsystem: "test",
        members: [
          {
            type: "place",
            id: "mill",
            frontmatter: { id: "mill", name },
            body: "",
            expectedByteHash,
            derivation: "authored",
          },
        ],
      }),
    async (root) => {
      // An entry that is not there gives undefined for both text and token, and the test then
      // saves with absent.
      const found = (await loadAllEntries(root)).find(({ id }) => id === "mill");
      return { text: JSON.stringify(found?.frontmatter), token: found?.byteHash };
    },
  ],
  [
    "calendars/tides.yaml",
    (name, token) =>
      bridge.ask(oneFileCalls.calendarsSave, { ...GREGORIAN_DEFINITION, id: "tides", name }, token),
    oneFile("calendar", "tides"),
  ],
  [
    "_schemas/ship.yaml",
    (name, token) =>
      bridge.ask(
        schemaCalls.schemasSave,
        { id: "ship", name, folder: "ships", sort_order: 1, custom: true, fields: [] },
        token,
      ),
    oneFile("schema", "ship"),
  ],
  [
    "_enums/winds.yaml",
    (name, token) => bridge.ask(oneFileCalls.enumListsSave, { id: "winds", name, values: [] }, token),
    oneFile("enum_list", "winds"),
  ],
  [
    "_world/variables.yaml",
    (name, token) =>
      bridge.ask(oneFileCalls.variablesSave, { name, type: "boolean", scope: "global" }, token),
    settings("variables"),
  ],
  [
    campaignFileRelativePath(UID, UID),
    (name, token) =>
      writeCampaignBytes(
        { root: requireActiveWorldRoot(), worldUid: UID },
        UID,
        name,
        token === "absent" ? { kind: "absent" } : { kind: "bytes", bytes: token },
      ),
    async (root) => {
      // A campaign file has no hash here: its whole text is the token, and the save compares with
      // those bytes, or with absence on the first round.
      const text = await readCampaignBytes({ root, worldUid: UID }, UID);
      return { text: text ?? "", token: text ?? undefined };
    },
  ],
];

// Every case is run twice, once with history on and once without, so the six cases make twelve
// tests.
test.each(cases.flatMap(([file, ...how]) => [[file, "a", ...how] as const, [file, "no", ...how] as const]))(
  "%s with %s history is listed and saved again while nobody can read it",
  async (file, history, save, list) => {
    await using home = await worldOnDisk({ "places/inn.md": "---\nid: inn\nname: Inn\n---\n" });
    const root = home.world;
    setActiveWorld(root);
    // Without history there is no uid to ask for, so the fixed one merely completes the path that
    // is held below.
    const uid = history === "a" ? await turnHistoryOnIn(root) : UID;
    // The history writes a file of its own at each save.
    hold(join(root, file), revisionStatePath(root, uid));

    // The file does not exist yet. A listing without a token falls back to absent, which tells the
    // save to expect no file.
    let { token = "absent" } = await list(root);
    // Two rounds are needed: the first creates the file, the second has to replace one that can no
    // longer be read. It uses the token listed after the first, so a wrong token from the held
    // state would show up as a refused save.
    for (const name of ["first", "second"]) {
      expect(await save(name, token)).not.toMatchObject({ ok: false });
      const listed = await list(root);
      expect(listed.text).toContain(name);
      token = listed.token!;
    }
    // The hold is lifted so that the disk itself can be asked. The file must contain the second
    // name, and a listing from the real bytes must give the same token as the one given while it
    // was held.
    vi.restoreAllMocks();
    syncBuiltinESMExports();
    expect(await home.read(file)).toContain("second");
    expect(await list(root)).toMatchObject({ token });
    disposeOccupancyIndex("the test has ended");
  },
);

// The first listing happens while the file is free, and the same token and text must come back
// once it is held. After a change on disk the old content no longer counts: the item disappears,
// and UNREAD marks a file that is there but unknown.
test("what was read before another program held it is still listed, and what it changed counts as there", async () => {
  await using home = await worldOnDisk({
    "calendars/tides.yaml": serialiseCalendarYaml({ ...GREGORIAN_DEFINITION, id: "tides", name: "Old" }),
  });
  setActiveWorld(home.world);
  const list = oneFile("calendar", "tides");
  const { token } = await list();
  hold(join(home.world, "calendars/tides.yaml"));
  expect(await list()).toMatchObject({ token, text: expect.stringContaining("Old") });
  await home.write("calendars/tides.yaml", "changed");
  expect(await list()).toEqual({ text: "[]", token: UNREAD });
});

test("letters that could not be read are not saved in the place of those in a held file", async () => {
  await using home = await worldOnDisk({ "_schemas/ship.yaml": "" });
  const file = "_schemas/ship.yaml";
  // In Latin-1 the last letter is the single byte E9, which is no valid UTF-8 at this place, so
  // reading puts the replacement character U+FFFD in its stead.
  await writeFile(join(home.world, file), Buffer.from("name: Caf\xe9", "latin1"));
  expect(await readEntryFiles(home.world, [file])).toEqual(["name: Caf\uFFFD"]);
  hold(join(home.world, file));
  // The strict reading must fail with the hold's own error. Answering with the text read before
  // would let the replacement character be written back over the real byte.
  await expect(readEntryFileStrictly(home.world, file)).rejects.toThrow("held");
});

test("a copied file counts as saved, and a small one is read, while another program holds it", async () => {
  await using home = await worldOnDisk({ "places/inn.md": "" });
  // The bytes to copy travel in opaqueSource, and proposedBytes stays empty. The proposed hash is
  // therefore taken from the source and not from the text.
  const opaqueSource = Buffer.from("picture");
  const picture = {
    relativePath: "images/inn.png",
    currentByteHash: "absent",
    proposedBytes: "",
    proposedByteHash: sha256OfBytes(opaqueSource),
    opaqueSource,
  };
  // The picture does not exist yet, so the hold takes effect only when it lands. The commit must
  // report landed although the result cannot be read back, and the later reading must still give
  // the content.
  hold(join(home.world, picture.relativePath));
  expect(await commitPreparedWrites(home.world, [picture])).toMatchObject({ outcome: "landed" });
  expect(await readEntryFile(home.world, picture.relativePath)).toBe("picture");
});
