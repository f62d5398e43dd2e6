/*
 * Shows the findings of one kind, from the reading or from the laws, as open rows, a count of
 * those held back and a folded list of ignored ones. The rows come in through the props; the two
 * stores give the time of the last run, the read error and the clearing. `FindingsList` sorts the
 * rows into their groups, `Rows` shows them a batch at a time, and `FindingRow` lets the person
 * ignore a finding or take it to the assistant. Once an ignore has succeeded, the row reports back
 * so that the focus can move to the heading.
 */
import { Fragment, useRef, useState } from "react";
import { useNavigate } from "react-router";

import { LinkToEntry } from "../../editing/read-view/field-value.tsx";
import { setWarningIgnored } from "../../editing/warnings/entry-issues.ts";
import {
  useLoreReviewFindingsStore,
  useRuleContradictionFindingsStore,
} from "../../editing/warnings/finding-stores.ts";
import { HeldBackNote } from "../../editing/warnings/held-back-note.tsx";
import { confirmDialog } from "../../services/dialogs.tsx";
import { findEntryById } from "../../store/entry-index.ts";
import { useWorldStore } from "../../store/world-store.ts";
import { Button } from "../../widgets/button.tsx";
import { lastCheckedText } from "../../widgets/relative-time.ts";
import { CollapsibleSection } from "../../widgets/section.tsx";
import { SeverityNotice } from "../../widgets/severity-notice.tsx";
import { useAttempt } from "../../widgets/use-attempt.ts";
import { ASK_ROUTE } from "../ask-route.ts";
import { newFocusedConversation, prepareQuestion } from "../ask/assistant-store.ts";
import { MarkdownPreview } from "../wiki-linked-text.tsx";
import { composeFindingDraft, type HubFinding } from "./hub-findings.ts";
import { useLawsRun, useReadingRun } from "./scan-runs.ts";
import type { HubFindings } from "./use-hub-findings.ts";

const ROWS_AT_A_TIME = 50;
const SEVERITY_LABELS = { broken: "Broken", strained: "Strained", reworded: "Reworded" };

interface FindingsListProps {
  kind: HubFinding["kind"];
  findings: HubFindings;
  /** Its findings stand first. */
  aboutId: string | null;
}

export function FindingsList({ kind, findings, aboutId }: FindingsListProps) {
  // Both stores and both runs are read whatever the kind is, because hooks must be called in the
  // same order on each render. The kind picks between them further down.
  const lore = useLoreReviewFindingsStore();
  const rule = useRuleContradictionFindingsStore();
  const readingProgress = useReadingRun((run) => run.progress);
  const lawsProgress = useLawsRun((run) => run.progress);
  const clearing = useAttempt();
  const heading = useRef<HTMLHeadingElement>(null);
  const { last_scan_at: lastScan, status, error } = kind === "lore" ? lore : rule;
  // Gives 1 or 0, so that the sort can subtract. When `aboutId` is null, a finding without a law
  // compares undefined with null, which are not strictly equal, so it weighs 0 like the rest.
  const isAbout = ({ entryId, law }: HubFinding) => Number(entryId === aboutId || law?.id === aboutId);
  // The filter makes a new array, so the sort leaves the arrays in the props alone. The sort is
  // stable: weights of 0, 1, 0, 1 put the second and fourth rows first and otherwise keep the
  // order that came in.
  const [open = [], ignored = [], heldBack = []] = [findings.open, findings.ignored, findings.heldBack].map(
    (rows) => rows.filter((row) => row.kind === kind).sort((one, other) => isAbout(other) - isAbout(one)),
  );
  // Stands before the check for emptiness, or a failed read without any rows would show nothing
  // instead of the error.
  if (status === "error") {
    return <SeverityNotice severity="danger">The findings could not be read. {error}</SeverityNotice>;
  }
  // Nothing is shown until the findings are known, or when there was no run and there are no rows.
  // A run that found nothing does have a time, so it gets as far as “No open findings.”
  if (!findings.isKnown || (lastScan === null && open.length + ignored.length + heldBack.length === 0))
    return null;

  // Looks at the run of this kind alone: a check of the laws does not take the clear button away
  // from the findings of the reading.
  const isRunning = (kind === "lore" ? readingProgress : lawsProgress).state === "scanning";
  // Clears the whole store of this kind; `aboutId` changes the order of the rows, not what is
  // cleared. A failure ends up in `clearing.problem`, which is shown under the heading.
  async function clear(): Promise<void> {
    const message = "What you have ignored stays ignored. The next run finds again what still holds.";
    const words = { title: "Clear the findings?", okLabel: "Clear them", cancelLabel: "Keep them" };
    if (await confirmDialog(message, { ...words, danger: true })) {
      await clearing.attempt(() => (kind === "lore" ? lore : rule).clear(), "The findings were not cleared:");
    }
  }

  // The pressed button goes with its row; the keyboard goes on from here.
  const onMoved = () => heading.current?.focus({ preventScroll: true });
  return (
    <section className="highscribe__part" data-testid="highscribe-findings">
      <header className="ask-line">
        <h2 ref={heading} tabIndex={-1} className="hvk-heading">
          Findings
        </h2>
        {lastScan && <span className="hvk-note hvk-end">Last run {lastCheckedText(lastScan)}</span>}
        {!isRunning && (
          <Button size="small" look="quiet" busy={clearing.isBusy} onClick={() => void clear()}>
            Clear the findings…
          </Button>
        )}
      </header>
      {clearing.problem && (
        <SeverityNotice severity="danger" live>
          {clearing.problem}
        </SeverityNotice>
      )}
      {open.length + heldBack.length === 0 && <p className="hvk-note">No open findings.</p>}
      <Rows rows={open} isIgnored={false} onMoved={onMoved} />
      <HeldBackNote count={heldBack.length} />
      {ignored.length > 0 && (
        <CollapsibleSection
          title="Ignored"
          defaultOpen={false}
          aside={<span className="hvk-count">{ignored.length}</span>}
          data-testid="highscribe-ignored"
        >
          <Rows rows={ignored} isIgnored onMoved={onMoved} />
        </CollapsibleSection>
      )}
    </section>
  );
}

