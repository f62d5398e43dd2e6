/*
 * Three scenarios that change several files as one action: saving an entry while creating another,
 * restoring from the Bin, and moving into it. The first goes through the entry intents, the other
 * two hand prepared writes straight to the landing. Each change carries a hash of the content
 * expected beforehand, with ABSENT where there is no file yet. Any outcome but full success is
 * thrown, and the same recovery serves all three.
 */
import { createHash } from "node:crypto";
import { chmod, mkdir, readFile, writeFile } from "node:fs/promises";
import { dirname, join } from "node:path";

import { ABSENT } from "../../common/persistence.ts";
import { entryByteHash } from "../../core/disk/byte-token.ts";
import { recoverInterruptedTransactions } from "../../core/disk/landing-recovery.ts";
import { commitPreparedWrites } from "../../core/disk/landing.ts";
import { persistEntryIntent } from "../../core/entries/entry-intents.ts";
import type { PreparedWrite } from "../../core/disk/persistence-types.ts";
import type { KillScenario } from "./kill-at-every-step.ts";

/**
 * The scenarios both write this text to disk and hash it as the expected content, so the two agree
 * by construction.
 */
const hero = "---\nid: hero\nname: Hero\n---\nOnce upon a time.\n";

/** The user saves one entry, and the same action creates another. */
export const editAndCreate: KillScenario = {
  prepare: (folder) => fill(folder, { "characters/hero.md": hero }),
  async operate(folder) {
    const outcome = await persistEntryIntent(
      folder,
      {
        intent: "Save character hero",
        subsystem: "entries:save",
        members: [
          {
            type: "character",
            id: "hero",
            frontmatter: { id: "hero", name: "Heroine" },
            body: "Twice upon a time.\n",
            expectedByteHash: entryByteHash(hero),
            derivation: "authored",
          },
          {
            type: "place",
            id: "home",
            frontmatter: { id: "home", name: "Home" },
            body: "Where the hero lives.\n",
            expectedByteHash: ABSENT,
            derivation: "generated",
            causedByIndex: 0,
          },
        ],
      },
      { character: "characters", place: "places" },
    );
    // A refused save must not pass quietly, or the harness would record the unchanged folder as
    // the new state.
    if (outcome.status !== "saved") throw new Error(JSON.stringify(outcome));
  },
  recover: recoverInterruptedTransactions,
};

const keptHero = ".trash/one/hero.md";
const binRecord = ".trash/one/tombstone.json";

/** An entry comes back from the Bin: its kept copy goes, its record changes, and the live file is created. */
export const restoreFromBin: KillScenario = {
  prepare: (folder) => fill(folder, { [keptHero]: hero, [binRecord]: "removed" }),
  // The removal is listed before the creation. Carried out plainly in that order, a stop between
  // the two would leave the text at neither path, which is what alwaysHolds looks for.
  operate: (folder) =>
    land(folder, [
      removal(keptHero, hero),
      text(binRecord, "removed", "restored"),
      text("characters/hero.md", null, hero),
    ]),
  recover: recoverInterruptedTransactions,
  // Both copies may exist at once; only having neither in full breaks the promise.
  alwaysHolds: async (folder) =>
    (await holds(folder, keptHero, hero)) || (await holds(folder, "characters/hero.md", hero)),
};

const picture = Buffer.from([0x89, 0x50, 0x4e, 0x47, 0xff, 0xfe, 0x00]);
/**
 * The hash comes from the buffer itself, since these bytes would not survive a passage through
 * text.
 */
const pictureHash = createHash("sha256").update(picture).digest("hex");

/** An entry goes to the Bin together with its picture, whose file is write-protected and no text. */
export const moveToBin: KillScenario = {
  async prepare(folder) {
    await fill(folder, { "characters/hero.md": hero, "images/hero.png": picture });
    // The mode is set once the file exists, and the harness carries it over into each fresh
    // folder.
    await chmod(join(folder, "images/hero.png"), 0o444);
  },
  // For the picture, the hash made from the placeholder text is overridden, and the content is
  // named by path instead. That source is also removed in this same list, so it must be copied
  // before it goes.
  operate: (folder) =>
    land(folder, [
      text(keptHero, null, hero),
      {
        ...text(".trash/one/hero.png", null, ""),
        proposedByteHash: pictureHash,
        opaqueSource: join(folder, "images/hero.png"),
      },
      text(binRecord, null, "removed"),
      removal("characters/hero.md", hero),
      { ...removal("images/hero.png", ""), currentByteHash: pictureHash, rawBytes: true },
    ]),
  recover: recoverInterruptedTransactions,
  // Only the entry's text is watched at each moment; the picture is checked when the recovered
  // folder is compared with the old and new states.
  alwaysHolds: async (folder) =>
    (await holds(folder, keptHero, hero)) || (await holds(folder, "characters/hero.md", hero)),
};

/**
 * A null before means that the file is to be created: text(binRecord, null, "removed") expects
 * ABSENT, while text(binRecord, "removed", "restored") expects the hash of the first text.
 */
function text(relativePath: string, before: string | null, after: string): PreparedWrite {
  return {
    relativePath,
    currentByteHash: before === null ? ABSENT : entryByteHash(before),
    proposedBytes: after,
    proposedByteHash: entryByteHash(after),
  };
}

/**
 * ABSENT as the proposed hash, together with the remove flag, tells this from a write that leaves
 * an empty file.
 */
function removal(relativePath: string, before: string): PreparedWrite {
  return {
    relativePath,
    currentByteHash: entryByteHash(before),
    proposedBytes: "",
    proposedByteHash: ABSENT,
    remove: true,
  };
}

async function land(folder: string, writes: PreparedWrite[]): Promise<void> {
  const landing = await commitPreparedWrites(folder, writes);
  if (landing.outcome !== "landed") throw new Error(JSON.stringify(landing));
}

async function fill(folder: string, files: Record<string, string | Uint8Array>): Promise<void> {
  for (const [path, content] of Object.entries(files)) {
    // Files may share a parent, as the two under .trash/one do; the recursive option accepts a
    // folder that already exists.
    await mkdir(dirname(join(folder, path)), { recursive: true });
    await writeFile(join(folder, path), content);
  }
}

async function holds(folder: string, path: string, content: string): Promise<boolean> {
  // A missing file reads as null, which equals no string, and a partly written one differs too, so
  // both give false.
  return (await readFile(join(folder, path), "utf8").catch(() => null)) === content;
}
