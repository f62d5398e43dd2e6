/*
 * Shows one of two faces for a scan run: progress with a stop button while it is scanning,
 * otherwise the start button and the failures of the last run. The caller supplies the run and its
 * targets, so the same controls serve both reading and rule checks. A large run is confirmed
 * first, while a retry passes the failed targets straight back to the same `run` function.
 */
import { inWords } from "../../../common/display-words.ts";
import { groupBy } from "../../../common/groups.ts";
import { confirmDialog } from "../../services/dialogs.tsx";
import { HIDDEN_ENTRY } from "../../store/rules/visible-entries.ts";
import { useHiddenEntryFinder } from "../../store/use-visible-entries.ts";
import { Button } from "../../widgets/button.tsx";
import { SeverityNotice } from "../../widgets/severity-notice.tsx";
import { StoppableProgress } from "../../widgets/stoppable-progress.tsx";
import { AiErrorActions } from "../ai-error-actions.tsx";
import type { ScanFailureRecord, ScanRun } from "./scan-runs.ts";

/** From here on a run takes long enough to be asked about. */
const MANY_TARGETS = 25;
/**
 * Applies to each message separately: eight failures with one message show five labels and “3
 * more”.
 */
const MOST_LABELS = 5;

/**
 * `Target` ties the list to the run, so that a run cannot be given targets of another kind.
 */
interface RunControlsProps<Target> {
  run: ScanRun<Target>;
  targets: readonly Target[];
  canScan: boolean;
  hasFindings: boolean;
  /**
   * Also the title of the dialog that confirms a large run.
   */
  startLabel: string;
  /** "Reading" or "Checking". */
  doing: string;
  testId: string;
}

/** Starts a run, shows how far it is, stops it, and says what failed. */
export function RunControls<Target>(props: RunControlsProps<Target>) {
  const { run, targets, canScan, hasFindings, startLabel, doing, testId } = props;
  const { progress, failed } = run;
  // The filter may have been lowered since the run was begun.
  const namesHidden = useHiddenEntryFinder();
  const shownName = (name: string) => (namesHidden(name) ? HIDDEN_ENTRY : name);
  if (progress.state === "scanning") {
    // `current` counts from zero and names the target in progress. For the third of ten it is 2,
    // so the text says “3 of 10” while the bar stands at 0.2, the share already finished.
    const { current, total, currentEntryName } = progress;
    return (
      <div data-testid={`${testId}-progress`}>
        <StoppableProgress
          doing={
            run.isStopping
              ? "Stopping after this one…"
              : `${doing} ${shownName(currentEntryName)}… ${current + 1} of ${total}`
          }
          label={doing}
          done={current / total}
          isPastStopping={run.isStopping}
          onStop={run.stop}
        />
      </div>
    );
  }

  async function start(): Promise<void> {
    // With 24 targets the run starts at once and no dialog opens; from 25 on, the answer decides.
    const isWanted =
      targets.length < MANY_TARGETS ||
      (await confirmDialog(
        `That is ${targets.length} requests to Tavro AI, one after another. You can go on working meanwhile, and stop it at any time.`,
        { title: startLabel, okLabel: "Start", cancelLabel: "Not now" },
      ));
    if (isWanted) await run.run(targets);
  }
  return (
    <>
      <div className="hvk-actions">
        <Button
          look="primary"
          disabled={!canScan || targets.length === 0}
          onClick={() => void start()}
          data-testid={`${testId}-start`}
        >
          {startLabel}
        </Button>
        {hasFindings && targets.length > 0 && (
          <span className="hvk-note">This replaces what was found in them before.</span>
        )}
      </div>
      {failed && (
        <Failures
          failed={failed}
          shownName={shownName}
          testId={`${testId}-failures`}
          onRetry={() => void run.run(failed.targets)}
        />
      )}
    </>
  );
}

/**
 * Takes the record with unknown targets, since it reads only the failures and the total. The typed
 * targets stay in the caller's `onRetry`.
 */
function Failures({
  failed,
  shownName,
  testId,
  onRetry,
}: {
  failed: ScanFailureRecord<unknown>;
  shownName: (name: string) => string;
  testId: string;
  onRetry: () => void;
}) {
  // A lost connection fails every target with the same sentence, which is said once.
  const byMessage = groupBy(failed.failures, ({ message }) => message);
  return (
    <SeverityNotice
      severity="danger"
      live
      className="ai-error"
      actions={
        <Button size="small" onClick={onRetry}>
          Try these again
        </Button>
      }
      data-testid={testId}
    >
      <strong>{`${failed.failures.length} of ${failed.total} could not be checked.`}</strong>
      {[...byMessage].map(([message, same]) => {
        const labels = same.slice(0, MOST_LABELS).map(({ label }) => shownName(label));
        // An array of none or one, so that it can be joined to the labels as one more item of the
        // same sentence.
        const more = same.length > MOST_LABELS ? [`${same.length - MOST_LABELS} more`] : [];
        return (
          <div key={message} className="ask-stack">
            <p>{`${inWords([...labels, ...more])}: ${message}`}</p>
            <AiErrorActions
              kind={same[0]?.kind}
              message={message}
              testId={testId}
              where="Tavro AI · Highscribe"
            />
          </div>
        );
      })}
    </SeverityNotice>
  );
}
