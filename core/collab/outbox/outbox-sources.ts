/** What sending needs from outside, each asked at the moment of use. */
import { type AuthActivation, readAuthActivation } from "../../account/access-token.ts";
import { readLocalAccountId } from "../../account/sessions.ts";
import type { Endpoint } from "../../base/hosted-call.ts";
import { activeWorldRoot } from "../../world/world-lease.ts";
import { resolveVodezizEvizEndpoint } from "../session/service-address.ts";
import type { EnsuredActivation, LiveSessionAuthority } from "../session/session-authority.ts";
import { worldUidFor } from "../session/world-uid.ts";
import { forgetScope, recordVerifiedScope, scopeReceiptPathIn } from "./scope-receipts.ts";

export interface OutboxSources {
  dataFolder: () => string;
  nowMs: () => number;
  endpoint: () => Endpoint;
  ensure: () => Promise<EnsuredActivation>;
  authActivation: () => Promise<AuthActivation | null>;
  /** From the stored sign-in: needs no network, and is not verified. */
  localAccountId: () => Promise<string | null>;
}

export function outboxSources(session: LiveSessionAuthority, dataFolder: string): OutboxSources {
  return {
    dataFolder: () => dataFolder,
    nowMs: Date.now,
    endpoint: resolveVodezizEvizEndpoint,
    ensure: () => session.ensureActivation(),
    authActivation: readAuthActivation,
    localAccountId: () => readLocalAccountId().catch(() => null),
  };
}

export const NOT_CONFIGURED = "this installation cannot open the Vodeziz’ Eviz";

/** A token only while the service says that it is this very account's. */
export async function tokenOfAccount(accountId: string, sources: OutboxSources): Promise<string | null> {
  const signedIn = await sources.authActivation();
  return signedIn?.accountId === accountId ? signedIn.accessToken : null;
}

/** Asks who we are here, and notes the answer for times without a network. A note that fails only allows less. */
export async function ensureAndKeepReceipt(sources: OutboxSources): Promise<EnsuredActivation> {
  const ensured = await sources.ensure();
  const path = scopeReceiptPathIn(sources.dataFolder());
  if (ensured.outcome === "inactive") {
    if (ensured.refusedScope) await forgetScope(path, ensured.refusedScope);
    return ensured;
  }
  const { worldUid, accountId, role } = ensured.activation;
  const worldRoot = activeWorldRoot();
  if (worldRoot && (await worldUidFor(worldRoot).catch(() => null)) === worldUid) {
    await recordVerifiedScope(path, { worldUid, accountId, role, worldRoot, verifiedAtMs: sources.nowMs() });
  }
  return ensured;
}
