/*
 * What is kept on this computer about work that people do on a world together: proposals not yet sent, the files that
 * go with them, decisions owed to collaborators. Deleting a world looks here first and tidies up afterwards.
 *
 * A record that cannot be read is never taken for an empty one where work could be lost by it, and is never replaced.
 */
import { readdir, readFile, rm } from "node:fs/promises";
import path from "node:path";

import { isFilledText, isMapping, isOneOf, messageOf } from "../../../common/unknown-values.ts";
import { isNothingThere, withStateFile } from "../../base/state-files.ts";

const FORMAT_VERSION = 1;

export interface ScopeReceipt {
  worldUid: string;
  accountId: string;
  role: string;
  worldRoot: string;
}

export interface OutboxItem {
  changesetUid: string;
  worldUid: string;
  accountId: string;
  state: string;
}

export interface StagedFile {
  worldUid: string;
  accountId: string;
  /** The proposals that the file goes with. */
  changesets: string[];
}

export interface CreateBinding {
  worldUid: string;
  accountId: string;
}

export interface OwedVerdict {
  key: string;
  state: string;
}

/** Null stands for every account. */
export type AccountFilter = ReadonlySet<string> | null;

export type Removal = { ok: true } | { ok: false; detail: string };

export type RecordsReading<Row> =
  | { state: "absent" }
  | { state: "damaged"; detail: string }
  | { state: "valid"; rows: Row[] };

// ---- The files ---------------------------------------------------------------------------------------------

interface RecordsFile<Row> {
  name: string;
  /** The key of the list in the file. */
  list: string;
  /** Null for a row that cannot be read. */
  readRow: (row: Record<string, unknown>) => Row | null;
  /** A file that cannot be read says nothing, and nothing is missed in it. */
  isDispensable?: true;
}

const receiptsFile: RecordsFile<ScopeReceipt> = {
  name: "halvek-collab-scope-receipts.json",
  list: "receipts",
  isDispensable: true,
  readRow({ worldUid, accountId, role, worldRoot }) {
    if (!isFilledText(worldUid) || !isFilledText(accountId) || !isFilledText(worldRoot)) return null;
    return isOneOf(WORLD_ROLES, role) ? { worldUid, accountId, role, worldRoot } : null;
  },
};
const WORLD_ROLES = ["owner", "admin", "editor", "commenter", "viewer"];

const outboxFile: RecordsFile<OutboxItem> = {
  name: "halvek-collab-submission-outbox.json",
  list: "items",
  readRow({ changesetUid, worldUid, accountId, state }) {
    if (!isFilledText(changesetUid) || !isFilledText(worldUid) || !isFilledText(accountId)) return null;
    return isOneOf(OUTBOX_STATES, state) ? { changesetUid, worldUid, accountId, state } : null;
  },
};
const OUTBOX_STATES = [
  "pending",
  "delivered",
  "refused",
  "not-submitted",
  "exhausted",
  "expired",
  "unsendable",
];

const bindingsFile: RecordsFile<CreateBinding> = {
  name: "halvek-collab-create-bindings.json",
  list: "bindings",
  readRow: ({ worldUid, accountId }) =>
    isFilledText(worldUid) && isFilledText(accountId) ? { worldUid, accountId } : null,
};

const verdictsFile: RecordsFile<OwedVerdict> = {
  name: "collab-pending-verdicts.json",
  list: "entries",
  readRow: ({ key, state }) => (isFilledText(key) && isOneOf(VERDICT_STATES, state) ? { key, state } : null),
};
const VERDICT_STATES = ["pending", "settled", "refused", "abandoned"];

const STAGING_FOLDER = "halvek-collab-proposal-blobs";
const REVIEW_COPIES_FOLDER = "halvek-collab-review-blobs";

// ---- Reading -----------------------------------------------------------------------------------------------

/** Receipts only ever widen what is refused, so those that can be read count whatever stands beside them. */
export async function readScopeReceipts(dataFolder: string): Promise<ScopeReceipt[]> {
  const reading = await readFileOfRecords(dataFolder, receiptsFile);
  return reading.state === "valid" ? readableRows(reading, receiptsFile) : [];
}

export function readOutbox(dataFolder: string): Promise<RecordsReading<OutboxItem>> {
  return readStrictly(dataFolder, outboxFile);
}

export function readCreateBindings(dataFolder: string): Promise<RecordsReading<CreateBinding>> {
  return readStrictly(dataFolder, bindingsFile);
}

/** The decisions that the world's owner still owes to collaborators; they lie in the world itself. */
export async function readPendingVerdicts(
  root: string,
  worldUid: string,
): Promise<RecordsReading<OwedVerdict>> {
  const folder = path.join(root, ".halvek", worldUid);
  const reading = await readFileOfRecords(folder, verdictsFile);
  if (reading.state === "valid" && reading.file["worldUid"] !== worldUid) {
    return damaged("this queue belongs to a different world");
  }
  return strictRows(reading, verdictsFile);
}

/** The files that wait to be sent with a proposal, by their id. */
export async function readStagedFiles(dataFolder: string): Promise<Map<string, StagedFile>> {
  const folder = path.join(dataFolder, STAGING_FOLDER);
  // They only add to what the outbox says of the proposals themselves, and that one is read strictly.
  const names = await readdir(folder).catch(() => []);
  const staged = new Map<string, StagedFile>();
  for (const name of names) {
    const id = STAGED_RECORD.exec(name)?.[1];
    const file = id === undefined ? null : await readStagedFile(path.join(folder, name));
    if (id !== undefined && file) staged.set(id, file);
  }
  return staged;
}
const STAGED_RECORD = /^([0-9a-f]{8}(?:-[0-9a-f]{4}){3}-[0-9a-f]{12})\.json$/;

