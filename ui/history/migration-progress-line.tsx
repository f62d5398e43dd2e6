import type { MigrationProgress } from "../../common/identity.ts";
import { Button } from "../widgets/button.tsx";
import { ProgressBar } from "../widgets/progress-bar.tsx";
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
  return (
    <div className="history-progress" data-testid="migration-progress">
      <p className="hvk-text" role="status">
        {STEPS[progress.step]}
      </p>
      <Button size="small" disabled={progress.step === "finishing"} onClick={stopMigration}>
        Stop
      </Button>
      {"total" in progress && (
        <ProgressBar label={STEPS[progress.step]} value={progress.done / progress.total} />
      )}
    </div>
  );
}