/**
 * Handed on unchanged by `Rows` to each of its rows.
 */
interface RowChoices {
  isIgnored: boolean;
  onMoved: () => void;
}

function Rows({ rows, ...choices }: { rows: readonly HubFinding[] } & RowChoices) {
  // Counted for each list by itself, so showing more open rows leaves the ignored ones as they
  // were. Of 120 rows it shows 50, then 100, then all of them, and then the button goes.
  const [most, setMost] = useState(ROWS_AT_A_TIME);
  // Two findings that quote the same words have one id.
  const timesSeen = new Map<string, number>();
  return (
    <div>
      {rows.slice(0, most).map((finding) => {
        // The first row with the id x gets the key “1 x” and the second “2 x”. The map is made
        // anew on each render, so the counting starts at one again and the keys stay the same
        // while the rows do.
        const times = (timesSeen.get(finding.findingId) ?? 0) + 1;
        timesSeen.set(finding.findingId, times);
        return <FindingRow key={`${times} ${finding.findingId}`} finding={finding} {...choices} />;
      })}
      {rows.length > most && (
        <Button look="quiet" onClick={() => setMost(most + ROWS_AT_A_TIME)}>
          Show more of the {rows.length}
        </Button>
      )}
    </div>
  );
}

function FindingRow({ finding, isIgnored, onMoved }: { finding: HubFinding } & RowChoices) {
  const { severity, title, description, evidence, suggestion, law, entryId, warning } = finding;
  const navigate = useNavigate();
  const entries = useWorldStore((world) => world.entries);
  // The model may name an entry that the world does not have.
  const related = [...new Set(finding.related.map(({ id }) => id))].filter(
    (id) => id !== entryId && findEntryById(entries, id),
  );
  // Each row has its own attempt, so a failure is told in the row that it belongs to and only that
  // row's button is busy.
  const { isBusy, problem, attempt } = useAttempt();

  // Opens the conversation, fills in the draft and then changes the page, each step after the one
  // before.
  async function askAboutFinding(): Promise<void> {
    // A failure here is only logged. The person still gets the draft and the assistant's page,
    // without a new conversation about the entry.
    await newFocusedConversation(entryId, finding.entryName).catch((error: unknown) =>
      console.warn("[devadidov] /highscribe: could not open a focused conversation:", error),
    );
    prepareQuestion(composeFindingDraft(finding));
    await navigate(ASK_ROUTE);
  }
  // Saves the opposite of what the row shows now. The focus moves only after a success; otherwise
  // the row stays, with the problem beneath it.
  async function toggleIgnored(): Promise<void> {
    if (await attempt(() => setWarningIgnored(warning, { ignored: !isIgnored }), "Nothing was changed:"))
      onMoved();
  }

  // “Against” stands before the first related entry and commas before the others, as in “Ash
  // against Bel, Cor”. The law can have an “against” of its own because `hubFindings` gives
  // related entries to lore findings and a law to rule findings, never both to one row.
  return (
    <article className="highscribe__finding" data-severity={severity} data-testid="highscribe-finding">
      <div className="ask-line">
        <SeverityNotice variant="badge" severity={severity === "broken" ? "warn" : "info"}>
          {SEVERITY_LABELS[severity]}
        </SeverityNotice>
        <span>
          <LinkToEntry id={entryId} />
          {related.map((id, place) => (
            <Fragment key={id}>
              {place === 0 ? " against " : ", "}
              <LinkToEntry id={id} />
            </Fragment>
          ))}
          {law && (
            <>
              {" against "}
              <LinkToEntry id={law.id} />
            </>
          )}
        </span>
      </div>
      <h3 className="hvk-heading hvk-heading--small">
        <MarkdownPreview compact value={title} />
      </h3>
      {description !== "" && <MarkdownPreview compact value={description} />}
      {evidence !== "" && <MarkdownPreview value={evidence} />}
      {severity === "reworded" && (
        <p className="hvk-note">
          These words do not stand in the text any more. The next run tells whether something is still wrong.
        </p>
      )}
      {law?.text && (
        <p className="hvk-note">
          The law: <MarkdownPreview compact value={law.text} />
        </p>
      )}
      {suggestion && (
        <p className="hvk-note">
          Suggested: <MarkdownPreview compact value={suggestion} />
        </p>
      )}
      <div className="hvk-actions">
        <Button size="small" icon="feather" onClick={() => void askAboutFinding()}>
          Ask Tavro about this
        </Button>
        <Button size="small" look="quiet" busy={isBusy} onClick={() => void toggleIgnored()}>
          {isIgnored ? "Stop ignoring" : "Ignore"}
        </Button>
      </div>
      {problem && (
        <SeverityNotice severity="danger" live>
          {problem}
        </SeverityNotice>
      )}
    </article>
  );
}
