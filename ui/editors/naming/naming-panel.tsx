/*
 * Shows the results of the naming check in a dialog with three tabs: open issues, ignored names
 * and entries marked for follow-up. Opening it starts a check; the issues, the ignores and the
 * progress are then read from stores, so the lists follow each change. Changes go through the
 * naming actions, whose running work takes precedence over the check's own progress in both the
 * stop button and the bar. The chosen issues are the panel's own state and are handed down to the
 * issue list.
 */
import { useEffect, useMemo, useState } from "react";

import { namingIgnoreKey, type NamingIgnore } from "../../../common/review-findings.ts";
import { useNamingIgnoresStore } from "../../editing/warnings/finding-stores.ts";
import { useUiStore } from "../../services/frame-state.ts";
import { rowKey, type AnyEntry } from "../../store/loaded-entry.ts";
import { schemaOf, useSchemasStore } from "../../store/schemas-store.ts";
import { useHiddenEntryFinder, useShownEntries } from "../../store/use-visible-entries.ts";
import { AppDialog } from "../../widgets/app-dialog.tsx";
import { Button } from "../../widgets/button.tsx";
import { EmptyState } from "../../widgets/empty-state.tsx";
import { humanizeLabel } from "../../widgets/labels.ts";
import { ProgressBar } from "../../widgets/progress-bar.tsx";
import { SeverityNotice } from "../../widgets/severity-notice.tsx";
import { Tabs } from "../../widgets/tabs.tsx";
import { ISSUE_KINDS, IssueList, RowLink, useFirstRows } from "./issue-list.tsx";
import { runNamingCheck, stopNamingCheck, useNamingCheckStore } from "./naming-check.ts";
import { useNamingActions, usePhrasedIssues, type NamingActions } from "./use-naming-actions.ts";

/** Names that may be written wrongly, those that the check leaves alone, and the placeholders that wait for their text. */
export function NamingPanel() {
  const close = useUiStore((state) => state.closeNamingPanel);
  const [tab, setTab] = useState<"issues" | "ignored" | "follow-up">("issues");
  const [chosen, setChosen] = useState<ReadonlySet<string>>(new Set());
  // The choice is kept here, but the actions empty it when one has ended, because the issues it
  // points to may be gone by then.
  const actions = useNamingActions(() => setChosen(new Set()));
  const progress = useNamingCheckStore((state) => state.progress);
  const issues = usePhrasedIssues();
  const namesHidden = useHiddenEntryFinder();
  // An ignore whose phrase would give away a hidden entry is left out here, before counting, so
  // that the number on the tab agrees with the list below it.
  const ignores = useNamingIgnoresStore((state) => state.ignores).filter(
    ({ phrase }) => !namesHidden(phrase),
  );
  const ignoresProblem = useNamingIgnoresStore((state) => state.error);
  const entries = useShownEntries();
  // Only the boolean true marks a placeholder; a text such as "true" does not count.
  const placeholders = useMemo(
    () =>
      entries
        .filter(({ entry }) => entry["needs_followup"] === true)
        .toSorted((one, other) => one.entry.name.localeCompare(other.entry.name)),
    [entries],
  );
  // `void` makes the effect return undefined. React would otherwise be handed the promise where it
  // expects a cleanup function.
  useEffect(() => void runNamingCheck(), []);

  const { work, outcome } = actions;
  // Running work decides first. A single fix has no `stop`, so "Check again" stays on the button
  // during it, while a bulk run brings its own. Without work, a progress of null means that no
  // check is running, and a number, 0 included, offers to stop the check.
  const stop = work ? work.stop : progress === null ? undefined : stopNamingCheck;
  const counting = (words: string, count: number) => (
    <>
      {words} <span className="hvk-count">{count}</span>
    </>
  );
  return (
    <AppDialog
      title="Naming check"
      wide
      top
      onClose={close}
      data-testid="naming-panel"
      actions={
        <>
          {stop ? (
            <Button look="quiet" onClick={stop}>
              Stop
            </Button>
          ) : (
            <Button look="quiet" icon="refresh-cw" onClick={() => void runNamingCheck()}>
              Check again
            </Button>
          )}
          <Button onClick={close}>Close</Button>
        </>
      }
    >
      <Tabs
        label="Lists of the naming check"
        className="editors-stack naming-tabs"
        value={tab}
        onChange={setTab}
        tabs={[
          { value: "issues", label: counting("Issues", issues.length) },
          { value: "ignored", label: counting("Ignored names", ignores.length) },
          { value: "follow-up", label: counting("Marked for follow-up", placeholders.length) },
        ]}
      >
        <div className="naming-list">
          {tab === "issues" && (
            <IssueList {...{ issues, chosen, actions }} onChoose={setChosen} onLeave={close} />
          )}
          {tab === "ignored" && <IgnoredNames ignores={ignores} actions={actions} />}
          {tab === "follow-up" && <Placeholders rows={placeholders} onLeave={close} />}
        </div>
      </Tabs>
      <div className="naming-progress">
        {(work ?? progress) !== null && (
          <ProgressBar
            label={work ? "Making the fixes" : "Checking the names"}
            value={work?.progress ?? progress ?? 0}
          />
        )}
      </div>
      {ignoresProblem && (
        <SeverityNotice severity="warn">{`The ignored names could not be read. ${ignoresProblem}`}</SeverityNotice>
      )}
      {outcome && (
        <SeverityNotice severity={outcome.severity} live>
          {outcome.text}
        </SeverityNotice>
      )}
    </AppDialog>
  );
}

