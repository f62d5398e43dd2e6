/*
 * Draws the findings of the naming check as a list that can be filtered, ticked, accepted or
 * ignored, one by one or many together. The issues, the ticked ids and the actions come from the
 * parent; only the chosen kind and the number of rows drawn are kept here. The issues pass through
 * the filter first, and from that result come both the ticked ones for the bulk buttons and the
 * first rows for drawing. The check's own store is read to tell apart a list that is empty because
 * the names agree, because a check is running, or because it was stopped.
 */
import { useState } from "react";

import { entryRoute } from "../../store/entry-route.ts";
import type { AnyEntry } from "../../store/loaded-entry.ts";
import type { NamingAction, NamingIssue, NamingIssueType } from "../../store/rules/naming/naming-issues.ts";
import { useWorldStore } from "../../store/world-store.ts";
import { Button } from "../../widgets/button.tsx";
import { Chip } from "../../widgets/chip.tsx";
import { EmptyState } from "../../widgets/empty-state.tsx";
import { Select } from "../../widgets/select.tsx";
import { TickBox } from "../../widgets/tick.tsx";
import { useNamingCheckStore } from "./naming-check.ts";
import { namingSuggestionLabel } from "./naming-fixes.ts";
import type { NamingActions, PhrasedIssue } from "./use-naming-actions.ts";

/**
 * Used on the chip of each issue and as the choices of the filter, in this order. The Record type
 * makes a new kind of issue a compile error until it has a label.
 */
export const ISSUE_KINDS: Readonly<Record<NamingIssueType, string>> = {
  "inconsistent-canonical-form": "Written another way",
  "alias-driven-duplicate": "Shared alias",
  "spelling-variant": "Similar names",
  "unresolved-reference": "Names no entry",
};

/**
 * The parent owns the ticks, so the list changes nothing itself and asks through onChoose.
 */
export interface IssueListProps {
  issues: readonly PhrasedIssue[];
  /** By id. */
  chosen: ReadonlySet<string>;
  /**
   * Gets the whole new set, which takes the place of the old one.
   */
  onChoose: (ids: ReadonlySet<string>) => void;
  actions: NamingActions;
  /** A link to an entry was followed. */
  onLeave: () => void;
}

export function IssueList({ issues, chosen, onChoose, actions, onLeave }: IssueListProps) {
  // The empty string stands for all kinds.
  const [kind, setKind] = useState("");
  const { progress, hasRun } = useNamingCheckStore();
  const matching = issues.filter(({ issue }) => kind === "" || issue.type === kind);
  // Only ticks that pass the filter count. With five issues ticked and two of them of the chosen
  // kind, the button says "Accept 2" and works on those two. Ids in chosen that no longer have an
  // issue drop out here as well.
  const picked = matching.filter(({ issue }) => chosen.has(issue.id));
  // Called before the early return below because hooks must run in the same order on every render.
  // It cuts only what is drawn: ticking all also takes the matching rows behind "Show more".
  const { shown, more } = useFirstRows(matching);
  // Tests all the issues and not the matching ones. A filter that finds nothing must leave the
  // tools on screen, or there would be no way back to the other kinds.
  if (issues.length === 0) {
    // Asked before hasRun, which stays true from an earlier check while a new one runs.
    if (progress !== null) return <p className="hvk-note">Checking the names…</p>;
    return hasRun ? (
      <EmptyState
        icon="spell-check"
        title="The names agree"
        body="The check found nothing to ask you about."
      />
    ) : (
      <EmptyState icon="spell-check" title="The check was stopped" body="Check again to see what it finds." />
    );
  }
  // While any work runs, every Accept and Ignore button is disabled; the ticks and the filter stay
  // usable.
  const isBusy = actions.work !== null;
  // "Choose all" hands over the matching ids alone or an empty set, so ticks on issues of other
  // kinds are dropped either way. The tick of a single row keeps the others.
  return (
    <>
      <div className="editors-line naming-tools">
        <TickBox
          aria-label="Choose all"
          checked={picked.length > 0 && picked.length === matching.length}
          onChange={(isAll) => onChoose(new Set(isAll ? matching.map(({ issue }) => issue.id) : []))}
        />
        <Select
          aria-label="Kind of issue"
          value={kind}
          onChange={setKind}
          options={[
            { value: "", label: "All kinds" },
            ...Object.entries(ISSUE_KINDS).map(([value, label]) => ({ value, label })),
          ]}
        />
        {picked.length > 0 && (
          <span className="editors-line__end">
            <Button size="small" disabled={isBusy} onClick={() => void actions.acceptAll(picked)}>
              Accept {picked.length}
            </Button>
            <Button
              size="small"
              look="quiet"
              disabled={isBusy}
              onClick={() => void actions.ignoreAll(picked)}
            >
              Always ignore {picked.length}…
            </Button>
          </span>
        )}
      </div>
      {matching.length === 0 && <p className="hvk-note">No issue is of this kind.</p>}
      <ul className="editors-lines" aria-label="Issues">
        {shown.map((one) => {
          const { issue, phrase, row } = one;
          // Null when the check has no fix to offer. Such a row has no Accept button of its own,
          // but it can be ticked and is counted in the bulk one.
          const action = issue.suggested_action;
          return (
            <li key={issue.id} className="naming-issue" aria-label={phrase}>
              <TickBox
                aria-label={`Choose ${phrase}`}
                checked={chosen.has(issue.id)}
                onChange={(isOn) =>
                  onChoose(
                    new Set(isOn ? [...chosen, issue.id] : [...chosen].filter((id) => id !== issue.id)),
                  )
                }
              />
              <div className="naming-issue__words">
                <p>
                  <RowLink row={row} onLeave={onLeave} />{" "}
                  <Chip tone={issue.severity === "warning" ? "warn" : "neutral"}>
                    {ISSUE_KINDS[issue.type]}
                  </Chip>
                </p>
                <NamingIssueDetails issue={issue} phrase={issue.source.position ? phrase : null} />
                <Suggestion action={action} />
              </div>
              <span className="editors-line__end">
                {action && (
                  <Button size="small" disabled={isBusy} onClick={() => void actions.accept(action)}>
                    Accept
                  </Button>
                )}
                <Button size="small" look="quiet" disabled={isBusy} onClick={() => void actions.ignore(one)}>
                  Ignore
                </Button>
              </span>
            </li>
          );
        })}
      </ul>
      {more}
    </>
  );
}

