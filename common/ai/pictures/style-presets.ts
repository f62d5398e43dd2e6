/** The looks in which picture candidates can be painted, by their ids. */
export interface StylePreset {
  /** The look. */
  positive: string;
  /** What the picture must avoid. */
  negative: string;
}

const STYLE_PRESETS: ReadonlyMap<string, StylePreset> = new Map([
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

export const STYLE_PRESET_IDS: readonly string[] = [...STYLE_PRESETS.keys()];
export const getStylePreset = (id: string): StylePreset | undefined => STYLE_PRESETS.get(id);
