import { useCalendarMath } from "../../editing/dates/use-calendar-math.ts";
import { organisationWindow } from "../../store/rules/faction-timeline.ts";
import { periodText } from "../../views/trees/organisation-dialogs.tsx";
import { Chip } from "../../widgets/chip.tsx";

/** Two stored dates as a stretch of time, marked where the world's calendar cannot read one. */
export function Period({ start, end }: { start: unknown; end: unknown }) {
  const { calendar } = useCalendarMath();
  const { unreadable } = organisationWindow(start, end, calendar);
  return (
    <>
      <span className="hvk-note">{periodText(start, end, calendar)}</span>
      {unreadable.length > 0 && <Chip tone="warn">date not understood</Chip>}
    </>
  );
}
