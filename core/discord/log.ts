/** Lines hold fixed words and codes only: never a token, an id, a name or a text that the bridge program chose. */
export type Log = (line: string) => void;

export const logAs =
  (label: string, level: "log" | "warn" = "log"): Log =>
  (line) =>
    console[level](`[halvek] ${label}: ${line}`);
