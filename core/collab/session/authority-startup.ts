/** The one session authority of this process: how it starts, and the one way to have it ask the service. */
import { readAuthActivation } from "../../account/access-token.ts";
import { type AuthSubscriptionOutcome, startAuthEventSubscription } from "../../account/session-events.ts";
import { onAuthDiscontinuity } from "../../account/session-notices.ts";
import type { Environment } from "../../base/public-config.ts";
import { activeWorldRoot, onWorldChanged } from "../../world/world-lease.ts";
import { type AuthoritySources, type WiredAuthority, wireSessionAuthority } from "./local-facts.ts";
import { type MembershipReader, unconfiguredMembershipReader } from "./membership-reader.ts";
import { resolveVodezizEvizEndpoint } from "./service-address.ts";
import type { LiveSessionAuthority, SessionActivation, SessionScope } from "./session-authority.ts";
import { worldUidFor } from "./world-uid.ts";

/** The status tells the two failures of continuity from the others by the word "credential". */
export const FAIL_CLOSED_DETAIL = {
  "endpoint-missing": "this installation cannot open the Vodeziz' Eviz",
  "endpoint-invalid": "the configured Vodeziz' Eviz endpoint is not usable",
  "auth-continuity-unavailable":
    "Tavro cannot observe changes to its own credential, so it will not hold a grant",
  "no-account-backend": "this installation cannot reach Tavro accounts, so there is no sign-in to watch",
  "no-secure-session-storage":
    "this computer has no secure place to keep a sign-in (no system keyring), so there is no credential to watch",
} as const;

export type FailClosedReason = keyof typeof FAIL_CLOSED_DETAIL;

const REASON_OF_CAUSE = {
  "not-configured": "no-account-backend",
  "storage-unavailable": "no-secure-session-storage",
  refused: "auth-continuity-unavailable",
} as const;

export type AuthorityBootOutcome =
  | { readonly outcome: "already-started" }
  | { readonly outcome: "started"; readonly membership: "configured" }
  | {
      readonly outcome: "started";
      readonly membership: "fail-closed";
      readonly reason: FailClosedReason;
      readonly detail: string;
    };

export type EnsuredActivation =
  | { readonly outcome: "active"; readonly activation: SessionActivation }
  | {
      readonly outcome: "inactive";
      readonly because: "no-world" | "signed-out" | "not-a-member" | "unreachable" | "superseded";
      readonly detail?: string;
      /** Only with `not-a-member`. */
      readonly refusedScope?: SessionScope;
    };

const ESTABLISH_ATTEMPTS = 3;

const REAL_SOURCES: AuthoritySources = {
  worldRoot: activeWorldRoot,
  worldUidFor,
  authActivation: readAuthActivation,
  onWorldChanged,
  onAuthDiscontinuity,
};

let started: WiredAuthority | null = null;
let sharedEstablishment: Promise<EnsuredActivation> | null = null;

/**
 * The authority and its observers stand when this returns. The sign-in library loads only now, so the answer comes
 * later, and until then the authority reads neither a sign-in nor a role: it could not yet be told of a renewal.
 */
export async function startSessionAuthorityAtBoot(
  makeReader: (workerBaseUrl: string) => MembershipReader,
  env: Environment = process.env,
  installAuthContinuity: () => Promise<AuthSubscriptionOutcome> = startAuthEventSubscription,
): Promise<AuthorityBootOutcome> {
  if (started) return { outcome: "already-started" };
  const choice = installAuthContinuity().then((continuity): MembershipReader | FailClosedReason => {
    if (continuity.outcome === "unavailable") return REASON_OF_CAUSE[continuity.cause];
    const endpoint = resolveVodezizEvizEndpoint(env);
    return endpoint.ok ? makeReader(endpoint.url) : `endpoint-${endpoint.reason}`;
  });
  const reader = choice.then((chosen) =>
    typeof chosen === "string" ? unconfiguredMembershipReader(FAIL_CLOSED_DETAIL[chosen]) : chosen,
  );
  startSessionAuthority(
    { readRole: async (worldUid, accessToken) => (await reader).readRole(worldUid, accessToken) },
    {
      async authActivation() {
        const chosen = await choice;
        // Nobody can be signed in then, and each try would leave a warning in the log.
        const hasNoAccounts = chosen === "no-account-backend" || chosen === "no-secure-session-storage";
        return hasNoAccounts ? null : readAuthActivation();
      },
    },
  );
  const reason = await choice;
  return typeof reason === "string"
    ? { outcome: "started", membership: "fail-closed", reason, detail: FAIL_CLOSED_DETAIL[reason] }
    : { outcome: "started", membership: "configured" };
}

/** `dispose` forgets it, so that another can be started. */
export function startSessionAuthority(
  membership: MembershipReader,
  sources: Partial<AuthoritySources> = {},
): WiredAuthority {
  if (started) throw new Error("the session authority has already been started");
  const wired = (started = wireSessionAuthority({ ...REAL_SOURCES, ...sources }, membership));
  return {
    authority: wired.authority,
    dispose() {
      wired.dispose();
      started = sharedEstablishment = null;
    },
  };
}

export function sessionAuthorityIfStarted(): LiveSessionAuthority | null {
  return started?.authority ?? null;
}

/** The activation that is held now. Asks nobody. */
export function currentActivation(): SessionActivation | null {
  return started?.authority.currentActivation() ?? null;
}

/** The held activation, or else the outcome of one attempt that all callers share. Never throws. */
export async function ensureActivation(): Promise<EnsuredActivation> {
  // Being overtaken is no refusal, and the change that overtook the attempt will not be announced a second time.
  for (let attempt = 0; attempt < ESTABLISH_ATTEMPTS; attempt++) {
    const authority = sessionAuthorityIfStarted();
    if (!authority)
      return { outcome: "inactive", because: "no-world", detail: "no authority has been started" };
    const activation = authority.currentActivation();
    if (activation) return { outcome: "active", activation };
    const ensured = await (sharedEstablishment ?? beginEstablishment(authority));
    if (ensured.outcome === "active" || ensured.because !== "superseded") return ensured;
  }
  const detail = "collaboration state kept changing while it was being established";
  return { outcome: "inactive", because: "superseded", detail };
}

function beginEstablishment(authority: LiveSessionAuthority): Promise<EnsuredActivation> {
  const establishment = authority.establish().then((result): EnsuredActivation => {
    if (sharedEstablishment === establishment) sharedEstablishment = null;
    if (result.outcome === "established") return { outcome: "active", activation: result.activation };
    const inactive = { outcome: "inactive", because: result.outcome } as const;
    if (result.outcome === "unreachable") return { ...inactive, detail: result.reason };
    if (result.outcome !== "not-a-member") return inactive;
    return { ...inactive, refusedScope: { worldUid: result.worldUid, accountId: result.accountId } };
  });
  sharedEstablishment = establishment;
  return establishment;
}
