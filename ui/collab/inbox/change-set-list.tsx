/*
 * Draws the pane of change sets: search, filters, rows and, at the foot, what can be done with the
 * ticked ones. It keeps no selection of its own: search text, filter, ticks and the open set live
 * in the model, and the controls report back to it. While a run of decisions is under way, the
 * foot shows its progress in place of the buttons that start one.
 */
import { counted } from "../../../common/display-words.ts";
import { Button } from "../../widgets/button.tsx";
import { Chip } from "../../widgets/chip.tsx";
import { FilterButton } from "../../widgets/filter-button.tsx";
import { relativeTimeText } from "../../widgets/relative-time.ts";
import { SearchInput } from "../../widgets/search-input.tsx";
import { Spinner } from "../../widgets/spinner.tsx";
import { TickBox } from "../../widgets/tick.tsx";
import { useDrawnRows } from "../../widgets/use-drawn-rows.ts";
import { INBOX_FILTERS, type InboxFilter, rowsUnder, type SetRow } from "./inbox-rows.ts";
import { asHeading } from "./long-text.ts";
import type { ChangeInboxModel } from "./use-change-inbox.ts";

/**
 * The buttons stand in the order in which `INBOX_FILTERS` declares its keys. `Object.keys` answers
 * plain strings, hence the cast.
 */
const FILTERS = Object.keys(INBOX_FILTERS) as InboxFilter[];
const SETS_AT_A_TIME = 50;
const RULED_BEFORE = {
  taken: "Accepted before",
  "partly-taken": "Partly accepted before",
  refused: "Turned down before",
};

export function ChangeSetList({ model }: { model: ChangeInboxModel }) {
  const { allRows, rows, filter, inbox } = model;
  // With 120 rows and `drawn` at 50, the first 50 are rendered, followed by an empty item that
  // carries `edge`. That item goes away once all rows are drawn.
  const [drawn, edge] = useDrawnRows(rows.length, SETS_AT_A_TIME);
  // Counts from `allRows`, so a button tells its number whichever filter is on. A filter with
  // nothing under it loses its button, except "all" and the active one: without the latter, the
  // owner could not see why the list is empty.
  const countUnder = (one: InboxFilter) => rowsUnder(one, allRows, inbox.actedOn).length;
  return (
    <aside className="hvk-pane" aria-label="Change sets">
      <SearchInput
        label="Search the changes"
        placeholder={`Search ${counted(countUnder(filter), "change")}`}
        value={model.search}
        onChange={model.setSearch}
      />
      <div className="hvk-actions">
        {FILTERS.filter((one) => one === "all" || one === filter || countUnder(one) > 0).map((one) => (
          <FilterButton
            key={one}
            active={one === filter}
            count={one === "all" ? undefined : countUnder(one)}
            onClick={() => model.setFilter(one)}
          >
            {INBOX_FILTERS[one]}
          </FilterButton>
        ))}
      </div>
      <ul>
        {rows.slice(0, drawn).map((row) => (
          <ChangeSetItem key={row.set.changeset_uid} row={row} model={model} />
        ))}
        {drawn < rows.length && <li ref={edge} />}
      </ul>
      <TickedSets model={model} />
    </aside>
  );
}

function ChangeSetItem({ row, model }: { row: SetRow; model: ChangeInboxModel }) {
  const { changeset_uid: uid, objects, timestamp } = row.set;
  const title = asHeading(model.reader.titleOf(row.set));
  // These facts give way to the decision line as soon as the row has one. Empty ones are dropped,
  // so no stray dot is left between them.
  const facts = [row.authorName, counted(objects.length, "entry", "entries"), relativeTimeText(timestamp)];
  // Ticks and the open row are compared by identity, so `ticked` and `open` must hold the very
  // objects that are in `rows`; a copy would show as unticked. A set with both a conflict and
  // something held shows only the chip for the conflict, which reads "Parked" if part of it is
  // parked.
  return (
    <li className="hvk-set" data-testid="change-set">
      <TickBox
        aria-label={`Tick ${title}`}
        disabled={row.isDecided || !model.isOwner}
        checked={model.ticked.includes(row)}
        onChange={(isTicked) => model.tick(uid, isTicked)}
      />
      <button
        type="button"
        aria-current={row === model.open || undefined}
        onClick={() => model.setOpenUid(uid)}
      >
        <b>{title}</b>
        <span className="hvk-note">{row.decisionLine ?? facts.filter(Boolean).join(" · ")}</span>
        {row.hasConflict && <Chip tone="warn">{row.hasParked ? "Parked" : "Conflict"}</Chip>}
        {row.hasHeld && !row.hasConflict && <Chip tone="info">Held</Chip>}
        {row.ruledElsewhere && <Chip tone="info">{RULED_BEFORE[row.ruledElsewhere]}</Chip>}
      </button>
    </li>
  );
}

function TickedSets({ model }: { model: ChangeInboxModel }) {
  const { ticked, progress, isLocked } = model;
  // Asked before the ticks, so that Stop stays within reach even if nothing is ticked any more.
  // `done` counts finished sets: with 2 of 5 done, the line reads "Deciding 3 of 5…".
  if (progress) {
    return (
      <div className="hvk-actions hvk-pane__last">
        <Spinner>{`Deciding ${progress.done + 1} of ${progress.total}…`}</Spinner>
        <Button size="small" look="quiet" onClick={model.stopDeciding}>
          Stop
        </Button>
      </div>
    );
  }
  if (ticked.length === 0) return null;
  return (
    <div className="hvk-stack hvk-pane__last">
      <p className="hvk-note">{counted(ticked.length, "set")} ticked</p>
      <div className="hvk-actions">
        <Button size="small" disabled={isLocked} onClick={() => void model.acceptTicked()}>
          Accept ticked sets
        </Button>
        <Button size="small" look="quiet" disabled={isLocked} onClick={() => void model.keepTicked()}>
          Keep my version
        </Button>
      </div>
    </div>
  );
}
