/*
 * Shows a list for switching the world's calendar, or a note with a link when there is nothing to
 * choose between. The chosen id goes to `onChoose`, and the list itself shows whatever `activeId`
 * the parent passes back. A failure is turned into a message under the list, and the calendars are
 * then loaded again.
 */
import { useState } from "react";

import { withReason } from "../../../common/display-words.ts";
import type { CalendarDefinition } from "../../../common/calendars.ts";
import { useCalendarsStore } from "../../store/calendars-store.ts";
import { settingsRefusal } from "../../store/singleton-reads.ts";
import { Select } from "../../widgets/select.tsx";

export interface ActiveCalendarSwitcherProps {
  calendars: readonly Pick<CalendarDefinition, "id" | "name">[];
  activeId: string | null;
  /** May fail; the reason is then shown. */
  onChoose: (id: string) => Promise<void>;
  "data-testid"?: string | undefined;
}

/** Chooses the calendar in which the whole world reads and writes its dates. */
export function ActiveCalendarSwitcher(props: ActiveCalendarSwitcherProps) {
  const { calendars, activeId, onChoose, "data-testid": testId } = props;
  const [problem, setProblem] = useState<string | null>(null);

  // Holds for an empty list too. It stands below the state hook, since hooks must run in the same
  // order in every render.
  if (calendars.length < 2) {
    return (
      <p className="hvk-note" data-testid={testId}>
        This world has only one calendar. <a href="#/calendars">Add or edit calendars</a>
      </p>
    );
  }
  const choose = async (id: string) => {
    // An old message must not stand beside a new attempt that succeeds.
    setProblem(null);
    try {
      await onChoose(id);
    } catch (error) {
      setProblem(withReason("Tavro could not switch calendar:", settingsRefusal(error)));
      // Another program may have chosen one; the next choice is made over that.
      await useCalendarsStore.getState().refresh();
    }
  };
  // A sorted copy, because the array belongs to the parent.
  const byName = calendars.toSorted((one, other) => one.name.localeCompare(other.name));
  return (
    <div data-testid={testId}>
      <label className="hvk-calendar-switcher hvk-note">
        Active calendar:
        <Select
          value={activeId ?? ""}
          onChange={(id) => void choose(id)}
          options={byName.map(({ id, name }) => ({ value: id, label: name }))}
        />
      </label>
      {problem && (
        <p className="hvk-field__warning hvk-field__warning--error" role="alert">
          {problem}
        </p>
      )}
    </div>
  );
}
