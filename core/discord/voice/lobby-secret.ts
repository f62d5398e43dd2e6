/*
 * Holds the secret text of a lobby, either minted from random bytes or read from text that came
 * from elsewhere. Both ways lead through the private constructor, so each instance holds 43
 * base64url characters.
 */
import { randomBytes } from "node:crypto";
import { inspect } from "node:util";

const LOBBY_SECRET_BYTES = 32;
const LOBBY_SECRET_REDACTED = "[redacted lobby secret]";

/** Its text alone admits to a lobby, so every printed form of it is a marker, and only `reveal` gives the text. */
export class LobbySecret {
  readonly #text: string;

  private constructor(text: string) {
    this.#text = text;
  }

  static mint(random: (count: number) => Uint8Array = randomBytes): LobbySecret {
    const bytes = random(LOBBY_SECRET_BYTES);
    if (bytes.length !== LOBBY_SECRET_BYTES)
      throw new Error("lobby secret entropy source returned the wrong length");
    return new LobbySecret(Buffer.from(bytes).toString("base64url"));
  }

  static fromTransport(value: unknown): LobbySecret | null {
    // 32 bytes are 256 bits, and at 6 bits a character they fill 43 characters without padding, so
    // minted secrets pass this check too.
    return typeof value === "string" && /^[\w-]{43}$/.test(value) ? new LobbySecret(value) : null;
  }

  reveal(): string {
    return this.#text;
  }

  equals(other: LobbySecret): boolean {
    return this.#text === other.#text;
  }

  toString(): string {
    return LOBBY_SECRET_REDACTED;
  }

  toJSON(): string {
    return LOBBY_SECRET_REDACTED;
  }

  [inspect.custom](): string {
    return LOBBY_SECRET_REDACTED;
  }
}
