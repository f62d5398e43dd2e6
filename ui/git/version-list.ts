/** The versions of an entry as its history lists them: by day, each with one sentence and the names it was given. */
import type { FileHistoryVersion, NamedDraft } from "../../common/git.ts";
import { HIDDEN_ENTRY } from "../store/rules/visible-entries.ts";

export interface ListedVersion extends FileHistoryVersion {
  /** The time of the day. */
  time: string;
  sentence: string;
  /**
   * Empty for most commits; one commit may carry several names.
   */
  draftNames: readonly string[];
}

export interface HistoryDay {
  label: string;
  versions: readonly ListedVersion[];
}

const TIME = new Intl.DateTimeFormat("en-GB", { hour: "2-digit", minute: "2-digit" });
const DAY = new Intl.DateTimeFormat("en-GB", { weekday: "long", day: "numeric", month: "long" });
const DAY_OF_OTHER_YEAR = new Intl.DateTimeFormat("en-GB", {
  day: "numeric",
  month: "long",
  year: "numeric",
});

/** How other entries may be named to this reader. */
export interface NamedOthers {
  /**
   * Must already respect what the reader may see, as its result goes into the sentence unchanged.
   */
  nameOf: (id: string) => string;
  namesHidden: (message: string) => boolean;
}

/**
 * Expects the versions in order of time, since it groups neighbours. With now at 2 January 2026,
 * commits of 2 January, 1 January and 31 December give "Today", "Yesterday" and "31 December
 * 2025".
 */
export function historyDays(
  versions: readonly FileHistoryVersion[],
  drafts: readonly NamedDraft[],
  others: NamedOthers,
  now = new Date(),
): HistoryDay[] {
  const days: { label: string; versions: ListedVersion[] }[] = [];
  for (const version of versions) {
    const label = dayLabel(new Date(version.date), now);
    const draftNames = drafts.filter(({ commit }) => commit === version.hash).map(({ name }) => name);
    const listed = {
      ...version,
      time: TIME.format(new Date(version.date)),
      sentence: versionSentence(version, others),
      draftNames,
    };
    // Compared with the last day alone, so a day that came back later in the list would get a
    // second heading.
    const day = days.at(-1);
    if (day?.label === label) day.versions.push(listed);
    else days.push({ label, versions: [listed] });
  }
  return days;
}

/** When a version was made, for a sentence: "Tuesday 22 December, 14:05". */
export function versionTime(date: string, now = new Date()): string {
  return `${writtenDay(new Date(date), now)}, ${TIME.format(new Date(date))}`;
}

function dayLabel(date: Date, now: Date): string {
  const yesterday = new Date(now);
  // On the first of a month this sets day 0, which Date turns into the last day of the month
  // before.
  yesterday.setDate(now.getDate() - 1);
  if (date.toDateString() === now.toDateString()) return "Today";
  if (date.toDateString() === yesterday.toDateString()) return "Yesterday";
  return writtenDay(date, now);
}

function writtenDay(date: Date, now: Date): string {
  return (date.getFullYear() === now.getFullYear() ? DAY : DAY_OF_OTHER_YEAR).format(date);
}

/** Messages of the application's own commits name files; a reader knows entries. */
function versionSentence(
  { message, path }: FileHistoryVersion,
  { nameOf, namesHidden }: NamedOthers,
): string {
  // Taken from the path at that commit, so "Create port" on places/port.md reads as "Created" even
  // if the file is called harbour now.
  const ownId = path.slice(path.lastIndexOf("/") + 1).replace(/\.md$/, "");
  // Both patterns are anchored and allow no spaces in an id, so "Update the harbour scene" falls
  // through and is shown as written.
  const saved = /^(Update|Create) (\S+)$/.exec(message);
  if (saved) {
    const [, action, id = ""] = saved;
    if (id !== ownId) return `Changed together with ${nameOf(id)}`;
    return action === "Create" ? "Created" : "Edited";
  }
  // In "Change file name place port → harbour" the word "place" is skipped, from is "port" and to
  // is "harbour".
  const renamed = /^Change file name \S+ (\S+) → (\S+)$/.exec(message);
  if (renamed) {
    const [, from, to = ""] = renamed;
    return to === ownId ? `File name changed from ${from}` : `${nameOf(to)} got another file name`;
  }
  if (message.startsWith("Draft: ")) return "Kept as a draft";
  // One hidden name replaces the whole message, since the rest of it could tell what happened.
  return namesHidden(message) ? `Changed together with: ${HIDDEN_ENTRY}` : message;
}
