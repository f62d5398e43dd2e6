/** A world's copy in the account: two tables of the hosted database, which itself knows whose rows they are. */
import { isText, textOrEmpty } from "../../common/unknown-values.ts";
import { ANSWER_LIMIT_MS } from "../account/service-transport.ts";
import { type AuthClient, readSession } from "../account/sign-in-client.ts";
import type { FileHashes } from "./sync-plan.ts";

const WORLDS = "personal_sync_worlds";
const FILES = "personal_sync_files";
const DEVICE = "desktop";
const HASHES_A_PAGE = 1000;
const PAGES_AT_ONCE = 5;
export const PATHS_A_REQUEST = 100;
export const ROWS_A_REQUEST = 50;

export interface AccountFile {
  path: string;
  /** For a removal, the hash that the file had when it was last synced. */
  hash: string;
  content: string | null;
  encoding: "utf8" | "base64";
  deleted: boolean;
}

export interface FetchedFile {
  content: Buffer;
  /** Another computer sent it, and not a phone. */
  isFromDesktop: boolean;
}

export interface AccountListing {
  live: FileHashes;
  /** What a device has said it removed: what it held there last. */
  removed: FileHashes;
}

export interface AccountRow {
  /** Absent for a removal. */
  hash: string | undefined;
  /** By the clock of the device that sent it. */
  sentAt: string;
}

/** Each operation throws the database's message at its first error; what was sent before stays sent. */
export interface PersonalSyncRemote {
  upsertWorld(worldUid: string, name: string): Promise<void>;
  listHashes(worldUid: string): Promise<AccountListing>;
  /** Without their contents. A path without a row is left out. */
  lookAtRows(worldUid: string, paths: readonly string[]): Promise<Map<string, AccountRow>>;
  /** A path without content is left out. */
  fetchFiles(worldUid: string, paths: readonly string[]): Promise<Map<string, FetchedFile>>;
  putFiles(worldUid: string, files: readonly AccountFile[]): Promise<void>;
  /** With all its files. False when there was no copy. */
  deleteWorld(worldUid: string): Promise<boolean>;
}

export function supabaseRemote(client: AuthClient, accountId: string, stop: AbortSignal): PersonalSyncRemote {
  /** The client is shared: after a change of account, the rest of this world would go into somebody else's. */
  async function rowsOf(request: DatabaseRequest, signal = stop): Promise<Record<string, unknown>[]> {
    if ((await readSession(client))?.user.id !== accountId) throw new Error("you were signed out");
    return rows(await request.abortSignal(signal));
  }
  const filesOf = (worldUid: string, columns: string) =>
    client.from(FILES).select(columns).eq("world_uid", worldUid).retry(false);

  return {
    async upsertWorld(worldUid, name) {
      const row = { world_uid: worldUid, name, updated_at: new Date().toISOString() };
      // It is small and comes first, so a silent service is not given the minutes that files may take.
      const soon = AbortSignal.any([stop, AbortSignal.timeout(ANSWER_LIMIT_MS)]);
      await rowsOf(client.from(WORLDS).upsert(row, { onConflict: "owner_id,world_uid" }), soon);
    },

    async listHashes(worldUid) {
      const live = new Map<string, string>();
      const removed = new Map<string, string>();
      const pageOf = (number: number) => {
        // Without an order, two pages may overlap and miss rows between them.
        const ordered = filesOf(worldUid, "path,hash,deleted").order("path");
        return rowsOf(ordered.range(number * HASHES_A_PAGE, (number + 1) * HASHES_A_PAGE - 1));
      };
      // Most worlds fit on the first page. A large one would wait for the line again with each of its own.
      for (let next = 0, count = 1; ; next += count, count = PAGES_AT_ONCE) {
        const pages = await Promise.all(Array.from({ length: count }, (_, place) => pageOf(next + place)));
        for (const { path, hash, deleted } of pages.flat()) {
          if (!isText(path)) continue;
          if (deleted === true) removed.set(path, textOrEmpty(hash));
          else if (isText(hash)) live.set(path, hash);
        }
        if (pages.some((page) => page.length < HASHES_A_PAGE)) return { live, removed };
      }
    },

    async lookAtRows(worldUid, paths) {
      const found = new Map<string, AccountRow>();
      for (const some of portionsOf(paths, PATHS_A_REQUEST)) {
        const asked = filesOf(worldUid, "updated_at,hash,deleted,path").filter(
          "path",
          "in",
          quotedList(some),
        );
        for (const { path, hash, deleted, updated_at } of await rowsOf(asked)) {
          if (!isText(path)) continue;
          const isLive = deleted !== true && isText(hash);
          found.set(path, { hash: isLive ? hash : undefined, sentAt: isText(updated_at) ? updated_at : "" });
        }
      }
      return found;
    },

    async fetchFiles(worldUid, paths) {
      const files = new Map<string, FetchedFile>();
      for (const some of portionsOf(paths, PATHS_A_REQUEST)) {
        const asked = filesOf(worldUid, "path,content,encoding,device").filter(
          "path",
          "in",
          quotedList(some),
        );
        for (const { path, content, encoding, device: sender } of await rowsOf(asked)) {
          if (!isText(path) || !isText(content)) continue;
          const bytes = Buffer.from(content, encoding === "base64" ? "base64" : "utf8");
          files.set(path, { content: bytes, isFromDesktop: sender === DEVICE });
        }
      }
      return files;
    },

    async putFiles(worldUid, files) {
      for (const some of portionsOf(files, ROWS_A_REQUEST)) {
        const updated_at = new Date().toISOString();
        const sent = some.map((file) => ({ world_uid: worldUid, ...file, device: DEVICE, updated_at }));
        await rowsOf(client.from(FILES).upsert(sent, { onConflict: "owner_id,world_uid,path" }));
      }
    },

    async deleteWorld(worldUid) {
      const deletion = client.from(WORLDS).delete().eq("world_uid", worldUid).select("world_uid");
      return (await rowsOf(deletion)).length > 0;
    },
  };
}

function* portionsOf<Item>(items: readonly Item[], size: number): Generator<Item[]> {
  for (let first = 0; first < items.length; first += size) yield items.slice(first, first + size);
}

/** The library's own list escapes nothing, so one quotation mark in a file's name would spoil the request. */
function quotedList(values: readonly string[]): string {
  return `(${values.map((value) => `"${value.replaceAll(/["\\]/g, "\\$&")}"`).join(",")})`;
}

interface DatabaseRequest {
  abortSignal(signal: AbortSignal): PromiseLike<DatabaseAnswer>;
}

interface DatabaseAnswer {
  data: unknown;
  error: { message: string } | null;
  /** 0 when nothing came back at all. */
  status: number;
}

function rows({ data, error, status }: DatabaseAnswer): Record<string, unknown>[] {
  if (error && status === 0) throw new Error("your account could not be reached", { cause: error });
  if (error) throw new Error(error.message || `your account answered with error ${status}`);
  return Array.isArray(data) ? (data as Record<string, unknown>[]) : [];
}