function Suggestion({ action }: { action: NamingAction | null }) {
  // The selector returns a string or null, so a change of the entries redraws this line only when
  // its wording changes.
  const label = useWorldStore(({ entries }) => namingSuggestionLabel(action, entries));
  return label && <p className="hvk-note">{label}</p>;
}

/**
 * Words an issue by its type, as each type uses the candidates in another way: as a cluster, as
 * possible targets, as the sharers of an alias, or as the one correct name.
 */
function NamingIssueDetails({
  issue: { type, candidates },
  phrase,
}: {
  issue: NamingIssue;
  /**
   * Null for an issue without a position in a text; the quoted line is then left out.
   */
  phrase: string | null;
}) {
  const names = candidates.map(({ name }) => name).join(", ");
  // Tests for a string and not for a truthy value, so an empty text is still quoted while null and
  // undefined draw nothing.
  const quoted = (lead: string, text: string | null | undefined) =>
    typeof text === "string" && (
      <p>
        {lead} <b>{`'${text}'`}</b>
      </p>
    );
  switch (type) {
    case "spelling-variant":
      // One more than the candidates, for the entry that the issue itself is about: two candidates
      // make a cluster of 3.
      return (
        <>
          <p>{`Cluster of ${candidates.length + 1} similar names:`}</p>
          <ul>
            {candidates.map(({ entry_id, name }) => (
              <li key={entry_id}>{`${name} (${entry_id})`}</li>
            ))}
          </ul>
        </>
      );
    case "unresolved-reference":
      return (
        <>
          {quoted("Phrase:", phrase)}
          <p>
            {names === "" ? "No similar entries; consider creating a placeholder." : `Candidates: ${names}`}
          </p>
        </>
      );
    case "alias-driven-duplicate":
      return <p>{`Shared with: ${names}`}</p>;
    case "inconsistent-canonical-form":
      return (
        <>
          {quoted("Body uses:", phrase)}
          {quoted("Canonical:", candidates[0]?.name)}
        </>
      );
    default:
      // Never reached with a known type. It makes the compiler complain when a type is added
      // without a case.
      return type satisfies never;
  }
}

/**
 * A plain link to the hash route, so the browser does the moving and onLeave only tells the
 * parent. The type goes into the route with the id, and an entry with an empty name is shown by
 * its id.
 */
export function RowLink({ row: { type, entry }, onLeave }: { row: AnyEntry; onLeave: () => void }) {
  return (
    <a
      className="hvk-entry-link"
      data-entry-type={type}
      href={`#${entryRoute(entry.id, type)}`}
      onClick={onLeave}
    >
      {entry.name || entry.id}
    </a>
  );
}

const ROWS_AT_A_TIME = 50;

/** A large world has thousands of findings; they are drawn as they are asked for. */
export function useFirstRows<Row>(rows: readonly Row[]) {
  // Of 120 rows, 50 are drawn with "70 left", then 100 with "20 left", then all of them, and the
  // button goes. The count is kept when the rows change, so another filter doesn't start again at
  // 50.
  const [count, setCount] = useState(ROWS_AT_A_TIME);
  const more = rows.length > count && (
    <Button size="small" look="quiet" onClick={() => setCount(count + ROWS_AT_A_TIME)}>
      Show more ({rows.length - count} left)
    </Button>
  );
  return { shown: rows.slice(0, count), more };
}
