/** Brings an item of this computer's Bin back to whoever kept it. A theme is one record inside the settings file. */
import type { TrashItem, TrashRestoreAnswer } from "../../../common/bin.ts";
import type { CustomTheme } from "../../../common/themes.ts";
import { messageOf } from "../../../common/unknown-values.ts";
import type { DeviceBin } from "./device-bin.ts";

export interface ThemeStore {
  customThemes: () => readonly CustomTheme[];
  /** Answers the themes as they were stored. */
  persistCustomThemes: (themes: unknown) => Promise<CustomTheme[]>;
}

/** The research library lists the row again, around the return of its files. */
type RestoreSource = (
  row: unknown,
  restoreFiles: () => Promise<TrashRestoreAnswer>,
) => Promise<TrashRestoreAnswer>;

export async function restoreDeviceItem(
  bin: DeviceBin,
  itemId: string,
  themes: ThemeStore,
  restoreSource: RestoreSource,
): Promise<TrashRestoreAnswer> {
  const item = (await bin.listDeviceTrash()).find(({ id }) => id === itemId);
  if (!item) return { ok: false, reason: "missing" };
  if (item.kind === "theme") return restoreTheme(bin, item, themes);
  const restoreFiles = () => bin.restoreDeviceTrashItem(itemId);
  const sourceRow = item.extra?.["sourceRow"];
  if (sourceRow === undefined) return restoreFiles();
  return restoreSource(sourceRow, restoreFiles).catch((error: unknown) => ({
    ok: false,
    reason: "refused",
    detail: messageOf(error),
  }));
}

/** The settings get it before the Bin lets go of it, so that a write that fails loses nothing. */
async function restoreTheme(
  bin: DeviceBin,
  item: TrashItem,
  { customThemes, persistCustomThemes }: ThemeStore,
): Promise<TrashRestoreAnswer> {
  const theme = item.extra?.["theme"] as Partial<CustomTheme> | null | undefined;
  if (typeof theme?.id !== "string") return { ok: false, reason: "missing" };
  const isTheme = ({ id }: CustomTheme) => id === theme.id;
  if (customThemes().some(isTheme)) {
    return { ok: false, reason: "conflict", conflicts: [theme.name || theme.id] };
  }
  const stored = await persistCustomThemes([...customThemes(), theme]);
  if (!stored.some(isTheme)) {
    // The settings hold only so many themes.
    const detail = "There is no room for another theme. Delete one first; this one is still in the Bin.";
    return { ok: false, reason: "refused", detail };
  }
  return bin.restoreDeviceTrashItem(item.id);
}
