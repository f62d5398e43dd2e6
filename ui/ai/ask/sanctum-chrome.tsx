/*
 * Draws the frame around the assistant's screen and the waveform of a dictated question. The frame
 * picks a desktop or mobile layout from the window's width and takes its colours from the selected
 * theme, with its children above the decorative layers. The waveform keeps no state: it turns the
 * samples and the level it is given into one line.
 */
import type { ReactNode } from "react";

import { useSettingsStore } from "../../store/settings-store.ts";
import { sanctumAttributes } from "../../widgets/sanctum-theme.ts";
import { useMediaQuery } from "./use-media-query.ts";

/** Below this the composer moves under the thread, and there is no stage. */
export const useIsLargeWindow = (): boolean => useMediaQuery("(min-width: 1024px)");

/** The room in which one asks. It is dark in a light theme too. */
export function SanctumChrome({ children }: { children: ReactNode }) {
  const isLarge = useIsLargeWindow();
  // A custom theme is stored as "custom:" and its id, and counts here as the theme it is based on.
  // When no custom theme matches, the selected value itself is passed on.
  const theme = useSettingsStore(
    ({ accessibility: { theme: selected }, customThemes }) =>
      customThemes.find(({ id }) => selected === `custom:${id}`)?.base ?? selected,
  );
  return (
    <div
      className="hvk-sanctum hvk-ask"
      {...sanctumAttributes(theme)}
      data-sanctum-viewport={isLarge ? "desktop" : "mobile"}
      data-testid="sanctum-chrome"
    >
      <div className="hvk-ask__air" aria-hidden="true" data-testid="sanctum-atmosphere" />
      <div className="hvk-ask__rays" aria-hidden="true" />
      <div className="hvk-ask__grain" aria-hidden="true" />
      {!isLarge && <div className="hvk-ask__fade" aria-hidden="true" data-testid="sanctum-mobile-fade" />}
      {children}
    </div>
  );
}

const WAVE = { width: 240, height: 24 };

/** The microphone while a question is dictated. */
export function SanctumWaveform({ samples, level }: { samples: readonly number[]; level: number }) {
  const points = samples.map((sample, place) => {
    // The divisor is at least 1, so a single sample lands at 0 instead of dividing by zero.
    const x = (place / Math.max(samples.length - 1, 1)) * WAVE.width;
    // A sample of 0.5 lies on the middle line at 12. A sample of 1 rises to 1.2 and one of 0 sinks
    // to 22.8, which leaves a margin at both edges.
    const y = WAVE.height / 2 - (sample - 0.5) * 0.9 * WAVE.height;
    return `${x.toFixed(1)},${y.toFixed(1)}`;
  });
  // Silence still shows the line at 0.35 opacity, a level of 1 gives 0.9, and louder ones stop at
  // 1.
  return (
    <svg
      className="ask-waveform"
      viewBox={`0 0 ${WAVE.width} ${WAVE.height}`}
      preserveAspectRatio="none"
      aria-hidden="true"
      data-testid="sanctum-waveform"
    >
      <polyline points={points.join(" ")} opacity={Math.min(1, 0.35 + 0.55 * level)} />
    </svg>
  );
}
