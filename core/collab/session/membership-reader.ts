/** Asks the service which role an account holds in a world. */
import { isWorldRole, type WorldRole } from "../../../common/collab/roles.ts";
import { isMapping } from "../../../common/unknown-values.ts";
import { callVodezizEviz, worldQuery } from "./service-call.ts";

/** Shorter than the limit of the listing that waits behind it. */
export const MEMBERSHIP_TIMEOUT_MS = 8000;

export type MembershipRead =
  | { readonly outcome: "member"; readonly role: WorldRole }
  | { readonly outcome: "not-a-member" }
  | UnreachableMembership;

/** Never a withdrawal, and never permission to carry on. */
export interface UnreachableMembership {
  readonly outcome: "unreachable";
  readonly reason: string;
  /** Tavro would not hear that somebody else has signed in, so it asks nobody. */
  readonly isSignInUnwatched?: true;
}

export interface MembershipReader {
  readRole(worldUid: string, accessToken: string): Promise<MembershipRead>;
}

export function hostedMembershipReader(config: {
  workerBaseUrl: string;
  timeoutMs?: number;
}): MembershipReader {
  const { workerBaseUrl, timeoutMs = MEMBERSHIP_TIMEOUT_MS } = config;
  return {
    async readRole(worldUid, accessToken) {
      const answer = await callVodezizEviz({
        endpoint: { ok: true, url: workerBaseUrl },
        path: `/vodeziz-eviz/membership${worldQuery(worldUid)}`,
        bearer: () => accessToken,
        deadlineMs: timeoutMs,
      });
      if (answer.kind === "timeout")
        return unreachable(`the Vodeziz' Eviz did not answer within ${timeoutMs}ms`);
      if (answer.kind === "signed-out") return unreachable("not signed in");
      if (answer.kind === "failed") return unreachable(answer.reason);
      const { status, body } = answer;
      if (status === 403) return { outcome: "not-a-member" };
      if (status !== 200) return unreachable(`the server answered ${status}`);
      if (body === undefined) return unreachable("the server answered in a way Tavro could not read");
      return isMapping(body) && isWorldRole(body["role"])
        ? { outcome: "member", role: body["role"] }
        : unreachable("the server did not say what role this account holds");
    },
  };
}

function unreachable(reason: string): UnreachableMembership {
  return { outcome: "unreachable", reason };
}
