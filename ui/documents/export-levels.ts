import type { SpoilerThreshold } from "../store/rules/spoilers.ts";

/** How much an export may hold, as it is offered. */
export const EXPORT_LEVELS: readonly { value: SpoilerThreshold; label: string }[] = [
  { value: "public", label: "Only what is public" },
  { value: "teased", label: "Up to teased" },
  { value: "revealed", label: "Up to revealed" },
  { value: "all", label: "Everything, hidden things too" },
];
