/**
 * Small files in the data folder whose every value is encrypted with the system's help: one JSON object, each value the
 * Base64 of its encrypted text. Where the system cannot encrypt, nothing is kept at all. Nothing is held in memory, and
 * no value ever reaches the log.
 */
import { mkdir, readFile, unlink, writeFile } from "node:fs/promises";
import { dirname, join } from "node:path";

import { codeOrMessage, isFilledText, isMapping } from "../../common/unknown-values.ts";
import type { SecureStrings } from "../../runtime/system-types.ts";
import { testSwitchOn } from "../base/development-switches.ts";
import { isNotFound } from "../base/file-presence.ts";
import { type HeldStateFile, withStateFile } from "../base/state-files.ts";

export const SESSION_FILENAME = "halvek-account-session.json";
export const SESSION_STORAGE_KEY = "halvek-account-auth";

const PLAIN_PREFIX = "test-plaintext:";
const NO_ENCRYPTION =
  "OS-level encryption is not available. On Linux this usually means no keyring is installed (GNOME Keyring, KWallet, etc.). Install one and restart Tavro to enable encrypted session storage. Tavro will not store a sign-in in plain text.";

export type SecureItemRead =
  | { readonly kind: "ok"; readonly value: string }
  | { readonly kind: "absent" | "corrupt" | "storage-unavailable" };

export type SecureItemWrite = { readonly ok: true } | { readonly ok: false; readonly error: string };

/** A failure of the disk while changing the file is thrown. */
export interface SecureItemStore {
  readonly filename: string;
  readonly write: (key: string, value: string) => Promise<SecureItemWrite>;
  readonly read: (key: string) => Promise<SecureItemRead>;
  /** Whether the key was there. */
  readonly remove: (key: string) => Promise<boolean>;
  /** Deletes the file. Answers whether there was one. */
  readonly clear: () => Promise<boolean>;
}

interface SecureStoreHome {
  readonly dataFolder: string;
  readonly secureStrings: SecureStrings;
}

let home: SecureStoreHome | null = null;

/** Until the start has called this, the computer counts as one that cannot encrypt. */
export function configureSecureStores(next: SecureStoreHome): void {
  home = next;
}

export async function canPersistSession(): Promise<boolean> {
  return (await encryption()) !== null || plainTextAllowed();
}

/** For another sign-in than the account's, so that ending one never touches the other. The label is for the log. */
export function createSecureItemStore(filename: string, label: string): SecureItemStore {
  if (filename === SESSION_FILENAME || /[/\\]/.test(filename)) {
    throw new Error("a separate secure store needs its own plain file name");
  }
  return storeOn(filename, label);
}

const SESSION_LABEL = "account-session";

export const {
  write: writeSecureItem,
  read: readSecureItem,
  remove: removeSecureItem,
  clear: clearAccountSession,
} = storeOn(SESSION_FILENAME, SESSION_LABEL);

/** Nothing is decrypted, so a damaged session counts too. */
export async function hasAccountSession(): Promise<boolean> {
  const items = await readItems(pathOf(SESSION_FILENAME), SESSION_LABEL);
  return typeof items.get(SESSION_STORAGE_KEY) === "string";
}

/**
 * Gets the sign-in off this disk by whatever means work. A scanner may hold the file for a moment, and a folder may
 * forbid deleting a file that can still be written.
 */
export async function eraseAccountSession(): Promise<"erased" | "none" | "still-stored"> {
  const clear = () => clearAccountSession().then((wasThere) => (wasThere ? "erased" : "none"));
  const path = pathOf(SESSION_FILENAME);
  if (path === null) return "none";
  try {
    return await clear().catch(clear);
  } catch {
    try {
      await withStateFile(path, () => writeFile(path, "{}"));
      return "erased";
    } catch (error) {
      console.warn(`[halvek] ${SESSION_LABEL}: could not be removed: ${codeOrMessage(error)}`);
      return "still-stored";
    }
  }
}

function storeOn(filename: string, label: string): SecureItemStore {
  // The queue is joined before anything is awaited: a sign-out must come after a write that was asked before it.
  const change = <Result>(unplaced: Result, work: (file: HeldStateFile, path: string) => Promise<Result>) => {
    const path = pathOf(filename);
    return path === null ? Promise.resolve(unplaced) : withStateFile(path, (file) => work(file, path));
  };
  const refusal: SecureItemWrite = { ok: false, error: NO_ENCRYPTION };

  return {
    filename,
    write: (key, value) =>
      change<SecureItemWrite>(refusal, async (file, path) => {
        const sealed = await seal(value);
        if (sealed === null) return refusal;
        await mkdir(dirname(path), { recursive: true });
        await writeItems(file, (await readItems(path, label)).set(key, sealed));
        return { ok: true };
      }),
    async read(key) {
      const sealed = (await readItems(pathOf(filename), label)).get(key);
      return isFilledText(sealed) ? unseal(sealed, label) : { kind: "absent" };
    },
    remove: (key) =>
      change(false, async (file, path) => {
        const items = await readItems(path, label);
        if (!items.delete(key)) return false;
        await writeItems(file, items);
        return true;
      }),
    clear: () =>
      change(false, async (_file, path) => {
        try {
          await unlink(path);
          return true;
        } catch (error) {
          if (isNotFound(error)) return false;
          throw error;
        }
      }),
  };
}

function pathOf(filename: string): string | null {
  return home && join(home.dataFolder, filename);
}

/** A sign-in can be had again, so a file that cannot be read is simply empty and the next write replaces it. */
async function readItems(path: string | null, label: string): Promise<Map<string, unknown>> {
  if (path === null) return new Map();
  try {
    const parsed: unknown = JSON.parse(await readFile(path, "utf8"));
    return new Map(isMapping(parsed) ? Object.entries(parsed) : []);
  } catch (error) {
    // The parser's message quotes the file.
    const reason = error instanceof SyntaxError ? "not valid JSON" : codeOrMessage(error);
    if (!isNotFound(error)) console.warn(`[halvek] ${label}: read failed: ${reason}`);
    return new Map();
  }
}

function writeItems(file: HeldStateFile, items: Map<string, unknown>): Promise<void> {
  return file.write(JSON.stringify(Object.fromEntries(items), null, 2), { mode: 0o600 });
}

async function seal(value: string): Promise<string | null> {
  const strings = await encryption();
  if (strings) return Buffer.from(await strings.encrypt(value)).toString("base64");
  return plainTextAllowed() ? PLAIN_PREFIX + Buffer.from(value).toString("base64") : null;
}

async function unseal(sealed: string, label: string): Promise<SecureItemRead> {
  if (sealed.startsWith(PLAIN_PREFIX)) {
    if (plainTextAllowed()) {
      return { kind: "ok", value: Buffer.from(sealed.slice(PLAIN_PREFIX.length), "base64").toString() };
    }
    console.warn(`[halvek] ${label}: refusing a test-mode session file outside test mode.`);
    return { kind: "corrupt" };
  }
  const strings = await encryption();
  if (!strings) return { kind: "storage-unavailable" };
  try {
    return { kind: "ok", value: await strings.decrypt(Buffer.from(sealed, "base64")) };
  } catch {
    console.warn(`[halvek] ${label}: could not decrypt; discarding.`);
    return { kind: "corrupt" };
  }
}

async function encryption(): Promise<SecureStrings | null> {
  const strings = home?.secureStrings;
  return strings && (await strings.isAvailable().catch(() => false)) ? strings : null;
}

function plainTextAllowed(): boolean {
  return testSwitchOn("DEVADIDOV_ALLOW_PLAINTEXT_BROKER_TOKEN_FOR_TESTS");
}
