import { SETTINGS_FILE_PLACES, type SingletonFamily } from "../../../common/one-file.ts";
import type { SkippedFile, SyncProgress, SyncSummary } from "../../../common/sync/sync-results.ts";
import type { LoadedEntry } from "../../store/loaded-entry.ts";
import { HIDDEN_ENTRY } from "../../store/rules/visible-entries.ts";

export function syncSummaryText(summary: SyncSummary): string {
  const { pushed, pulled, deleted, conflicts, returned = 0, skipped = [] } = summary;
  const counts = [
    [pushed, "sent"],
    [pulled, "received"],
    [deleted, "removed here"],
    [conflicts.length - returned, "changed on both (this computer's copies are in the Bin)"],
    [returned, "removed here but changed elsewhere, and so back"],
  ] as const;
  const parts = counts
    .filter(([count]) => count > 0)
    .map(([count, words]) => `${count.toLocaleString("en-GB")} ${words}`);
  if (parts.length > 0) return `Synced: ${parts.join(", ")}.`;
  return skipped.length > 0 ? "Some files were left alone." : "Everything was already in step.";
}

export function progressText(progress: SyncProgress | null): string {
  if (progress === null) return "Comparing this world with your account’s copy…";
  if (progress.step === "saving") return "Putting what arrived into this world…";
  const { step, done, total } = progress;
  const count = `${done.toLocaleString("en-GB")} of ${total.toLocaleString("en-GB")}`;
  return `${step === "sending" ? "Sending" : "Receiving"} files: ${count}`;
}

export function keptCopiesText(kept: number): string {
  return kept === 1
    ? "This computer’s version of one file may be nowhere else, so a copy of it is in the Bin."
    : `This computer’s versions of ${kept} files may be nowhere else, so copies of them are in the Bin.`;
}

/** As the screens call what lies in these files. */
const SETTINGS: Readonly<Record<SingletonFamily, string>> = {
  variables: "Variables",
  "sim-presets": "Simulation presets",
  "event-types": "Event types",
  "relationship-types": "Relationship types",
  "active-calendar": "The calendar in use",
  "timeline-anchors": "Timeline anchors",
  "ignores:crossref": "Ignored warnings",
  "ignores:naming": "Ignored warnings",
  "ignores:lore-review": "Ignored warnings",
  "ignores:rule-integrity": "Ignored warnings",
  "pack-registry": "Packs in the making",
  "installed-packs": "Installed packs",
  "name-patterns": "Names for characters",
  "world-profile": "Type and genre",
  "imported-notes": "Imported notes",
};

/** What has a file of its own and is no entry. */
export interface NamedObjects {
  types: readonly NamedObject[];
  pickLists: readonly NamedObject[];
  calendars: readonly NamedObject[];
}
type NamedObject = Readonly<Record<"id" | "name", string>>;

function settingsName(path: string, { types, pickLists, calendars }: NamedObjects): string | undefined {
  const family = Object.entries(SETTINGS_FILE_PLACES).find(([, place]) => place === path)?.[0];
  if (family) return SETTINGS[family as SingletonFamily];
  const named = (kind: string, folder: string, objects: readonly NamedObject[]) => {
    const object = objects.find(({ id }) => path === `${folder}/${id}.yaml`);
    return object && `${kind} “${object.name}”`;
  };
  return (
    named("Entry type", "_schemas", types) ??
    named("Pick list", "_enums", pickLists) ??
    named("Calendar", "calendars", calendars)
  );
}

/** A picture goes by its path. */
export function syncedFileName(
  path: string,
  entries: readonly LoadedEntry[],
  hiddenPaths: readonly string[],
  objects: NamedObjects,
): string {
  if (hiddenPaths.includes(path)) return HIDDEN_ENTRY;
  const entry = entries.find(({ relativePath }) => relativePath === path);
  return entry?.entry.name || settingsName(path, objects) || path;
}

/** A file is named after its entry, and a reason may quote it: neither is shown of a hidden one. */
export function skippedFileText({ path, reason }: SkippedFile, hiddenPaths: readonly string[]): string {
  return hiddenPaths.includes(path) ? `${HIDDEN_ENTRY}: its file was left alone.` : reason;
}

export function failureText(message: string, hiddenPaths: readonly string[]): string {
  return hiddenPaths.reduce((text, path) => text.replaceAll(path, HIDDEN_ENTRY), message);
}
