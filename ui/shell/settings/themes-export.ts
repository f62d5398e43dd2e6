import { slugify } from "../../../common/new-ids.ts";
import type { CustomTheme } from "../../../common/themes.ts";
import { themeFileText } from "./themes.ts";

/** Hands the theme's file to the browser, which puts it where its downloads go. */
export function exportTheme(theme: CustomTheme): void {
  const address = URL.createObjectURL(new Blob([themeFileText(theme)], { type: "application/json" }));
  const link = document.createElement("a");
  link.href = address;
  link.download = `${slugify(theme.name) || "theme"}.tavro-theme.json`;
  link.click();
  // The browser reads it after this call.
  setTimeout(() => URL.revokeObjectURL(address), 10_000);
}
