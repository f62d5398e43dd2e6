/*
 * Draws a combatant's health in one of two forms, chosen by bar.kind: a bar filled by a fraction,
 * or a row of HEALTH_STEPS empty spans.
 */
import type { CSSProperties } from "react";

import { HEALTH_STEPS, type HealthBar } from "../../../common/campaign/table-words.ts";

/** In the colour of the side that an element around it names. */
export function HealthMeter({ bar }: { bar: HealthBar }) {
  const meter = {
    className: "hvk-health",
    role: "img",
    "aria-label": bar.label,
    "data-testid": `player-fight-${bar.kind}`,
  };
  // The stylesheet reads the fraction from a custom property, which CSSProperties does not know;
  // hence the cast.
  if (bar.kind === "bar") return <span {...meter} style={{ "--health": bar.fraction } as CSSProperties} />;
  return (
    <span {...meter} data-on={bar.on}>
      {Array.from({ length: HEALTH_STEPS }, (_, step) => (
        <span key={step} />
      ))}
    </span>
  );
}
