/** Asks what the owner decided about the new entries that were proposed from here, as a rule those not settled yet. */
import { messageOf } from "../../../common/unknown-values.ts";
import { readHostedGranularVerdicts } from "../verdicts/verdict-read-back.ts";
import {
  applyCreateVerdicts,
  type CreateBinding,
  createBindingsFor,
  createBindingsPathIn,
  type CreateVerdictReport,
} from "./create-bindings.ts";
import { NOT_CONFIGURED, type OutboxSources, tokenOfAccount } from "./outbox-sources.ts";

export interface CreateReadBackReport extends CreateVerdictReport {
  /**
   * Counts proposals and not entries: three open entries from one changeset are asked about once.
   */
  asked: number;
  /** Why it did not run to the end. */
  blocked?: string;
}

/**
 * Reads and applies the verdicts one changeset at a time and adds up the results. Failures come
 * back in `blocked` and not as a rejection.
 */
export async function reconcileOwedCreates(
  sources: OutboxSources,
  asked: CreateBinding["state"] = "proposed",
): Promise<CreateReadBackReport> {
  const report: CreateReadBackReport = { asked: 0, settled: 0, refused: [] };
  try {
    const endpoint = sources.endpoint();
    // Checked first, so without a configured endpoint no activation is asked for.
    if (!endpoint.ok) return { ...report, blocked: NOT_CONFIGURED };
    const ensured = await sources.ensure();
    if (ensured.outcome !== "active") return { ...report, blocked: ensured.because };

    const scope = ensured.activation;
    const config = { endpoint, accessToken: () => tokenOfAccount(scope.accountId, sources) };
    const path = createBindingsPathIn(sources.dataFolder());
    const open = (await createBindingsFor(path, scope)).filter(({ state }) => state === asked);
    for (const changesetUid of new Set(open.map((binding) => binding.changesetUid))) {
      report.asked++;
      const read = await readHostedGranularVerdicts(scope.worldUid, changesetUid, config);
      // Anything but a decision leaves the bindings as they are, so a later run for the same state
      // asks again.
      if (read.outcome !== "decided") continue;
      const { settled, refused } = await applyCreateVerdicts(
        path,
        scope,
        changesetUid,
        read.verdicts,
        sources.nowMs(),
      );
      report.settled += settled;
      report.refused.push(...refused);
    }
    return report;
  } catch (error) {
    // Keeps the counts gathered so far, because the changesets before the failure have already
    // been applied to the file.
    return { ...report, blocked: `create readback failed: ${messageOf(error)}` };
  }
}
