/** Programs that we did not write, with which our exports are read back. `npm test` brings them. */
import { execFileSync, spawnSync } from "node:child_process";

type Reader = "pdfinfo" | "pdffonts" | "pdftotext" | "unzip" | "xmllint";

/** On a developer's own machine the package manager may not be ours to use. In CI a missing reader fails the test. */
export const LACKS_READERS =
  !process.env["CI"] &&
  ["pdftotext", "unzip", "xmllint"].some((reader) => spawnSync(reader, ["-v"]).error !== undefined);

/** What the reader printed. It throws when the reader refuses the file. */
export function readWith(reader: Reader, args: readonly string[], input?: string): string {
  return execFileSync(reader, args, {
    encoding: "utf8",
    maxBuffer: 64 * 1024 * 1024,
    stdio: "pipe",
    ...(input !== undefined && { input }),
  });
}

export const xpathIn = (xml: string, path: string): string =>
  readWith("xmllint", ["--xpath", path, "-"], xml).trimEnd();
