/*
 * Draws the Bin and passes each click on to `useBin`, which holds the search, the ticks, the
 * running action and its report. The hook's result goes whole into the table, so single rows and
 * the selection dock use the same restore and delete calls. While `busy` is set, the buttons that
 * would start another action are disabled. When an action ends, its report appears above the list,
 * with what came back, who was skipped and what failed in separate notices. The number of rows
 * drawn is the one piece of state kept here.
 */
import { useState } from "react";

import type { TrashItem } from "../../../common/bin.ts";
import { Button } from "../../widgets/button.tsx";
import { EmptyState } from "../../widgets/empty-state.tsx";
import { EntryTypeIcon } from "../../widgets/entry-type-icon.tsx";
import { IconButton } from "../../widgets/icon-button.tsx";
import { Icon } from "../../widgets/icon.tsx";
import { Page } from "../../widgets/page.tsx";
import { relativeTimeText } from "../../widgets/relative-time.ts";
import { RetryButton } from "../../widgets/retry-button.tsx";
import { RouteHero } from "../../widgets/route-hero.tsx";
import { SearchInput } from "../../widgets/search-input.tsx";
import { SelectionDock } from "../../widgets/selection-dock.tsx";
import { SeverityNotice } from "../../widgets/severity-notice.tsx";
import { Spinner } from "../../widgets/spinner.tsx";
import { Table } from "../../widgets/table.tsx";
import { TickBox } from "../../widgets/tick.tsx";
import { Toolbar } from "../../widgets/toolbar.tsx";
import { type BinRow, withoutClassSentence } from "./bin-rows.ts";
import { countOf, useBin, type BinReport } from "./use-bin.ts";
import { entryAddress } from "../../store/entry-address.ts";

/** More rows are drawn when they are asked for. */
const ROWS_AT_ONCE = 200;

/** Everything that was removed and can still come back. */
export function BinScreen() {
  const bin = useBin();
  // `total` counts the whole Bin and `rows` what the search leaves of it, so an empty Bin and a
  // search without a match get different messages. Things already read stay on screen during a new
  // reading or after a failed one; the spinner shows only while there is nothing to list and no
  // error.
  const { status, rows, total, chosen, busy, report } = bin;
  return (
    <Page data-testid="bin-screen">
      <RouteHero
        title="Bin"
        subtitle="What you removed, and can still bring back."
        actions={
          total > 0 && (
            <Button
              look="danger"
              disabled={busy !== null}
              onClick={() => void bin.emptyBin()}
              data-testid="bin-empty"
            >
              Empty the Bin…
            </Button>
          )
        }
      />
      {report && <Report {...report} />}
      {status === "error" && (
        <SeverityNotice severity="danger" live actions={<RetryButton onRetry={() => void bin.refresh()} />}>
          The Bin could not be read. {bin.error}
        </SeverityNotice>
      )}
      {total > 0 ? (
        <>
          <Toolbar
            label="The Bin"
            rows={[
              <SearchInput
                label="Search the Bin"
                placeholder={`Search ${countOf(total)}`}
                value={bin.search}
                onChange={bin.setSearch}
                data-testid="bin-search"
                key="search"
              />,
            ]}
          />
          {rows.length > 0 ? <BinTable {...bin} /> : <NothingFound onClear={() => bin.setSearch("")} />}
          {chosen.length > 0 && (
            <SelectionDock
              data-testid="bin-selection"
              actions={
                <>
                  <Button look="quiet" onClick={() => bin.tick(chosen, false)}>
                    Clear selection
                  </Button>
                  <Button
                    look="danger"
                    disabled={busy !== null}
                    onClick={() => void bin.deleteForGood(chosen.map(({ item }) => item))}
                  >
                    Delete permanently…
                  </Button>
                  <Button
                    busy={busy === "restoring"}
                    busyLabel="Restoring…"
                    onClick={() => void bin.restore(chosen.map(({ item }) => item))}
                    data-testid="bin-restore-selected"
                  >
                    Restore
                  </Button>
                </>
              }
            >
              {chosen.length} selected
            </SelectionDock>
          )}
        </>
      ) : status === "ready" ? (
        <EmptyState
          icon="trash-2"
          title="The Bin is empty"
          body="What you delete waits here until you empty the Bin, so you can always change your mind."
          data-testid="bin-nothing"
        />
      ) : (
        status !== "error" && <Spinner>Looking into the Bin…</Spinner>
      )}
    </Page>
  );
}

/**
 * Draws a part of the rows, yet “Select all” ticks all that the search found, drawn or not. With
 * 450 matches and 200 drawn, one click chooses 450, and the dock then says so.
 */
