/*
 * Shows what a bundle holds: the number of entries and pictures, the entries per type, what was
 * left out and why, and the result of the checks. It only reads; the figures come from the bundle
 * passed in, the type names from the schemas store and the warnings from the world's report. The
 * checks run in steps and may not be there yet on a first render. Pictures and checks appear only
 * when the bundle is to be written as a folder.
 */
import { useCallback, useMemo, useState } from "react";

import { counted } from "../../../common/display-words.ts";
import { rowKey } from "../../store/loaded-entry.ts";
import { HIDDEN_ENTRY, isEntryHidden } from "../../store/rules/visible-entries.ts";
import { useSchemasStore } from "../../store/schemas-store.ts";
import { useSpoilerThreshold } from "../../store/use-visible-entries.ts";
import { useInSteps } from "../../store/use-in-steps.ts";
import { useWorldStore } from "../../store/world-store.ts";
import { Button } from "../../widgets/button.tsx";
import { humanizeLabel } from "../../widgets/labels.ts";
import { SeverityNotice } from "../../widgets/severity-notice.tsx";
import type { Bundle, LeftOutEntry } from "./build-bundle.ts";
import { checkBundleInSteps } from "./bundle-checks.ts";

/**
 * The Record type makes the compiler ask for words here as soon as a new cause is added.
 */
const CAUSES: Record<LeftOutEntry["cause"], string> = {
  spoiler: "above the level",
  world: "not of this world",
  unreadable: "level unreadable",
};

/** What travels and what does not. `withFiles`: as a folder, with pictures and a manifest. */
export function BundleContents({ bundle, withFiles }: { bundle: Bundle; withFiles: boolean }) {
  const { includedEntries, imagesToCopy, leftOut } = bundle;
  const report = useWorldStore((world) => world.report);
  const schemas = useSchemasStore((store) => store.schemas);
  // The callback keeps its identity until the bundle or the report changes, so a render for
  // another reason does not hand over a new function. While there is no result, the section shows
  // its heading alone.
  const checks = useInSteps(useCallback(() => checkBundleInSteps(bundle, report), [bundle, report]));
  // Largest type first. The sort is stable, so types with equal counts keep the order in which
  // they first occur in the bundle.
  const types = useMemo(() => {
    const counts = new Map<string, number>();
    for (const { type } of includedEntries) counts.set(type, (counts.get(type) ?? 0) + 1);
    return [...counts].toSorted((one, other) => other[1] - one[1]);
  }, [includedEntries]);
  // Each map also names the folder of its painted ground, which most have not.
  const files = withFiles ? imagesToCopy.filter((path) => !path.endsWith(".layers")).length : 0;
  // With no files the text is empty, so the line reads "3 entries" and not "3 entries, 0
  // pictures".
  const pictures = files > 0 ? `, ${counted(files, "picture")}` : "";
  return (
    <>
      <section className="hvk-stack">
        <h2 className="hvk-eyebrow">What travels</h2>
        <p>{counted(includedEntries.length, "entry", "entries") + pictures}</p>
        <ul className="export__list">
          {types.map(([type, count]) => (
            <li key={type}>
              <span>{schemas.find(({ id }) => id === type)?.name ?? humanizeLabel(type)}</span>
              <span className="hvk-note">{count.toLocaleString("en-GB")}</span>
            </li>
          ))}
        </ul>
      </section>
      {leftOut.length > 0 && <LeftOut leftOut={leftOut} />}
      {withFiles && (
        <section className="hvk-stack">
          <h2 className="hvk-eyebrow">Checks</h2>
          {checks?.map(({ id, tone, text }) => (
            <SeverityNotice key={id} variant="plain" severity={tone}>
              {text}
            </SeverityNotice>
          ))}
        </section>
      )}
    </>
  );
}

/**
 * The name of a left-out entry is tested against the threshold from the store, not against the
 * level chosen for the export, so this list does not give away a name that the person has hidden
 * from view.
 */
function LeftOut({ leftOut }: { leftOut: readonly LeftOutEntry[] }) {
  const threshold = useSpoilerThreshold();
  // Rows on show: 8 at first, then 208, 408 and so on with each press. The button goes once the
  // list is used up.
  const [shown, setShown] = useState(8);
  return (
    <section className="hvk-stack">
      <h2 className="hvk-eyebrow">Left out</h2>
      <p>{counted(leftOut.length, "entry", "entries")}</p>
      <ul className="export__list">
        {leftOut.slice(0, shown).map(({ row, cause }) => (
          <li key={rowKey(row)}>
            <span>{isEntryHidden(row, threshold) ? HIDDEN_ENTRY : row.entry.name}</span>
            <span className="hvk-note">{CAUSES[cause]}</span>
          </li>
        ))}
      </ul>
      {leftOut.length > shown && (
        <Button look="quiet" onClick={() => setShown(shown + 200)}>
          Show more
        </Button>
      )}
      <p className="hvk-note">Links to hidden entries read “Hidden entry”.</p>
    </section>
  );
}
