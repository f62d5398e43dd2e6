import type { ClassesDisplay } from "../../../../common/schemas.ts";

/** Which levels of a class a character's page lists. */
export const DISPLAY_LABELS: Readonly<Record<ClassesDisplay, string>> = {
  all: "All levels",
  unlocked: "The levels reached",
  current: "The current level",
  none: "No levels",
};
