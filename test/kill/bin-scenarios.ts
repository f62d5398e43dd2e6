/*
 * Holds the kill scenarios for the Bin: moving something in, bringing it back and emptying it, for
 * an entry with its picture, for one item of a list and for preset files of this computer. The
 * world's Bin is changed through `persistCrossFamilyIntent`, either by `land` or by the callback
 * from `persistIn`, and recovery finishes or undoes what was interrupted. The computer's Bin has
 * no such recovery, so there restoring is the recovery. Where content could get lost, `holdsAll`
 * demands at every step that it still stands somewhere in the folder.
 */
import { chmod, mkdir, readdir, readFile, writeFile } from "node:fs/promises";
import { dirname, join } from "node:path";

import { entryByteHash } from "../../core/disk/byte-token.ts";
import { persistCrossFamilyIntent } from "../../core/entries/cross-family/cross-family-landing.ts";
import type { CrossFamilyIntent, CrossFamilyMember } from "../../core/saving/cross-family-types.ts";
import { recoverInterruptedTransactions } from "../../core/disk/landing-recovery.ts";
import { createDeviceBin } from "../../core/world/bin/device-bin.ts";
import { emptyWorldTrash, listWorldTrash, restoreWorldTrashItem } from "../../core/world/bin/world-bin.ts";
import type { KillScenario } from "./kill-at-every-step.ts";

/**
 * The `file_path` ties the entry to its picture, which is why `fill` has to put the picture at
 * exactly that path.
 */
const ash =
  "---\nid: ash\nfile_path: images/ash.png\nobject_uid: 0b9f5f0e-1c2d-4e3f-8a4b-5c6d7e8f9a0b\n---\nAsh.\n";
/**
 * Plain text with a null character in it, so it can be written and compared as a string like the
 * other files.
 */
const picture = "\u0000 a picture";
const variables = "version: 1\nvariables:\n  - name: gold\n    type: integer\n    scope: global\n";
const types = { asset: "assets" };
const folderToType = { assets: "asset" };

/**
 * Takes the folder first and gives back a function of the intent alone, the shape in which
 * restoring and emptying want it.
 */
const persistIn = (folder: string) => (intent: CrossFamilyIntent) =>
  persistCrossFamilyIntent(folder, intent, types);

async function fill(folder: string, files: Record<string, string>): Promise<void> {
  for (const [path, content] of Object.entries(files)) {
    await mkdir(dirname(join(folder, path)), { recursive: true });
    await writeFile(join(folder, path), content);
  }
}

/**
 * A refused change is thrown, so a scenario cannot pass by having done nothing.
 */
async function land(folder: string, members: CrossFamilyMember[]): Promise<void> {
  const outcome = await persistIn(folder)({ intent: "Delete", subsystem: "test", members });
  if (!outcome.ok) throw new Error(outcome.error);
}

/** Whether each text stands whole in some file of the folder. */
const holdsAll =
  (...texts: string[]) =>
  async (folder: string) => {
    const items = await readdir(folder, { recursive: true, withFileTypes: true });
    // Names ending in `-tmp` are skipped: a text that stands only in a temporary file does not
    // count as kept. The comparison below is with whole contents, so "firs" does not stand in for
    // "first", while a second copy does no harm.
    const files = items.filter((item) => item.isFile() && !item.name.endsWith("-tmp"));
    const contents = await Promise.all(
      files.map(({ parentPath, name }) => readFile(join(parentPath, name), "utf8")),
    );
    return texts.every((text) => contents.includes(text));
  };

// ---- An entry with its picture -----------------------------------------------------------------------------

const fillWithAsset: KillScenario["prepare"] = async (folder) => {
  await fill(folder, { "assets/ash.md": ash, "images/ash.png": picture });
  // Mode 0o444 takes the write permission from everyone, the owner included, so both the move and
  // the restore have to manage with a read-only picture.
  await chmod(join(folder, "images/ash.png"), 0o444);
};

const trashAsset = (folder: string) =>
  land(folder, [
    {
      family: "entry-lifecycle",
      action: "trash",
      type: "asset",
      id: "ash",
      companion: true,
      trashItem: { key: "ash", kind: "entry", label: "Ash" },
      expected: entryByteHash(ash),
      derivation: "authored",
    },
  ]);

