import type { RecoveryDraft } from "./kept-drafts.ts";
import { withLongDrafts } from "./long-drafts.ts";

export interface DraftDatabase<Draft = RecoveryDraft> {
  keys(): Promise<string[]>;
  read(key: string): Promise<Draft | null>;
  /** Ends when the disk holds the draft. */
  write(key: string, draft: Draft): Promise<void>;
  remove(key: string): Promise<void>;
}

const DRAFTS = "drafts";

/** For the unsaved changes to entries. */
export function openDraftDatabase(): DraftDatabase {
  return withLongDrafts(openPageDatabase("tavro-editor"));
}

/** A database of the page's own. It is opened by the first use, so that a page without one can still load this file. */
export function openPageDatabase<Draft>(name: string): DraftDatabase<Draft> {
  let opening: Promise<IDBDatabase> | null = null;

  async function run<Result>(
    mode: IDBTransactionMode,
    act: (drafts: IDBObjectStore) => IDBRequest<Result>,
  ): Promise<Result> {
    const opened = (opening ??= open(name));
    try {
      const database = await opened;
      return await new Promise((resolve, reject) => {
        // Strict: the transaction is complete only when the disk, not just the system's memory, has it.
        const transaction = database.transaction(DRAFTS, mode, { durability: "strict" });
        const request = act(transaction.objectStore(DRAFTS));
        transaction.oncomplete = () => resolve(request.result);
        transaction.onabort = () => reject(transaction.error ?? new Error("the page's database gave up"));
      });
    } catch (error) {
      // When the disk is full, the browser closes the database for good. The next use opens it again.
      if (opening === opened) {
        opening = null;
        void opened.then((database) => database.close()).catch(() => undefined);
      }
      throw error;
    }
  }

  return {
    keys: async () => (await run("readonly", (drafts) => drafts.getAllKeys())).map(String),
    read: async (key) => (await run<Draft | undefined>("readonly", (drafts) => drafts.get(key))) ?? null,
    async write(key, draft) {
      await run("readwrite", (drafts) => drafts.put(draft, key));
    },
    remove: (key) => run("readwrite", (drafts) => drafts.delete(key)),
  };
}

function open(name: string): Promise<IDBDatabase> {
  return new Promise((resolve, reject) => {
    const request = indexedDB.open(name, 1);
    request.onupgradeneeded = () => request.result.createObjectStore(DRAFTS);
    request.onsuccess = () => resolve(request.result);
    request.onerror = () => reject(request.error ?? new Error("the page's database could not be opened"));
  });
}

/** Forgets everything with the page; for tests. */
export function createMemoryDraftDatabase<Draft = RecoveryDraft>(): DraftDatabase<Draft> {
  const drafts = new Map<string, Draft>();
  return {
    keys: () => Promise.resolve([...drafts.keys()]),
    read: (key) => Promise.resolve(drafts.get(key) ?? null),
    write: (key, draft) => Promise.resolve(void drafts.set(key, structuredClone(draft))),
    remove: (key) => Promise.resolve(void drafts.delete(key)),
  };
}
