/*
 * Draws the picture of an entry type in one of two ways: as an img with its own colours and an
 * alternative text, or as a span that uses the picture as a mask, so that only its shape counts.
 * Both carry the same test id and type attribute.
 */
import { classNames } from "./class-names.ts";
import { entryTypeIconPath } from "./brand-art.ts";

export interface BrandIconProps {
  type: string;
  size?: number | undefined;
  alt?: string | undefined;
  className?: string | undefined;
  /** Takes the colour of the text around it, and is then silent. */
  tinted?: boolean | undefined;
  "data-testid"?: string | undefined;
}

export function BrandIcon(props: BrandIconProps) {
  const {
    type,
    size = 24,
    alt = `${type} icon`,
    className,
    tinted,
    "data-testid": testId = "brand-icon",
  } = props;
  const picture = entryTypeIconPath(type);
  const common = { "data-testid": testId, "data-brand-icon-type": type };
  if (!tinted) {
    return (
      <img
        {...common}
        className={className}
        src={picture}
        alt={alt}
        width={size}
        height={size}
        loading="lazy"
        style={{ objectFit: "contain" }}
      />
    );
  }
  // The size becomes rem here, 24 giving 1.5rem, so it follows the root font size; `alt` goes
  // unused.
  return (
    <span
      {...common}
      aria-hidden
      className={classNames("hvk-brand-icon", className)}
      style={{
        width: `${size / 16}rem`,
        height: `${size / 16}rem`,
        mask: `url("${picture}") center / contain no-repeat`,
      }}
    />
  );
}
