/*
 * Holds the kill scenarios for worlds that keep a history. `inTrackedWorld` writes a small world
 * with history already on, lets an optional earlier step run, and hands over the operation to be
 * interrupted. Recovery is the ordinary opening of the world, after which `summarise` checks
 * journal, revision state and files against each other and reduces the records to a short
 * `history` file. The faction migration at the end stands apart: it runs without history and
 * without recovery, and is judged by what holds at every moment.
 */
import { appendFile, mkdir, readdir, readFile, rm, writeFile } from "node:fs/promises";
import { dirname, join } from "node:path";

import { entryByteHash } from "../../core/disk/byte-token.ts";
import { sha256OfBytes } from "../../core/disk/file-content-hash.ts";
import { persistCrossFamilyIntent } from "../../core/entries/cross-family/cross-family-landing.ts";
import { lineageActivationStatus } from "../../core/history/activation/turn-on-history.ts";
import {
  committedChangeSetsInCommitOrder,
  openSetsOf,
  readJournal,
} from "../../core/history/journal/change-journal.ts";
import { compareWithJournal } from "../../core/history/journal/revision-catch-up.ts";
import { getEntityRevision, readRevisionState } from "../../core/history/journal/revision-state.ts";
import { OUTSIDE_SUBSYSTEM } from "../../core/history/saves/outside-changes.ts";
import { trackedEngine } from "../../core/history/tracked-engine.ts";
import { BACKUP_PREFIX, runFactionOrganisationMigration } from "../../core/identity/faction-migration.ts";
import type { CrossFamilyIntent, CrossFamilyMember } from "../../core/saving/cross-family-types.ts";
import { provideTrackedPersistence } from "../../core/saving/tracked-persistence.ts";
import { upsertVariable } from "../../core/singletons/variables.ts";
import { emptyWorldTrash, listWorldTrash, restoreWorldTrashItem } from "../../core/world/bin/world-bin.ts";
import { setFolderWatcher } from "../../core/world/occupancy/occupancy-index.ts";
import { activateIn } from "../history-world.ts";
import type { KillScenario } from "./kill-at-every-step.ts";
import { openTrackedWorld } from "./open-tracked-world.ts";

// Has to happen on import, before the first save, so that the saves below go through the engine
// that keeps history.
provideTrackedPersistence(trackedEngine);
// A program that is stopped closes nothing, and there are hundreds of them.
setFolderWatcher(() => ({ close() {} }));

const WORLD = "3f0c8c1e-5d0b-4a0a-9d53-0f6f4f1f6a10";
/**
 * Good for one digit only. Here 1 and 2 are the entries, 3 is the entry type, 4 the activation and
 * 5 the picture's row in the manifest, so a new object needs a number of its own.
 */
const uid = (last: number) => `00000000-0000-4000-8000-00000000000${last}`;
const mill = `---\nobject_uid: ${uid(1)}\nid: mill\n---\nIt turns.\n`;
const pond = `---\nobject_uid: ${uid(2)}\nid: pond\nnear: '[[mill]]'\n---\n`;

/** The least that history can be switched on in. */
const READY_WORLD = {
  "_world/world.yaml": `world_uid: ${WORLD}\nmanifest_version: 1\nidentity_migration: 2\n`,
  "_world/variables.yaml": "version: 1\nvariables: []\n",
  "_schemas/place.yaml": `object_uid: ${uid(3)}\nid: place\nname: Place\nfolder: places\nsort_order: 1\nfields: []\n`,
  "places/mill.md": mill,
  "places/pond.md": pond,
};
/**
 * Written straight into the records folder by `inTrackedWorld`, so that those scenarios start with
 * history on and spend no steps on the activation, which `switchOn` covers.
 */
const RECORD = {
  format_version: 2,
  world_uid: WORLD,
  activation_uid: uid(4),
  state: "activated",
  minimum_reader: 2,
  origin: "owner",
  started_at: "2026-01-01T00:00:00.000Z",
  activated_at: "2026-01-01T00:00:00.000Z",
};

async function writeAll(folder: string, files: Record<string, string>): Promise<void> {
  for (const [path, text] of Object.entries(files)) {
    await mkdir(dirname(join(folder, path)), { recursive: true });
    await writeFile(join(folder, path), text);
  }
}

const openWorld = (folder: string) => openTrackedWorld(folder, WORLD);

