/** What the assistant reads from a world's folder for each question. None of it comes from the page. */
import { GREGORIAN_DEFINITION } from "../../../common/built-in-calendars.ts";
import type { CalendarDefinition } from "../../../common/calendars.ts";
import type { ParsedEntry } from "../../../common/entries.ts";
import type { SpoilerThreshold } from "../../../common/settings.ts";
import { listSchemasFromDisk } from "../../formats/entry-types/schema-store.ts";
import { listCalendars } from "../../schemas/calendars.ts";
import { getActiveCalendar } from "../../singletons/active-calendar.ts";
import { listPinned } from "../../singletons/pinned-context.ts";
import { type RetrievalEntry, toRetrievalEntry } from "../lore/retrieval-entry.ts";
import { loadShownEntries } from "../lore/shown-entries.ts";
import type { AssistantOptions } from "./ask-assistant.ts";
import { planRetrieval } from "./retrieval-planner.ts";
import { attachStatSummaries } from "./stat-summary.ts";

/** All from the one folder, so a question never meets the entries of a world that was opened after it. */
export async function worldContext(
  root: string,
  threshold: SpoilerThreshold = "all",
): Promise<Pick<AssistantOptions, "pinnedEntryIds" | "calendar" | "loadAllEntriesImpl">> {
  const [pinned, calendar] = await Promise.all([listPinned(root), activeCalendar(root)]);
  return {
    pinnedEntryIds: pinned.entries.map(({ entry_id }) => entry_id),
    calendar,
    async loadAllEntriesImpl() {
      // What it has read by then need not be read again.
      if (preparation?.root === root) await preparation.end;
      return loadEntries(root, threshold);
    },
  };
}

let preparation: { root: string; end: Promise<void> } | null = null;

/** For the time in which the first question is typed: it then waits no longer than the others. */
export async function prepareForQuestions(root: string, threshold: SpoilerThreshold): Promise<void> {
  if (preparation?.root === root) return;
  const mine = { root, end: Promise.resolve() };
  preparation = mine;
  mine.end = loadEntries(root, threshold)
    // The first plan of a world prepares the search of its names.
    .then((entries) => planRetrieval("", entries))
    .then(() => undefined)
    // The question meets the same, and tells the person.
    .catch(() => undefined)
    .finally(() => {
      if (preparation === mine) preparation = null;
    });
  await mine.end;
}

/** What the last question was given, by the list that it was made from. */
const prepared = new WeakMap<readonly ParsedEntry[], { types: string; entries: RetrievalEntry[] }>();

async function loadEntries(root: string, threshold: SpoilerThreshold): Promise<RetrievalEntry[]> {
  const [shown, schemas] = await Promise.all([loadShownEntries(root, threshold), listSchemasFromDisk(root)]);
  const types = JSON.stringify(schemas);
  const last = prepared.get(shown);
  if (last?.types === types) return last.entries;
  const entries = attachStatSummaries(shown.map(toRetrievalEntry), schemas);
  prepared.set(shown, { types, entries });
  return entries;
}

async function activeCalendar(root: string): Promise<CalendarDefinition> {
  try {
    const calendars = await listCalendars(root);
    const activeId = await getActiveCalendar(root, calendars);
    return calendars.find(({ id }) => id === activeId) ?? GREGORIAN_DEFINITION;
  } catch {
    // Damaged calendars must not stop a question that may name no date at all.
    return GREGORIAN_DEFINITION;
  }
}
