import type { CSSProperties } from "react";
import { Icon } from "./icon.tsx";

export interface ThemeTileProps {
  name: string;
  /** What is read out in place of the name, which does not say whether the theme is light or dark. */
  label?: string | undefined;
  /** The built-in theme that paints the small window. */
  base: { slug: string; mode: string };
  /** The colours that a custom theme lays over its base, as style variables. */
  colours?: Readonly<Record<string, string>> | undefined;
  chosen: boolean;
  /** Of all tiles in a group the chosen one is reached with Tab, the others with the arrows. */
  reachable?: boolean | undefined;
  onChoose: () => void;
  "data-testid"?: string | undefined;
}

/** A theme as a small window painted in it. Stands in an element with the role "radiogroup". */
export function ThemeTile(props: ThemeTileProps) {
  const { name, label, base, colours, chosen, reachable = chosen, onChoose, "data-testid": testId } = props;
  return (
    <button
      type="button"
      role="radio"
      aria-label={label}
      aria-checked={chosen}
      tabIndex={reachable ? 0 : -1}
      className="hvk-tile"
      data-testid={testId}
      onClick={onChoose}
    >
      <span
        aria-hidden
        className="hvk-tile__window"
        data-theme={base.slug}
        data-theme-mode={base.mode}
        style={colours as CSSProperties}
      >
        <span className="hvk-tile__strip" />
        <span className="hvk-tile__surface">
          <i />
          <i />
          <b />
          <b />
          <b />
        </span>
      </span>
      <span className="hvk-tile__name">
        <span className="hvk-clip">{name}</span>
        {chosen && <Icon name="check" />}
      </span>
    </button>
  );
}
