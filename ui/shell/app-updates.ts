/** What the core tells of the application's own updates, and the way to install one. */
import compare from "semver/functions/compare.js";
import parse from "semver/functions/parse.js";
import { create } from "zustand";

import type {
  AppUpdateStatus,
  UnsavedChoice,
  UpdateRestartOutcome,
} from "../../common/bridge/application.ts";
import { bridgeIfPresent } from "../bridge/devadidov.ts";
import { choiceDialog, confirmDialog } from "../services/dialogs.tsx";
import { useNotificationStore } from "../services/notifications.ts";

interface AppUpdateState {
  /** As the core told it last. */
  status: AppUpdateStatus;
  setStatus(status: AppUpdateStatus): void;
}

export const useAppUpdateStore = create<AppUpdateState>()((set) => ({
  status: { state: "idle" },
  setStatus(status) {
    set({ status });
    if (status.state === "ready") tellReady(status.version);
  },
}));

const READY_KEY = "update-ready:";
export const updateReadyKey = (version: string): string => READY_KEY + version;

function tellReady(version: string): void {
  useNotificationStore.getState().push({
    kind: "product",
    message: `Tavro ${version} is ready to install.`,
    dedupeKey: updateReadyKey(version),
  });
}

let isListening = false;

export function startAppUpdateMirror(): void {
  const core = bridgeIfPresent();
  if (!core?.appUpdateStatus) return;
  const { setStatus } = useAppUpdateStore.getState();
  // Without an answer the last known status stays, and the pushes still arrive.
  core.appUpdateStatus().then(setStatus, () => undefined);
  if (isListening) return;
  isListening = true;
  core.onAppUpdateStatus(setStatus);
  core.onAppUpdateReady(({ version }) => setStatus({ state: "ready", version }));
  forgetInstalledUpdates(core.bootInfo().buildVersion);
}

/** A kept notice about a version that runs by now would only confuse. */
function forgetInstalledUpdates(running: string): void {
  useNotificationStore.setState(({ events }) => ({
    events: events.filter(({ key }) => {
      if (!key?.startsWith(READY_KEY)) return true;
      return compareVersions(key.slice(READY_KEY.length), running) === 1;
    }),
  }));
}

/** 1 when the first is newer, -1 when it is older; null when one of them is no version. */
export function compareVersions(one: string, other: string): 1 | -1 | 0 | null {
  const versions = [parse(one), parse(other)] as const;
  return versions[0] && versions[1] ? compare(versions[0], versions[1]) : null;
}

export type RestartResult = Exclude<UpdateRestartOutcome["outcome"], "unsaved"> | "kept";

/** Restarts into the new version, once the person has decided about unsaved work. */
export async function runUpdateRestart(version: string): Promise<RestartResult> {
  const restart = bridgeIfPresent()?.appUpdateRestart;
  if (!restart) return "not-ready";
  const first = await restart();
  if (first.outcome !== "unsaved") return first.outcome;
  const choice = await askAboutUnsavedWork(version, first.canSave);
  if (choice === null) return "kept";
  const { outcome } = await restart(choice);
  return outcome === "unsaved" ? "kept" : outcome;
}

async function askAboutUnsavedWork(version: string, canSave: boolean): Promise<UnsavedChoice | null> {
  const choice = await choiceDialog(
    canSave
      ? `You have changes that are not saved yet. Tavro can save them before it restarts into ${version}.`
      : `You have changes that Tavro cannot save by itself. Save them first, or restart into ${version} without them.`,
    {
      title: "Restart to finish updating?",
      choices: [
        { id: "keep", label: "Not now" },
        { id: "discard", label: "Restart without saving…" },
        ...(canSave ? [{ id: "save", label: "Save all and restart", primary: true }] : []),
      ],
      cancelId: "keep",
    },
  );
  if (choice === "save") return "save";
  if (choice !== "discard") return null;
  const isSure = await confirmDialog("Your unsaved changes will be lost. This cannot be undone.", {
    title: "Restart without saving?",
    okLabel: "Discard and restart",
    cancelLabel: "Keep my changes",
    danger: true,
  });
  return isSure ? "discard" : null;
}
