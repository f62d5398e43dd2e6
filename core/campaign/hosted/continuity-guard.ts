/**
 * By the time an answer arrives, the account, the world or the people at the table may be others. The guard notes them
 * before each call and keeps back an answer that no longer belongs: a tile list that outlived a removal would otherwise
 * reach somebody who has left.
 */
import { unreachable } from "../../../common/campaign/hosted/outcome-rule.ts";
import {
  BREAK_DETAIL,
  type BreakReason,
  type CampaignCall,
  type WireAnswer,
  type Withheld,
} from "../../../common/campaign/hosted/table-calls.ts";
import type { CampaignActivation } from "./campaign-activation.ts";
import type { CampaignWire } from "./campaign-wire.ts";

export interface LiveCampaignSession {
  campaignUid: string;
  sessionUid: string;
  /** This process's own count of admissions and removals; not the service's roster epoch. */
  participantEpoch: number;
  live: boolean;
}

/** Read afresh at every check. */
export interface CampaignSessionAuthority {
  currentActivation(): CampaignActivation | null;
  currentCampaignSession(): LiveCampaignSession | null;
}

/** The wire without the session uid, which no caller chooses. */
export type CampaignClient = {
  [Name in Exclude<keyof CampaignWire, "openSession">]: CampaignWire[Name] extends (
    sessionUid: string,
    ...args: infer Args
  ) => Promise<WireAnswer<infer Value>>
    ? (...args: Args) => Promise<CampaignCall<Value>>
    : never;
};

type CampaignCallBinding = CampaignActivation & LiveCampaignSession;

/** From the widest to the narrowest: the first difference is the reason given. */
const BREAKS: readonly (readonly [keyof CampaignCallBinding, BreakReason])[] = [
  ["accountId", "account-changed"],
  ["worldUid", "world-changed"],
  ["generation", "account-changed"],
  ["campaignUid", "campaign-changed"],
  ["sessionUid", "session-changed"],
  ["participantEpoch", "membership-changed"],
];

type Operation = (sessionUid: string, ...args: never[]) => Promise<WireAnswer<unknown>>;

export function campaignClient(authority: CampaignSessionAuthority, wire: CampaignWire): CampaignClient {
  /** A copy of the values: an object compared with itself would always pass. */
  function bind(): CampaignCallBinding | null {
    const activation = authority.currentActivation();
    const session = authority.currentCampaignSession();
    return activation && session && { ...activation, ...session };
  }

  function broken(bound: CampaignCallBinding): BreakReason | null {
    const now = bind();
    if (!now) return "no-session";
    return BREAKS.find(([key]) => now[key] !== bound[key])?.[1] ?? (now.live ? null : "session-ended");
  }

  async function guarded(operation: Operation, args: never[]): Promise<CampaignCall<unknown>> {
    const bound = bind();
    if (!bound) return withheld("no-session");
    if (!bound.live) return withheld("session-ended");
    let answer: WireAnswer<unknown>;
    try {
      answer = await operation(bound.sessionUid, ...args);
    } catch (error) {
      return unreachable((error instanceof Error && error.message) || "the request did not complete");
    }
    const because = broken(bound);
    const isOwnDoing = because === "session-ended" && operation === wire.endSession;
    return because && !isOwnDoing ? withheld(because) : answer;
  }

  const operations = Object.entries<Operation>(wire).filter(([name]) => name !== "openSession");
  return Object.fromEntries(
    operations.map(([name, operation]) => [name, (...args: never[]) => guarded(operation, args)]),
  ) as CampaignClient;
}

function withheld(because: BreakReason): Withheld {
  return { outcome: "withheld", because, detail: BREAK_DETAIL[because] };
}
