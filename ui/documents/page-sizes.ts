/**
 * Holds the two page formats and their picker choices, and reads a stored value so that anything
 * but "a4", null included, becomes "letter".
 */
export type PageSize = "letter" | "a4";

/** Width and height in inches. */
export const PAGE_SIZES: Readonly<Record<PageSize, { label: string; width: number; height: number }>> = {
  letter: { label: "US Letter", width: 8.5, height: 11 },
  a4: { label: "A4", width: 8.2677, height: 11.6929 },
};

export const PAGE_SIZE_CHOICES = (["letter", "a4"] as const).map((value) => ({
  value,
  label: PAGE_SIZES[value].label,
}));

export function pageSizeOf(stored: unknown): PageSize {
  return stored === "a4" ? "a4" : "letter";
}
