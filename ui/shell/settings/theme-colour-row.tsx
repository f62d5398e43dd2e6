import { useState } from "react";

import { IconButton } from "../../widgets/icon-button.tsx";
import { Range } from "../../widgets/range.tsx";
import { TextInput } from "../../widgets/text-input.tsx";
import type { ThemeToken } from "./themes-tokens.ts";
import { normaliseColour } from "./themes.ts";

export interface ThemeColourRowProps {
  token: ThemeToken;
  /** What the page shows now: #rrggbb, or #rrggbbaa. */
  colour: string;
  baseName: string;
  /** The theme sets this colour itself. */
  isOwn: boolean;
  onChange: (colour: string) => void;
  onClear: () => void;
}

/** One colour: to pick, to type, and to hand back to the theme beneath. */
export function ThemeColourRow(props: ThemeColourRowProps) {
  const { token, colour, baseName, isOwn, onChange, onClear } = props;
  const [typed, setTyped] = useState<string>();
  const { label, id } = token;
  const [solid, opacity] = [colour.slice(0, 7), colour.slice(7) || "ff"];
  const keep = (next: string, nextOpacity: string) =>
    onChange(token.alpha ? (normaliseColour(next + nextOpacity) ?? next) : next);
  return (
    <div id={`theme-colour-${id}`} className="studio__colour">
      <input
        type="color"
        aria-label={label}
        value={solid}
        onChange={(event) => keep(event.target.value, opacity)}
      />
      <span className="hvk-clip" title={label}>
        {label}
      </span>
      {token.alpha && (
        <Range
          label={`${label}: how solid`}
          min={0}
          max={100}
          value={Math.round((Number.parseInt(opacity, 16) / 255) * 100)}
          onChange={(percent) => keep(solid, hexByte((percent / 100) * 255))}
        />
      )}
      <TextInput
        aria-label={`${label}, as text`}
        aria-invalid={typed !== undefined && !normaliseColour(typed) ? true : undefined}
        spellCheck={false}
        maxLength={token.alpha ? 9 : 7}
        value={typed ?? colour}
        onChange={(text) => {
          setTyped(text);
          const read = normaliseColour(text);
          if (read) onChange(token.alpha ? read : read.slice(0, 7));
        }}
        onBlur={() => setTyped(undefined)}
      />
      {isOwn ? (
        <IconButton small icon="undo-2" label={`Back to the colour of ${baseName}`} onClick={onClear} />
      ) : (
        <span />
      )}
    </div>
  );
}

const hexByte = (value: number): string => Math.round(value).toString(16).padStart(2, "0");
