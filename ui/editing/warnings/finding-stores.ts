import type { WorldSaves } from "../../../common/bridge/devadidov.ts";
import { SETTINGS_FILE_PLACES, type SingletonFamily } from "../../../common/one-file.ts";
import type { ByteToken } from "../../../common/persistence.ts";
import type {
  CrossRefIgnore,
  FindingIgnore,
  FindingsFile,
  LoreReviewFinding,
  NamingIgnore,
  NewIgnore,
  RuleContradictionFinding,
} from "../../../common/review-findings.ts";
import { messageOf } from "../../../common/unknown-values.ts";
import { bridge } from "../../bridge/devadidov.ts";
import {
  fetchSingletonWithToken,
  settingsRefusal,
  singletonDraftFor,
  singletonExpectedToken,
} from "../../store/singleton-reads.ts";
import { saveSettingsFile } from "../../store/world-commits.ts";
import { createWorldData } from "../../store/world-data.ts";

interface FoundData<Finding> {
  findings: readonly Finding[];
  /** When the last scan began; null when there was none. */
  last_scan_at: string | null;
}

interface FindingsActions<Finding> {
  /** Puts the findings of a scan in the place of all earlier ones; throws when they could not be saved. */
  replaceFromScan(scanId: string, findings: readonly Finding[]): Promise<void>;
  /** Throws when the findings could not be removed. */
  clear(): Promise<void>;
  /** Takes over the file that another part of the application has answered. */
  setFile(file: FoundData<Finding>): void;
}

interface FindingsChannels<Finding> {
  read: () => Promise<FindingsFile<Finding>>;
  write: (scanId: string, findings: readonly Finding[]) => Promise<FindingsFile<Finding>>;
  clear: () => Promise<FindingsFile<Finding>>;
}

function createFindingsStore<Finding>(channels: FindingsChannels<Finding>) {
  return createWorldData<FoundData<Finding>, FindingsActions<Finding>>({
    empty: { findings: [], last_scan_at: null },
    read: async () => withoutVersion(await channels.read()),
    actions({ get, set, markWorld }) {
      async function change(request: () => Promise<FindingsFile<Finding>>): Promise<void> {
        const isSameWorld = markWorld();
        try {
          const file = await request();
          if (isSameWorld()) get().setFile(file);
        } catch (error) {
          if (isSameWorld()) set({ error: messageOf(error) });
          throw error;
        }
      }
      return {
        replaceFromScan: (scanId, findings) => change(() => channels.write(scanId, findings)),
        clear: () => change(channels.clear),
        setFile: (file) => set({ ...withoutVersion(file), status: "ready", error: null }),
      };
    },
  });
}

function withoutVersion<Finding>({ findings, last_scan_at }: FoundData<Finding>): FoundData<Finding> {
  return { findings, last_scan_at };
}

export const useLoreReviewFindingsStore = createFindingsStore<LoreReviewFinding>({
  read: () => bridge().loreReviewFindingsRead(),
  write: (scanId, findings) => bridge().loreReviewFindingsWrite(scanId, findings),
  clear: () => bridge().loreReviewFindingsClear(),
});

export const useRuleContradictionFindingsStore = createFindingsStore<RuleContradictionFinding>({
  read: () => bridge().ruleContradictionFindingsRead(),
  write: (scanId, findings) => bridge().ruleContradictionFindingsWrite(scanId, findings),
  clear: () => bridge().ruleContradictionFindingsClear(),
});

interface IgnoresData<Ignore> {
  ignores: readonly Ignore[];
  token: ByteToken | null;
}

type IgnoresChange = (core: WorldSaves, token: ByteToken) => Promise<unknown>;

interface IgnoresActions<Ignore extends { ignored_at: string }> {
  /** Throws the refusal, as does `deleteIgnore`; the list is read again then. */
  upsertIgnore(ignore: NewIgnore<Ignore>): Promise<void>;
  deleteIgnore(key: string): Promise<void>;
  /** For a change that only one of the lists has a channel for. */
  change(request: IgnoresChange): Promise<void>;
}

export type IgnoresStore<Ignore extends { ignored_at: string }> = ReturnType<
  typeof createIgnoresStore<Ignore>
>;

function createIgnoresStore<Ignore extends { ignored_at: string }>(
  family: SingletonFamily,
  channels: {
    save: (core: WorldSaves, ignore: NewIgnore<Ignore>, token: ByteToken) => Promise<unknown>;
    remove: (core: WorldSaves, key: string, token: ByteToken) => Promise<unknown>;
  },
) {
  return createWorldData<IgnoresData<Ignore>, IgnoresActions<Ignore>>({
    empty: { ignores: [], token: null },
    async read() {
      const { items, token, isReadOnly } = await fetchSingletonWithToken<Ignore[]>(family);
      if (isReadOnly) {
        const place = SETTINGS_FILE_PLACES[family];
        throw new Error(
          `“${place}” is damaged, or a newer version of Tavro wrote it. Mend it in a text editor, or update Tavro.`,
        );
      }
      return { ignores: items, token };
    },
    actions({ get, markWorld }) {
      let earlier: Promise<unknown> = Promise.resolve();

      /** Each change is made over the file that the one before it has left. */
      function change(request: IgnoresChange): Promise<void> {
        const isSameWorld = markWorld();
        const changing = earlier.then(async () => {
          // Another program may have changed the list. What a person ignores does not depend on the rest of it.
          if (isSameWorld()) await get().refresh();
          if (!isSameWorld()) throw new Error("Another world was opened meanwhile.");
          const draft = singletonDraftFor(family, get().token);
          try {
            await saveSettingsFile(family, "Save what the checks ignore", (core) =>
              request(core, singletonExpectedToken(family, draft)),
            );
          } catch (error) {
            throw new Error(settingsRefusal(error));
          } finally {
            if (isSameWorld()) await get().refresh();
          }
        });
        earlier = changing.catch(() => undefined);
        return changing;
      }
      return {
        change,
        upsertIgnore: (ignore) => change((core, token) => channels.save(core, ignore, token)),
        deleteIgnore: (key) => change((core, token) => channels.remove(core, key, token)),
      };
    },
  });
}

/** Links to nothing that are meant to be so. */
export const useCrossRefIgnoresStore = createIgnoresStore<CrossRefIgnore>("ignores:crossref", {
  save: (core, ignore, token) => core.crossrefIgnoresSave(ignore, token),
  remove: (core, key, token) => core.crossrefIgnoresDelete(key, token),
});

/** Names that the naming check leaves alone. */
export const useNamingIgnoresStore = createIgnoresStore<NamingIgnore>("ignores:naming", {
  save: (core, ignore, token) => core.namingIgnoresSave(ignore, token),
  remove: (core, key, token) => core.namingIgnoresDelete(key, token),
});

export const useLoreReviewIgnoresStore = createIgnoresStore<FindingIgnore>("ignores:lore-review", {
  save: (core, ignore, token) => core.loreReviewIgnoresSave(ignore, token),
  remove: (core, key, token) => core.loreReviewIgnoresDelete(key, token),
});

/** One list for both kinds of finding about rules. */
export const useRuleIntegrityIgnoresStore = createIgnoresStore<FindingIgnore>("ignores:rule-integrity", {
  save: (core, ignore, token) => core.ruleIntegrityIgnoresSave(ignore, token),
  remove: (core, key, token) => core.ruleIntegrityIgnoresDelete(key, token),
});
