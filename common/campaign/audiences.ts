/** Whom something at the table is for, and who belongs to which audience. */

export type Audience =
  | { kind: "everyone" }
  | { kind: "party" }
  | { kind: "dm" }
  | { kind: "group"; groupUid: string }
  | { kind: "player"; playerUid: string };

export const EVERYONE: Audience = { kind: "everyone" };
export const PARTY: Audience = { kind: "party" };
export const DM: Audience = { kind: "dm" };

export const playerAudience = (playerUid: string): Audience => ({ kind: "player", playerUid });
export const groupAudience = (groupUid: string): Audience => ({ kind: "group", groupUid });

export const CAPABILITIES = ["view", "edit"] as const;
export type Capability = (typeof CAPABILITIES)[number];
export type HeldCapability = Capability | "none";

export interface Grant {
  audience: Audience;
  capability: Capability;
}

/** Without a grant it reaches nobody but the game master. */
export interface Visibility {
  grants: readonly Grant[];
}

export interface RosterPlayer {
  playerUid: string;
  groupUids: readonly string[];
  inParty: boolean;
}

/** Membership is kept on the players, so they are all that a roster needs. */
export interface Roster<Player extends RosterPlayer = RosterPlayer> {
  players: readonly Player[];
}

export function audienceKey(audience: Audience): string {
  if (audience.kind === "group") return `group:${audience.groupUid}`;
  if (audience.kind === "player") return `player:${audience.playerUid}`;
  return audience.kind;
}

export function audienceFromKey(key: string): Audience | null {
  if (key === "everyone" || key === "party" || key === "dm") return { kind: key };
  const [, kind, uid] = /^(group|player):(.+)$/s.exec(key) ?? [];
  if (uid === undefined) return null;
  return kind === "group" ? groupAudience(uid) : playerAudience(uid);
}

export function sameAudience(one: Audience, other: Audience): boolean {
  return audienceKey(one) === audienceKey(other);
}

export function membersOf<Player extends RosterPlayer>(audience: Audience, roster: Roster<Player>): Player[] {
  return roster.players.filter((player) => {
    if (audience.kind === "group") return player.groupUids.includes(audience.groupUid);
    if (audience.kind === "player") return player.playerUid === audience.playerUid;
    return audience.kind === "party" ? player.inParty : audience.kind === "everyone";
  });
}

/** The audiences that a viewer of this one belongs to, the most particular first. */
export function audiencesReaching(audience: Audience, roster: Roster): Audience[] {
  if (audience.kind === "dm") return [];
  if (audience.kind === "everyone") return [EVERYONE];
  if (audience.kind === "party") return [PARTY, EVERYONE];
  const members = membersOf(audience, roster);
  const groups = audience.kind === "player" ? (members[0]?.groupUids ?? []).map(groupAudience) : [];
  const isOfTheParty = members.length > 0 && members.every((member) => member.inParty);
  return [audience, ...groups, ...(isOfTheParty ? [PARTY] : []), EVERYONE];
}

/** Whether what is marked for one audience reaches the one being served. The game master reads everything. */
export function audienceReaches(marked: Audience, served: Audience, roster: Roster): boolean {
  return served.kind === "dm" || audiencesReaching(served, roster).some((own) => sameAudience(own, marked));
}

export function stronger<Held extends HeldCapability>(one: Held, other: Held): Held {
  return one === "edit" || other === "none" ? one : other;
}

/** The most that any grant gives this audience, itself or through one that it belongs to. */
export function capabilityFrom(visibility: Visibility, served: Audience, roster: Roster): HeldCapability {
  if (served.kind === "dm") return "edit";
  return visibility.grants
    .filter((grant) => audienceReaches(grant.audience, served, roster))
    .reduce<HeldCapability>((held, grant) => stronger<HeldCapability>(held, grant.capability), "none");
}

export function visibilityReaches(visibility: Visibility, served: Audience, roster: Roster): boolean {
  return capabilityFrom(visibility, served, roster) !== "none";
}
