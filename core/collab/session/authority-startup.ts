/** Makes the one session authority of this process, which asks the service once it can hear of a changed sign-in. */
import { readAuthActivation } from "../../account/access-token.ts";
import { startAuthEventSubscription } from "../../account/session-events.ts";
import { onAuthDiscontinuity } from "../../account/session-notices.ts";
import { activeWorldRoot, onWorldChanged } from "../../world/world-lease.ts";
import { wireSessionAuthority } from "./local-facts.ts";
import { hostedMembershipReader, type MembershipReader } from "./membership-reader.ts";
import { resolveVodezizEvizEndpoint } from "./service-address.ts";
import type { LiveSessionAuthority } from "./session-authority.ts";
import { worldUidFor } from "./world-uid.ts";

const FAIL_CLOSED_DETAIL = {
  "endpoint-missing": "this installation cannot open the Vodeziz' Eviz",
  "endpoint-invalid": "the configured Vodeziz' Eviz endpoint is not usable",
  "auth-continuity-unavailable":
    "Tavro cannot observe changes to its own credential, so it will not hold a grant",
  "no-account-backend": "this installation cannot reach Tavro accounts, so there is no sign-in to watch",
  "no-secure-session-storage":
    "this computer has no secure place to keep a sign-in (no system keyring), so there is no credential to watch",
} as const;

/**
 * Taken from the table's keys, so a reason without a text does not compile. This covers the
 * composed ones too: the endpoint reason "missing" becomes "endpoint-missing".
 */
type FailClosedReason = keyof typeof FAIL_CLOSED_DETAIL;

const REASON_OF_CAUSE = {
  "not-configured": "no-account-backend",
  "storage-unavailable": "no-secure-session-storage",
  refused: "auth-continuity-unavailable",
} as const;

/**
 * These two are asked about again at the next question, and a role answer given under them is
 * marked as an unwatched sign-in. The other reasons stand for the life of the process.
 */
const UNWATCHED: readonly unknown[] = ["auth-continuity-unavailable", "no-secure-session-storage"];

/** It and its observers stand when this returns. The sign-in library loads only with the first question. */
export function createSessionAuthority(): LiveSessionAuthority {
  // Holds the promise and not its result, so questions that arrive together share one subscription
  // attempt.
  let choice: Promise<MembershipReader | FailClosedReason> | null = null;
  let told: FailClosedReason | null = null;

  async function choose(): Promise<MembershipReader | FailClosedReason> {
    // The subscription comes before the endpoint is resolved. If it is unavailable, no reader is
    // made, however good the endpoint is.
    const continuity = await startAuthEventSubscription();
    if (continuity.outcome === "unavailable") return REASON_OF_CAUSE[continuity.cause];
    const endpoint = resolveVodezizEvizEndpoint();
    return endpoint.ok
      ? hostedMembershipReader({ workerBaseUrl: endpoint.url })
      : `endpoint-${endpoint.reason}`;
  }

  async function chosen(): Promise<MembershipReader | FailClosedReason> {
    // Each caller keeps the promise it waited for. By the time it resumes another caller may have
    // cleared the choice and begun a new one, which must not be thrown away.
    const asked = (choice ??= choose());
    const reader = await asked;
    if (typeof reader !== "string") return reader;
    // A keyring that is locked now may be open at the next question.
    if (choice === asked && UNWATCHED.includes(reader)) choice = null;
    // A repeated try that fails for the same reason is logged once. A different reason is logged
    // again.
    if (told !== reader) {
      console.log(
        `[devadidov] collaboration session authority started FAIL-CLOSED (${reader}): ${FAIL_CLOSED_DETAIL[reader]}`,
      );
    }
    told = reader;
    return reader;
  }

  return wireSessionAuthority(
    {
      worldRoot: activeWorldRoot,
      worldUidFor,
      async authActivation() {
        // Waiting for the choice first means that the subscription has been attempted before any
        // credential is read.
        const reader = await chosen();
        // Nobody can be signed in then, and each try would leave a warning in the log.
        const hasNoAccounts = reader === "no-account-backend" || reader === "no-secure-session-storage";
        return hasNoAccounts ? null : readAuthActivation();
      },
      onWorldChanged,
      onAuthDiscontinuity,
    },
    {
      async readRole(worldUid, accessToken) {
        const reader = await chosen();
        // A string is a reason for refusing and anything else is a reader. With a reason the
        // access token goes nowhere and the role is reported as unreachable, not as denied.
        if (typeof reader !== "string") return reader.readRole(worldUid, accessToken);
        const isSignInUnwatched = UNWATCHED.includes(reader) && { isSignInUnwatched: true as const };
        return { outcome: "unreachable", reason: FAIL_CLOSED_DETAIL[reader], ...isSignInUnwatched };
      },
    },
  );
}
