/** The link at launch, and the person's Connect and Disconnect. */
import { discordErrorCode } from "../bridge/request-error.ts";
import { type GrantAttempt, requestGrant, undoGrant } from "./grant-request.ts";
import { restore } from "./grant-restore.ts";
import type { LinkState } from "./link-state.ts";

/** Without a stored grant, no bridge program is started. */
export async function initialise(link: LinkState): Promise<void> {
  const availability = link.options.availability();
  if (!availability.ok) {
    link.log(`unavailable (${availability.reason})`);
    return link.setUnavailable(availability.reason, availability.message);
  }
  link.configuration = availability;
  const superseded = link.supersede();
  const stored = await link.loadGrant();
  if (superseded()) return;
  if (stored.kind === "ok") return restore(link, stored.tokens, superseded);
  // Without the keyring the file is left for a later launch.
  if (stored.kind === "storage-unavailable") return link.setDisconnected("secure-storage-unavailable");
  if (stored.kind === "corrupt") await link.forgetStoredLink();
  if (!superseded()) link.setDisconnected();
}

export async function connect(link: LinkState): Promise<void> {
  if (link.status.state !== "disconnected" || !link.configuration || link.unlinking) return;
  const { eligibility, tokens: store, scopes = "presence" } = link.options;
  const superseded = link.supersede();
  link.hasAskedForGrant = false;
  const [{ eligible }, canPersist, stored] = await Promise.all([
    eligibility(),
    store.canPersist(),
    link.loadGrant(),
  ]);
  if (superseded()) return;
  if (!eligible) return link.setDisconnected("not-eligible");
  // Nobody is sent to Discord for a grant that this computer cannot keep.
  if (!canPersist) return link.setDisconnected("secure-storage-unavailable");
  if (stored.kind === "ok") return restore(link, stored.tokens, superseded);
  if (stored.kind === "corrupt") await link.forgetStoredLink();
  if (superseded()) return;

  link.hasAskedForGrant = true;
  link.set({ state: "starting" });
  const bridge = await link.ensureBridge(superseded);
  if (!bridge || superseded()) return;
  link.set({ state: "authorising" });
  const attempt = await requestGrant(link, bridge, scopes, superseded);
  if (attempt.kind !== "ok") return reportFailure(link, attempt);

  const { tokens, user } = attempt;
  const isStored = await link.saveGrant(tokens);
  if (!isStored) await undoGrant(link, bridge, tokens);
  if (superseded()) return;
  if (!isStored) return link.setDisconnected("secure-storage-unavailable");
  if (!user) return restore(link, tokens, superseded);
  link.grantScope = tokens.scope;
  link.setLinked("connected", user);
}

function reportFailure(link: LinkState, attempt: Exclude<GrantAttempt, { kind: "ok" }>): void {
  if (attempt.kind === "superseded" || link.status.state === "unavailable") return;
  if (attempt.kind === "auth-error") return link.setDisconnected(attempt.error);
  const { failure } = attempt;
  if (failure === "signed-out" || failure === "unauthenticated")
    return link.setDisconnected("halvek-sign-in-required");
  if (failure === "not-configured") {
    const message =
      "Connecting Discord isn’t available here yet. It is not anything you did. Try again later, or contact support.";
    return link.setUnavailable(failure, message);
  }
  link.setDisconnected(failure === "invalid-grant" || failure === "bad-request" ? "auth-failed" : "offline");
}

export interface DisconnectSteps {
  /** Other modules take back what they have published, while the bridge program is still up. */
  beforeStop(): Promise<void>;
  unlinkAccount(): Promise<void>;
}

/** The grant is deleted here whatever Discord or the auth service answers. Throws only when the file cannot be removed. */
export async function disconnect(link: LinkState, steps: DisconnectSteps): Promise<void> {
  const { exchange } = link.options;
  link.unlinking = true;
  try {
    await steps.beforeStop();
    link.supersede();
    clearTimeout(link.refreshTimer);
    const stored = await link.loadGrant();
    // Giving up a first Connect must not undo a link that was made on another computer.
    if (exchange && stored.kind === "ok") {
      const [revoked] = await Promise.all([
        exchange.revoke(stored.tokens.refreshToken),
        steps.unlinkAccount(),
      ]);
      if (revoked.kind !== "ok")
        link.log("revocation at Discord did not complete; local link removed anyway");
    }
    await link.readyBridge?.request({ type: "auth.signOut", revoke: !exchange }).catch((error: unknown) => {
      link.log(
        `sign-out at Discord did not complete (${discordErrorCode(error)}); local link removed anyway`,
      );
    });
    await link.supervisor?.stop();
    await link.forgetStoredLink();
  } catch (error) {
    // The program is stopped all the same, so the link is down, and can be removed at another try.
    if (link.status.state === "connected") link.setLinked("reconnecting", link.status.user);
    throw error;
  } finally {
    link.unlinking = false;
  }
  if (link.status.state !== "unavailable") link.setDisconnected();
}
