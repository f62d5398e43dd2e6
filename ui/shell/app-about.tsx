/*
 * Shows the About box: the brand, the build version, a sentence on the state of updates and, where
 * there is something to do, a button for it. The update store's status passes through updateWords,
 * which picks sentence and button together, and the box lays them out. Whether it is open is kept
 * in the UI store, so it can be opened from elsewhere.
 */
import type { AppUpdateStatus } from "../../common/bridge/application.ts";
import { bridgeIfPresent } from "../bridge/devadidov.ts";
import { AppDialog } from "../widgets/app-dialog.tsx";
import { Button } from "../widgets/button.tsx";
import { lastCheckedText } from "../widgets/relative-time.ts";
import { useAppUpdateStore } from "./app-updates.ts";
import { useUiStore } from "../services/frame-state.ts";
import { BrandLockup } from "./start-screens-logo.tsx";
import { AboutUpdateAction, AboutUpdateProgress, type UpdateAction } from "./update-cues.tsx";

/** Which Tavro this is, and whether there is a newer one. */
export function AboutBox() {
  const isOpen = useUiStore((state) => state.aboutOpen);
  const close = useUiStore((state) => state.closeAbout);
  const status = useAppUpdateStore((state) => state.status);
  // Stands after the store hooks, because React needs the same hooks in the same order on each
  // render, open or not.
  if (!isOpen) return null;
  const { sentence, action } = updateWords(status);
  return (
    <AppDialog
      title="About Tavro"
      onClose={close}
      data-testid="about-box"
      actions={
        <>
          <Button look="quiet" onClick={close}>
            Close
          </Button>
          {action && (
            <AboutUpdateAction
              action={action}
              readyVersion={status.state === "ready" ? status.version : null}
            />
          )}
        </>
      }
    >
      <div className="shell-about">
        <BrandLockup />
        <p className="hvk-text">Version {bridgeIfPresent()?.bootInfo().buildVersion ?? "unknown"}</p>
        <p className="hvk-note">{sentence}</p>
        {status.state === "downloading" && status.percent !== null && (
          <AboutUpdateProgress percent={status.percent} />
        )}
      </div>
    </AppDialog>
  );
}

/**
 * A result without an action means no button beside Close, as while a download runs or where
 * updates are disabled.
 */
function updateWords(status: AppUpdateStatus): { sentence: string; action?: UpdateAction } {
  const check: UpdateAction = { kind: "check", label: "Check for updates" };
  switch (status.state) {
    case "disabled":
      return { sentence: "This copy does not update itself." };
    case "idle":
      return { sentence: "Tavro looks for updates by itself.", action: check };
    case "checking":
      // The button stays in place but disabled, so a running check cannot be started again from
      // here.
      return { sentence: "Looking for updates…", action: { ...check, disabled: true } };
    case "up-to-date":
      return {
        sentence: `This is the newest version. Checked ${checkedText(status.checkedAt)}.`,
        action: check,
      };
    case "failed":
      return {
        sentence: `Tavro could not look for updates. Last tried ${checkedText(status.checkedAt)}.`,
        action: { ...check, label: "Try again" },
      };
    case "downloading":
      // With an empty version the template leaves "Tavro …", and the replace closes that gap to
      // "Tavro…". With a version in between, nothing matches and the sentence stays as it is.
      return { sentence: `Downloading Tavro ${status.version}…`.replace(" …", "…") };
    case "download-failed":
      return {
        sentence: `Tavro ${status.version} could not be downloaded.`,
        action: { ...check, label: "Try again" },
      };
    case "ready":
      return {
        sentence: `Tavro ${status.version} is ready. It installs when you next close Tavro.`,
        action: { kind: "restart", label: "Restart now", primary: true },
      };
    default:
      // With each state handled above, status has the type never here. A state added to
      // AppUpdateStatus fails the type check until it gets a case.
      return status satisfies never;
  }
}

/**
 * Turns the status's time in milliseconds into the ISO text passed to lastCheckedText. A number
 * that is no valid date, such as NaN, makes toISOString throw.
 */
const checkedText = (at: number): string => lastCheckedText(new Date(at).toISOString());
