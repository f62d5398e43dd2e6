/*
 * Draws the findings of the open world, grouped by kind, with those that are ignored in a folded
 * section below. Data goes down from the screen through the kinds and their rows to the single
 * finding; ignoring goes through `useIgnoring`, and the lists change when the findings do.
 * Following a row stores its kind and place in the view memory. On the next visit that place is
 * read once and handed down, so that the list opens far enough, scrolls there and takes the focus.
 * After a kind is ignored, a toast offers to undo it.
 */
import { memo, useCallback, useEffect, useRef, useState } from "react";

import { counted } from "../../../common/display-words.ts";
import { useUndoKeys } from "../../services/undo-keys.ts";
import { useEntryModeStore } from "../../store/editing-stores.ts";
import { fieldRoute } from "../../store/entry-route.ts";
import { lookForMissingFiles } from "../../store/missing-files.ts";
import { schemaOf, useSchemasStore } from "../../store/schemas-store.ts";
import { recallView, rememberView } from "../../store/view-memory.ts";
import { useWorldStore } from "../../store/world-store.ts";
import { Button } from "../../widgets/button.tsx";
import { EmptyState } from "../../widgets/empty-state.tsx";
import { hasEndlessWord } from "../../widgets/endless-words.ts";
import { EntryTypeIcon } from "../../widgets/entry-type-icon.tsx";
import { HelpIcon } from "../../widgets/help-icon.tsx";
import { Icon } from "../../widgets/icon.tsx";
import { Page } from "../../widgets/page.tsx";
import { RouteHero } from "../../widgets/route-hero.tsx";
import { CollapsibleSection } from "../../widgets/section.tsx";
import { Spinner } from "../../widgets/spinner.tsx";
import { useToastTimer } from "../../widgets/toast-timer.ts";
import { Toast, ToastPlace } from "../../widgets/toast.tsx";
import { useDrawnRows } from "../../widgets/use-drawn-rows.ts";
import { brokenLinkOf, setKindIgnored } from "./entry-issues.ts";
import { HeldBackNote } from "./held-back-note.tsx";
import { useWorldFindings } from "./use-world-findings.ts";
import { fieldKeyOf, fieldLabelOf, IgnoreButton, useIgnoring, withEntryNames } from "./warning-parts.tsx";
import { byKind, type FindingKind, type ListedFinding, type WorldFindings } from "./world-findings.ts";

/** Everything that the checks have found in the open world. Beside each entry stand its own findings. */
export function WarningsScreen() {
  // Null while there are no findings for this world and reader yet, which is not the same as an
  // empty list.
  const findings = useWorldFindings();
  // Whoever comes back from mending a path sees whether it is right.
  useEffect(() => void lookForMissingFiles(useWorldStore.getState().entries), []);
  return (
    <Page className="warnings" data-testid="warnings-screen">
      <RouteHero
        title="Warnings"
        subtitle="What the checks found in this world. None of it stops a save."
        actions={<HelpIcon guide="validation-warnings" tooltip="What each kind means" />}
      />
      {findings ? <Findings findings={findings} /> : <Spinner>Checking your world…</Spinner>}
    </Page>
  );
}

/** Which finding was followed last, by its kind and its place there. */
const FOLLOWED = "warnings followed";

