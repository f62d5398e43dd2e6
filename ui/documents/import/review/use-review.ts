/*
 * Turns the state of an import's review into what its screen shows and does: the rows, the notices
 * and a function that carries the import out. The entries and notes give the earlier import, this
 * and the person's choices give the rows, and the rows give the plan. Each step is memoised on its
 * own inputs, so a changed choice makes new rows and a new plan but does not search for the
 * earlier import again.
 */
import { useDeferredValue, useMemo } from "react";

import type { SchemaFieldDef } from "../../../../common/schemas.ts";
import { dateForField } from "../../../editing/dates/typed-date.ts";
import { useCalendarsStore } from "../../../store/calendars-store.ts";
import { useEventTypesStore } from "../../../store/event-types-store.ts";
import { useSchemasStore } from "../../../store/schemas-store.ts";
import { useWorldStore } from "../../../store/world-store.ts";
import { land, type Review } from "../import-store.ts";
import { findEarlierImport } from "./earlier-import.ts";
import { importNotices } from "./import-notices.ts";
import { planImport } from "./plan-import.ts";
import { reviewRows } from "./review-rows.ts";

export function useReview({ label, parse, notes, guesses, choices, settings }: Review) {
  const entries = useWorldStore((state) => state.entries);
  const calendar = useCalendarsStore((state) => state.activeCalendar());
  const eventTypes = useEventTypesStore((state) => state.types);
  const schemas = useSchemasStore((state) => state.schemas);
  const earlier = useMemo(
    () => findEarlierImport({ label, parse }, entries, notes),
    [label, parse, entries, notes],
  );
  const rows = useMemo(
    () => reviewRows(parse, guesses, choices, settings, earlier),
    [parse, guesses, choices, settings, earlier],
  );
  const planNow = useMemo(() => {
    const dateIn = (text: string, field: SchemaFieldDef) => dateForField(text, field, calendar);
    return () => planImport(parse, rows, settings, { entries, schemas, dateIn, eventTypes });
  }, [parse, rows, settings, entries, schemas, calendar, eventTypes]);
  // Planning thousands of notes takes a moment, so the notices follow a tick rather than hold it up.
  const planLately = useDeferredValue(planNow);
  // Just after a change this may still be the plan of the former rows, while `rows` are already
  // the new ones.
  const plan = useMemo(() => planLately(), [planLately]);
  return {
    rows,
    schemas,
    notices: importNotices(parse, plan.counts),
    // When the deferred plan lags behind, the current rows are planned on the spot, so a quick
    // press after a change does not land the former choices.
    apply: () => void land(planLately === planNow ? plan : planNow()),
  };
}
