/** What a product gives the voice manager, which knows nothing of campaigns or worlds. */
import type { DiscordVoiceProduct, ProductContext, VoiceRole } from "../../../common/discord/voice.ts";
import type { LobbySecret } from "./lobby-secret.ts";

export interface VoiceContext {
  readonly contextId: string;
  readonly role: VoiceRole;
}

export interface VoiceContextProvider {
  current(): VoiceContext | null;
  /** The listener hears whenever the answer may have changed. */
  onChange(listener: () => void): () => void;
}

export type Refused = {
  readonly ok: false;
  readonly reason: "not-admitted" | "not-available" | "unreachable";
};

export type ServerLobbyEnsureAnswer =
  | { readonly ok: true; readonly lobbyId: string; readonly hostDiscordUserId?: string }
  | Refused;

/** A lobby whose members the auth service sets from the product's roster. */
export interface ServerLobbySource {
  ensure(context: ProductContext): Promise<ServerLobbyEnsureAnswer>;
  close?(context: ProductContext): Promise<void>;
}

export interface LobbyCredential {
  readonly secret: LobbySecret;
  readonly hostDiscordUserId?: string;
}

/** A lobby that admits whoever holds its secret. The product hands that to admitted accounts only. */
export interface LobbyCredentialSource {
  publish(context: ProductContext, credential: LobbyCredential): Promise<{ readonly ok: true } | Refused>;
  obtain(
    context: ProductContext,
  ): Promise<{ readonly ok: true; readonly credential: LobbyCredential } | Refused>;
}

export interface VoiceProductAdapter {
  readonly product: DiscordVoiceProduct;
  readonly contexts: VoiceContextProvider;
  readonly serverLobby?: ServerLobbySource;
  /** Used only without a server lobby. */
  readonly credentials?: LobbyCredentialSource;
}

/** For the core alone. */
export interface ActiveVoiceCall extends ProductContext {
  readonly lobbyId: string;
}

const UNREACHABLE: Refused = { ok: false, reason: "unreachable" };

/** A product that throws counts as one that cannot be reached. */
export async function askProduct<Answer>(ask: () => Promise<Answer>): Promise<Answer | Refused> {
  try {
    return await ask();
  } catch {
    return UNREACHABLE;
  }
}
