/*
 * Describes a Discord friend list and the outcomes of inviting someone or changing a relationship.
 * The constant arrays supply both the runtime values and the unions that `DiscordFriend` uses, so
 * a new word is added in one place.
 */
import type { DiscordUser } from "./link.ts";

/** Both lists are in the order in which people are shown. */
export const DISCORD_RELATIONSHIPS = ["friend", "pending-incoming", "pending-outgoing", "blocked"] as const;
export const FRIEND_STATUSES = ["online", "idle", "dnd", "offline", "unknown"] as const;

export interface DiscordFriend extends DiscordUser {
  readonly status: (typeof FRIEND_STATUSES)[number];
  readonly relationship: (typeof DISCORD_RELATIONSHIPS)[number];
}

export interface DiscordFriendList {
  readonly available: boolean;
  readonly friends: readonly DiscordFriend[];
}

/**
 * `reason` can be read only once `ok` is known to be false.
 */
type Done<Reason> = { readonly ok: true } | { readonly ok: false; readonly reason: Reason };

export type InviteResult = Done<
  "invalid-friend" | "not-connected" | "not-a-friend" | "not-joinable" | "too-soon" | "failed"
>;

export type RelationshipRefusal =
  | "invalid-target"
  | "not-connected"
  | "unknown-target"
  | "already-blocked"
  | "not-blocked"
  | "busy"
  | "failed";

export type RelationshipResult = Done<RelationshipRefusal>;

export interface DiscordPreferences {
  readonly showActivity: boolean;
}
