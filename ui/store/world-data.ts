import { useEffect, useState } from "react";
import { create, type StoreApi, type UseBoundStore } from "zustand";

import { messageOf } from "../../common/unknown-values.ts";
import { markWorld, newestQuestion } from "../services/newest-question.ts";
import { resetWithWorld } from "./world-reset.ts";

export type LoadStatus = "idle" | "loading" | "ready" | "error";

/** What every store has that mirrors a part of the open world through the bridge. */
export interface WorldDataState {
  status: LoadStatus;
  /** Why the last read failed. */
  error: string | null;
  /** Reads the data unless it is there; waits for a read that is already on its way. */
  load(): Promise<void>;
  /**
   * Reads the data again; what was there stays until the answer. Ends in `error` rather than throwing, and not before
   * the newest of several reads has ended.
   */
  refresh(): Promise<void>;
  resetForWorld(): void;
}

export interface WorldDataTools<State, Data> {
  get(): State;
  /** Takes over what a save has answered. A read that was under way begins again: it may have seen the files before. */
  set(part: Partial<Data> & Partial<Pick<WorldDataState, "status" | "error">>): void;
  markWorld: typeof markWorld;
}

export type WorldDataStore<State> = UseBoundStore<StoreApi<State>>;

const everyStore: { getState(): WorldDataState }[] = [];

/** After any file of the open world may have changed: every store that has been read is read again. */
export async function refreshWorldData(): Promise<void> {
  const inUse = everyStore.map((store) => store.getState()).filter(({ status }) => status !== "idle");
  await Promise.all(inUse.map((data) => data.refresh()));
}

export function createWorldData<Data extends object, Actions extends object>(parts: {
  empty: Data;
  read: () => Promise<Data>;
  actions: (tools: WorldDataTools<Data & Actions & WorldDataState, Data>) => Actions;
  /** Shows the old data until the new world's has been read; the world store then reads it itself. */
  keptOverWorldChange?: boolean;
  /** A failed read takes away what was there: the right to see it may be what has gone. */
  emptiedByFailure?: boolean;
}): WorldDataStore<Data & Actions & WorldDataState> {
  type State = Data & Actions & WorldDataState;
  const ask = newestQuestion();
  let timesSaved = 0;
  let pending: Promise<void> | null = null;

  const store = create<State>()((set, get) => {
    const merge = (part: Partial<Data> | Partial<WorldDataState>): void => set(part as Partial<State>);

    async function readParts(): Promise<Partial<Data> | Partial<WorldDataState>> {
      try {
        return { ...(await parts.read()), status: "ready" };
      } catch (error) {
        return { ...(parts.emptiedByFailure && parts.empty), status: "error", error: messageOf(error) };
      }
    }

    async function read(): Promise<void> {
      const isNewest = ask();
      merge({ status: "loading", error: null });
      for (;;) {
        const timesSavedBefore = timesSaved;
        const answer = await readParts();
        if (!isNewest()) return pending ?? undefined;
        if (timesSaved === timesSavedBefore) return merge(answer);
      }
    }

    const common: WorldDataState = {
      status: "idle",
      error: null,
      load() {
        if (get().status === "ready") return Promise.resolve();
        return pending ?? get().refresh();
      },
      refresh() {
        const reading = read().finally(() => {
          if (pending === reading) pending = null;
        });
        pending = reading;
        return reading;
      },
      resetForWorld() {
        // An answer that is still on its way belongs to the world before.
        ask();
        pending = null;
        merge({ ...parts.empty, status: "idle", error: null });
      },
    };
    const actions = parts.actions({
      get,
      set(part) {
        timesSaved += 1;
        merge(part);
      },
      markWorld,
    });
    return { ...parts.empty, ...common, ...actions };
  });
  if (!parts.keptOverWorldChange) resetWithWorld(() => store.getState().resetForWorld());
  everyStore.push(store);
  return store;
}

/**
 * For a screen on which the data is edited: has it read as the screen opens, since another program may have changed it,
 * and says whether that is done. It stays done: reading again must not take a form away from under the person's hands.
 */
export function useReadAnew<State extends WorldDataState>(store: WorldDataStore<State>): boolean {
  const [isRead, setRead] = useState(false);
  useLoaded(store);
  useEffect(() => {
    const unsubscribe = store.subscribe(({ status }) => status === "ready" && setRead(true));
    const { status, refresh } = store.getState();
    if (status === "ready" || status === "error") void refresh();
    return unsubscribe;
  }, [store]);
  return isRead;
}

/**
 * For a screen that shows the data: has it read now, and again whenever another world was opened. Once it is there it
 * stays `ready` while it is read again, so that no form goes with what was typed into it.
 */
export function useLoaded<State extends WorldDataState>(store: WorldDataStore<State>): LoadStatus {
  const status = store((state) => state.status);
  const [wasThere, setThere] = useState(false);
  const isThere = status === "ready" || (wasThere && status === "loading");
  if (isThere !== wasThere) setThere(isThere);
  useEffect(() => {
    if (status === "idle") void store.getState().load();
  }, [status, store]);
  return isThere ? "ready" : status;
}