async function readStagedFile(file: string): Promise<StagedFile | null> {
  try {
    const record: unknown = JSON.parse(await readFile(file, "utf8"));
    if (!isMapping(record)) return null;
    const { worldUid, accountId, changesets } = record;
    if (!isFilledText(worldUid) || !isFilledText(accountId)) return null;
    const named = Array.isArray(changesets) ? changesets.filter((uid) => typeof uid === "string") : [];
    return { worldUid, accountId, changesets: named };
  } catch {
    return null;
  }
}

type FileReading =
  | { state: "absent" }
  | { state: "damaged"; detail: string }
  | { state: "valid"; file: Record<string, unknown>; rows: unknown[] };

async function readFileOfRecords(folder: string, { name, list }: RecordsFile<unknown>): Promise<FileReading> {
  let file: unknown;
  try {
    file = JSON.parse(await readFile(path.join(folder, name), "utf8"));
  } catch (error) {
    return isNothingThere(error) ? { state: "absent" } : damaged(messageOf(error));
  }
  if (!isMapping(file)) return damaged("not an object");
  if (file["formatVersion"] !== FORMAT_VERSION) return damaged("written by a different version of Tavro");
  const rows = file[list];
  return Array.isArray(rows) ? { state: "valid", file, rows } : damaged(`${list} is not a list`);
}

async function readStrictly<Row>(folder: string, kind: RecordsFile<Row>): Promise<RecordsReading<Row>> {
  return strictRows(await readFileOfRecords(folder, kind), kind);
}

function strictRows<Row>(reading: FileReading, kind: RecordsFile<Row>): RecordsReading<Row> {
  if (reading.state !== "valid") return reading;
  const rows = readableRows(reading, kind);
  return rows.length === reading.rows.length
    ? { state: "valid", rows }
    : damaged(`not every one of its ${kind.list} can be read`);
}

function readableRows<Row>({ rows }: { rows: unknown[] }, { readRow }: RecordsFile<Row>): Row[] {
  return rows.flatMap((row) => (isMapping(row) ? (readRow(row) ?? []) : []));
}

// ---- Tidying up once the folder is gone --------------------------------------------------------------------

export function forgetScopesAtRoot(dataFolder: string, worldUid: string, root: string): Promise<Removal> {
  const folder = path.resolve(root);
  return removeRows(
    dataFolder,
    receiptsFile,
    (receipt) => receipt.worldUid === worldUid && path.resolve(receipt.worldRoot) === folder,
  );
}

export function discardOutboxItemsForWorld(
  dataFolder: string,
  worldUid: string,
  accounts: AccountFilter,
): Promise<Removal> {
  return removeRows(dataFolder, outboxFile, (item) => isOfWorld(item, worldUid, accounts));
}

export function forgetCreateBindingsForWorld(
  dataFolder: string,
  worldUid: string,
  accounts: AccountFilter,
): Promise<Removal> {
  return removeRows(dataFolder, bindingsFile, (binding) => isOfWorld(binding, worldUid, accounts));
}

export async function removeStagedFilesForWorld(
  dataFolder: string,
  worldUid: string,
  accounts: AccountFilter,
): Promise<Removal> {
  const failures: string[] = [];
  for (const [id, file] of await readStagedFiles(dataFolder)) {
    if (!isOfWorld(file, worldUid, accounts)) continue;
    const place = path.join(dataFolder, STAGING_FOLDER, id);
    try {
      // The record goes last: without it nobody would know whose the bytes are.
      await rm(`${place}.bin`, { force: true });
      await rm(`${place}.json`, { force: true });
    } catch (error) {
      failures.push(`${id}: ${messageOf(error)}`);
    }
  }
  return failures.length === 0 ? { ok: true } : { ok: false, detail: failures.join("; ") };
}

/** `worldUid` comes from a manifest that was found valid, so it names one folder and nothing else. */
export async function removeReviewCopiesForWorld(dataFolder: string, worldUid: string): Promise<Removal> {
  try {
    await rm(path.join(dataFolder, REVIEW_COPIES_FOLDER, worldUid), { recursive: true, force: true });
    return { ok: true };
  } catch (error) {
    return { ok: false, detail: messageOf(error) };
  }
}

/** Rows and keys that this version does not know stay as they are. */
async function removeRows<Row>(
  dataFolder: string,
  kind: RecordsFile<Row>,
  isToGo: (row: Row) => boolean,
): Promise<Removal> {
  try {
    return await withStateFile(path.join(dataFolder, kind.name), async (held): Promise<Removal> => {
      const reading = await readFileOfRecords(dataFolder, kind);
      if (reading.state === "absent") return { ok: true };
      if (reading.state === "damaged") {
        if (kind.isDispensable) return { ok: true };
        return { ok: false, detail: `${kind.name} cannot be read, so it was left as it is` };
      }
      const kept = reading.rows.filter((row) => {
        const known = isMapping(row) ? kind.readRow(row) : null;
        return known === null || !isToGo(known);
      });
      if (kept.length < reading.rows.length) {
        await held.write(`${JSON.stringify({ ...reading.file, [kind.list]: kept }, null, 2)}\n`);
      }
      return { ok: true };
    });
  } catch (error) {
    return { ok: false, detail: messageOf(error) };
  }
}

export function isOfWorld(
  record: { worldUid: string; accountId: string },
  worldUid: string,
  accounts: AccountFilter,
): boolean {
  return record.worldUid === worldUid && (accounts === null || accounts.has(record.accountId));
}

function damaged(detail: string): { state: "damaged"; detail: string } {
  return { state: "damaged", detail };
}
