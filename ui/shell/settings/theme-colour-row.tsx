/*
 * Draws one colour of a theme as a picker, an opacity slider where the token has alpha, and a text
 * box. The shown colour comes from the parent, and changes go back through onChange; the row
 * itself holds just the text being typed. Picker and slider each replace their part of the colour
 * and keep the other.
 */
import { useState } from "react";

import { IconButton } from "../../widgets/icon-button.tsx";
import { Range } from "../../widgets/range.tsx";
import { TextInput } from "../../widgets/text-input.tsx";
import { readTypedColour } from "./page-colours.ts";
import type { ThemeToken } from "./themes-tokens.ts";
import { normaliseColour } from "../../../common/themes.ts";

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
  // Undefined means nobody is typing, and the box shows the page's colour.
  const [typed, setTyped] = useState<string>();
  const { label, id } = token;
  // "#33669980" gives "#336699" and "80"; six digits alone count as "ff", fully solid.
  const [solid, opacity] = [colour.slice(0, 7), colour.slice(7) || "ff"];
  // Tokens without alpha never get the opacity digits.
  const keep = (next: string, nextOpacity: string) =>
    onChange(token.alpha ? (normaliseColour(next + nextOpacity) ?? next) : next);
  const take = (text: string) => {
    const read = readTypedColour(text);
    // Unreadable text and an unchanged colour report nothing, so leaving the box does not make the
    // colour the theme's own.
    if (read && read !== colour) onChange(token.alpha ? read : read.slice(0, 7));
  };
  // Clearing the text brings back the page's colour, also after text that could not be read.
  const finish = () => {
    if (typed !== undefined) take(typed);
    setTyped(undefined);
  };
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
        aria-invalid={typed !== undefined && !readTypedColour(typed) ? true : undefined}
        spellCheck={false}
        value={typed ?? colour}
        onChange={(text) => {
          setTyped(text);
          // Shorter texts are colours too, but also the beginnings of others.
          if (/^\s*#?[\da-f]{6}\s*$/i.test(text)) take(text);
        }}
        onBlur={finish}
        onKeyDown={({ key }) => key === "Enter" && finish()}
      />
      {isOwn ? (
        <IconButton small icon="undo-2" label={`Back to the colour of ${baseName}`} onClick={onClear} />
      ) : (
        <span />
      )}
    </div>
  );
}

/**
 * 50 percent is 127.5, which rounds to 128 and gives "80". Without the padding, 5 would be one
 * digit and spoil the colour.
 */
const hexByte = (value: number): string => Math.round(value).toString(16).padStart(2, "0");
