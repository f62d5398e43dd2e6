/*
 * Lists the calendars of the world with their eras, months and length of week, marks the active
 * one and links each to its own page. What is shown follows from the status of the calendars store
 * and the length of its list, and choosing or reading again goes back through that store. The
 * switcher for the active calendar appears from two calendars on, since with one there is nothing
 * to choose.
 */
import { useNavigate } from "react-router";

import { useCalendarsStore } from "../../store/calendars-store.ts";
import { useReadAnew } from "../../store/world-data.ts";
import { Button } from "../../widgets/button.tsx";
import { Chip } from "../../widgets/chip.tsx";
import { Icon } from "../../widgets/icon.tsx";
import { Page } from "../../widgets/page.tsx";
import { RetryButton } from "../../widgets/retry-button.tsx";
import { RouteHero } from "../../widgets/route-hero.tsx";
import { SeverityNotice } from "../../widgets/severity-notice.tsx";
import { Skeleton } from "../../widgets/skeleton.tsx";
import { Table } from "../../widgets/table.tsx";
import { ActiveCalendarSwitcher } from "../../editing/dates/active-calendar-switcher.tsx";

/** All calendars of the world, and which of them its dates are written in. */
export function CalendarsScreen() {
  const navigate = useNavigate();
  useReadAnew(useCalendarsStore);
  // An empty list has three meanings, told apart by `status`: "ready" means the world has no
  // calendar of its own, "idle" and "loading" show a skeleton, and "error" leaves just the notice.
  // The table looks at the list alone, so calendars already held stay in view during another read
  // or after a failed one.
  const { status, error, calendars, activeCalendarId: activeId, chooseActive, refresh } = useCalendarsStore();
  return (
    <Page narrow className="hvk-calendar-editor">
      <RouteHero
        eyebrow="Calendar"
        title="Calendars"
        subtitle="Every date of this world is read and written in its active calendar. A date that was written in another one stays as it is."
        actions={
          <Button look="primary" onClick={() => void navigate("/new-calendar")}>
            <Icon name="plus" size={15} />
            New calendar
          </Button>
        }
      />
      {status === "error" && (
        <SeverityNotice severity="danger" actions={<RetryButton onRetry={refresh} />}>
          The calendars could not be read. {error}
        </SeverityNotice>
      )}
      {calendars.length === 0 && status === "ready" && (
        <p className="hvk-text">
          This world has no calendar of its own. Its dates are read in the Gregorian one.
        </p>
      )}
      {calendars.length === 0 && (status === "idle" || status === "loading") && (
        <Skeleton widths={[60, 40]} />
      )}
      {calendars.length > 1 && (
        <ActiveCalendarSwitcher calendars={calendars} activeId={activeId} onChoose={chooseActive} />
      )}
      {calendars.length > 0 && (
        <Table
          label="Calendars"
          rows={calendars}
          rowKey={({ id }) => id}
          columns={[
            {
              key: "name",
              head: "Name",
              // The id becomes one segment of the route, so a slash or a space in it has to be
              // encoded or the link would lead elsewhere.
              cell: ({ id, name }) => (
                <>
                  <a className="hvk-quiet-link" href={`#/calendars/${encodeURIComponent(id)}`}>
                    {name}
                  </a>{" "}
                  {id === activeId && <Chip tone="ok">Active</Chip>}
                </>
              ),
            },
            {
              key: "eras",
              head: "Eras",
              // The era that counts forward comes first: the Gregorian calendar reads "AD, BC".
              cell: ({ era_markers }) => `${era_markers.positive}, ${era_markers.negative}`,
            },
            { key: "months", head: "Months", number: true, cell: ({ months }) => months.length },
            { key: "week", head: "Days a week", number: true, cell: ({ weekdays }) => weekdays.length },
          ]}
        />
      )}
    </Page>
  );
}
