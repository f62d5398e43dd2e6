import type { LoadedEntry } from "../../store/loaded-entry.ts";

export function SpreadsheetOffer(_props: { entry: LoadedEntry }) {
  return null;
}
