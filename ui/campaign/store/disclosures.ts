/** The ledger of what each audience has been told, and the spoiler threshold that each is read at. */
import {
  type Audience,
  audienceKey,
  audiencesReaching,
  CAPABILITIES,
  type Capability,
  type Roster,
  sameAudience,
  stronger,
} from "../../../common/campaign/audiences.ts";
import type { SpoilerThreshold } from "../../../common/settings.ts";
import { SPOILER_THRESHOLDS } from "../../../common/settings.ts";
import { patched, removeFrom, replaceIn } from "./lists.ts";
import { readAudience } from "./roster-record.ts";
import { filled, list, nullable, object, text, where, word } from "../../../common/strict-readers.ts";

const ORIGINS = ["gm-access-grant", "scene-reveal", "whole-share"] as const;
export type DisclosureOrigin = (typeof ORIGINS)[number];

export interface Disclosure {
  audience: Audience;
  objectUid: string;
  capability: Capability;
  /** When it was first told. */
  disclosedAtIso: string;
  /** Null outside play. */
  sessionUid: string | null;
  origin: DisclosureOrigin;
}

export interface DisclosureLedger {
  entries: readonly Disclosure[];
}

/** From the strictest up. */

export interface AudienceThreshold {
  audience: Audience;
  threshold: SpoilerThreshold;
}

/** The ledger holds one line for each. */
export function disclosureKey({ audience, objectUid }: Pick<Disclosure, "audience" | "objectUid">): string {
  return JSON.stringify([audienceKey(audience), objectUid]);
}

export const readLedger = object<DisclosureLedger>({
  entries: list(
    object<Disclosure>({
      audience: where(readAudience, ({ kind }) => kind !== "dm", "is the game master"),
      objectUid: filled,
      capability: word(CAPABILITIES),
      disclosedAtIso: text,
      sessionUid: nullable(text),
      origin: word(ORIGINS),
    }),
    disclosureKey,
  ),
});

export const readThresholds = list(
  object<AudienceThreshold>({ audience: readAudience, threshold: word(SPOILER_THRESHOLDS) }),
  ({ audience }) => audienceKey(audience),
);

interface WithLedger {
  disclosures: DisclosureLedger;
}

function withEntries<Holder extends WithLedger>(campaign: Holder, entries: readonly Disclosure[]): Holder {
  return entries === campaign.disclosures.entries ? campaign : { ...campaign, disclosures: { entries } };
}

/** A capability only rises, and the line keeps the record of the first telling. */
export function recordDisclosure<Holder extends WithLedger>(
  campaign: Holder,
  { atIso, ...told }: Omit<Disclosure, "disclosedAtIso"> & { atIso: string },
): Holder {
  if (told.audience.kind === "dm") {
    throw new Error(
      "persistent disclosure refused: the DM is not a grant target; the GM holds their own world by ownership, not by disclosure",
    );
  }
  const { entries } = campaign.disclosures;
  const isSame = (entry: Disclosure) =>
    entry.objectUid === told.objectUid && sameAudience(entry.audience, told.audience);
  if (!entries.some(isSame)) return withEntries(campaign, [...entries, { ...told, disclosedAtIso: atIso }]);
  const raise = (entry: Disclosure) =>
    patched(entry, { capability: stronger(entry.capability, told.capability) });
  return withEntries(campaign, replaceIn(entries, isSame, raise));
}

export function removeDisclosures<Holder extends WithLedger>(
  campaign: Holder,
  matches: (entry: Disclosure) => boolean,
): Holder {
  return withEntries(campaign, removeFrom(campaign.disclosures.entries, matches));
}

interface WithThresholds extends Roster {
  audienceThresholds: readonly AudienceThreshold[];
}

/**
 * An audience's own threshold, else that of the nearest audience it belongs to, else the strictest. Players are only
 * ever sent their own share, so a threshold for the party would do nothing if its members did not take it over.
 */
export function thresholdOf(campaign: WithThresholds, audience: Audience): SpoilerThreshold {
  if (audience.kind === "dm") return "all";
  for (const own of audiencesReaching(audience, campaign)) {
    const set = campaign.audienceThresholds.find((row) => sameAudience(row.audience, own));
    if (set) return set.threshold;
  }
  return "public";
}

/** Without a threshold the audience follows the ones that it belongs to again. */
export function setThreshold<Holder extends WithThresholds>(
  campaign: Holder,
  audience: Audience,
  threshold: SpoilerThreshold | null,
): Holder {
  const isOwn = (row: AudienceThreshold) => sameAudience(row.audience, audience);
  if ((campaign.audienceThresholds.find(isOwn)?.threshold ?? null) === threshold) return campaign;
  const others = removeFrom(campaign.audienceThresholds, isOwn);
  return { ...campaign, audienceThresholds: threshold ? [...others, { audience, threshold }] : others };
}
