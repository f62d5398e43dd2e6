/**
 * Texts that only this person on this machine can read again. The system's keyring holds one random key;
 * the texts themselves lie, encrypted with it, wherever their owner keeps them.
 *
 * Layout of the encrypted bytes: version (1), nonce (12), seal (16), then the text.
 */
import { createCipheriv, createDecipheriv, randomBytes } from "node:crypto";

import type { SecureStrings } from "../system-types.ts";

const VERSION = 1;
const KEY_BYTES = 32;
const NONCE_BYTES = 12;
const SEAL_BYTES = 16;
const TEXT_START = 1 + NONCE_BYTES + SEAL_BYTES;

/** One entry of the keyring. Both reject when there is no keyring, or the person keeps it locked. */
export interface KeyringEntry {
  /** Null when nothing was stored yet. */
  read(): Promise<Uint8Array | null>;
  write(secret: Uint8Array): Promise<void>;
}

export function createSecureStrings(entry: KeyringEntry): SecureStrings {
  let pending: Promise<Buffer> | undefined;

  /** A keyring that was locked a moment ago may be open now, so only a found key is remembered. */
  const key = () => {
    pending ??= findKey(entry).catch((error: unknown) => {
      pending = undefined;
      throw error;
    });
    return pending;
  };

  return {
    isAvailable: () =>
      key().then(
        () => true,
        () => false,
      ),
    async encrypt(text) {
      const nonce = randomBytes(NONCE_BYTES);
      const cipher = createCipheriv("aes-256-gcm", await key(), nonce);
      const hidden = Buffer.concat([cipher.update(text, "utf8"), cipher.final()]);
      return Buffer.concat([Buffer.of(VERSION), nonce, cipher.getAuthTag(), hidden]);
    },
    async decrypt(bytes) {
      if (bytes[0] !== VERSION || bytes.length < TEXT_START)
        throw new Error("These bytes hold no secure text.");
      const nonce = bytes.subarray(1, 1 + NONCE_BYTES);
      const decipher = createDecipheriv("aes-256-gcm", await key(), nonce, { authTagLength: SEAL_BYTES });
      decipher.setAuthTag(bytes.subarray(1 + NONCE_BYTES, TEXT_START));
      return Buffer.concat([decipher.update(bytes.subarray(TEXT_START)), decipher.final()]).toString("utf8");
    },
  };
}

async function findKey(entry: KeyringEntry): Promise<Buffer> {
  const stored = await entry.read();
  if (stored === null) {
    const made = randomBytes(KEY_BYTES);
    await entry.write(made);
    // Another process may have stored its own in the same moment; what the keyring holds is what counts.
    const kept = await entry.read();
    if (kept?.length === KEY_BYTES) return Buffer.from(kept);
    throw new Error("The keyring did not keep the key.");
  }
  // A new key in its place would make every stored text unreadable for good.
  if (stored.length !== KEY_BYTES) throw new Error("The keyring holds a key that is not ours.");
  return Buffer.from(stored);
}

/** The system's own keyring, with the application's name on the entry. */
export function systemKeyringEntry(applicationName: string): KeyringEntry {
  const entry = async () => {
    const { AsyncEntry } = await import("@napi-rs/keyring");
    // Otherwise it may choose the kernel's keyring, which a restart of the computer empties.
    return new AsyncEntry(applicationName, "secure strings", { linux: { store: "secret-service" } });
  };
  return {
    async read() {
      const secret = await (await entry()).getSecret();
      return secret && Uint8Array.from(secret);
    },
    write: async (secret) => (await entry()).setSecret(secret),
  };
}
