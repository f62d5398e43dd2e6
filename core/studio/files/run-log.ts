/** The AI drafting runs of a pack, oldest first, with what each cost. It only ever grows. */
import { calculateCost } from "../../../common/ai/call-pricing.ts";
import {
  anyText,
  filledText,
  finiteNumber,
  oneOf,
  orElse,
  record,
  rowsOrNone,
} from "../../../common/readers.ts";
import { RUN_STATUSES, type RunLogRecord } from "../../../common/studio/drafting.ts";
import { mappingOrEmpty } from "../../../common/unknown-values.ts";
import { listedPackFolder } from "../registry/author-base.ts";
import { packFolder } from "../registry/pack-folder.ts";
import {
  type AuthorFile,
  changeAuthorFile,
  listAt,
  readAuthorFile,
  requireVersionOne,
  salvageRows,
} from "./author-files.ts";

const amount = orElse(finiteNumber, 0);
const COUNTS = { stage: filledText, call_count: amount, input_tokens: amount, output_tokens: amount };

const readRecord = record({
  timestamp: filledText,
  pack_id: filledText,
  status: oneOf(...RUN_STATUSES),
  entries_generated: amount,
  total_cost: amount,
  per_stage_usage: rowsOrNone(record({ ...COUNTS, cost: amount })),
});
const CACHED = { cache_read_tokens: amount, cache_creation_tokens: amount };
const readSentStages = rowsOrNone(record({ ...COUNTS, ...CACHED, model: orElse(anyText, "") }));

const FILE: AuthorFile<RunLogRecord[]> = {
  path: "run-log.yaml",
  name: "run-log",
  lineWidth: -1,
  refuses: "any-loss",
  empty: () => [],
  salvage(document, lose) {
    requireVersionOne(document);
    return salvageRows(listAt(document, "runs"), readRecord, lose);
  },
  document: (runs) => ({ version: 1, runs }),
};

/** The log lies in the pack's own folder even while its other files are still at the world's root. */
export function readRunLog(root: string, packId: unknown): Promise<RunLogRecord[]> {
  return readAuthorFile(packFolder(root, packId), FILE);
}

export async function appendRunRecord(root: string, packId: unknown, input: unknown): Promise<void> {
  const base = await listedPackFolder(root, packId);
  const given = mappingOrEmpty(input);
  const stages = readSentStages(given["per_stage_usage"]).map(
    ({ model, cache_read_tokens, cache_creation_tokens, ...counts }) => ({
      ...counts,
      // What the provider had kept was sent all the same, and counts while a run goes on.
      input_tokens: counts.input_tokens + cache_read_tokens + cache_creation_tokens,
      cost: calculateCost(model, { ...counts, cache_read_tokens, cache_creation_tokens }),
    }),
  );
  const total_cost = stages.reduce((sum, { cost }) => sum + cost, 0);
  const run = readRecord({ ...given, total_cost, per_stage_usage: stages });
  if (!run) throw new Error("run-log: refusing to append a malformed record");
  await changeAuthorFile(base, FILE, (runs) => [...runs, run]);
}
