// With anchors, a few lines of YAML can repeat one long text a million times. They read in no time, and fill the memory
// when they are hashed or written out. No export writes anchors, and no hand needs more than this allows.

import { yamlCompat } from "../../../common/yaml.ts";

/** Whether the value, written out in full, would be many times the text that it was read from. */
export function outgrowsItsText(value: unknown, text: string): boolean {
  if (!text.includes("*")) return false;
  let room = 10 * text.length + 10_000;
  const values = [value];
  // The list grows while it is walked.
  for (const part of values) {
    room -= typeof part === "string" ? part.length + 1 : 1;
    if (ArrayBuffer.isView(part)) room -= part.byteLength;
    else if (typeof part === "object" && part !== null) {
      for (const [key, inner] of Object.entries(part)) {
        room -= key.length;
        values.push(inner);
      }
    }
    if (room < 0) return true;
  }
  return false;
}

/** The value of a pack's YAML file. Throws for one that does not parse or outgrows its text. */
export function loadPackYaml(text: string): unknown {
  const value = yamlCompat.load(text);
  if (outgrowsItsText(value, text)) throw new Error("a value repeats itself without end");
  return value;
}