function Findings({ findings }: { findings: WorldFindings }) {
  // `heldBack` counts against the empty state: with no open findings and two held back the sum is
  // 2, and the screen does not claim that nothing is wrong.
  const { open, ignored, ignoredKinds, heldBack } = findings;
  // Keeps the kind as it was when ignored. By then it has left `open`, but the toast still needs
  // its label and its number of findings.
  const [justIgnored, setJustIgnored] = useState<FindingKind | null>(null);
  // The same function at every render, as it is handed on to the toast's timer.
  const forgetIgnored = useCallback(() => setJustIgnored(null), []);
  const kinds = byKind(open);
  const ignoredInKinds = byKind(ignored, ignoredKinds);
  // Read in the state's initialiser, so the value outlives the effect below, which clears the
  // memory. Otherwise a later visit by another way would jump to the old row.
  const [followed] = useState(() => recallView<{ rule: string; place: number }>(FOLLOWED));
  useEffect(() => rememberView(FOLLOWED, undefined), []);
  return (
    <>
      {open.length + heldBack === 0 && (
        <EmptyState
          icon="circle-check"
          title="Nothing to put right"
          body={
            ignored.length > 0
              ? "Everything that the checks found is ignored."
              : "The checks found no fault in this world."
          }
        />
      )}
      {kinds.map((kind) => (
        <Kind
          key={kind.rule}
          kind={kind}
          isOnly={kinds.length === 1}
          cameFrom={followed?.rule === kind.rule ? followed.place : undefined}
          onIgnored={() => setJustIgnored(kind)}
        />
      ))}
      <HeldBackNote count={heldBack} />
      {ignoredInKinds.length > 0 && (
        <CollapsibleSection
          title="Ignored"
          defaultOpen={false}
          aside={<span className="hvk-count">{ignored.length.toLocaleString("en-GB")}</span>}
          data-testid="warnings-ignored"
        >
          {ignoredInKinds.map((kind) => (
            <Kind key={kind.rule} kind={kind} ignored={ignoredKinds.has(kind.rule) ? "whole" : "partly"} />
          ))}
        </CollapsibleSection>
      )}
      {justIgnored && ignoredKinds.has(justIgnored.rule) && (
        <WayBack key={justIgnored.rule} kind={justIgnored} onDone={forgetIgnored} />
      )}
    </>
  );
}

/** Of a long kind, so that the others are in sight too. */
const FEW = 8;

interface KindProps {
  /**
   * Its `findings` are the whole list; cutting it to the first few happens when it is drawn.
   */
  kind: FindingKind;
  /** In the list of what is ignored: the whole kind, or single findings of it. */
  ignored?: "whole" | "partly";
  /** No other waits below it. */
  isOnly?: boolean;
  /** The place of the finding that the person comes back from. */
  cameFrom?: number | undefined;
  /**
   * Called after the change went through, not when it failed. The ignored list does not pass it,
   * so no toast follows from there.
   */
  onIgnored?: () => void;
}

/**
 * Shows the first few findings of a kind until it is unfolded. A kind that stands alone is shown
 * whole and has no button for folding.
 */
function Kind({ kind, ignored, isOnly = false, cameFrom, onIgnored }: KindProps) {
  const { rule, label, isRemark, findings } = kind;
  // Starts unfolded if the row to return to would be cut off: place 7 is the eighth row and in
  // sight, place 8 is the ninth and needs the whole list.
  const [showsAll, setShowsAll] = useState(cameFrom !== undefined && cameFrom >= FEW);
  const { isBusy, change } = useIgnoring();
  // The ignored kinds stand inside a section with a title of its own, hence one level lower.
  const Heading = ignored ? "h3" : "h2";
  const act = ignored ? "Stop ignoring this kind" : "Ignore this kind";
  const toggleIgnored = async () => {
    // Without `ignored` this ignores the kind, with `whole` it stops that; `partly` has no such
    // button. When saving fails, `change` has already told the person and answers false.
    if (await change(() => setKindIgnored(rule, !ignored))) onIgnored?.();
  };
  return (
    <section className="warnings-kind" aria-label={label} data-testid="warnings-kind">
      <header data-tone={isRemark ? "info" : "warn"}>
        <Icon name={isRemark ? "info" : "triangle-alert"} />
        <Heading className="hvk-heading">{label}</Heading>
        <span className="hvk-count">{findings.length.toLocaleString("en-GB")}</span>
        <span className="hvk-actions hvk-end">
          {findings.length > FEW && !isOnly && (
            <Button size="small" look="quiet" aria-expanded={showsAll} onClick={() => setShowsAll(!showsAll)}>
              {showsAll ? "Show fewer" : `Show all ${findings.length.toLocaleString("en-GB")}`}
            </Button>
          )}
          {ignored !== "partly" && (
            <Button
              size="small"
              look="quiet"
              busy={isBusy}
              aria-label={`${act}: ${label}`}
              onClick={() => void toggleIgnored()}
            >
              {act}
            </Button>
          )}
        </span>
      </header>
      <Rows
        findings={showsAll || isOnly ? findings : findings.slice(0, FEW)}
        ignored={ignored}
        cameFrom={cameFrom}
      />
    </section>
  );
}

/**
 * The least number of rows to begin with, so that a kind with thousands of findings does not draw
 * them all at once.
 */
const ROWS_AT_A_TIME = 100;

