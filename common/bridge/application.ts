import { ask, facts, listener, request, reshapedRequest } from "./kinds.ts";

/** What the page must know before it draws anything. */
export interface BootInfo {
  readonly disableWatchdog: boolean;
  readonly buildVersion: string;
  /** Only an installed build can start itself again. */
  readonly canRelaunch: boolean;
  readonly disableMotion: boolean;
  /** The person runs one for picture candidates, and has named it. */
  readonly hasImageServer: boolean;
}

export type AppUpdateStatus =
  | { readonly state: "disabled"; readonly reason: "not-installed" | "no-feed" }
  | { readonly state: "idle" }
  | { readonly state: "checking" }
  | { readonly state: "up-to-date"; readonly checkedAt: number }
  /** `version` is empty when the feed gave none, `percent` null while unknown. */
  | { readonly state: "downloading"; readonly version: string; readonly percent: number | null }
  | { readonly state: "download-failed"; readonly version: string; readonly failedAt: number }
  | { readonly state: "ready"; readonly version: string }
  | { readonly state: "failed"; readonly checkedAt: number };

export type UnsavedChoice = "save" | "discard";

/** The core asks the page to finish its unsaved work before the window closes. */
export interface CloseRequest {
  readonly id: number;
  readonly choice: UnsavedChoice;
}

export type UpdateRestartOutcome =
  | { readonly outcome: "not-ready" }
  | { readonly outcome: "unsaved"; readonly canSave: boolean }
  | { readonly outcome: "cancelled" }
  | { readonly outcome: "restarting" };

export type AgreementStatus =
  | { readonly state: "not-needed" }
  | { readonly state: "accepted" }
  | { readonly state: "required"; readonly text: string; readonly version: string };

export const applicationCalls = {
  /** Answers whether the close guard is switched off. */
  setHasUnsavedChanges: reshapedRequest<
    [next: boolean, canSave?: boolean],
    [next: boolean, canSave: boolean],
    boolean
  >("unsaved:set", (next, canSave) => [next, canSave === true]),
  onCloseRequest: listener<CloseRequest>("unsaved:close-request"),
  answerCloseRequest: request<[id: number, ok: boolean], void>("unsaved:answerCloseRequest"),
  /** What would be cut short if the window closed now, each as a sentence or two. */
  setLongRuns: request<[runs: readonly string[]], void>("unsaved:long-runs"),
  /** What is on its way and ends by itself, as a sentence: closing waits for it. Null once it has arrived. */
  setAwaited: request<[what: string | null], void>("unsaved:awaited"),
  getHasUnsavedChanges: ask<boolean>("unsaved:get"),

  bootInfo: facts<BootInfo>(),
  relaunchApp: ask<boolean>("boot:relaunch"),
  /** A world is on screen, or the question before it, and the window goes on working. */
  cameToLife: ask<void>("boot:cameToLife"),

  appUpdateStatus: ask<AppUpdateStatus>("appUpdate:status"),
  appUpdateCheckNow: ask<AppUpdateStatus>("appUpdate:checkNow"),
  appUpdateRestart: reshapedRequest<
    [choice?: UnsavedChoice],
    [choice: UnsavedChoice | undefined],
    UpdateRestartOutcome
  >("appUpdate:restart", (choice) => [choice === "save" || choice === "discard" ? choice : undefined]),
  onAppUpdateStatus: listener<AppUpdateStatus>("appUpdate:changed"),
  onAppUpdateReady: listener<{ readonly version: string }>("appUpdate:ready"),

  openExternal: request<[url: string], { readonly ok: boolean }>("external:open"),
  openWebLink: request<[url: string], { readonly ok: boolean }>("external:openWebLink"),

  eulaStatus: ask<AgreementStatus>("eula:status"),
  /** False when the text has changed since the version that the person read. */
  eulaAccept: reshapedRequest<[version: string], [version: string], boolean>("eula:accept", (version) => [
    String(version),
  ]),
  eulaDecline: ask<void>("eula:decline"),
};
