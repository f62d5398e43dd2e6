/** What a membership channel reads for itself at each call: the address, the verified account and the open world. */
import type { LifecycleOutcome, LocalReason, MembershipFailure } from "../../../common/collab/membership.ts";
import { readAuthActivation } from "../../account/access-token.ts";
import { activeWorldRoot, currentWorldEpoch } from "../../world/world-lease.ts";
import { resolveVodezizEvizEndpoint } from "../session/service-address.ts";
import { worldUidFor } from "../session/world-uid.ts";
import { hostedMembershipLifecycleClient, type MembershipLifecycleClient } from "./lifecycle-client.ts";

/**
 * Typed as a full `Record`, so a new `LocalReason` does not compile until it has its sentence
 * here.
 */
const LOCAL_REASON_PROSE: Record<LocalReason, string> = {
  "not-configured": "something in this installation is stopping Tavro from opening the Vodeziz’ Eviz",
  "signed-out": "you are not signed in",
  "no-world": "no world is open",
  "world-not-identified": "this world has not been given an identity yet, so there is nothing to host",
  "history-not-on":
    "world history is not on for this world, and Vodeziz’ Eviz needs it to keep collaborative changes safe",
};

export interface AccountCall {
  readonly accountId: string;
  readonly accessToken: () => Promise<string | null>;
  readonly client: MembershipLifecycleClient;
}

export interface WorldCall extends AccountCall {
  readonly root: string;
  /**
   * Taken together with `root` before the first await, so it belongs to the world that was open
   * when the call began, which may no longer be the open one when `steps` runs.
   */
  readonly worldEpoch: number;
  readonly worldUid: string;
}

export function notCollaborating(because: LocalReason): MembershipFailure {
  return { outcome: "not-collaborating", because, reason: LOCAL_REASON_PROSE[because] };
}

/** Never throws. */
export async function withAccount<Fields>(
  steps: (call: AccountCall) => Promise<LifecycleOutcome<Fields>>,
): Promise<LifecycleOutcome<Fields>> {
  const endpoint = resolveVodezizEvizEndpoint();
  if (!endpoint.ok) return notCollaborating("not-configured");
  try {
    const signIn = await readAuthActivation();
    if (!signIn) return notCollaborating("signed-out");
    const { accountId } = signIn;
    // A call that began as one account does not go on as another.
    const accessToken = async () => {
      // Read afresh at each request, so a renewed token is picked up. After a sign-out or a switch
      // of account the answer is null, and the new account's token is not handed to work begun
      // under the old one.
      const now = await readAuthActivation();
      return now?.accountId === accountId ? now.accessToken : null;
    };
    const client = hostedMembershipLifecycleClient({ workerBaseUrl: endpoint.url, accessToken });
    // The `await` matters: returning the bare promise would let a rejection in `steps` bypass the
    // catch below.
    return await steps({ accountId, accessToken, client });
  } catch (error) {
    // An Error with an empty message, or a thrown value that is no Error, falls through to the
    // fixed sentence, so `reason` is not blank.
    const reason = (error instanceof Error && error.message) || "the Vodeziz’ Eviz could not be asked";
    return { outcome: "unreachable", reason };
  }
}

/** Never throws. */
export function withWorld<Fields>(
  steps: (call: WorldCall) => Promise<LifecycleOutcome<Fields>>,
): Promise<LifecycleOutcome<Fields>> {
  // Read before the sign-in is verified: "Stop hosting" means the world that was open when it was pressed.
  const root = activeWorldRoot();
  const worldEpoch = currentWorldEpoch();
  // The missing world is judged inside the callback, so a missing address or sign-in is reported
  // ahead of it. Someone signed out with no world open gets `signed-out`, not `no-world`.
  return withAccount(async (call) => {
    if (root === null) return notCollaborating("no-world");
    const worldUid = await worldUidFor(root);
    if (worldUid === null) return notCollaborating("world-not-identified");
    return steps({ ...call, root, worldEpoch, worldUid });
  });
}