function BinTable({ rows, chosen, tick, busy, restore, deleteForGood }: ReturnType<typeof useBin>) {
  // Grows by one portion for each click: of 450 rows 200 are drawn and the button offers 200 more,
  // then 50, and at 600 it is gone. A search without a match unmounts the table, so the count
  // starts at 200 again afterwards.
  const [shown, setShown] = useState(ROWS_AT_ONCE);
  // A set, so that a row need not walk through the whole selection to learn whether it is ticked.
  const chosenKeys = new Set(chosen.map(({ key }) => key));
  return (
    <div className="hvk-bin">
      <Table<BinRow>
        label="What is in the Bin"
        rows={rows.slice(0, shown)}
        rowKey={({ key }) => key}
        data-testid="bin-table"
        columns={[
          {
            key: "name",
            head: (
              <TickBox
                aria-label="Select all"
                checked={chosen.length === rows.length}
                onChange={(isTicked) => tick(rows, isTicked)}
              >
                Name
              </TickBox>
            ),
            // The row goes in as a list of one, and `tick` leaves the ticks of other rows as they
            // are.
            cell: (row) => (
              <TickBox checked={chosenKeys.has(row.key)} onChange={(isTicked) => tick([row], isTicked)}>
                <RowName row={row} />
              </TickBox>
            ),
          },
          {
            key: "time",
            head: "Deleted",
            width: "0",
            // The attribute keeps the exact time, while the text says only how long ago it was.
            cell: ({ item }) => <time dateTime={item.trashedAt}>{relativeTimeText(item.trashedAt)}</time>,
          },
          {
            key: "actions",
            head: <span className="hvk-hidden">Actions</span>,
            width: "0",
            number: true,
            // Both buttons act on their own row, whatever is ticked, through the same calls as the
            // dock. Once the action has run, the hook clears the ticks of other rows too. A
            // restore starts at once; a deletion asks first, and a refusal there changes nothing.
            cell: ({ item }) => (
              <span className="hvk-bin-actions">
                <Button
                  size="small"
                  disabled={busy !== null}
                  aria-label={`Restore ${item.label}`}
                  onClick={() => void restore([item])}
                  data-testid="bin-restore"
                >
                  Restore
                </Button>
                <IconButton
                  small
                  icon="trash-2"
                  label={`Delete ${item.label} permanently…`}
                  disabled={busy !== null}
                  onClick={() => void deleteForGood([item])}
                  data-testid="bin-purge"
                />
              </span>
            ),
          },
        ]}
      />
      {rows.length > shown && (
        <div className="hvk-actions hvk-bin-more">
          <Button look="quiet" onClick={() => setShown(shown + ROWS_AT_ONCE)}>
            Show {Math.min(ROWS_AT_ONCE, rows.length - shown)} more
          </Button>
        </div>
      )}
    </div>
  );
}

/**
 * A row with an entry type gets the icon of that type; anything else falls back to the icon that
 * came with the row.
 */
function RowName({ row: { item, note, entryType, icon } }: { row: BinRow }) {
  return (
    <span className="hvk-bin-name">
      {entryType === undefined ? <Icon name={icon} /> : <EntryTypeIcon type={entryType} />}
      <span>
        <span className="hvk-bin-name__label">{item.label}</span>
        <span className="hvk-note">{note}</span>
      </span>
    </span>
  );
}

/**
 * Stands in for the table when the Bin has things but the search matches none. Clearing the search
 * brings the rows back without reading the Bin again.
 */
function NothingFound({ onClear }: { onClear: () => void }) {
  return (
    <div className="hvk-empty">
      <Icon name="search" size={22} />
      <h2 className="hvk-heading">Nothing in the Bin is called that</h2>
      <div className="hvk-actions">
        <Button onClick={onClear}>Show everything</Button>
      </div>
    </div>
  );
}

/** They come back beside the world, so that nothing in it is replaced. */
const isSyncCopy = ({ scope, kind }: TrashItem) => scope === "device" && kind === "entry";

/** Whoever closes that folder finds the copies on no screen. */
function placeOf({ files }: TrashItem): string {
  // Takes the first path with the role “file” and keeps its first three parts, so “a/b/c/d.md”
  // gives “a/b/c”. Without such a file the default makes the result an empty string instead of an
  // error.
  const [path = ""] = files.flatMap((file) => (file.role === "file" ? [file.path] : []));
  return path.split("/").slice(0, 3).join("/");
}

/**
 * Each of the three notices appears only if it has something to say, so a partly failed restore
 * shows success and problems together. A deletion that went through leaves all three lists empty,
 * and then no notice is drawn.
 */
function Report({ restored, skipped, problems }: BinReport) {
  const [first] = restored;
  // A link needs one clear target, so it is sought only when exactly one row came back. That row
  // must also be an entry itself: a row of another kind may hold an entry file and still gets no
  // link.
  const entry = restored.length === 1 ? first?.files.find((file) => file.role === "entry") : undefined;
  const copies = restored.find(isSyncCopy);
  return (
    <div className="hvk-bin-report">
      {first && (
        <SeverityNotice severity="ok" live data-testid="bin-restored">
          {restored.length === 1 ? `“${first.label}” is back.` : `${countOf(restored.length)} are back.`}{" "}
          {entry && first.kind === "entry" && <a href={`#${entryAddress(entry.id, entry.type)}`}>Open it</a>}
          {copies &&
            `The folder with your copies has been opened. In Tavro’s data folder it is ${placeOf(copies)}. What is in your world has not changed.`}
        </SeverityNotice>
      )}
      {skipped.length > 0 && (
        <SeverityNotice severity="warn" live>
          {withoutClassSentence(skipped)}
        </SeverityNotice>
      )}
      {problems.length > 0 && (
        <SeverityNotice severity="warn" live data-testid="bin-problems">
          {problems.map((problem) => (
            <p key={problem}>{problem}</p>
          ))}
        </SeverityNotice>
      )}
    </div>
  );
}
