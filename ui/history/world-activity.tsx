/*
 * Draws the activity screen: a hero above a table of changes, with an export button. WorldActivity
 * takes the data from useWorldActivity and first deals with the answers that have no table: not
 * read yet, unreadable, no history, and no changes. The export runs apart from the reading, with
 * its own busy flag and notice, so the table stays in view while a file is saved.
 */
import { counted } from "../../common/display-words.ts";
import { localDateTime, type WorldActivityRow } from "../../common/history/history.ts";
import { useSpoilerThreshold } from "../store/use-visible-entries.ts";
import { Button } from "../widgets/button.tsx";
import { EmptyState } from "../widgets/empty-state.tsx";
import { Page } from "../widgets/page.tsx";
import { RouteHero } from "../widgets/route-hero.tsx";
import { SeverityNotice } from "../widgets/severity-notice.tsx";
import { ShowInFolder } from "../widgets/show-in-folder.tsx";
import { Spinner } from "../widgets/spinner.tsx";
import { Table, type TableColumn } from "../widgets/table.tsx";
import { useActivityExport, useWorldActivity } from "./use-world-activity.ts";

export function ActivityScreen() {
  return (
    <Page>
      <RouteHero eyebrow="World history" title="Activity" subtitle="Every change, the newest first." />
      <WorldActivity />
    </Page>
  );
}

/** A pack brings hundreds in one change; the exported file names them all. */
const OBJECTS_SHOWN = 6;

/**
 * A row with its number in the whole history, which serves as its key in the table.
 */
type Row = WorldActivityRow & { place: number };

const columns: readonly TableColumn<Row>[] = [
  {
    key: "when",
    head: "When",
    width: "10.5rem",
    cell: ({ when }) => <time dateTime={when}>{localDateTime(when)}</time>,
  },
  { key: "who", head: "Who", width: "20%", cell: ({ who }) => who },
  { key: "action", head: "Action", width: "25%", cell: ({ action }) => action },
  {
    key: "objects",
    head: "Object",
    // Nine objects show the first six and then "; and 3 more". With exactly six, others is 0 and
    // nothing is added; with fewer it is negative, which is why the test is for more than 0.
    cell: ({ objects }) => {
      const others = objects.length - OBJECTS_SHOWN;
      return objects.slice(0, OBJECTS_SHOWN).join("; ") + (others > 0 ? `; and ${others} more` : "");
    },
  },
];

/** What was done in the open world since its history was turned on. */
export function WorldActivity() {
  const activity = useWorldActivity();
  const { isSaving, notice, save } = useActivityExport();
  // Any threshold but "all" counts as filtered, and the note above the table then says that names
  // are left out.
  const isFiltered = useSpoilerThreshold() !== "all";
  // These returns come after all the hooks and narrow the type step by step: rows and total can be
  // read once the other outcomes are gone.
  if (!activity) return <Spinner>Reading the history…</Spinner>;
  if (activity.outcome === "unreadable") {
    return (
      <SeverityNotice severity="danger">The history could not be read. {activity.detail}</SeverityNotice>
    );
  }
  if (activity.outcome === "no-history") {
    const body = (
      <>
        You can turn it on in <a href="#/settings?topic=world">this world’s settings</a>.
      </>
    );
    return <EmptyState icon="history" title="World history is off" body={body} />;
  }
  const { rows, total } = activity;
  if (total === 0) {
    return (
      <EmptyState icon="history" title="No changes yet" body="From now on, every save is listed here." />
    );
  }
  // The rows may be just the latest part of the history, and the note then gives both numbers.
  // Places count down from the total: with 120 changes and 100 rows they run from 120 to 21. After
  // one more change the total is 121 and the row that was first is now second, so it keeps 120 and
  // React keeps its key. This relies on the rows coming newest first.
  return (
    <div className="history-stack history-activity hvk-folds">
      <div className="history-activity__tools">
        <p className="hvk-note">
          {rows.length < total && `The latest ${rows.length} of `}
          {counted(total, "change")}
          {isFiltered &&
            ". The spoiler filter is on: hidden and deleted entries are not named, here or in the export."}
        </p>
        <Button icon="download" busy={isSaving} onClick={() => void save()} data-testid="activity-export">
          Export as CSV…
        </Button>
      </div>
      {notice && (
        <SeverityNotice
          severity={notice.tone === "done" ? "ok" : "danger"}
          live
          actions={notice.path && <ShowInFolder path={notice.path} />}
          data-testid="activity-export-notice"
        >
          {notice.message}
        </SeverityNotice>
      )}
      <Table
        label="Activity"
        long
        columns={columns}
        rows={rows.map((row, index) => ({ ...row, place: total - index }))}
        rowKey={({ place }) => String(place)}
        data-testid="activity-table"
      />
    </div>
  );
}
