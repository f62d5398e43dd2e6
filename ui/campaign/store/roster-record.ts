/** The players, their groups, what they own, and the two ways in which an audience is written down. */
import {
  type Audience,
  CAPABILITIES,
  type Grant,
  type Visibility,
} from "../../../common/campaign/audiences.ts";
import {
  byKind,
  filled,
  flag,
  list,
  mapping,
  object,
  optional,
  type Reader,
  text,
  where,
  word,
} from "../../../common/strict-readers.ts";

export interface CampaignPlayer {
  playerUid: string;
  displayName: string;
  groupUids: readonly string[];
  inParty: boolean;
  /** The object uid of their character. */
  primaryEntryUid?: string;
  primaryEntryVisibleFields: readonly string[];
}

export interface CampaignGroup {
  groupUid: string;
  name: string;
}

export interface OwnedObject {
  objectUid: string;
  ownerPlayerUid: string;
  visibility: Visibility;
}

const plainKind = <const Kind extends string>(kind: Kind) =>
  object<{ kind: Kind }>({ kind: word([kind]) }, ["groupUid", "playerUid"]);

/** Members that name another kind's uid refuse it; any others are passed over. */
export const readAudience = byKind<Audience>({
  everyone: plainKind("everyone"),
  party: plainKind("party"),
  dm: plainKind("dm"),
  group: object({ kind: word(["group"]), groupUid: filled }, ["playerUid"]),
  player: object({ kind: word(["player"]), playerUid: filled }, ["groupUid"]),
});

/** A member that we do not know could narrow the audience, so passing over it could show too much. */
const readExactAudience: Reader<Audience> = (value) =>
  where(
    readAudience,
    (audience) => Object.keys(audience).length === Object.keys(mapping(value)).length,
    "says more about its audience than this version of Tavro knows",
  )(value);

export const readVisibility = object<Visibility>({
  grants: list(object<Grant>({ audience: readExactAudience, capability: word(CAPABILITIES) })),
});

export const readPlayers = list(
  object<CampaignPlayer>({
    playerUid: filled,
    displayName: text,
    groupUids: list(text),
    inParty: flag,
    primaryEntryUid: optional(text),
    primaryEntryVisibleFields: list(text),
  }),
  (player) => player.playerUid,
);

export const readGroups = list(
  object<CampaignGroup>({ groupUid: filled, name: text }),
  (group) => group.groupUid,
);

export const readOwnedObjects = list(
  object<OwnedObject>({ objectUid: filled, ownerPlayerUid: filled, visibility: readVisibility }),
  (owned) => owned.objectUid,
);
