/*
 * Draws the banner of an entry type as a background that screen readers skip, or nothing when the
 * key has no plate.
 */
import { entryTypePlatePath } from "./brand-art.ts";

export interface BrandPlateProps {
  plateKey: string;
  /**
   * A number counts as pixels, a string is taken as a CSS height.
   */
  height?: number | string | undefined;
  className?: string | undefined;
  /** Tints the picture to the theme. */
  applyFilter?: boolean | undefined;
  "data-testid"?: string | undefined;
}

export function BrandPlate(props: BrandPlateProps) {
  const {
    plateKey,
    height = 200,
    className,
    applyFilter = true,
    "data-testid": testId = "brand-plate",
  } = props;
  const picture = entryTypePlatePath(plateKey);
  // Keys listed with null, such as `class`, and keys not listed at all both end here.
  if (!picture) return null;
  return (
    <div
      aria-hidden
      className={className}
      data-testid={testId}
      data-brand-plate-key={plateKey}
      style={{
        height,
        background: `url("${picture}") center / cover no-repeat`,
        filter: applyFilter ? "var(--brand-plate-filter)" : "none",
      }}
    />
  );
}
