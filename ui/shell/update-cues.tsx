/** The buttons that tell of an update of the application, wherever they stand. */
import { useState } from "react";

import { bridgeIfPresent } from "../bridge/devadidov.ts";
import { Button } from "../widgets/button.tsx";
import { ProgressBar } from "../widgets/progress-bar.tsx";
import { Tooltip } from "../widgets/tooltip.tsx";
import { runUpdateRestart, useAppUpdateStore } from "./app-updates.ts";

/** One at a time: a button waits for its own work. */
function useOwnWork(): [isBusy: boolean, run: (work: () => Promise<unknown>) => void] {
  const [isBusy, setBusy] = useState(false);
  const run = (work: () => Promise<unknown>) => {
    // A second press while work is under way is dropped, not queued. The buttons are disabled as
    // well, and this holds for whoever calls it regardless.
    if (isBusy) return;
    setBusy(true);
    // A failure is logged and goes no further. The flag is cleared after success and failure
    // alike, so the person can try again.
    work()
      .catch((error: unknown) => console.warn("[devadidov] the update did not go on:", error))
      .finally(() => setBusy(false));
  };
  return [isBusy, run];
}

/** In the top bar, while a new version waits. */
export function UpdateReadyCue() {
  const status = useAppUpdateStore((state) => state.status);
  const [isBusy, run] = useOwnWork();
  // The hooks stand above this return because React needs them in the same order on each render.
  // Past it, the status is known to carry a version.
  if (status.state !== "ready") return null;
  const { version } = status;
  return (
    <Tooltip
      text={`Tavro ${version} is ready. Restart to install it now, or it installs when you next close Tavro.`}
    >
      <Button
        size="small"
        icon="flag"
        className="shell-update-cue"
        disabled={isBusy}
        aria-label={`Tavro ${version} is ready. Restart now to install it.`}
        data-testid="update-ready-cue"
        onClick={() => run(() => runUpdateRestart(version))}
      >
        Update ready <span aria-hidden>·</span> Restart
      </Button>
    </Tooltip>
  );
}

/** Under the notice that tells of the new version. */
export function UpdateRowActions({ version, onLater }: { version: string; onLater: () => void }) {
  // The flag belongs to this row alone, so work begun at another button does not disable it.
  // "Later" stays usable during a restart. Clicks and keys stop at the row's edge, so handlers
  // further out do not take them for their own.
  const [isBusy, run] = useOwnWork();
  return (
    <div
      className="hvk-actions"
      onClick={(event) => event.stopPropagation()}
      onKeyDown={(event) => event.stopPropagation()}
    >
      <Button
        look="primary"
        size="small"
        disabled={isBusy}
        onClick={() => run(() => runUpdateRestart(version))}
      >
        Restart now
      </Button>
      <Button look="quiet" size="small" onClick={onLater}>
        Later
      </Button>
    </div>
  );
}

/**
 * Takes 0 to 100 and hands on a fraction: 42 becomes 0.42.
 */
export function AboutUpdateProgress({ percent }: { percent: number }) {
  return <ProgressBar label="Download progress" value={percent / 100} />;
}

export interface UpdateAction {
  kind: "restart" | "check";
  label: string;
  primary?: boolean | undefined;
  disabled?: boolean | undefined;
}

export function AboutUpdateAction(props: { action: UpdateAction; readyVersion: string | null }) {
  const { action, readyVersion } = props;
  const [isBusy, run] = useOwnWork();
  const work = async () => {
    if (action.kind === "restart") {
      // Without a ready version there is nothing to restart into, so the press does nothing and
      // the button is free again.
      if (readyVersion !== null) await runUpdateRestart(readyVersion);
      return;
    }
    // Where there is no bridge the answer is undefined, and the store keeps the status it had.
    // Otherwise the new status also reaches the cue in the top bar, which reads the same store.
    const status = await bridgeIfPresent()?.appUpdateCheckNow();
    if (status) useAppUpdateStore.getState().setStatus(status);
  };
  return (
    <Button
      look={action.primary ? "primary" : "plain"}
      disabled={isBusy || action.disabled}
      onClick={() => run(work)}
    >
      {action.label}
    </Button>
  );
}