/** Journal, revision state and files must agree. Then abandoned sets and enrolments make no difference. */
async function summarise(folder: string, { knowsAllFiles } = { knowsAllFiles: true }): Promise<void> {
  const journal = await readJournal(folder, WORLD);
  const comparison = await compareWithJournal(folder, WORLD);
  // Checked after recovery, so any other status means that opening the world did not bring the two
  // together.
  if (comparison.status !== "in-sync") throw new Error(`the revision state is ${comparison.status}`);
  if (openSetsOf(journal).length > 0) throw new Error("a set is still open");

  const sets = committedChangeSetsInCommitOrder(journal);
  const operations = sets.flatMap((set) => set.operations);
  const state = await readRevisionState(folder, WORLD);
  // Only the newest operation is held against the disk, because an earlier one may have been
  // overtaken by it. With no operation at all, or one that leaves no file behind, the check does
  // not apply.
  const last = operations.at(-1);
  if (knowsAllFiles && state && last?.record_class === "object" && last.payload_class === "after-state") {
    // A restore is looked up at the first of its paths, everything else at the last, so an
    // operation with two paths, such as a rename, is checked at the second.
    const path = last.type === "restore" ? last.paths[0]! : last.paths.at(-1)!;
    const found = sha256OfBytes(await readFile(join(folder, path)));
    // An object without any revision gives undefined here, which differs from every hash and so
    // fails as well.
    if (getEntityRevision(state, last.target)?.byteHash !== found)
      throw new Error(`${path} is not its revision`);
  }
  // What another program did is true of the old world too, whether history has heard of it yet or not.
  const own = sets
    .filter(({ header }) => header.source.subsystem !== OUTSIDE_SUBSYSTEM)
    .flatMap((set) => set.operations);
  // Must be read before the next line removes the records. Only the status and the type and paths
  // of each operation are kept, so values such as identifiers do not enter the comparison.
  const { state: status } = await lineageActivationStatus(folder);
  await rm(join(folder, ".halvek"), { recursive: true, force: true });
  await writeFile(
    join(folder, "history"),
    JSON.stringify([status, own.map(({ type, paths }) => [type, paths])]),
  );
}

const persist = (folder: string) => (intent: CrossFamilyIntent) =>
  persistCrossFamilyIntent(folder, intent, { place: "places" });

async function save(folder: string, ...members: CrossFamilyMember[]): Promise<void> {
  const outcome = await persist(folder)({ intent: "Change", subsystem: "test", members });
  if (!outcome.ok) throw new Error(outcome.error);
}

/**
 * `before` runs as part of the preparation and so is complete when the operation starts. It comes
 * after the activation record is written, which means that its saves are already part of history.
 */
function inTrackedWorld(operate: KillScenario["operate"], before?: KillScenario["operate"]): KillScenario {
  return {
    async prepare(folder) {
      await writeAll(folder, {
        ...READY_WORLD,
        [`.halvek/${WORLD}/lineage-activation.json`]: JSON.stringify(RECORD),
      });
      await before?.(folder);
    },
    operate,
    recover: openWorld,
    summarise,
  };
}

export const switchOn: KillScenario = {
  async prepare(folder) {
    await writeAll(folder, READY_WORLD);
    // Lets the world be brought forward, which has kill tests of its own.
    await activateIn(folder);
    // Takes the records of that first activation away and leaves the world's files as it made
    // them. The operation then switches history on from the beginning.
    await rm(join(folder, ".halvek"), { recursive: true });
  },
  operate: activateIn,
  recover: openWorld,
  summarise,
};

/**
 * Points at the first member of the set, so in the save below the rename has to stay in front.
 */
const caused = { derivation: "generated", causedByIndex: 0 } as const;
const picture = Buffer.from([0x89, 0x50, 0xff]);

/** The world's very first set: it makes the journal and the revision state, and enrols two entries. */
export const renameWithPicture = inTrackedWorld((folder) =>
  save(
    folder,
    {
      family: "entry-rename",
      type: "place",
      fromId: "mill",
      toId: "old-mill",
      frontmatter: { id: "old-mill" },
      body: "It turns.\n",
      expected: entryByteHash(mill),
      derivation: "authored",
    },
    {
      family: "opaque",
      relativePath: "images/mill.png",
      sourceBytes: picture,
      contentHash: sha256OfBytes(picture),
      size: picture.length,
      media: "image",
      expected: "absent",
      ...caused,
    },
    {
      family: "asset-manifest",
      changes: [
        {
          op: "add",
          record: {
            asset_uid: uid(5),
            sha256: sha256OfBytes(picture),
            path: "images/mill.png",
            kind: "image",
            imported_at: "",
          },
        },
      ],
      expected: "absent",
      ...caused,
    },
    {
      family: "entry",
      type: "place",
      id: "pond",
      frontmatter: { id: "pond", near: "[[old-mill]]" },
      body: "",
      expected: entryByteHash(pond),
      ...caused,
    },
  ),
);

/**
 * Adds the variable or replaces it, so it can run once in the preparation and again as the
 * operation.
 */
const setTide = (folder: string) =>
  upsertVariable(folder, { name: "tide", type: "boolean", scope: "global" });

export const saveSettingsFile = inTrackedWorld(setTide);

export const saveRemovedSettingsFile: KillScenario = {
  ...inTrackedWorld(setTide, async (folder) => {
    // The first save makes the settings file known to history; the removal then goes past it. The
    // operation has to write a file that the records know and the disk no longer has.
    await setTide(folder);
    await rm(join(folder, "_world/variables.yaml"));
  }),
  summarise: (folder) => summarise(folder, { knowsAllFiles: false }),
};

/**
 * Expects the mill exactly as `READY_WORLD` holds it, so it cannot follow a step that has
 * rewritten the entry.
 */
