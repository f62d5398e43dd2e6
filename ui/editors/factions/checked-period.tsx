import { useCalendarMath } from "../../editing/dates/use-calendar-math.ts";
import { organisationWindow } from "../../store/rules/faction-timeline.ts";
import { Period } from "../../views/trees/organisation-dialogs.tsx";
import { Chip } from "../../widgets/chip.tsx";

/** For a form: a date that the world's calendar cannot read is marked. */
export function CheckedPeriod({ start, end }: { start: unknown; end: unknown }) {
  const { unreadable } = organisationWindow(start, end, useCalendarMath().calendar);
  return (
    <>
      <span className="hvk-note">
        <Period start={start} end={end} />
      </span>
      {unreadable.length > 0 && <Chip tone="warn">date not understood</Chip>}
    </>
  );
}
