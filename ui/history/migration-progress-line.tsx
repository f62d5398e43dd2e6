/*
 * Draws the progress of a running migration with a way to stop it, and nothing while none runs.
 */
import type { MigrationProgress } from "../../common/identity.ts";
import { StoppableProgress } from "../widgets/stoppable-progress.tsx";
import { stopMigration, useMigrationProgress } from "./migration-progress.ts";

const STEPS: Readonly<Record<MigrationProgress["step"], string>> = {
  checking: "Checking the world once more…",
  copying: "Copying the files to the backup folder…",
  writing: "Preparing the new files…",
  finishing: "Putting the new files in place…",
};

export function MigrationProgressLine() {
  const { progress } = useMigrationProgress();
  if (!progress) return null;
  // Only a step with a total has a share to show: 30 of 120 gives 0.25. Once "finishing" begins,
  // the line is marked as past stopping.
  return (
    <div data-testid="migration-progress">
      <StoppableProgress
        doing={STEPS[progress.step]}
        label={STEPS[progress.step]}
        done={"total" in progress ? progress.done / progress.total : undefined}
        isPastStopping={progress.step === "finishing"}
        onStop={stopMigration}
      />
    </div>
  );
}
