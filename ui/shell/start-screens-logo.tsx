import { BRAND_LOGOS, logoSetForTheme } from "../widgets/brand-art.ts";
import { classNames } from "../widgets/class-names.ts";
import { useThemeMode } from "./app-appearance.ts";

/** The name on the door: gold on dark themes, ink on light ones. */
export function BrandLockup({ large = false, className }: { large?: boolean; className?: string }) {
  const mode = useThemeMode();
  const width = large ? 280 : 176;
  const height = Math.round(width * 0.318);
  if (mode === "dark") {
    return <img className={className} src={BRAND_LOGOS.lockup} alt="Tavro" width={width} height={height} />;
  }
  const { mark, wordmark } = logoSetForTheme(mode);
  return (
    <span className={classNames("shell-lockup", className)} role="img" aria-label="Tavro">
      <img src={mark} alt="" height={height} />
      <img src={wordmark} alt="" height={Math.round(height * 0.5)} />
    </span>
  );
}
