/** The Discord grant at rest: encrypted, and in a file of its own, so that ending one sign-in never ends the other. */
import { canPersistSession, createSecureItemStore } from "../../account/secure-store.ts";
import type { DiscordTokens } from "../bridge/protocol.ts";
import { readTokens } from "../bridge/readers.ts";

export const DISCORD_SESSION_FILENAME = "halvek-discord-session.json";
const DISCORD_TOKEN_KEY = "discord-oauth";

export type StoredGrant =
  | { readonly kind: "ok"; readonly tokens: DiscordTokens }
  | { readonly kind: "absent" | "corrupt" | "storage-unavailable" };

/** A failure of the disk is thrown. */
export interface DiscordTokenStore {
  canPersist(): Promise<boolean>;
  load(): Promise<StoredGrant>;
  /** Not ok where the system cannot encrypt; nothing is written then. */
  save(tokens: DiscordTokens): Promise<{ readonly ok: boolean }>;
  clear(): Promise<unknown>;
}

export function createDiscordTokenStore(): DiscordTokenStore {
  const items = createSecureItemStore(DISCORD_SESSION_FILENAME, "discord-session");
  return {
    canPersist: canPersistSession,
    clear: items.clear,
    save: ({ accessToken, refreshToken, expiresAt, scope }) =>
      items.write(DISCORD_TOKEN_KEY, JSON.stringify({ accessToken, refreshToken, expiresAt, scope })),
    async load() {
      const item = await items.read(DISCORD_TOKEN_KEY);
      if (item.kind !== "ok") return item;
      try {
        const tokens = readTokens(JSON.parse(item.value));
        return tokens ? { kind: "ok", tokens } : { kind: "corrupt" };
      } catch {
        return { kind: "corrupt" };
      }
    },
  };
}
