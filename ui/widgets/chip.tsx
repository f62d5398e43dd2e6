/*
 * Draws a small label in one of two forms. A plain chip passes its tone on as a data attribute,
 * while an entry type chip takes its colours from the caller as inline styles and may show a dot
 * and a glyph before its words.
 */
import type { ReactNode } from "react";
import { classNames } from "./class-names.ts";

export type ChipTone = "neutral" | "info" | "warn" | "danger" | "ok";

interface Common {
  title?: string | undefined;
  className?: string | undefined;
  children: ReactNode;
  "data-testid"?: string | undefined;
}

/**
 * `variant` tells the two forms apart, so the compiler refuses a tone on an entry type chip and
 * demands `accentColor` there.
 */
export type ChipProps = Common &
  (
    | { variant?: undefined; tone?: ChipTone | undefined }
    | {
        variant: "entry-type";
        /** The ground, usually `entryTypeColor(type).accent`. */
        accentColor: string;
        textColor?: string | undefined;
        glyph?: ReactNode;
        dotColor?: string | undefined;
      }
  );

/** A small label that names a state or an entry type. Never pressed. */
export function Chip(props: ChipProps) {
  const { title, className, children, "data-testid": testId } = props;
  const common = { title, "data-testid": testId };
  if (props.variant !== "entry-type") {
    // Neutral is the default and leaves `data-tone` out altogether.
    const { tone = "neutral" } = props;
    return (
      <span
        {...common}
        className={classNames("hvk-chip", className)}
        data-tone={tone === "neutral" ? undefined : tone}
      >
        {children}
      </span>
    );
  }
  const { accentColor, textColor = "var(--fg-on-entry)", glyph, dotColor } = props;
  return (
    <span
      {...common}
      className={classNames("hvk-chip", className)}
      style={{ background: accentColor, color: textColor }}
    >
      {dotColor && <span className="hvk-dot" style={{ background: dotColor }} />}
      {glyph}
      {children}
    </span>
  );
}