const trashMill = (folder: string) =>
  save(folder, {
    family: "entry-lifecycle",
    action: "trash",
    type: "place",
    id: "mill",
    expected: entryByteHash(mill),
    derivation: "authored",
  });
/**
 * The expected hash is taken from the file at the moment of the call. That is why it can run
 * several times in one scenario, and why it also accepts text that another program has added
 * since.
 */
const writeMill = (body: string) => async (folder: string) =>
  save(folder, {
    family: "entry",
    type: "place",
    id: "mill",
    frontmatter: { id: "mill" },
    body,
    expected: entryByteHash(await readFile(join(folder, "places/mill.md"), "utf8")),
    derivation: "authored",
  });

export const saveOverAnotherProgram: KillScenario = {
  ...inTrackedWorld(writeMill("Ours again."), async (folder) => {
    await writeMill("Ours.")(folder);
    // Appended directly to the file, so the newest revision in history no longer matches the bytes
    // on disk when the operation begins.
    await appendFile(join(folder, "places/mill.md"), " Theirs.");
  }),
  // A kill before the operation's own write can leave the foreign text in place, so the newest
  // file is not held against its revision here.
  summarise: (folder) => summarise(folder, { knowsAllFiles: false }),
};

/** As a sync does. */
export const bringInRemovedEntry: KillScenario = {
  ...inTrackedWorld(
    (folder) =>
      save(folder, {
        family: "entry",
        type: "place",
        id: "mill",
        newUid: uid(1),
        frontmatter: { id: "mill" },
        body: "Theirs.",
        expected: "absent",
        derivation: "authored",
      }),
    async (folder) => {
      // The entry is saved and then deleted past history. The operation brings it in as a new file
      // under `uid(1)`, the identity it had before, while history still knows that object.
      await writeMill("Ours.")(folder);
      await rm(join(folder, "places/mill.md"));
    },
  ),
  // The file may still be missing after an early kill, and reading it for the check would throw.
  summarise: (folder) => summarise(folder, { knowsAllFiles: false }),
};

/**
 * The reverse of the mapping in `persist`: from folder to type, as the Bin wants it. A further
 * type has to be added to both.
 */
const FOLDERS = { places: "place" };

export const moveToBin = inTrackedWorld(trashMill);

/**
 * The preparation moves just the mill into the Bin, so the first row is the one to restore. The
 * answer is checked, since a refusal does not throw by itself.
 */
export const restoreFromBin = inTrackedWorld(async (folder) => {
  const [item] = await listWorldTrash(folder, FOLDERS);
  const answer = await restoreWorldTrashItem(folder, item!.id, item!.token, FOLDERS, persist(folder));
  if (!answer.ok) throw new Error(answer.reason);
}, trashMill);

export const emptyBin = inTrackedWorld(
  (folder) => emptyWorldTrash(folder, FOLDERS, persist(folder)),
  trashMill,
);

// ---- The faction migration ---------------------------------------------------------------------------------

const MEMBERS = {
  "factions/guild.md": "---\nid: guild\nmembers:\n  - { character: '[[ash]]', role: Master }\n---\nOld.",
  "characters/ash.md":
    "---\nid: ash\nfaction_memberships:\n  - { faction: '[[guild]]', role: Master }\n---\nAsh.",
};

/** It has no recovery, so a death may leave old files beside new ones. */
export const migrateFactions: KillScenario = {
  // The guild and its member each name the other, so the same membership stands in both files at
  // the start.
  prepare: (folder) => writeAll(folder, MEMBERS),
  async operate(folder) {
    const result = await runFactionOrganisationMigration(folder, {
      factions: "faction",
      characters: "character",
    });
    if (result.outcome !== "ok") throw new Error(result.message);
  },
  recover: () => Promise.resolve(),
  /** No file is torn, the membership is somewhere, and once a file has changed the backup holds every old byte. */
  async alwaysHolds(folder) {
    // Reads in the order of the keys of `MEMBERS`, the guild first and then the character. The
    // unpacking below depends on that order.
    const read = (base: string) =>
      Promise.all(Object.keys(MEMBERS).map((path) => readFile(join(base, path), "utf8")));
    const [oldGuild, oldAsh] = Object.values(MEMBERS);
    const [guild, ash] = await read(folder);
    // As long as the guild is untouched, the character must be too. A character already stripped
    // beside an old guild would mean that the files were changed in the wrong order.
    if (guild === oldGuild) return ash === oldAsh;
    // The guild must hold its tenures and still end in its old body; the `s` flag lets the dot run
    // across lines. The character may be old or finished, so a death between the two writes
    // passes, while a half-written file matches neither text.
    const isWhole =
      /tenures:.*\n---\nOld\.$/s.test(guild!) && [oldAsh, "---\nid: ash\n---\nAsh."].includes(ash);
    const backup = (await readdir(folder)).find((name) => name.startsWith(BACKUP_PREFIX));
    // The check for a missing backup has to stand before the read, which needs its name. `String`
    // joins both texts with a comma, so the two files are compared in one go, and in the same
    // order.
    return (
      isWhole &&
      backup !== undefined &&
      String(await read(join(folder, backup))) === String([oldGuild, oldAsh])
    );
  },
};
