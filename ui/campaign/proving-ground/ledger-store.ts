/*
 * Keeps the ledger's entries for the screens, as the bridge last answered them. Both loading and
 * appending replace the whole list with the answer, and an answer that is no longer wanted is
 * dropped. A change of world empties the store.
 */
import { create } from "zustand";

import type {
  LedgerAppendInput,
  ProvingGroundLedgerEntry,
} from "../../../common/campaign/proving-ground/ledger.ts";
import { bridge } from "../../bridge/devadidov.ts";
import { newestInWorld } from "../../services/newest-question.ts";
import { resetWithWorld } from "../../store/world-reset.ts";
import type { LoadStatus } from "./session-store.ts";

interface LedgerStore {
  status: LoadStatus;
  entries: ProvingGroundLedgerEntry[];
  load: () => Promise<void>;
  /** A refusal is passed on. */
  append: (call: LedgerAppendInput) => Promise<void>;
}

/**
 * Shared by both calls, so a load and an append are judged against each other and not only against
 * their own kind.
 */
const ask = newestInWorld();

export const useProvingGroundLedgerStore = create<LedgerStore>()((set) => ({
  status: "idle",
  entries: [],
  async load() {
    const isWanted = ask();
    const entries = await bridge()
      .provingGroundLedgerList()
      .catch(() => null);
    // A failed load changes the status alone; entries read earlier stay in the store beside
    // "error".
    if (isWanted()) set(entries ? { status: "ready", entries } : { status: "error" });
  },
  async append(call) {
    const isWanted = ask();
    // Not caught here: a refusal reaches the caller, and status and entries stay as they were.
    const entries = await bridge().provingGroundLedgerAppend(call);
    if (isWanted()) set({ status: "ready", entries });
  },
}));

resetWithWorld(() => useProvingGroundLedgerStore.setState(useProvingGroundLedgerStore.getInitialState()));
