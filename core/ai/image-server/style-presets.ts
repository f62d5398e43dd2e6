/**
 * Pairs of prompt texts looked up by key: one says what to paint, the other what to keep out.
 */
export interface StylePreset {
  /** The look. */
  positive: string;
  /** What the picture must avoid. */
  negative: string;
}

/**
 * Read-only to the type checker alone; `get` answers undefined for a key that is not here.
 */
export const STYLE_PRESETS: ReadonlyMap<string, StylePreset> = new Map([
  [
    "classical_high_fantasy",
    {
      positive:
        "classical high fantasy illustration, detailed oil painting, dramatic cinematic lighting, fantasy book cover art, epic composition, intricate detail, painterly, masterful brushwork, rich color palette",
      negative:
        "low quality, blurry, deformed, watermark, text, signature, modern, sci-fi, photograph, photorealistic, anime, cartoon, frame, border, vignette",
    },
  ],
]);
