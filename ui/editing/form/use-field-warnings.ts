/*
 * Checks the draft of an open form against its schema and hands back a map from field to message.
 * The draft is read through `useEditState` and deferred, so typing is drawn before the rules run,
 * and `useMemo` repeats the check only when one of its inputs has changed.
 */
import { useDeferredValue, useMemo } from "react";

import type { Schema } from "../../../common/schemas.ts";
import { useCalendarsStore } from "../../store/calendars-store.ts";
import { entryIndexOf } from "../../store/entry-index.ts";
import { validateEntry } from "../../store/rules/validate-entry.ts";
import { withHiddenUnnamed } from "../../store/rules/visible-entries.ts";
import { useReader } from "../../store/use-visible-entries.ts";
import { useLoaded } from "../../store/world-data.ts";
import type { EntryEditController } from "./edit-controller.ts";
import { useEditState } from "./use-edit-controller.ts";

/** What the rules say about the draft: one message a field. It follows a moment behind what is typed. */
export function useFieldWarnings(
  controller: EntryEditController,
  schema: Schema,
): ReadonlyMap<string, string> {
  useLoaded(useCalendarsStore);
  const calendar = useCalendarsStore((state) => state.activeCalendar());
  const { entries, threshold } = useReader();
  const draft = useDeferredValue(useEditState(controller, (state) => state.draft));
  return useMemo(() => {
    const { byId } = entryIndexOf(entries);
    // The edited entry counts as known under its own type even where the index has no row for its
    // id. Other entries can share that id, so their types follow.
    const typesOf = (id: string) => [
      ...(id === controller.id ? [controller.type] : []),
      ...(byId.get(id) ?? []).map(({ type }) => type),
    ];
    const findings = validateEntry(draft, {
      schema,
      idToType: { get: typesOf },
      knownIds: { has: (id) => typesOf(id).length > 0 },
      ...(calendar && { calendar }),
    });
    // The first finding of a field is the one to begin with.
    const shown = (message: string) => withHiddenUnnamed(message, { entries, threshold });
    // A `Map` keeps the last value set for a key. Findings A and B of one field go in as B, then
    // A, and A stays.
    return new Map(findings.toReversed().map(({ field, message }) => [field, shown(message)]));
  }, [draft, schema, entries, threshold, controller, calendar]);
}
