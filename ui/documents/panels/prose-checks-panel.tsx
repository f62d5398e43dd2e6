/*
 * Lists the lapses of the text as rows: a press on a row calls `show`, a press on "Fix" calls
 * `fix`. The findings come from outside with every draw, and the only state held here is how many
 * rows are shown. A lapse without a `fix` gets no button, and a read-only text gets a disabled
 * one. Covered characters are shown as "…", never as the mask itself.
 */
import { useState } from "react";

import { Button } from "../../widgets/button.tsx";
import { SeverityNotice } from "../../widgets/severity-notice.tsx";
import { MASK } from "../prose/mask.ts";
import type { ProseChecks } from "../prose/use-prose-checks.ts";

const AT_A_TIME = 8;

export function ProseChecksPanel({
  checks: { findings, show, fix },
  isReadOnly,
}: {
  checks: ProseChecks;
  isReadOnly: boolean;
}) {
  // Each press on "Show more" multiplies this by four: 8, 32, 128. New findings do not set it
  // back, so an opened list stays open while lapses are mended.
  const [shown, setShown] = useState(AT_A_TIME);
  if (findings.length === 0) return null;
  return (
    <section className="hvk-stack hvk-stack--tight" aria-label="Prose checks">
      <h2 className="hvk-eyebrow">Prose checks</h2>
      {findings.slice(0, shown).map((finding, index) => (
        <SeverityNotice
          // By its row, so that the keyboard stays on "Fix" and can mend one lapse after another.
          key={index}
          severity="warn"
          variant="plain"
          className="desk-finding"
          actions={
            finding.fix !== undefined && (
              <Button
                look="quiet"
                size="small"
                disabled={isReadOnly}
                title={`Write “${finding.fix.replaceAll(MASK, "…")}”`}
                onClick={() => fix(finding)}
              >
                Fix
              </Button>
            )
          }
        >
          <button type="button" title="Show it in the text" onClick={() => show(finding)}>
            {finding.message}
            <span className="hvk-note hvk-clip">
              {finding.phrase.replace(new RegExp(`${MASK}+`, "g"), "…")}
            </span>
          </button>
        </SeverityNotice>
      ))}
      {findings.length > shown && (
        <Button look="quiet" size="small" onClick={() => setShown(shown * 4)}>
          {`Show more of the ${findings.length.toLocaleString("en-GB")}`}
        </Button>
      )}
    </section>
  );
}
