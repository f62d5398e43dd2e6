/*
 * Holds the state of a review and carries out its plan. Proposals are built once from the found
 * entities, edited through `replace`, compared again when the world changes, and turned into
 * writes by `apply`. Outcomes then split them: what landed feeds the names that remaining
 * proposals can link to, and what failed or was not reached stays for another try.
 */
import { useCallback, useMemo, useState } from "react";

import { bridge } from "../../bridge/devadidov.ts";
import { asLongRun } from "../../services/long-runs.ts";
import { useWorldStore } from "../../store/world-store.ts";
import type { ConsolidatedEntity } from "../extraction/consolidation.ts";
import { applyWritePlan, hasLanded, type LandedOutcome } from "./apply-review.ts";
import { withNamesOf } from "./field-values.ts";
import { takenEntryIds, useImportWorld, writeOperationsFor } from "./import-world.ts";
import { buildReviewProposals, refreshProposal, type ReviewProposal } from "./review-proposals.ts";
import { buildWritePlan } from "./write-plan.ts";

const SAVING = {
  name: "Saving what the assistant found",
  remedy: "Read the document again to find the rest. What is there already is recognised.",
};

/** The core takes no report that names more. */
const MOST_REPORTED_IDS = 500;

/** A review from its first proposals to its writes. What was not written, by a failure or by Stop, stays under review. */
export function useReview(entities: readonly ConsolidatedEntity[]) {
  const latest = useImportWorld();
  // Held still while the review is saved, or every write would have all proposals drawn anew.
  const [{ context: world, matcher }, setWorld] = useState(latest);
  // Fixed at the first render, so writes go to the world the review began in. The report after
  // saving is dropped if another world is open by then.
  const [path] = useState(() => useWorldStore.getState().path);
  // The initialiser runs only once: entities passed in later do not replace proposals that the
  // person may have edited.
  const [proposals, setProposals] = useState(() => buildReviewProposals(entities, world, matcher));
  const [landed, setLanded] = useState<readonly LandedOutcome[]>([]);
  const [problems, setProblems] = useState<ReadonlyMap<string, string | undefined>>(new Map());
  const [saving, setSaving] = useState<{ done: number; total: number; stop: () => void } | null>(null);
  const isApplying = saving !== null;
  // What is still under review names the written ones as the text does.
  const writtenAsFound = useMemo(() => {
    const found = new Map(entities.map((entity) => [entity.key, entity]));
    return landed.flatMap(({ key, entryId: id, entryType: type }) => {
      const entity = found.get(key);
      return entity ? [{ id, type, name: entity.name, aliases: entity.aliases }] : [];
    });
  }, [entities, landed]);
  const context = useMemo(() => withNamesOf(writtenAsFound, world), [writtenAsFound, world]);

  // Setting state during render makes React render again at once, and `setWorld` makes this
  // condition false on that pass, which ends the loop. Changes that arrive during a save are taken
  // up after it.
  if (latest.context !== world && !isApplying) {
    // `context` still rests on the old world at this point, so the names are joined to the new one
    // here.
    const now = withNamesOf(writtenAsFound, latest.context);
    setWorld(latest);
    setProposals(proposals.map((proposal) => refreshProposal(proposal, now)));
  }

  const replace = useCallback(
    (next: ReviewProposal) => setProposals((all) => all.map((one) => (one.key === next.key ? next : one))),
    [],
  );

  async function apply(): Promise<void> {
    const stopper = new AbortController();
    const stop = () => stopper.abort();
    const outcomes = await asLongRun(SAVING, (reach) =>
      applyWritePlan(buildWritePlan(proposals, context, takenEntryIds()), writeOperationsFor(path), {
        signal: stopper.signal,
        onProgress(done, total) {
          reach(done, total);
          setSaving({ done, total, stop });
        },
      }),
    );
    const written = outcomes.filter(hasLanded);
    const failed = new Map(
      outcomes.flatMap((one) => (one.status === "failed" ? [[one.key, one.message]] : [])),
    );
    const settled = new Set(outcomes.map(({ key }) => key));
    setLanded([...landed, ...written]);
    setProblems(failed);
    // A key missing from the outcomes was never reached. If Ash failed, Oda was updated and Bel
    // was not reached, Ash and Bel stay. Ignored and unchanged proposals have outcomes too, so
    // they leave the review.
    setProposals(proposals.filter(({ key }) => failed.has(key) || !settled.has(key)));
    setSaving(null);
    if (written.length === 0 || useWorldStore.getState().path !== path) return;
    // With 620 written entries, only the first 500 are reported, though all 620 stay in `landed`.
    const ids = written.slice(0, MOST_REPORTED_IDS).map(({ entryId }) => entryId);
    // The entries are there whether or not anybody hears of it.
    await bridge()
      .importReviewApplied(ids)
      .catch(() => undefined);
  }

  return {
    context,
    matcher,
    proposals,
    landed,
    problems,
    saving,
    replace,
    apply: () => void apply(),
    // Clears only what is still under review; entries already written remain, as does `landed`.
    discard: () => setProposals([]),
  };
}
