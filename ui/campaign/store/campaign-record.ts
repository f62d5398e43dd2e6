/**
 * One campaign: the game master's whole preparation and the record of its play. It names the world's entries by their
 * object uids and never copies what they say. A record is a value: an operation answers a new one, or the one it was
 * given when nothing changed.
 */
import { type BattleMap, readMap } from "./battle-maps.ts";
import { type ClassTable, readClassTable } from "./class-table.ts";
import { type AudienceThreshold, type DisclosureLedger, readLedger, readThresholds } from "./disclosures.ts";
import {
  type Encounter,
  type LootGiven,
  type LootOpen,
  readEncounter,
  readLootGiven,
  readLootOpen,
  readRunningEncounter,
  type RunningEncounter,
} from "./encounter-record.ts";
import { withOptional } from "./lists.ts";
import {
  type CampaignQuest,
  type EntryBinding,
  type Progress,
  readBindings,
  readProgress,
  readQuestLog,
  readWorldClock,
  type WorldClock,
} from "./play-records.ts";
import {
  type CampaignGroup,
  type CampaignPlayer,
  type OwnedObject,
  readGroups,
  readOwnedObjects,
  readPlayers,
} from "./roster-record.ts";
import { emptyDeck, readDeck, readTemplate, type SceneDeck, type SceneTemplate } from "./scene-deck.ts";
import { type CampaignSession, readRelayedMaterial, readSessions, type RelayedMaterial } from "./sessions.ts";
import {
  filled,
  list,
  type Members,
  object,
  optional,
  optionalList,
  ifAbsent,
  text,
} from "../../../common/strict-readers.ts";
import { readTableTools, type TableTools, toolsOf } from "./table-tools.ts";

export interface Campaign {
  campaign_uid: string;
  name: string;
  sceneDeck: SceneDeck;
  sceneTemplates?: readonly SceneTemplate[];
  maps: readonly BattleMap[];
  encounters?: readonly Encounter[];
  runningEncounter?: RunningEncounter;
  lootOpen?: LootOpen;
  lootGiven?: readonly LootGiven[];
  players: readonly CampaignPlayer[];
  groups: readonly CampaignGroup[];
  ownedObjects: readonly OwnedObject[];
  disclosures: DisclosureLedger;
  audienceThresholds: readonly AudienceThreshold[];
  entryBindings?: readonly EntryBinding[];
  sessions: readonly CampaignSession[];
  relayedMaterial: readonly RelayedMaterial[];
  worldClock?: WorldClock;
  questLog?: readonly CampaignQuest[];
  progress?: Progress;
  classTable?: ClassTable;
  tableTools?: TableTools;
}

const none = () => [];

const MEMBERS: Members<Campaign> = {
  campaign_uid: filled,
  name: text,
  sceneDeck: ifAbsent(readDeck, emptyDeck),
  sceneTemplates: optionalList(readTemplate, (template) => template.template_uid),
  maps: ifAbsent(
    list(readMap, (map) => map.map_uid),
    none,
  ),
  encounters: optionalList(readEncounter, (encounter) => encounter.encounter_uid),
  runningEncounter: optional(readRunningEncounter),
  lootOpen: optional(readLootOpen),
  lootGiven: optionalList(readLootGiven),
  players: ifAbsent(readPlayers, none),
  groups: ifAbsent(readGroups, none),
  ownedObjects: ifAbsent(readOwnedObjects, none),
  disclosures: ifAbsent(readLedger, () => ({ entries: [] })),
  audienceThresholds: ifAbsent(readThresholds, none),
  entryBindings: readBindings,
  sessions: ifAbsent(readSessions, none),
  relayedMaterial: ifAbsent(readRelayedMaterial, none),
  worldClock: optional(readWorldClock),
  questLog: readQuestLog,
  progress: optional(readProgress),
  classTable: optional(readClassTable),
  tableTools: readTableTools,
};

/** Throws `Malformed` when anything in it is not well-formed. */
export const parseCampaign = object<Campaign>(MEMBERS);

/**
 * What goes into the file. It passes the reader on its way, so a record that could not be read again throws
 * `Malformed` here, before it has replaced one that can.
 */
export function serialiseCampaign(campaign: Campaign): Campaign {
  const fight = campaign.runningEncounter;
  return parseCampaign({ ...campaign, runningEncounter: fight && withOptional(fight, "undo", undefined) });
}

/** The members that a newer build wrote. */
export function unknownMembers(body: object): Record<string, unknown> {
  return Object.fromEntries(Object.entries(body).filter(([key]) => !Object.hasOwn(MEMBERS, key)));
}

export function newCampaign(campaignUid: string, name: string): Campaign {
  return parseCampaign({ campaign_uid: campaignUid, name });
}

/** The uids inside stay: they mean nothing outside their own file, and audience tags in the world name players by them. */
export function copyCampaign(campaign: Campaign, campaignUid: string, name: string): Campaign {
  return { ...serialiseCampaign(campaign), campaign_uid: campaignUid, name };
}

/** The world's files that the campaign names. */
export function mediaReferences(campaign: Campaign): string[] {
  const { layers, mixes } = toolsOf(campaign).ambience;
  const references = [
    ...campaign.maps.flatMap((map) => [map.art.path, ...map.tokens.map((token) => token.art?.path)]),
    ...[...campaign.sceneDeck.scenes, ...(campaign.sceneTemplates ?? [])].flatMap(({ items, audio }) => [
      ...items.flatMap((piece) => {
        if (piece.kind === "entry") return piece.ladder.rungs.map((rung) => rung.artRef);
        return "assetRef" in piece ? [piece.assetRef] : [];
      }),
      audio?.assetRef,
    ]),
    ...[...layers, ...mixes.flatMap((mix) => mix.layers)].map((layer) => layer.assetRef),
  ];
  return [...new Set(references.flatMap((reference) => reference || []))];
}
