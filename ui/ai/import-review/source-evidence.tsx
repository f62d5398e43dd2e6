/*
 * Shows the quotes behind a suggestion in a block that opens on request, with words chosen by how
 * well the source supports it. Inferred values get a note, unverified ones a warning, and stated
 * ones just their quotes. Whether it is open is its only state, kept by each mounted block for
 * itself.
 */
import { type ReactNode, useState } from "react";

import type { FactSupport } from "../../../common/ai/proposals/extraction.ts";
import { Button } from "../../widgets/button.tsx";
import { SeverityNotice } from "../../widgets/severity-notice.tsx";
import type { Excerpt } from "../extraction/extraction-run.ts";

/** What stands under a quote, such as who said it and when. */
export type Attribution = (excerpt: Excerpt) => ReactNode;

export interface SourceEvidenceProps {
  excerpts: readonly Excerpt[];
  support: FactSupport;
  /**
   * Names the closed button, except for unverified values, which ask "Why is this off?" instead.
   */
  label?: string | undefined;
  attribution?: Attribution | undefined;
}

/** The source's own words behind a suggestion, folded away until they are asked for. */
export function SourceEvidence({ excerpts, support, label = "Source", attribution }: SourceEvidenceProps) {
  // Must stay above the early return, as React needs the same hooks to run on each render.
  const [isOpen, setOpen] = useState(false);
  // A stated value without quotes has nothing to unfold. Inferred and unverified ones still get
  // the button, since their explanation matters even without a quote.
  if (excerpts.length === 0 && support === "stated") return null;
  const isUnverified = support === "unverified";
  return (
    <div className="import-evidence">
      <Button look="link" size="small" aria-expanded={isOpen} onClick={() => setOpen(!isOpen)}>
        {isOpen ? "Hide source" : isUnverified ? "Why is this off?" : label}
      </Button>
      {isOpen && (
        <>
          {support === "inferred" && (
            <p className="hvk-note">
              Tavro worked this out from the passage below, rather than reading it word for word. Worth a
              second look.
            </p>
          )}
          {isUnverified && (
            <SeverityNotice severity="warn">
              Tavro suggested this, but nothing in your document backs it up. It is switched off. Tick it only
              if you know it is right, or type the correct value in yourself.
            </SeverityNotice>
          )}
          {excerpts.map((excerpt, at) => (
            <figure key={at}>
              <blockquote>{`“${excerpt.quote}”`}</blockquote>
              {attribution && <figcaption className="hvk-note">{attribution(excerpt)}</figcaption>}
            </figure>
          ))}
          {excerpts.length === 0 && !isUnverified && (
            <p className="hvk-note">There is no exact wording from the document behind this one.</p>
          )}
        </>
      )}
    </div>
  );
}