/**
 * Takes the first row listed. The scenarios that use it put a single thing into the Bin, so the
 * order of the list does not matter, but an empty Bin would throw here.
 */
async function restoreNewest(folder: string): Promise<void> {
  const [row] = await listWorldTrash(folder, folderToType);
  const answer = await restoreWorldTrashItem(folder, row!.id, row!.token, folderToType, persistIn(folder));
  if (!answer.ok) throw new Error(answer.detail ?? answer.reason);
}

export const moveToBin: KillScenario = {
  prepare: fillWithAsset,
  operate: trashAsset,
  recover: recoverInterruptedTransactions,
  alwaysHolds: holdsAll(ash, picture),
};

/**
 * The move into the Bin belongs to the preparation and is complete before the operation begins;
 * only the way back gets interrupted.
 */
export const restoreFromBin: KillScenario = {
  async prepare(folder) {
    await fillWithAsset(folder);
    await trashAsset(folder);
  },
  operate: restoreNewest,
  recover: recoverInterruptedTransactions,
  alwaysHolds: holdsAll(ash, picture),
};

/** One row of each kind that the Bin can hold. */
export const emptyBin: KillScenario = {
  async prepare(folder) {
    await fillWithAsset(folder);
    await trashAsset(folder);
    // The path is relative to the item's own `files` folder, so `assets/elm.md` here means
    // `.trash/.items/a-00000000/files/assets/elm.md` below. The two must be changed together.
    const files = [{ path: "assets/elm.md", role: "entry" }];
    await fill(folder, {
      ".trash/assets/oak.md": "oak",
      ".trash/.items/a-00000000/item.json": JSON.stringify({ kind: "entry", files }),
      ".trash/.items/a-00000000/files/assets/elm.md": "elm",
    });
  },
  async operate(folder) {
    const { kept } = await emptyWorldTrash(folder, folderToType, persistIn(folder));
    // A row that was left in place would otherwise look like a successful run.
    if (kept > 0) throw new Error("something was kept");
  },
  recover: recoverInterruptedTransactions,
};

// ---- An item of a list -------------------------------------------------------------------------------------

const trashVariable = (folder: string) =>
  land(folder, [
    {
      family: "singleton",
      action: { family: "variables", action: { kind: "delete", name: "gold" } },
      expected: entryByteHash(variables),
      derivation: "authored",
    },
    {
      family: "list-item-lifecycle",
      action: "trash",
      list: "variables",
      id: "gold",
      expected: entryByteHash(variables),
      derivation: "authored",
    },
  ]);

/**
 * The operation has two members, one that deletes the variable from its list and one that puts it
 * into the Bin. Both expect the hash of the same untouched file, because both are stated against
 * the world before the change.
 */
export const moveListItemToBin: KillScenario = {
  prepare: (folder) => fill(folder, { "_world/variables.yaml": variables }),
  operate: trashVariable,
  recover: recoverInterruptedTransactions,
};

export const restoreListItem: KillScenario = {
  async prepare(folder) {
    await fill(folder, { "_world/variables.yaml": variables });
    await trashVariable(folder);
  },
  operate: restoreNewest,
  recover: recoverInterruptedTransactions,
};

// ---- This computer's Bin -----------------------------------------------------------------------------------

const presets = { "presets/a.yaml": "first", "presets/b.yaml": "second" };

/** Nothing repairs a half-moved item at the next start: what it lists must be enough to bring everything back. */
export const moveToDeviceBin: KillScenario = {
  prepare: (folder) => fill(folder, presets),
  // The keys of `presets` are the paths relative to the folder, so the same object serves to write
  // the files and to name them for the Bin.
  operate: (folder) =>
    createDeviceBin(folder).trashDeviceFiles("schema-preset", "Presets", Object.keys(presets)),
  async recover(folder) {
    const bin = createDeviceBin(folder);
    // Restores one item after the other. If the kill came before anything was listed, the loop
    // does nothing and the files must still be in their old places.
    for (const { id } of await bin.listDeviceTrash()) await bin.restoreDeviceTrashItem(id);
  },
  alwaysHolds: holdsAll("first", "second"),
};
