import type { MessageSender } from "../../runtime/index.ts";

/**
 * For an answer that grows with the world. The page gets an ordinary list, but the core never holds it whole: put what
 * this answers into the handler's answer, as all of it or as one field, and do not look into it.
 */
export async function sentInPortions<Item>(
  { sendAhead }: MessageSender,
  portions: AsyncIterable<readonly Item[]>,
): Promise<Item[]> {
  if (sendAhead) return sendAhead(portions);
  // A sender without a window's socket takes the list in one piece.
  const items: Item[] = [];
  for await (const portion of portions) items.push(...portion);
  return items;
}