interface RowsProps {
  findings: readonly ListedFinding[];
  ignored: KindProps["ignored"];
  /**
   * A place in the whole kind. It also fits the shortened list, because that one is cut at its
   * end.
   */
  cameFrom: number | undefined;
}

function Rows({ findings, ignored, cameFrom = -1 }: RowsProps) {
  // The row to return to has to be drawn at once, or the effect below could not find it: for place
  // 140 the list begins with 141 rows. `edge` goes on the last drawn row while more are left.
  const [drawn, edge] = useDrawnRows(findings.length, Math.max(ROWS_AT_A_TIME, cameFrom + 1));
  const list = useRef<HTMLUListElement>(null);
  // What was put right has gone, and the next one stands in its place.
  const [place] = useState(Math.min(cameFrom, findings.length - 1));
  // With four findings left and a former place of 4, the row at 3 is taken. Without a place to
  // return to the index is -1, no child is found and nothing happens.
  useEffect(() => {
    const row = list.current?.children[place];
    row?.scrollIntoView({ block: "center" });
    // The row has just been centred, and a plain focus could scroll the page again.
    row?.querySelector("a")?.focus({ preventScroll: true });
  }, [place]);
  // Made anew at each render, so that counting starts over and the same list gives the same keys.
  const timesSeen = new Map<string, number>();
  return (
    <ul ref={list}>
      {findings.slice(0, drawn).map((finding, index) => {
        const { field, message } = finding.warning;
        // Nothing else tells two findings with the same words apart.
        const words = `${finding.row.relativePath} ${field} ${message}`;
        // The second of two findings alike gets a key that ends in 2. With equal keys React could
        // mix up their rows.
        const times = (timesSeen.get(words) ?? 0) + 1;
        timesSeen.set(words, times);
        return (
          <li
            key={`${words} ${times}`}
            ref={index === drawn - 1 && drawn < findings.length ? edge : undefined}
            data-testid="warnings-row"
          >
            <Row {...finding} place={index} ignored={ignored} />
          </li>
        );
      })}
    </ul>
  );
}

type RowProps = ListedFinding & Pick<RowsProps, "ignored"> & { place: number };

/**
 * Drawn again when one of its props or the schema of its type changes. `place` is among them, so
 * rows below one that has gone are drawn again too.
 */
const Row = memo(function Row({ warning, row, name, place, ignored }: RowProps) {
  const schema = useSchemasStore(({ schemas }) => schemaOf(schemas, row.type));
  const { rule, field, message } = warning;
  return (
    <>
      <a
        className="warnings-way"
        href={`#${fieldRoute({ id: row.entry.id, type: row.type }, fieldKeyOf(field), brokenLinkOf(warning))}`}
        onClick={() => {
          // Only open findings are remembered, since the ignored list is given no place to come
          // back to.
          if (!ignored) rememberView(FOLLOWED, { rule, place });
          // Runs before the browser follows the link, so the entry opens ready for editing.
          useEntryModeStore.getState().setMode("edit");
        }}
      >
        <EntryTypeIcon type={row.type} />
        <span>
          {name} <span className="hvk-note">{fieldLabelOf(field, schema)}</span>
        </span>
      </a>
      <p data-endless-word={hasEndlessWord(message) || undefined}>{withEntryNames(message)}</p>
      <span>
        {ignored !== "whole" && <IgnoreButton warning={warning} isIgnored={ignored === "partly"} />}
      </span>
    </>
  );
});

/** A kind is quickly ignored by mistake. Later it is found under "Ignored". */
function WayBack({ kind: { rule, label, findings }, onDone }: { kind: FindingKind; onDone: () => void }) {
  const { change } = useIgnoring();
  const undo = () => {
    // The toast goes first, without waiting for the change, so Undo cannot be pressed twice. If
    // the change fails, a dialog says so and the kind stays ignored.
    onDone();
    void change(() => setKindIgnored(rule, false));
  };
  // While the toast stands, the undo keys do the same as its button; there is nothing to redo.
  useUndoKeys({ undo, redo: () => undefined });
  return (
    <ToastPlace>
      <div {...useToastTimer(0, onDone)}>
        <Toast icon="eye-off" onDismiss={onDone} action={{ label: "Undo", onClick: undo }}>
          {`“${label}” is ignored from now on, with ${counted(findings.length, "finding")}.`}
        </Toast>
      </div>
    </ToastPlace>
  );
}
