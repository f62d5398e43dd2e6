/*
 * Two scenarios for the kill harness, each running a migration over a small world written from a
 * fixed table of files. An unsuccessful result is thrown as an error, and after a death the same
 * landing recovery is run for both. Operating and recovering both end by deleting what the
 * migration leaves beside the world, so that the folder compared afterwards holds the world's own
 * files.
 */
import { mkdir, readdir, readFile, rm, writeFile } from "node:fs/promises";
import { dirname, join } from "node:path";

import { recoverInterruptedTransactions } from "../../core/disk/landing-recovery.ts";
import {
  BACKUP_PREFIX as FACTION_BACKUP_PREFIX,
  runFactionOrganisationMigration,
} from "../../core/identity/faction-migration.ts";
import { BACKUP_PREFIX, runEntryIdentityMigration } from "../../core/identity/identity-migration.ts";
import { preflightEntryIdentityMigration } from "../../core/identity/identity-preflight.ts";
import type { KillScenario } from "./kill-at-every-step.ts";

/**
 * The latin1 encoding turns \xe9 into a lone byte that is not valid UTF-8, so decoding ash.md to
 * text and writing it back would alter it. Hence buffers, compared byte for byte.
 */
const files: Record<string, Buffer> = {
  "_world/world.yaml": Buffer.from("world_uid: 3f0c8c1e-5d0b-4a0a-9d53-0f6f4f1f6a10\nmanifest_version: 1\n"),
  "characters/ash.md": Buffer.from("---\nid: ash\nname: caf\xe9\n---\nAsh.", "latin1"),
  "relationships/one.yaml": Buffer.from("id: one\r\n"),
};
const folders = { characters: "character" };
const locations = { getWorldLocation: () => Promise.resolve(undefined) };

/** The copies in the backup are no part of the world, whose old and new state are compared. */
async function removeBackups(folder: string): Promise<void> {
  const names = (await readdir(folder)).filter((name) => name.startsWith(BACKUP_PREFIX));
  for (const name of names) await rm(join(folder, name), { recursive: true });
}

export const giveIdentities: KillScenario = {
  async prepare(folder) {
    for (const [path, content] of Object.entries(files)) {
      await mkdir(dirname(join(folder, path)), { recursive: true });
      await writeFile(join(folder, path), content);
    }
  },
  async operate(folder) {
    // The run takes the fingerprint of the plan, so the preflight comes first, over the same
    // folder, folders and locations.
    const { planFingerprint } = await preflightEntryIdentityMigration(folder, folders, locations);
    const result = await runEntryIdentityMigration(folder, folders, planFingerprint, { locations });
    // Without the throw, the harness would take an unfinished folder for the new state.
    if (!result.markerAdvanced) throw new Error(result.message);
    await removeBackups(folder);
  },
  async recover(folder) {
    await recoverInterruptedTransactions(folder);
    await removeBackups(folder);
  },
  /** Whatever has changed has its exact copy in the backup, until the scenario itself removes that. */
  async alwaysHolds(folder) {
    const backup = (await readdir(folder)).find((name) => name.startsWith(BACKUP_PREFIX));
    // A missing or unreadable file counts as changed: the read gives null, and the result falls
    // back to false.
    const isAsBefore = async (base: string, path: string) =>
      (await readFile(join(base, path)).catch(() => null))?.equals(files[path]!) ?? false;
    const changed: string[] = [];
    for (const path of Object.keys(files)) if (!(await isAsBefore(folder, path))) changed.push(path);
    // All of them changed: the run is over, and the backup may be half removed.
    if (changed.length === 0 || changed.length === Object.keys(files).length) return true;
    // If only ash.md differs, the backup must hold its original bytes; with no backup folder at
    // all the promise is broken.
    for (const path of changed) if (!backup || !(await isAsBefore(join(folder, backup), path))) return false;
    return true;
  },
};

/**
 * Ash's membership stands on both sides, while oak's stands only in oak's own file: the guild does
 * not list it.
 */
const memberships: Record<string, string> = {
  "factions/guild.md": "---\nid: guild\nmembers:\n  - {character: '[[ash]]', role: Cook}\n---\n",
  "characters/ash.md": "---\nid: ash\nfaction_memberships:\n  - {faction: '[[guild]]', role: Cook}\n---\n",
  "characters/oak.md": "---\nid: oak\nfaction_memberships:\n  - {faction: '[[guild]]', role: Guard}\n---\n",
};

/** The backup, the report and the marker come from the run alone; a recovery does not make up for them. */
async function removeWhatRunsLeave(folder: string): Promise<void> {
  for (const name of await readdir(folder)) {
    // None of the prepared files lies under _world, so here the whole folder can go, unlike in the
    // scenario above, whose world.yaml is there.
    if (name === "_world" || name.startsWith(FACTION_BACKUP_PREFIX)) {
      await rm(join(folder, name), { recursive: true });
    }
  }
}

export const migrateFactions: KillScenario = {
  async prepare(folder) {
    for (const [path, content] of Object.entries(memberships)) {
      await mkdir(dirname(join(folder, path)), { recursive: true });
      await writeFile(join(folder, path), content);
    }
  },
  async operate(folder) {
    const result = await runFactionOrganisationMigration(folder, {
      factions: "faction",
      characters: "character",
    });
    if (!result.ok) throw new Error(result.message);
    await removeWhatRunsLeave(folder);
  },
  async recover(folder) {
    await recoverInterruptedTransactions(folder);
    await removeWhatRunsLeave(folder);
  },
  /** Each run mints ids of its own. */
  async summarise(folder) {
    const guild = join(folder, "factions/guild.md");
    // An ending such as _0a1b2c is cut from the guild file. Otherwise two completed runs would
    // differ in their digests and count as a mixture.
    await writeFile(guild, (await readFile(guild, "utf8")).replaceAll(/_[0-9a-f]{6}\b/g, ""));
  },
};
