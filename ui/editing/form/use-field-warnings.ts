import { useDeferredValue, useMemo } from "react";

import type { Schema } from "../../../common/schemas.ts";
import { useCalendarsStore } from "../../store/calendars-store.ts";
import type { LoadedEntry } from "../../store/loaded-entry.ts";
import { validateEntry } from "../../store/rules/validate-entry.ts";
import { useLoaded } from "../../store/world-data.ts";
import { useWorldStore } from "../../store/world-store.ts";
import type { EntryEditController } from "./edit-controller.ts";
import { useEditState } from "./use-edit-controller.ts";

/** What the rules say about the draft: one message a field. It follows a moment behind what is typed. */
export function useFieldWarnings(
  controller: EntryEditController,
  schema: Schema,
): ReadonlyMap<string, string> {
  useLoaded(useCalendarsStore);
  const calendar = useCalendarsStore((state) => state.activeCalendar());
  const entries = useWorldStore((world) => world.entries);
  const draft = useDeferredValue(useEditState(controller, (state) => state.draft));
  const idToType = useMemo(() => typesById(entries, controller), [entries, controller]);
  const knownIds = useMemo(() => new Set(idToType.keys()), [idToType]);
  return useMemo(() => {
    const findings = validateEntry(draft, {
      schema,
      idToType,
      knownIds,
      ...(calendar && { calendar }),
    });
    // The first finding of a field is the one to begin with.
    return new Map(findings.toReversed().map(({ field, message }) => [field, message]));
  }, [draft, schema, idToType, knownIds, calendar]);
}

function typesById(
  entries: readonly LoadedEntry[],
  { id, type }: Pick<EntryEditController, "id" | "type">,
): ReadonlyMap<string, string> {
  const types = new Map(entries.map((row) => [row.entry.id, row.type]));
  return types.set(id, type);
}
