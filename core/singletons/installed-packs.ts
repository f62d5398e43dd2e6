// Which packs a world holds, at which versions, and which of its entries came from them:
// `_config/installed-packs.yaml`. It changes only in the same save as the content that it speaks of.
//
// Rows that a change is not about are carried exactly as they were read, whatever a hand or a newer version put there.

import path from "node:path";
import { isDeepStrictEqual } from "node:util";

import { readPlainText } from "../base/plain-files.ts";
import type { SingletonAction } from "../../common/cross-family.ts";
import {
  type InstalledPackEntry,
  type InstalledPackRecord,
  isAboutEntry,
  namedEntriesOf,
  type NewFileName,
  trackedEntriesOf,
} from "../../common/packs/installed.ts";
import { isMapping, isText, shown } from "../../common/unknown-values.ts";
import { yamlCompat } from "../../common/yaml.ts";
import { mergeUnknownContentTrees } from "../formats/preserve-unknown-content.ts";
import { singletonLabel, singletonPath } from "../formats/singleton-keys.ts";
import { requireWritablePriorState, SingletonWriteRefused } from "../formats/singleton-write-gate.ts";

const FAMILY = "installed-packs";
export const INSTALLED_PACKS_FILE = "installed-packs.yaml";

export class PackAlreadyInstalled extends Error {
  override readonly name = "PackAlreadyInstalled";
  readonly installedVersion: string;

  constructor(installedVersion: string) {
    super(`this pack is already installed at version ${installedVersion}`);
    this.installedVersion = installedVersion;
  }
}

// ---- Reading -----------------------------------------------------------------------------------------------

/** For showing and for looking up; a file that cannot be read shows no packs. No save may rest on it. */
export async function readInstalledPacks(root: string): Promise<InstalledPackRecord[]> {
  const text = await readPlainText(path.join(root, singletonPath(FAMILY))).catch(() => "");
  return recordsAmong(parseInstalledPacksStrict(text) ?? []);
}

/** The packs, and the text that says so (null: there is no file). Throws for a file that cannot be read or understood. */
export async function requireInstalledPacks(
  root: string,
): Promise<{ installed: InstalledPackRecord[]; text: string | null }> {
  const file = path.join(root, singletonPath(FAMILY));
  const prior = await requireWritablePriorState(file, singletonLabel(FAMILY), parseInstalledPacksStrict);
  return prior.kind === "absent"
    ? { installed: [], text: null }
    : { installed: recordsAmong(prior.value), text: prior.bytes };
}

/** The rows as they stand. Null says that nobody can tell what is installed, never that nothing is. */
export function parseInstalledPacksStrict(text: string): unknown[] | null {
  let document: unknown;
  try {
    document = yamlCompat.load(text) ?? {};
  } catch {
    return null;
  }
  if (!isMapping(document)) return null;
  const { installed = [] } = document;
  return Array.isArray(installed) ? installed : null;
}

/** Of a row, no more is proved than that it names a pack. */
function isRecord(row: unknown): row is InstalledPackRecord {
  return isMapping(row) && isText(row["pack_uid"]);
}

export function recordsAmong(rows: readonly unknown[]): InstalledPackRecord[] {
  return rows.filter(isRecord);
}

// ---- Changing ----------------------------------------------------------------------------------------------

/** The new text of the file; null when nothing changes. Refuses by throwing. */
export function planInstalledPacksAction(prior: string | null, action: SingletonAction): string | null {
  const { renameEntry, followedAfter, replace, remove, add } = action;
  if (isMapping(renameEntry)) {
    const { type, from, to, object_uid } = renameEntry;
    if (isText(type) && isText(from) && isText(to)) {
      const renamed = { type, from, to, ...((isText(object_uid) || object_uid === null) && { object_uid }) };
      return planInstalledPacksRenameEntry(prior, renamed, followedAfter as FollowedAfter);
    }
  }
  if (isRecord(replace)) return planInstalledPacksReplace(prior, replace);
  if (isText(remove)) return planInstalledPacksRemove(prior, remove);
  if (isRecord(add)) return planInstalledPacksAdd(prior, add);
  throw refusal("the change does not say what it does");
}

