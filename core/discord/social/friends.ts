/** The person's Discord relationships. Nothing here acts on anybody unless the person asked for it. */
import {
  DISCORD_RELATIONSHIPS,
  type DiscordFriend,
  type DiscordFriendList,
  FRIEND_STATUSES,
  type InviteResult,
  type RelationshipResult,
} from "../../../common/discord/friends.ts";
import { isSnowflake } from "../../../common/discord/ids.ts";
import { readFriends } from "../bridge/readers.ts";
import { discordErrorCode } from "../bridge/request-error.ts";
import type { DiscordBridgeLink } from "../link/bridge-link.ts";
import { type Log, logAs } from "../log.ts";

/**
 * A list exactly this old still counts as fresh; only an older one is read again.
 */
const FRIENDS_MAX_AGE_MS = 60_000;
const INVITE_COOL_DOWN_MS = 10_000;

const no = <const Reason>(reason: Reason) => ({ ok: false, reason }) as const;

/**
 * Keeps a copy of the relationships, filled by the bridge's events and, when it has grown old, by
 * a request from friends(). Invitations and relationship changes are checked against that copy
 * before anything is sent.
 */
export class DiscordFriends {
  readonly #link: DiscordBridgeLink;
  readonly #presence: { readonly isJoinable: boolean };
  readonly #log: Log;
  readonly #invitedAt = new Map<string, number>();
  /**
   * Users with a block or unblock under way; a second change for the same user is refused as
   * "busy".
   */
  readonly #changing = new Set<string>();
  #known = new Map<string, DiscordFriend>();
  /**
   * On the clock of performance.now(), which a change of the system time does not move. Minus
   * infinity makes the list older than any limit, so the next friends() asks again.
   */
  #filledAt = -Infinity;
  /** Until Discord has said who they are, nobody can be told that they have no friends. */
  #isKnown = false;

  constructor(
    link: DiscordBridgeLink,
    presence: { readonly isJoinable: boolean },
    log: Log = logAs("discord"),
  ) {
    this.#link = link;
    this.#presence = presence;
    this.#log = log;
    link.onBridgeEvent((event) => {
      if (event.event === "friends") this.#fill(event.friends);
    });
    // The list outlives a short outage.
    link.onStatus(({ state }) => {
      // In any other state the copy is dropped, so that one person's list and cool-downs do not
      // carry over to whoever connects next.
      if (state === "connected" || state === "reconnecting") return;
      for (const held of [this.#known, this.#invitedAt, this.#changing]) held.clear();
      this.#filledAt = -Infinity;
      this.#isKnown = false;
    });
  }

  async friends(): Promise<DiscordFriendList> {
    // A failed refill does not throw: it leaves the earlier list and its age, so the next call
    // tries again.
    if (this.#isConnected() && performance.now() - this.#filledAt > FRIENDS_MAX_AGE_MS) await this.#refill();
    // The connection is checked a second time because it may have ended during the refill.
    if (!this.#isConnected() || !this.#isKnown) return { available: false, friends: [] };
    return { available: true, friends: [...this.#known.values()].toSorted(inDisplayOrder) };
  }

  async inviteFriend(userId: unknown): Promise<InviteResult> {
    if (!isSnowflake(userId)) return no("invalid-friend");
    if (!this.#isConnected()) return no("not-connected");
    // The stored list decides, so before the first fill everybody is refused here.
    if (this.#known.get(userId)?.relationship !== "friend") return no("not-a-friend");
    if (!this.#presence.isJoinable) return no("not-joinable");
    // After an invitation at 5,000 ms, one at 14,999 is refused and one at 15,000 goes through.
    // Somebody not yet invited counts from minus infinity and passes.
    if (performance.now() - (this.#invitedAt.get(userId) ?? -Infinity) < INVITE_COOL_DOWN_MS)
      return no("too-soon");
    // Noted first, so that a second press during a slow send is refused.
    this.#invitedAt.set(userId, performance.now());
    // A send that fails does not take the noted time back, so the cool-down holds then too.
    return this.#send("invite.send", userId);
  }

  blockUser(userId: unknown): Promise<RelationshipResult> {
    return this.#changeRelationship("friends.block", userId);
  }

  unblockUser(userId: unknown): Promise<RelationshipResult> {
    return this.#changeRelationship("friends.unblock", userId);
  }

  async #changeRelationship(
    type: "friends.block" | "friends.unblock",
    userId: unknown,
  ): Promise<RelationshipResult> {
    if (!isSnowflake(userId)) return no("invalid-target");
    if (!this.#isConnected()) return no("not-connected");
    const before = this.#known.get(userId);
    if (!before) return no("unknown-target");
    const blocks = type === "friends.block";
    // Refuses when the wish already matches the state: blocking somebody blocked (true, true) or
    // unblocking somebody who is not (false, false).
    if (blocks === (before.relationship === "blocked")) return no(blocks ? "already-blocked" : "not-blocked");
    if (this.#changing.has(userId)) return no("busy");
    // No await lies between the check above and this line, so two calls cannot both get past it.
    this.#changing.add(userId);
    const result = await this.#send(type, userId);
    this.#changing.delete(userId);
    // Read again, because an event or a lost connection may have replaced or emptied the list
    // during the send. If the row is gone, nothing is written back.
    const row = this.#known.get(userId);
    if (!result.ok || !row) return result;
    // Unblocking brings no earlier friendship back.
    if (blocks) this.#known.set(userId, { ...row, relationship: "blocked" });
    else this.#known.delete(userId);
    this.#invitedAt.delete(userId);
    // The change made here is a stopgap: the list now counts as outdated, and the next friends()
    // fetches Discord's own. If that fails, the changed copy is still shown.
    this.#filledAt = -Infinity;
    return result;
  }

  async #send(type: "invite.send" | "friends.block" | "friends.unblock", userId: string) {
    // A failure arrives as a string code and a success as a reply object, so the type alone tells
    // them apart.
    const result = await this.#link.requestConnected({ type, userId }).catch(discordErrorCode);
    if (typeof result !== "string") return { ok: true } as const;
    this.#log(`${type} failed (${result})`);
    // The caller learns only of a lost connection or a general failure; the exact code goes to the
    // log.
    return no(result === "not-connected" ? result : "failed");
  }

  async #refill(): Promise<void> {
    const result = await this.#link.requestConnected({ type: "friends.list" }).catch(discordErrorCode);
    if (typeof result === "string") return this.#log(`friends.list failed (${result})`);
    // A malformed reply is logged and does not touch the list held, since taking it as empty would
    // show a person without friends.
    const friends = readFriends(result["friends"]);
    if (friends) this.#fill(friends);
    else this.#log("friends.list reply was malformed");
  }

  #fill(friends: readonly DiscordFriend[]): void {
    // The whole list is replaced, so anybody missing from the new one is dropped.
    this.#known = new Map(friends.map((friend) => [friend.id, friend]));
    this.#filledAt = performance.now();
    this.#isKnown = true;
  }

  #isConnected(): boolean {
    return this.#link.status.state === "connected";
  }
}

/**
 * Each comparison counts only if those before it gave 0: two online friends tie on relationship
 * and status, and their names decide.
 */
function inDisplayOrder(one: DiscordFriend, other: DiscordFriend): number {
  return (
    DISCORD_RELATIONSHIPS.indexOf(one.relationship) - DISCORD_RELATIONSHIPS.indexOf(other.relationship) ||
    FRIEND_STATUSES.indexOf(one.status) - FRIEND_STATUSES.indexOf(other.status) ||
    one.displayName.localeCompare(other.displayName)
  );
}
