/** The secrets of shared-secret lobbies. A host keeps one a context, so that everybody always meets in the same lobby. */
import { isSnowflake } from "../../../common/discord/ids.ts";
import type {
  DiscordVoiceProduct,
  ProductContext,
  VoiceFailureReason,
} from "../../../common/discord/voice.ts";
import type { Log } from "../log.ts";
import { LobbySecret } from "./lobby-secret.ts";
import { failureForRefusal } from "./step-failures.ts";
import { askProduct, type LobbyCredential, type LobbyCredentialSource } from "./voice-seams.ts";

interface HostSecret {
  readonly contextId: string;
  readonly secret: LobbySecret;
  published: boolean;
}

export class LobbyCredentials {
  /** A product has one context at a time. */
  readonly #hosted = new Map<DiscordVoiceProduct, HostSecret>();
  readonly #log: Log;

  constructor(log: Log) {
    this.#log = log;
  }

  /**
   * Reuses the secret held for this context or mints one, and offers it to the product until a
   * publish succeeds. Later calls return it without asking again.
   */
  async forHost(
    key: ProductContext,
    source: LobbyCredentialSource,
    selfId: string | null,
  ): Promise<LobbyCredential | VoiceFailureReason> {
    const { product, contextId } = key;
    // Must come before the lookup: what is still held after it belongs to this context, so a
    // secret does not carry over from another one.
    this.keepOnly(product, contextId);
    const held = this.#hosted.get(product) ?? { contextId, secret: LobbySecret.mint(), published: false };
    this.#hosted.set(product, held);
    const credential = { secret: held.secret, ...(selfId !== null && { hostDiscordUserId: selfId }) };
    if (held.published) return credential;
    const answer = await askProduct(() => source.publish(key, credential));
    // After a refusal the secret stays held but unpublished, so the next call offers the same one
    // again.
    held.published = answer.ok;
    if (answer.ok) return credential;
    this.#log(`could not publish the lobby credential (${answer.reason})`);
    return failureForRefusal(answer.reason);
  }

  async forParticipant(
    key: ProductContext,
    source: LobbyCredentialSource,
  ): Promise<LobbyCredential | VoiceFailureReason> {
    const answer = await askProduct(() => source.obtain(key));
    if (!answer.ok) {
      this.#log(`could not obtain the lobby credential (${answer.reason})`);
      return failureForRefusal(answer.reason);
    }
    const { secret: given, hostDiscordUserId } = answer.credential;
    // The type is checked at run time, and the text is read again through `fromTransport`, so a
    // wrong object and a malformed text both end as `credential-unavailable`.
    const secret = given instanceof LobbySecret && LobbySecret.fromTransport(given.reveal());
    if (!secret) return "credential-unavailable";
    // A bad host id does not stop the join; it is just left out.
    return { secret, ...(isSnowflake(hostDiscordUserId) && { hostDiscordUserId }) };
  }

  /** Forgets the secret of a context that is not the product's current one. */
  keepOnly(product: DiscordVoiceProduct, contextId: string | undefined): void {
    // With `contextId` undefined, whatever is held for the product goes.
    if (this.#hosted.get(product)?.contextId !== contextId) this.#hosted.delete(product);
  }

  forgetAll(): void {
    this.#hosted.clear();
  }
}
