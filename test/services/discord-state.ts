/** What the stand-ins of Discord, of its bridge program and of the auth service keep together. */
import { randomBytes } from "node:crypto";

import type { AudioDevice, DeviceKind } from "../../common/discord/audio-devices.ts";
import type { DiscordFriend } from "../../common/discord/friends.ts";
import type { DiscordUser } from "../../common/discord/link.ts";
import type { DiscordTokens, ScopeSet } from "../../core/discord/bridge/protocol.ts";
import type { StandInBridge } from "./discord-bridge.ts";
import type { Account } from "./frame/accounts.ts";

export interface Grant {
  readonly user: DiscordUser;
  readonly scopes: ScopeSet;
  readonly tokens: DiscordTokens;
  /** Neither renewed nor revoked yet. */
  isAlive: boolean;
}

/** What the person does when Discord asks: by default they approve as the user of their Tavro account. */
export type Approval = "deny" | "never-answer" | { readonly as: DiscordUser };

export class DiscordWorld {
  readonly grants: Grant[] = [];
  readonly codes = new Map<string, { verifier: string; scopes: ScopeSet; user: DiscordUser | undefined }>();
  /** By lobby id: the ids of its members. */
  readonly lobbies = new Map<string, Set<string>>();
  /** The lobby's id, by its context or its secret. */
  readonly lobbyIds = new Map<string, string>();
  /** Every program that was started, the latest last. */
  readonly bridges: StandInBridge[] = [];
  /** Each is used once, in this order. */
  readonly approvals: Approval[] = [];
  /** Of the grants that are issued from now on. */
  grantLifetimeMs = 7 * 86_400_000;
  /** What every program says of itself, over the usual. */
  hello: Record<string, unknown> = {};
  devices: Record<DeviceKind, AudioDevice[]> = {
    input: [
      { id: "mic-1", name: "Built-in Microphone", isDefault: true },
      { id: "mic-2", name: "USB Headset", isDefault: false },
    ],
    output: [
      { id: "out-1", name: "Built-in Speakers", isDefault: true },
      { id: "out-2", name: "USB Headset", isDefault: false },
    ],
  };

  readonly #users = new Map<string, DiscordUser>();
  readonly #friends = new Map<string, DiscordFriend[]>();
  #lastId = 900_000_000_000_000_000n;

  newId(): string {
    return String(++this.#lastId);
  }

  userOf({ email, displayName }: Pick<Account, "email" | "displayName">): DiscordUser {
    const user = this.#users.get(email) ?? {
      id: this.newId(),
      username: email.split("@")[0] ?? "",
      displayName,
    };
    this.#users.set(email, user);
    return user;
  }

  /** Everybody begins with the same acquaintances. The list is theirs to change. */
  friendsOf({ id }: DiscordUser): DiscordFriend[] {
    const acquaintances = [
      ["Tomas Reed", "offline", "friend"],
      ["Ines Valdano", "online", "friend"],
      ["Noor Haddad", "idle", "friend"],
      ["Pell", "unknown", "pending-incoming"],
      ["Grimsby", "offline", "blocked"],
    ] as const;
    const friends =
      this.#friends.get(id) ??
      acquaintances.map(([displayName, status, relationship]) => {
        const username = displayName.toLowerCase().replace(" ", ".");
        return { id: this.newId(), username, displayName, status, relationship };
      });
    this.#friends.set(id, friends);
    return friends;
  }

  issue(user: DiscordUser, scopes: ScopeSet): DiscordTokens {
    const tokens = {
      accessToken: `discord-access-${randomBytes(12).toString("hex")}`,
      refreshToken: `discord-refresh-${randomBytes(12).toString("hex")}`,
      expiresAt: Date.now() + this.grantLifetimeMs,
      scope: scopes === "communications" ? "openid sdk.social_layer" : "openid sdk.social_layer_presence",
    };
    this.grants.push({ user, scopes, tokens, isAlive: true });
    return tokens;
  }

  livingGrant(kind: "accessToken" | "refreshToken", token: unknown): Grant | undefined {
    return this.grants.find((grant) => grant.isAlive && grant.tokens[kind] === token);
  }

  openLobby(name: string): string {
    const lobbyId = this.lobbyIds.get(name) ?? this.newId();
    this.lobbyIds.set(name, lobbyId);
    if (!this.lobbies.has(lobbyId)) this.lobbies.set(lobbyId, new Set());
    return lobbyId;
  }

  /** Whoever is no longer a member is put out of the call. */
  setMembers(lobbyId: string, userIds: readonly string[]): void {
    this.lobbies.set(lobbyId, new Set(userIds));
    for (const bridge of this.bridges)
      if (bridge.lobbyId === lobbyId && !userIds.includes(bridge.user?.id ?? "")) bridge.putOut();
  }

  inCall(lobbyId: string | null): StandInBridge[] {
    return this.bridges.filter((bridge) => bridge.isInCall && bridge.lobbyId === lobbyId);
  }

  /** As when a device is plugged in or pulled out. */
  setDevices(devices: Partial<DiscordWorld["devices"]>): void {
    this.devices = { ...this.devices, ...devices };
    for (const bridge of this.bridges) bridge.emit({ event: "devices", ...this.devices });
  }
}
