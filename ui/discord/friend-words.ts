/*
 * Puts Discord friends into words and finds them by name. The functions keep no state: they take a
 * friend, a count or a refusal from the store or the dialog and give back text, or a shorter list.
 */
import type { DiscordFriend, RelationshipRefusal } from "../../common/discord/friends.ts";
import { counted } from "../../common/display-words.ts";

const STATUS_TEXT: Record<DiscordFriend["status"], string> = {
  online: "Online",
  idle: "Idle",
  dnd: "Do not disturb",
  offline: "Offline",
  unknown: "",
};

/**
 * Friends are left out because their online status is shown instead. The type makes a new kind of
 * relationship fail to compile until it has words.
 */
const RELATIONSHIP_TEXT: Record<Exclude<DiscordFriend["relationship"], "friend">, string> = {
  "pending-incoming": "Wants to be your friend",
  "pending-outgoing": "Friend request sent",
  blocked: "Blocked",
};

export function friendDetail({ username, relationship, status }: DiscordFriend): string {
  const standing = relationship === "friend" ? STATUS_TEXT[status] : RELATIONSHIP_TEXT[relationship];
  return standing ? `@${username} · ${standing}` : `@${username}`;
}

/**
 * Null means not counted yet, which differs from 0: only a known count is put in front.
 */
export function friendsCountText(count: number | null): string {
  const what = "See who is online, and block or unblock people.";
  return count === null ? what : `${counted(count, "friend")}. ${what}`;
}

export function relationshipRefusalText(reason: RelationshipRefusal, name: string): string {
  // Built on each call because most texts carry the name. The Record type demands a text for each
  // reason.
  const texts: Record<RelationshipRefusal, string> = {
    "invalid-target": `${name} is no longer in your list, so nothing was changed.`,
    "unknown-target": `${name} is no longer in your list, so nothing was changed.`,
    "not-connected": "Discord isn’t connected right now, so nothing was changed.",
    "already-blocked": `${name} was blocked already.`,
    "not-blocked": `${name} isn’t blocked.`,
    busy: `A change for ${name} is still on its way.`,
    failed: `Discord didn’t confirm the change for ${name}. Try again.`,
  };
  return texts[reason];
}

export function friendsMatching(friends: readonly DiscordFriend[], search: string): readonly DiscordFriend[] {
  // NFD splits a letter from its accent and the marks are then dropped, so "José" and "jose" both
  // become "jose".
  const plain = (text: string) => text.normalize("NFD").replaceAll(/\p{M}/gu, "").toLowerCase();
  const wanted = plain(search.trim());
  return friends.filter(({ displayName, username }) => plain(`${displayName} @${username}`).includes(wanted));
}
