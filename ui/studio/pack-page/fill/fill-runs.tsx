/** Runs that suggest many fields at once. They are kept outside the page, so that one can still be stopped after a look at an entry. */
import { create } from "zustand";

import { counted } from "../../../../common/display-words.ts";
import type { PackSummary } from "../../../../common/studio/registry.ts";
import { bridge } from "../../../bridge/devadidov.ts";
import { resetWithWorld } from "../../../store/world-reset.ts";
import { Button } from "../../../widgets/button.tsx";
import { ProgressBar } from "../../../widgets/progress-bar.tsx";
import { SeverityNotice } from "../../../widgets/severity-notice.tsx";
import {
  type RegenerationProgress,
  type RegenerationTarget,
  startingProgress,
} from "../../drafting/field-regeneration.ts";
import { buildPipelineRunContext } from "../../drafting/run-context.ts";
import { suggestFields } from "../../drafting/suggestions.ts";
import { useCostText } from "../../shared/ai-spend.ts";
import { tellOfRun } from "../../shared/use-work.tsx";

/**
 * One card's worth of state. The entry is replaced rather than mutated on each change, so code
 * that needs the present state must look it up by key again.
 */
interface FillRun {
  key: string;
  packId: string;
  label: string;
  progress: RegenerationProgress;
  /**
   * A request to stop, not the outcome: the card shows "Stopping…" until progress.state itself
   * leaves "running".
   */
  stop: boolean;
  isCostLost: boolean;
}

/**
 * Holds the runs of all packs, newest first; FillRuns picks out those of its own pack.
 */
const useFillRuns = create<{ runs: readonly FillRun[] }>()(() => ({ runs: [] }));
// Emptying the list also ends work in flight: a run that no longer finds itself here reports that
// it is stopped.
resetWithWorld(() => useFillRuns.setState({ runs: [] }));

/**
 * A key that is not in the list changes no run, so progress that arrives after a reset cannot
 * bring a removed run back.
 */
const changeRun = (key: string, part: Partial<FillRun>) =>
  useFillRuns.setState(({ runs }) => ({
    runs: runs.map((run) => (run.key === key ? { ...run, ...part } : run)),
  }));

/** Changes whenever a run has stored a suggestion or has ended. */
export const useFillRunStep = (): string =>
  useFillRuns(({ runs }) => runs.map(({ progress }) => progress.done + progress.state).join());

/** Resolves once the run is under way. */
export async function startFillRun(
  pack: PackSummary,
  label: string,
  targets: readonly RegenerationTarget[],
): Promise<void> {
  // Both reads finish before the run is listed. If either rejects, no card appears and the
  // rejection reaches the caller, so the dialog's onClose is not called.
  const context = await buildPipelineRunContext(pack);
  const writing = await bridge().writingRead(pack.pack_id);
  const key = `j${Date.now().toString(36)}`;
  const run = {
    key,
    packId: pack.pack_id,
    label,
    progress: startingProgress(targets.length),
    stop: false,
    isCostLost: false,
  };
  useFillRuns.setState(({ runs }) => ({ runs: [run, ...runs] }));
  // Not awaited, so startFillRun resolves while the suggestions are still being made.
  void suggestFields({
    pack,
    context,
    writing,
    targets,
    // Looks in the store at each call, since the run object above never sees a later stop. A
    // missing run counts as stopped.
    stopped: () => useFillRuns.getState().runs.find((one) => one.key === key)?.stop ?? true,
    onProgress: (progress) => changeRun(key, { progress }),
  }).then(({ isCostLost, ...progress }) => {
    // A run removed in the meantime gets no final state and no message.
    if (!useFillRuns.getState().runs.some((one) => one.key === key)) return;
    // The result carries isCostLost next to the progress fields; they are split because the run
    // stores them apart. The final progress replaces the last one reported, which switches the
    // card from Stop to Dismiss.
    changeRun(key, { progress, isCostLost });
    tellOfRun(pack, `${progress.done} of ${counted(progress.total, "field")} suggested.`);
  });
}

export function FillRuns({ packId }: { packId: string }) {
  const runs = useFillRuns((state) => state.runs);
  const costText = useCostText();
  // Failed fields count towards the bar, as they are finished too: 6 done and 1 failed of 10 gives
  // 0.7. With a total of 0 the divisor becomes 1, so the bar shows 0 instead of NaN. Only the last
  // five problems are listed.
  return runs
    .filter((run) => run.packId === packId)
    .map(({ key, label, stop, isCostLost, progress: { total, done, failed, problems, spent, state } }) => (
      <section key={key} className="studio-card" aria-label={label} data-testid="cs-fill-run">
        <div className="studio-row">
          <p role="status">
            <strong>{label}.</strong> {state === "stopped" && "Stopped. "}
            {done} of {total} suggested{failed > 0 && `, ${failed} failed`}. Accept or reject each on its
            entry’s page.
          </p>
          <div className="hvk-actions">
            {spent.calls > 0 && <span className="hvk-note">{costText(spent)}</span>}
            {state === "running" ? (
              <Button size="small" disabled={stop} onClick={() => changeRun(key, { stop: true })}>
                {stop ? "Stopping…" : "Stop"}
              </Button>
            ) : (
              <Button
                size="small"
                onClick={() => useFillRuns.setState({ runs: runs.filter((run) => run.key !== key) })}
              >
                Dismiss
              </Button>
            )}
          </div>
        </div>
        {state === "running" && <ProgressBar label={label} value={(done + failed) / (total || 1)} />}
        {problems.slice(-5).map((problem) => (
          <p key={problem} className="hvk-note">
            {problem}
          </p>
        ))}
        {isCostLost && (
          <SeverityNotice severity="warn">
            The run's cost could not be added to the pack's total.
          </SeverityNotice>
        )}
      </section>
    ));
}
