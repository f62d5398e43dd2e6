import { bridge } from "../../bridge/devadidov.ts";
import { createWorldData, messageOf } from "../../store/world-data.ts";
import type { FindingIgnore, LoreReviewFinding, RuleContradictionFinding } from "./findings.ts";

export interface FindingsFile<Finding> {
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
  setFile(file: FindingsFile<Finding>): void;
}

interface FindingsChannels<Finding> {
  read: () => Promise<unknown>;
  write: (scanId: string, findings: readonly Finding[]) => Promise<unknown>;
  clear: () => Promise<unknown>;
}

function createFindingsStore<Finding>(channels: FindingsChannels<Finding>) {
  return createWorldData<FindingsFile<Finding>, FindingsActions<Finding>>({
    empty: { findings: [], last_scan_at: null },
    read: async () => pickFile(await channels.read()),
    actions({ get, set, markWorld }) {
      async function change(request: () => Promise<unknown>): Promise<void> {
        const isSameWorld = markWorld();
        try {
          const file = pickFile<Finding>(await request());
          if (isSameWorld()) get().setFile(file);
        } catch (error) {
          if (isSameWorld()) set({ error: messageOf(error) });
          throw error;
        }
      }
      return {
        replaceFromScan: (scanId, findings) => change(() => channels.write(scanId, findings)),
        clear: () => change(channels.clear),
        setFile: (file) => set({ ...pickFile<Finding>(file), status: "ready", error: null }),
      };
    },
  });
}

/** The core has checked every record of the file; beside them it answers the file's version. */
function pickFile<Finding>(answer: unknown): FindingsFile<Finding> {
  const { findings, last_scan_at } = answer as FindingsFile<Finding>;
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

function createIgnoresStore(list: () => Promise<unknown[]>) {
  return createWorldData<{ ignores: readonly FindingIgnore[] }, object>({
    empty: { ignores: [] },
    read: async () => ({ ignores: (await list()) as FindingIgnore[] }),
    actions: () => ({}),
  });
}

export const useLoreReviewIgnoresStore = createIgnoresStore(() => bridge().loreReviewIgnoresList());
/** One list for both kinds of finding about rules. */
export const useRuleIntegrityIgnoresStore = createIgnoresStore(() => bridge().ruleIntegrityIgnoresList());
