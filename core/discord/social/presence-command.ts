/** What Discord is shown of the person: five fixed texts, and never the name of a world, an entry or anybody. */
import { createHash } from "node:crypto";

import { type DiscordVoiceProduct, VOICE_PRODUCTS, type VoiceRole } from "../../../common/discord/voice.ts";
import { isMapping, isOneOf } from "../../../common/unknown-values.ts";
import type { PresenceSet } from "../bridge/protocol.ts";
import { isTextOf, isWholeIn } from "../bridge/readers.ts";
import { encodeJoinPointer, isCanonicalUid } from "./join-pointer.ts";

const PRESENCE_DETAILS = "In Tavro";
/**
 * `host` and `participant` are spelled as the roles are, so a role picks its text directly.
 * `presenceCommandProblem` accepts these values and no others.
 */
const PRESENCE_STATES = {
  none: "Worldbuilding",
  meeting: "In a vodeziz' eviz",
  host: "Running a campaign",
  participant: "Playing in a campaign",
};
const MAX_PARTY = 99;

export interface ActivityIntent {
  readonly product: DiscordVoiceProduct;
  readonly role: VoiceRole;
  /** A `partyMax` of 0 states no maximum. */
  readonly joinable?: { readonly targetUid: string; readonly partySize?: number; readonly partyMax?: number };
}

const isPartyMaxFor = (size: number, max: unknown): max is number | undefined =>
  max === undefined || max === 0 || isWholeIn(max, size, MAX_PARTY);

/**
 * Builds a new object from the known fields, so extra ones in the report do not travel on. An
 * unsound `joinable` rejects the whole report instead of leaving a plain activity.
 */
export function readActivityIntent(value: unknown): ActivityIntent | null {
  if (!isMapping(value)) return null;
  const { product, role, joinable } = value;
  if (!isOneOf(VOICE_PRODUCTS, product) || (role !== "host" && role !== "participant")) return null;
  if (joinable === undefined) return { product, role };
  if (!isMapping(joinable)) return null;
  const { targetUid, partySize = 1, partyMax } = joinable;
  if (
    !isCanonicalUid(targetUid) ||
    !isWholeIn(partySize, 1, MAX_PARTY) ||
    !isPartyMaxFor(partySize, partyMax)
  )
    return null;
  // `partyMax` is left out when absent, while a given 0 is kept.
  return { product, role, joinable: { targetUid, partySize, ...(partyMax !== undefined && { partyMax }) } };
}

export function presenceCommand(activity: ActivityIntent | null): PresenceSet {
  // The product goes first: in a `vodeziz-eviz` the host and the participant both show the meeting
  // text. No activity at all gives `none`.
  const doing = activity?.product === "vodeziz-eviz" ? "meeting" : (activity?.role ?? "none");
  const shown = { type: "presence.set", details: PRESENCE_DETAILS, state: PRESENCE_STATES[doing] } as const;
  if (!activity?.joinable) return shown;
  const { targetUid, partySize = 1, partyMax } = activity.joinable;
  const joinSecret = encodeJoinPointer(activity.product, targetUid);
  // Discord delivers an invitation only for an activity that has a party too.
  return { ...shown, joinSecret, partyId: partyIdFor(joinSecret), partySize, partyMax };
}

/**
 * The same pointer gives the same id, so everyone who publishes one target shares one party, and
 * the id does not spell out the uid. Of the 64 hex digits 32 are kept, well within the limit of
 * 128.
 */
function partyIdFor(joinPointer: string): string {
  return createHash("sha256").update(`halvek-discord-party:${joinPointer}`).digest("hex").slice(0, 32);
}

/** The last look before anything is published. */
export function presenceCommandProblem(command: PresenceSet): string | null {
  const { details, state, joinSecret, partyId, partySize, partyMax } = command;
  if (details !== PRESENCE_DETAILS) return "details outside the fixed vocabulary";
  if (!Object.values(PRESENCE_STATES).includes(state)) return "state outside the fixed vocabulary";
  // A presence without any join field is complete as it is.
  if ([joinSecret, partyId, partySize, partyMax].every((field) => field === undefined)) return null;
  // From here at least one join field is set, so the three required ones must be too. `partyMax`
  // may be missing, but a `partyMax` alone fails here.
  if ([joinSecret, partyId, partySize].includes(undefined)) return "join secret without party data";
  if (!isTextOf(joinSecret, 2, 128)) return "join secret length";
  if (!isTextOf(partyId, 2, 128)) return "party id length";
  if (!isWholeIn(partySize, 1, MAX_PARTY)) return "party size";
  return isPartyMaxFor(partySize, partyMax) ? null : "party max";
}
