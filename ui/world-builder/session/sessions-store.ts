import { ABSENT, type ByteToken } from "../../../common/persistence.ts";
import type { SessionListing } from "../../../common/world-builder/session-files.ts";
import { bridge } from "../../bridge/devadidov.ts";
import { createWorldData } from "../../store/world-data.ts";
import { parseSession, serialiseSession } from "./session-text.ts";
import type { WorldBuilderSession } from "./session.ts";

interface SessionsData {
  held: ReadonlyMap<string, { session: WorldBuilderSession; token: ByteToken }>;
  problems: SessionListing["problems"];
}

/** Both throw the refusal, and then change nothing here. */
interface SessionsActions {
  begin(session: WorldBuilderSession): Promise<void>;
  /** The change is made to the session as it is once the saves before this one have ended. */
  change(
    id: string,
    change: (session: WorldBuilderSession) => WorldBuilderSession | undefined,
  ): Promise<void>;
}

export const useSessionsStore = createWorldData<SessionsData, SessionsActions>({
  empty: { held: new Map(), problems: [] },
  async read() {
    const { sessions, problems } = await bridge().worldBuilderListSessions();
    const held = sessions.flatMap(({ id, text, token }) => {
      const session = parseSession(id, text);
      if (session) return [[id, { session, token }] as const];
      problems.push({ file: `${id}.yaml`, message: "could not be read as a session, so it was left alone" });
      return [];
    });
    return { held: new Map(held), problems };
  },
  actions: (store) => {
    let lastSave: Promise<unknown> = Promise.resolve();
    function save(id: string, toSave: () => WorldBuilderSession | undefined): Promise<void> {
      const isSameWorld = store.markWorld();
      const saving = lastSave.then(async () => {
        if (!isSameWorld()) throw new Error("another world was opened meanwhile");
        const session = toSave();
        if (!session) return;
        const expected = store.get().held.get(id)?.token ?? ABSENT;
        const answer = await bridge().worldBuilderSaveSession({
          id,
          text: serialiseSession(session),
          expected,
        });
        if (!answer.ok) throw new Error(answer.error);
        if (isSameWorld())
          store.set({ held: new Map(store.get().held).set(id, { session, token: answer.token }) });
      });
      lastSave = saving.catch(() => {});
      return saving;
    }
    return {
      begin: (session) => save(session.id, () => session),
      change: (id, change) =>
        save(id, () => {
          const held = store.get().held.get(id);
          if (!held) throw new Error("this session is not in the world any more");
          return change(held.session);
        }),
    };
  },
});
