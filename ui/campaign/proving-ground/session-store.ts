/** The play-tests of the open world, and the one at the table. A change shows at once and is saved by itself. */
import { dequal } from "dequal";
import { create } from "zustand";

import type {
  ProvingGroundSession,
  ProvingGroundSessionMeta,
} from "../../../common/campaign/proving-ground/session.ts";
import { createKeyedQueue } from "../../../common/keyed-queue.ts";
import { messageOf } from "../../../common/unknown-values.ts";
import { bridge } from "../../bridge/devadidov.ts";
import { markOpenWorld } from "../../store/open-world.ts";
import { resetWithWorld } from "../../store/world-reset.ts";
import { isLiveView } from "./live-view.ts";

export type LoadStatus = "idle" | "ready" | "error";

interface SessionStore {
  status: LoadStatus;
  sessions: ProvingGroundSessionMeta[];
  active: ProvingGroundSession | null;
  /** Why the table at hand is not on the disk as it is shown. */
  saveProblem: string | null;
  load: () => Promise<void>;
  /** A rule that got a new file name has it in the table's file, and not yet in the table at hand. */
  readRulesAgain: () => Promise<void>;
  /** Null when its file cannot be read. */
  open: (id: string) => Promise<ProvingGroundSession | null>;
  show: (session: ProvingGroundSession) => void;
  close: () => void;
  /** Finishes when the write has landed; a failure is passed on. */
  save: (session: ProvingGroundSession) => Promise<void>;
  change: (make: (session: ProvingGroundSession) => ProvingGroundSession) => void;
}

export const WORLD_CHANGED = "Another world was opened.";
const UNTITLED = "Untitled table";

const writes = createKeyedQueue();
/** By id. Of the changes that pile up behind a write, only the last is written. */
const unwritten = new Map<string, ProvingGroundSession>();

export const useProvingGroundSessionStore = create<SessionStore>()((set, get) => ({
  status: "idle",
  sessions: [],
  active: null,
  saveProblem: null,

  async load() {
    const isSameWorld = markOpenWorld();
    const shown = get().sessions;
    const sessions = await bridge()
      .provingGroundSessionList()
      .catch(() => null);
    if (!isSameWorld()) return;
    // A table that was saved meanwhile may be missing from this list.
    if (get().sessions === shown) set(sessions ? { status: "ready", sessions } : { status: "error" });
    else await get().load();
  },

  async readRulesAgain() {
    const isSameWorld = markOpenWorld();
    const { active } = get();
    if (!active || isLiveView(active)) return;
    const { id } = active.metadata;
    await writes.settled(id);
    const stored = await bridge()
      .provingGroundSessionRead(id)
      .catch(() => null);
    if (!stored || !isSameWorld() || get().active !== active || unwritten.has(id)) return;
    const { activeRuleIds } = stored.durableState;
    if (dequal(activeRuleIds, active.durableState.activeRuleIds)) return;
    set({ active: { ...active, durableState: { ...active.durableState, activeRuleIds } } });
  },

  async open(id) {
    const isSameWorld = markOpenWorld();
    await writes.settled(id);
    const session = await bridge()
      .provingGroundSessionRead(id)
      .catch(() => null);
    if (!session || !isSameWorld()) return null;
    get().show(session);
    return session;
  },

  show: (active) => set({ active, saveProblem: null }),
  close: () => set({ active: null, saveProblem: null }),

  async save(session) {
    if (isLiveView(session)) return;
    const { id } = session.metadata;
    const isSameWorld = markOpenWorld();
    const isAtHand = () => get().active?.metadata.id === id;
    if (isAtHand()) set({ active: session });
    unwritten.set(id, session);
    await writes.run(id, async () => {
      if (!isSameWorld()) throw new Error(WORLD_CHANGED);
      const newest = unwritten.get(id);
      if (!newest) return;
      try {
        // Without a title, lists would call the table by its id.
        const title = newest.metadata.title.trim() || UNTITLED;
        const { metadata } = await bridge().provingGroundSessionWrite({
          ...newest,
          metadata: { ...newest.metadata, title },
        });
        if (unwritten.get(id) === newest) unwritten.delete(id);
        if (isSameWorld())
          set({ sessions: [metadata, ...get().sessions.filter((other) => other.id !== id)] });
        if (isAtHand()) set({ saveProblem: null });
      } catch (error) {
        if (isAtHand()) set({ saveProblem: messageOf(error) });
        throw error;
      }
    });
  },

  change(make) {
    const { active, save } = get();
    // A failure stands in `saveProblem`.
    if (active) save(make(active)).catch(() => undefined);
  },
}));

resetWithWorld(() => {
  unwritten.clear();
  useProvingGroundSessionStore.setState(useProvingGroundSessionStore.getInitialState());
});
