/** Everything that one audience is sent beside its Scene and its map. The preview and the publication both ask here. */
import type { Audience } from "../../../common/campaign/audiences.ts";
import type { LedgerRow, PublicationPayload } from "../../../common/campaign/shared-payload.ts";
import type { CampaignWorldFacts } from "../campaign-world.ts";
import { playerSheet } from "../characters/player-sheet.ts";
import { progressOf, progressOfPlayer } from "../store/awards.ts";
import type { Campaign } from "../store/campaign-record.ts";
import type { ConditionNames } from "../store/conditions.ts";
import { hasFoughtTonight } from "../store/encounters.ts";
import type { CampaignScene } from "../store/scene-deck.ts";
import { sessionOf } from "../store/sessions.ts";
import { type ObjectNames, playerName } from "./audience-choices.ts";
import { meets, proseForAudience } from "./entry-projection.ts";
import { projectEncounter } from "./fight-projection.ts";
import { type ProjectionRegistry, projectionRequest } from "./projection-registry.ts";
import { shareForAudience } from "./share-for-audience.ts";
import type { ShareSource } from "./share-source.ts";

export interface PayloadSource {
  campaign: Campaign;
  share: ShareSource;
  facts: CampaignWorldFacts;
  conditionNames: ConditionNames;
  liveScene?: CampaignScene | null | undefined;
}

function sessionNumber(campaign: Campaign, sessionUid: string | null): { session?: number } {
  const session = sessionOf(campaign, sessionUid);
  return session ? { session: session.number } : {};
}

/** In characters, of which each takes three bytes at most. A share may hold 4 MB in all. */
const MOST_NOTES_SENT = 200_000;
/** The rest of a note's row. */
const ROW_LENGTH = 100;

/**
 * Players write without end, and a share that has grown too large is not sent at all. So their phones get the latest
 * notes that fit; the campaign keeps every one.
 */
function latestThatFit<Note extends { text: string; by?: string }>(notes: readonly Note[]): Note[] {
  let room = MOST_NOTES_SENT;
  /** Half of a shared list at most is one writer's, so nobody crowds out the others. */
  const taken = new Map<string, number>();
  const fitting: Note[] = [];
  for (const note of notes.toReversed()) {
    const length = note.text.length + ROW_LENGTH;
    const { by } = note;
    const own = by === undefined ? 0 : (taken.get(by) ?? 0) + length;
    if (length > room || own > MOST_NOTES_SENT / 2) continue;
    if (by !== undefined) taken.set(by, own);
    room -= length;
    fitting.push(note);
  }
  return fitting.toReversed();
}

export function partyLedger(campaign: Campaign, names: ObjectNames): LedgerRow[] {
  return campaign.relayedMaterial
    .filter(({ kind }) => kind === "ledger")
    .map(({ fromPlayerUid, sessionUid, text }) => {
      const characterUid = campaign.players.find(
        ({ playerUid }) => playerUid === fromPlayerUid,
      )?.primaryEntryUid;
      const by = names.get(characterUid ?? "")?.trim() || playerName(campaign, fromPlayerUid, "A player");
      return { by, ...sessionNumber(campaign, sessionUid), text };
    });
}

/** The Scene runs a fight that has not been fought yet. */
export function fightIsUpcoming(campaign: Campaign, scene: CampaignScene | null | undefined): boolean {
  const encounterUid = scene?.encounterUid;
  return (
    encounterUid !== undefined && !campaign.runningEncounter && !hasFoughtTonight(campaign, encounterUid)
  );
}

export function payloadForAudience(
  { campaign, share: { source }, facts, conditionNames, liveScene }: PayloadSource,
  audience: Audience,
  registry: ProjectionRegistry,
): PublicationPayload {
  const request = projectionRequest(campaign, audience, registry);
  const recaps = campaign.sessions.flatMap(({ number, recap }) => {
    // It is written line by line, and the players' markdown would run the lines together.
    const text = recap?.shared
      ? proseForAudience(recap.text, source, request).replaceAll(/\n+/g, "\n\n")
      : "";
    return text === ""
      ? []
      : [{ session: number, text, ...(recap?.sharedAtIso && { sharedAtIso: recap.sharedAtIso }) }];
  });
  // A note is signed with a character's name only for those who know that character.
  const knownNames = new Map(
    [...source.granted.values()]
      .filter((entry) => meets(entry, request))
      .map(({ uid, label }) => [uid, label]),
  );
  const ledger = latestThatFit(partyLedger(campaign, knownNames));

  const playerUid = audience.kind === "player" ? audience.playerUid : null;
  const material = latestThatFit(
    campaign.relayedMaterial.filter(({ fromPlayerUid }) => fromPlayerUid === playerUid),
  ).map(({ kind, text, receivedAtIso, sessionUid }) => ({
    kind,
    text,
    receivedAtIso,
    ...sessionNumber(campaign, sessionUid),
  }));
  const character = playerUid === null ? null : playerSheet(campaign, playerUid, facts, source);
  const showsProgress = playerUid !== null && progressOf(campaign).shownToPlayers;
  const fight = campaign.runningEncounter;

  return {
    ...shareForAudience(source, request),
    ...(recaps.length > 0 && { recaps }),
    ...(material.length > 0 && { material }),
    ...(ledger.length > 0 && { ledger }),
    ...(character && { character }),
    ...(showsProgress && { progress: progressOfPlayer(campaign, playerUid) }),
    ...(fight && { encounter: projectEncounter(fight, audience, conditionNames) }),
    ...(fightIsUpcoming(campaign, liveScene) && { encounterUpcoming: true }),
  };
}
