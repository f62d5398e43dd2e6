const FENCE = "```";

/**
 * The JSON of a scan's answer: the whole answer, or else the first fenced block, whatever prose stands around it.
 * Throws when neither is JSON.
 */
export function readFencedJson(answer: string): unknown {
  try {
    // First, since evidence may quote a fenced block of the entry.
    return JSON.parse(answer.trim());
  } catch (error) {
    const [, block, after] = answer.split(FENCE, 3);
    if (block === undefined || after === undefined) throw error;
    return JSON.parse(block.replace(/^json/i, "").trim());
  }
}
