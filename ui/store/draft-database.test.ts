/*
 * Stands in for the browser's IndexedDB with two connections, the first already closed, and checks
 * that the failed read rejects while the next one gets a new connection.
 */
import { expect, test, vi } from "vitest";

import { openPageDatabase } from "./draft-database.ts";

test("a database that the browser has closed is opened again by the next use", async () => {
  const connection = (isClosed: boolean) => ({
    close: vi.fn<() => void>(),
    transaction() {
      if (isClosed) throw new DOMException("The database connection is closing.", "InvalidStateError");
      const transaction = { objectStore: () => ({ get: () => ({ result: "draft" }) }), oncomplete: () => {} };
      // `run` sets its own `oncomplete` right after this returns, so the call has to wait for a
      // microtask or it would reach the empty placeholder.
      queueMicrotask(() => transaction.oncomplete());
      return transaction;
    },
  });
  const connections = [connection(true), connection(false)];
  vi.stubGlobal("indexedDB", {
    open() {
      const request = { result: connections.shift(), onsuccess: () => {} };
      queueMicrotask(() => request.onsuccess());
      return request;
    },
  });
  const database = openPageDatabase<string>("test");
  await expect(database.read("key")).rejects.toThrow("closing");
  expect(await database.read("key")).toBe("draft");
  vi.unstubAllGlobals();
});
