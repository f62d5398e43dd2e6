/** What the assistant reads from a world's folder for each question. None of it comes from the page. */
import { GREGORIAN_DEFINITION } from "../../../common/built-in-calendars.ts";
import type { CalendarDefinition } from "../../../common/calendars.ts";
import type { SpoilerThreshold } from "../../../common/settings.ts";
import { listSchemasFromDisk } from "../../formats/entry-types/schema-store.ts";
import { listCalendars } from "../../schemas/calendars.ts";
import { getActiveCalendar } from "../../singletons/active-calendar.ts";
import { listPinned } from "../../singletons/pinned-context.ts";
import { type RetrievalEntry, toRetrievalEntry } from "../lore/retrieval-entry.ts";
import { loadShownEntries } from "../lore/shown-entries.ts";
import type { AssistantOptions } from "./ask-assistant.ts";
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
    loadAllEntriesImpl: () => loadEntries(root, threshold),
  };
}

async function loadEntries(root: string, threshold: SpoilerThreshold): Promise<RetrievalEntry[]> {
  const [entries, schemas] = await Promise.all([
    loadShownEntries(root, threshold),
    listSchemasFromDisk(root),
  ]);
  return attachStatSummaries(entries.map(toRetrievalEntry), schemas);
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