export function planInstalledPacksAdd(prior: string | null, record: InstalledPackRecord): string {
  const rows = rowsOf(prior ?? "");
  const existing = recordsAmong(rows).find(({ pack_uid }) => pack_uid === record.pack_uid);
  if (existing) throw new PackAlreadyInstalled(shown(existing.installed_version));
  return textWith([...rows, record], prior);
}

export function planInstalledPacksReplace(prior: string | null, record: InstalledPackRecord): string {
  const rows = rowsOf(prior);
  const index = rows.findIndex((row) => isRecord(row) && row.pack_uid === record.pack_uid);
  if (index < 0)
    throw refusal(`${record.pack_uid} is not installed in this world, so there is no row to update`);
  return textWith(rows.with(index, record), prior);
}

export function planInstalledPacksRemove(prior: string | null, packUid: string): string {
  const rows = rowsOf(prior);
  const others = rows.filter((row) => !isRecord(row) || row.pack_uid !== packUid);
  if (others.length < rows.length) return textWith(others, prior);
  throw refusal(`${packUid} is not installed in this world, so there is no row to remove`);
}

/**
 * One text of two copies that went on separately since `before`. What either of them installed, updated or removed since
 * then counts; where both changed the same pack, theirs does. Null when one of the three cannot be read.
 */
export function mergeInstalledPacks(before: string, ours: string, theirs: string): string | null {
  const [old, own, other] = [before, ours, theirs].map(parseInstalledPacksStrict);
  if (!old || !own || !other) return null;
  const rowOf = (rows: readonly unknown[], packUid: string) =>
    recordsAmong(rows).find(({ pack_uid }) => pack_uid === packUid);
  const isAsBefore = ({ pack_uid: uid }: InstalledPackRecord) =>
    isDeepStrictEqual(rowOf(other, uid), rowOf(old, uid));
  const kept = other.flatMap((row) =>
    isRecord(row) && isAsBefore(row) ? (rowOf(own, row.pack_uid) ?? []) : [row],
  );
  const added = recordsAmong(own).filter((row) => !rowOf(other, row.pack_uid) && isAsBefore(row));
  const merged = [...kept, ...added];
  return isDeepStrictEqual(merged, other) ? theirs : textWith(merged, theirs);
}

/** The fingerprint of an entry that the same save writes new names into; undefined for any other. */
export type FollowedAfter = ((entry: InstalledPackEntry) => string | undefined) | undefined;

export function planInstalledPacksRenameEntry(
  prior: string | null,
  renamed: NewFileName,
  followedAfter: FollowedAfter,
): string | null {
  if (prior === null) return null;
  const rows = rowsOf(prior);
  const records = recordsAmong(rows);
  let isChanged = false;
  for (const entry of records.flatMap(namedEntriesOf)) {
    if (!isAboutEntry(entry, renamed)) continue;
    entry.installed_as ??= renamed.from;
    entry.entry_id = renamed.to;
    isChanged = true;
  }
  for (const entry of records.flatMap(trackedEntriesOf)) {
    const followed = followedAfter?.(entry);
    if (followed === undefined) continue;
    entry.followed = followed;
    isChanged = true;
  }
  return isChanged ? textWith(rows, prior) : null;
}

function rowsOf(prior: string | null): unknown[] {
  const rows = prior === null ? null : parseInstalledPacksStrict(prior);
  if (rows) return rows;
  throw refusal("the installed-packs registry could not be read as a list, so it is never rewritten over");
}

/** With whatever else stood at the top of the prior text. */
function textWith(installed: readonly unknown[], prior: string | null): string {
  const document = yamlCompat.load(prior ?? "");
  let tree: object = { installed };
  if (isMapping(document)) {
    const merged = mergeUnknownContentTrees(document, tree, { installed: document["installed"] ?? [] }, []);
    if (!merged.ok) throw refusal(merged.reason);
    tree = merged.tree;
  }
  return yamlCompat.dump(tree, { lineWidth: 100, noRefs: true });
}

function refusal(why: string): SingletonWriteRefused {
  return new SingletonWriteRefused(singletonLabel(FAMILY), INSTALLED_PACKS_FILE, why);
}
