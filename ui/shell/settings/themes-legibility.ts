/** Finds colours of a theme that are hard to tell apart. */

/** A text, and a ground it stands on, by their token ids. */
const PAIRS = [
  ...["fg-1", "fg-2", "fg-3", "accent", "link", "danger", "warning", "success", "info"].flatMap((text) =>
    ["bg-page", "bg-sunken", "bg-surface", "bg-raised"].map((ground) => [text, ground] as const),
  ),
  ["fg-on-accent", "accent"],
  ["fg-on-danger", "danger-fill"],
  ["selection-fg", "selection-bg"],
] as const;

/** What small text needs to be read without strain. */
const LEAST_CONTRAST = 4.5;

export interface HardToRead {
  text: string;
  /** The ground on which the text is hardest to read. */
  ground: string;
  contrast: number;
}

/** `colours` holds #rrggbb by token id; pairs it does not know are left out. */
export function findHardToRead(colours: Readonly<Record<string, string>>): HardToRead[] {
  const worst = new Map<string, HardToRead>();
  for (const [text, ground] of PAIRS) {
    const [ink, paper] = [colours[text], colours[ground]];
    if (!ink || !paper) continue;
    const contrast = contrastOf(ink, paper);
    if (contrast < Math.min(LEAST_CONTRAST, worst.get(text)?.contrast ?? Infinity)) {
      worst.set(text, { text, ground, contrast });
    }
  }
  return [...worst.values()];
}

export function contrastOf(one: string, other: string): number {
  const [dark = 0, light = 0] = [luminance(one), luminance(other)].sort((a, b) => a - b);
  return (light + 0.05) / (dark + 0.05);
}

function luminance(colour: string): number {
  const [red = 0, green = 0, blue = 0] = [1, 3, 5].map((at) => {
    const share = Number.parseInt(colour.slice(at, at + 2), 16) / 255;
    return share <= 0.04045 ? share / 12.92 : ((share + 0.055) / 1.055) ** 2.4;
  });
  return 0.2126 * red + 0.7152 * green + 0.0722 * blue;
}