/**
 * The rows' buttons are disabled while any action is at work, so that two changes do not overlap.
 */
function IgnoredNames({ ignores, actions }: { ignores: readonly NamingIgnore[]; actions: NamingActions }) {
  // The hook has to run before the early return below, since React needs the same hooks in the
  // same order on each render, also when the list turns empty.
  const { shown, more } = useFirstRows(ignores);
  if (ignores.length === 0) {
    return (
      <EmptyState
        icon="eye-off"
        title="No name is ignored"
        body="A name that you tell the check to ignore is listed here."
      />
    );
  }
  // The label of an ignore is looked up by its type in `ISSUE_KINDS`. An ignore whose type matches
  // none of these is shown as holding for every kind.
  return (
    <>
      <ul className="editors-lines">
        {shown.map((ignore) => (
          <li key={namingIgnoreKey(ignore)} className="editors-line" aria-label={ignore.phrase}>
            <b>{ignore.phrase}</b>
            <span className="hvk-note">
              {Object.entries(ISSUE_KINDS).find(([type]) => type === ignore.type)?.[1] ??
                "Every kind of issue"}
            </span>
            <Button
              size="small"
              look="quiet"
              className="hvk-end"
              disabled={actions.work !== null}
              onClick={() => void actions.stopIgnoring(ignore)}
            >
              Remove
            </Button>
          </li>
        ))}
      </ul>
      {more}
    </>
  );
}

/**
 * Each row links to its entry and names its type, taken from the schema, or made from the type's
 * key when no schema is found for it. Following a link calls `onLeave`, which the panel sets to
 * its own closing.
 */
function Placeholders({ rows, onLeave }: { rows: readonly AnyEntry[]; onLeave: () => void }) {
  const schemas = useSchemasStore((state) => state.schemas);
  const { shown, more } = useFirstRows(rows);
  if (rows.length === 0) {
    return (
      <EmptyState
        icon="circle-check"
        title="No placeholder is waiting"
        body="An entry that was made to be filled in later is listed here."
      />
    );
  }
  return (
    <>
      <ul className="editors-lines">
        {shown.map((row) => (
          <li key={rowKey(row)} className="editors-line">
            <RowLink row={row} onLeave={onLeave} />
            <span className="hvk-note hvk-end">
              {schemaOf(schemas, row.type)?.name ?? humanizeLabel(row.type)}
            </span>
          </li>
        ))}
      </ul>
      {more}
    </>
  );
}
