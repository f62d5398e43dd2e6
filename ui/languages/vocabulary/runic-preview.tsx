/*
 * Renders one headword in Latin letters, in runes, or in both, with a button that steps through
 * the three. The chosen display decides which spans are drawn, and a table gives its label and its
 * successor. Runes are made anew at each render from the Latin text and the language's own map, so
 * they follow what is typed.
 */
import { useState } from "react";

import type { LanguageEntry } from "../../../common/languages/language-entry.ts";
import { Button } from "../../widgets/button.tsx";
import { transliterateToRunes } from "../runes.ts";

/**
 * `next` closes the circle: latin, runic, both, latin.
 */
const DISPLAYS = {
  latin: { label: "Latin", next: "runic" },
  runic: { label: "Runic", next: "both" },
  both: { label: "Both", next: "latin" },
} as const;
type Display = keyof typeof DISPLAYS;

const EMPTY = <em className="hvk-note">(empty)</em>;

export interface RunicPreviewProps {
  label?: string;
  latin: string;
  script: LanguageEntry["writing_system"];
}

/** A headword in Latin letters, in runes, or in both. It begins as the language prefers. */
export function RunicPreview({ label, latin, script }: RunicPreviewProps) {
  const preferred = script.default_display;
  // Read at the first render only; a later change of the language's preference does not move a
  // preview that is open.
  const [display, setDisplay] = useState<Display>(
    preferred === "latin" || preferred === "runic" ? preferred : "both",
  );
  return (
    <div className="runic-preview hvk-wide" data-testid="runic-preview">
      {label && <span className="hvk-eyebrow">{label}</span>}
      {display !== "runic" && <span className="language-word">{latin || EMPTY}</span>}
      {display !== "latin" && (
        <span className="language-runes">
          {transliterateToRunes(latin, { map: script.transliteration_map }) || EMPTY}
        </span>
      )}
      <Button
        size="small"
        look="quiet"
        className="hvk-end"
        aria-label={`Cycle runic preview display (current: ${display})`}
        onClick={() => setDisplay(DISPLAYS[display].next)}
      >
        {DISPLAYS[display].label}
      </Button>
    </div>
  );
}
