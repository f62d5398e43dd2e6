/**
 * The membership of the open world, as a call and its capture need it.
 *
 * The hourly renewal of the access token is announced like any change of identity, and the session authority lets go
 * until it has asked the service again. That must not end a meeting. So the last activation is answered meanwhile, and
 * one that comes back the same keeps its generation. This grants nothing: the services check every request themselves.
 */
import { createListeners, ignoreFailure } from "../../../common/listeners.ts";
import type { EnsuredActivation, SessionActivation } from "../../collab/session/session-authority.ts";

const PATIENCE_MS = 12_000;

type Signal = (listener: () => void) => unknown;

export interface ActivationSources {
  readonly currentActivation: () => SessionActivation | null;
  readonly ensureActivation: () => Promise<EnsuredActivation>;
  readonly onWorldChanged: Signal;
  readonly onAuthDiscontinuity: Signal;
  readonly onAuthSettled: Signal;
  readonly onOwnRoleChanged: Signal;
}

export interface SteadyActivation {
  readonly currentActivation: () => SessionActivation | null;
  /** The answer may have changed. Told after the work that changed it. */
  readonly onChange: (listener: () => void) => () => void;
}

export function createSteadyActivation(sources: ActivationSources): SteadyActivation {
  const changes = createListeners(ignoreFailure);
  /** What was last answered, and the authority's own generation behind it. */
  let last: { shown: SessionActivation; generation: number } | null = null;
  /** Runs while the last activation is answered in place of the authority's. */
  let patience: NodeJS.Timeout | null = null;

  function stopWaiting(): void {
    if (patience) clearTimeout(patience);
    patience = null;
  }

  function currentActivation(): SessionActivation | null {
    const now = sources.currentActivation();
    if (last && (now ? now.generation === last.generation : patience)) return last.shown;
    const kept = patience && last && now && isSameStanding(last.shown, now) ? last.shown : null;
    if (patience && !kept) queueMicrotask(changes.tell);
    stopWaiting();
    last = now && { shown: kept ?? now, generation: now.generation };
    return last?.shown ?? null;
  }

  function letGo(): void {
    stopWaiting();
    last = null;
    queueMicrotask(changes.tell);
  }

  /** Unless the authority has answered meanwhile. */
  function giveUp(): void {
    if (sources.currentActivation()) currentActivation();
    else letGo();
    stopWaiting();
  }

  sources.onWorldChanged(letGo);
  // In the middle of a renewal any role is news to the authority, also the one that this computer had all along.
  sources.onOwnRoleChanged(() => (patience ? tryAgain() : letGo()));
  sources.onAuthDiscontinuity(() => {
    if (sources.currentActivation()) currentActivation();
    if (last) patience ??= setTimeout(giveUp, PATIENCE_MS).unref();
  });
  sources.onAuthSettled(tryAgain);

  function tryAgain(): void {
    void askAgain().catch(ignoreFailure);
  }

  async function askAgain(): Promise<void> {
    const wait = patience;
    if (!wait) return;
    const ensured = await sources.ensureActivation();
    const mayStillCome =
      ensured.outcome === "inactive" && ["unreachable", "superseded"].includes(ensured.because);
    if (wait === patience && !mayStillCome) giveUp();
  }

  return { currentActivation, onChange: changes.add };
}

function isSameStanding(one: SessionActivation, other: SessionActivation): boolean {
  return one.worldUid === other.worldUid && one.accountId === other.accountId && one.role === other.role;
}
