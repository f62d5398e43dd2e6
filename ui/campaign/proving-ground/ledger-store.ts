import { create } from "zustand";

import type {
  LedgerAppendInput,
  ProvingGroundLedgerEntry,
} from "../../../common/campaign/proving-ground/ledger.ts";
import { bridge } from "../../bridge/devadidov.ts";
import { markOpenWorld } from "../../store/open-world.ts";
import { resetWithWorld } from "../../store/world-reset.ts";
import type { LoadStatus } from "./session-store.ts";

interface LedgerStore {
  status: LoadStatus;
  entries: ProvingGroundLedgerEntry[];
  load: () => Promise<void>;
  /** A refusal is passed on. */
  append: (call: LedgerAppendInput) => Promise<void>;
}

export const useProvingGroundLedgerStore = create<LedgerStore>()((set) => ({
  status: "idle",
  entries: [],
  async load() {
    const isSameWorld = markOpenWorld();
    const entries = await bridge()
      .provingGroundLedgerList()
      .catch(() => null);
    if (isSameWorld()) set(entries ? { status: "ready", entries } : { status: "error" });
  },
  async append(call) {
    const isSameWorld = markOpenWorld();
    const entries = await bridge().provingGroundLedgerAppend(call);
    if (isSameWorld()) set({ status: "ready", entries });
  },
}));

resetWithWorld(() => useProvingGroundLedgerStore.setState(useProvingGroundLedgerStore.getInitialState()));
