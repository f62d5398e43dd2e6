/*
 * Draws a faction's crest as a square, either from a picture or as a coloured field with a sign on
 * it. Without a crest it draws nothing.
 */
import { useState, type ReactNode } from "react";

export type Crest =
  | { kind: "picture"; src: string; title?: string }
  | { kind: "field"; background: string; title?: string };

export interface FactionCrestProps {
  crest: Crest | null;
  /** Drawn when the picture does not load. */
  fallback?: ReactNode;
  size: number;
}

export function FactionCrest({ crest, fallback = null, size }: FactionCrestProps) {
  // The address that failed, so that a crest with another address gets its own try.
  const [broken, setBroken] = useState<string | null>(null);
  if (!crest) return null;
  const square = { width: size, height: size };
  if (crest.kind === "picture") {
    if (crest.src === broken) return fallback;
    return (
      <img
        className="faction-crest"
        src={crest.src}
        alt="Faction crest"
        title={crest.title}
        style={square}
        onError={() => setBroken(crest.src)}
      />
    );
  }
  // The sign grows with the field: a size of 50 gives it 20 pixels.
  const field = { ...square, background: crest.background, fontSize: size * 0.4 };
  return (
    <span className="faction-crest" title={crest.title} style={field} aria-hidden>
      ⚔
    </span>
  );
}
