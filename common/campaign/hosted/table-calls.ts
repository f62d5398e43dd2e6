/** How a call to a hosted table can end, and what the core knows of its table without asking anybody. */

/** The service ruled. The same call would get the same answer. */
export interface Refused {
  outcome: "refused";
  code: string;
  reason: string;
}

/** Nobody knows whether the service received the call or acted on it. */
export interface Unreachable {
  outcome: "unreachable";
  reason: string;
  /** The service did answer, in a form that only a newer Tavro knows. */
  isUnknownForm?: true;
}

export type WireAnswer<Value> = { outcome: "ok"; value: Value } | Refused | Unreachable;

export const BREAK_DETAIL = {
  "no-session": "there is no live Campaign session to do that through",
  "account-changed": "somebody else is signed in now",
  "world-changed": "the open world changed while that was in flight",
  "campaign-changed": "a different campaign is open now",
  "session-changed": "that belongs to a session which is no longer the live one",
  "membership-changed": "who is at this table changed while that was in flight",
  "session-ended": "this session has ended",
} as const;

export type BreakReason = keyof typeof BREAK_DETAIL;

/** The core did not make the call, or kept its answer back because the table had moved on by then. */
export interface Withheld {
  outcome: "withheld";
  because: BreakReason;
  detail: string;
}

export type CampaignCall<Value> = WireAnswer<Value> | Withheld;

export type OpenFailure = Refused | (Unreachable & { possiblyOrphaned: boolean });

/** A table whose start failed is open all the same: pressing again would open a second one. */
export type HostedOpenAnswer =
  | { outcome: "ok"; sessionUid: string; started: true }
  | { outcome: "ok"; sessionUid: string; started: false; startRefusal: Refused | Unreachable | Withheld }
  | OpenFailure;

/** `playing` implies `live`, and `live` implies all the rest. */
export interface CampaignLiveState {
  serviceConfigured: boolean;
  live: boolean;
  playing: boolean;
  campaignUid: string | null;
  sessionUid: string | null;
  expiresAtIso: string | null;
  /** Where players open the companion. Absent when this installation has not been told. */
  playerAppUrl?: string;
  /** This account has a table in another world, which the next one would leave without its host. */
  isLiveElsewhere?: true;
  /** The campaign of a table that was open before a restart, and that cannot be asked now whether it still is. */
  unansweredCampaignUid?: string;
}
