/*
 * Turns the world's rules into the checks that a run makes, with one tick box for each rule.
 * `lawsOf` pairs each rule with the entries it governs, narrowed to one entry if the screen is
 * about one. The component remembers which rules were unticked and hands the pairs of the rest to
 * `RunControls` as targets. Progress comes from the shared store behind `useLawsRun`, not from
 * this component, so it is still there when the screen is opened again.
 */
import { useMemo, useState } from "react";
import { useNavigate } from "react-router";

import { counted } from "../../../common/display-words.ts";
import type { Schema } from "../../../common/schemas.ts";
import { useRuleContradictionFindingsStore } from "../../editing/warnings/finding-stores.ts";
import { ruleTargetIds } from "../../editing/warnings/rule-integrity.ts";
import { entryIndexOf, findEntryById } from "../../store/entry-index.ts";
import { entryRoute } from "../../store/entry-route.ts";
import type { AnyEntry } from "../../store/loaded-entry.ts";
import { useSchemasStore } from "../../store/schemas-store.ts";
import { useShownEntries } from "../../store/use-visible-entries.ts";
import { useWorldStore } from "../../store/world-store.ts";
import { EmptyState } from "../../widgets/empty-state.tsx";
import { lastCheckedText } from "../../widgets/relative-time.ts";
import { TickBox } from "../../widgets/tick.tsx";
import { isReadByScans } from "../read-by-ai.ts";
import { readRuleCheckTimes } from "./rule-check-times.ts";
import { RunControls } from "./run-controls.tsx";
import { type RuleCheckPair, useLawsRun } from "./scan-runs.ts";

interface Law {
  id: string;
  name: string;
  pairs: RuleCheckPair[];
}

/** About an entry, only what concerns it: the rule itself, or the rules that govern it. */
function lawsOf(entries: readonly AnyEntry[], schemas: readonly Schema[], aboutId: string | null): Law[] {
  const laws = (entryIndexOf(entries).byType.get("rule") ?? []).map((rule) => {
    const { id, name } = rule.entry;
    // A rule that governs a and b gives two pairs when `aboutId` is null or the rule's own id, but
    // one pair when `aboutId` is a. Ids with no entry among those passed in drop out at the
    // lookup.
    const pairs = ruleTargetIds(rule, entries, schemas)
      .filter((entryId) => aboutId === null || aboutId === id || aboutId === entryId)
      .flatMap((entryId) => findEntryById(entries, entryId) ?? [])
      .filter(isReadByScans)
      .map(({ entry }) => ({ ruleId: id, ruleName: name, entryId: entry.id, entryName: entry.name }));
    return { id, name, pairs };
  });
  // A rule without pairs stays in the full list, and on its own page, so that its row can say that
  // it governs nothing. About another entry it would be noise.
  return laws.filter(({ id, pairs }) => aboutId === null || id === aboutId || pairs.length > 0);
}

/** Which rules the next check takes, each against the entries it governs. */
export function LawsChoice({ aboutId, canScan }: { aboutId: string | null; canScan: boolean }) {
  const navigate = useNavigate();
  const entries = useShownEntries();
  const schemas = useSchemasStore((state) => state.schemas);
  const hasFindings = useRuleContradictionFindingsStore((state) => state.findings.length > 0);
  // Read afresh on each render, without a subscription. New times still appear when a run ends,
  // because the run notes them before it sets its progress back to idle, and that change renders
  // this component again.
  const checkTimes = readRuleCheckTimes(useWorldStore((world) => world.path));
  const run = useLawsRun();
  // Holds the unticked ids rather than the ticked ones, so a rule that is added later starts out
  // ticked.
  const [leftOut, setLeftOut] = useState<readonly string[]>([]);
  const laws = useMemo(() => lawsOf(entries, schemas, aboutId), [entries, schemas, aboutId]);
  // One target is one rule against one entry: two ticked rules with 3 and 2 pairs make 5 targets.
  const targets = laws.flatMap(({ id, pairs }) => (leftOut.includes(id) ? [] : pairs));

  // During a run the controls must stay even if no rule is left to list, or the progress and the
  // way to stop it would vanish.
  if (laws.length === 0 && run.progress.state === "idle") {
    return (
      <EmptyState
        icon="scroll"
        title={aboutId ? "No rule governs this entry" : "No rules yet"}
        body="A law of your world is an entry of the type Rule. Say under “Applies to” which entries it governs, and Highscribe holds them to it."
        action={{ label: "Go to the rules", onClick: () => void navigate("/browser?type=rule") }}
      />
    );
  }
  return (
    <section className="highscribe__part" aria-label="What to check">
      <ul className="highscribe__rows">
        {laws.map(({ id, name, pairs }) => (
          <li key={id} className="ask-line">
            <TickBox
              checked={pairs.length > 0 && !leftOut.includes(id)}
              disabled={pairs.length === 0}
              onChange={(isTicked) =>
                setLeftOut(isTicked ? leftOut.filter((other) => other !== id) : [...leftOut, id])
              }
            >
              {name}
            </TickBox>
            <span className="hvk-note hvk-end">
              <a href={`#${entryRoute(id, "rule")}`}>
                {pairs.length === 0 ? "Governs nothing to check" : counted(pairs.length, "entry", "entries")}
              </a>
              {pairs.length > 0 &&
                ` · ${checkTimes.has(id) ? `checked ${lastCheckedText(checkTimes.get(id))}` : "not checked yet"}`}
            </span>
          </li>
        ))}
      </ul>
      <RunControls
        run={run}
        targets={targets}
        canScan={canScan}
        hasFindings={hasFindings}
        startLabel={targets.length === 0 ? "Check" : `Make ${counted(targets.length, "check")}`}
        doing="Checking"
        testId="highscribe-laws"
      />
    </section>
  );
}
