/*
 * Matches the columns of a table to an entry type by comparing names, without regard to what the
 * cells hold.
 */
import { messageOfCall } from "../broker-passages.ts";
import type { PlainAnswer } from "../broker.ts";

/** Takes the type that has the most fields called as a column is, and the first column for the name. */
const mapColumns: PlainAnswer = (call) => {
  const [head = "", ...types] = messageOfCall(call).split(/^- id: /m);
  const columns = [...head.matchAll(/^ {2}\d+\. (.+)$/gm)].map(([, name = ""]) => name);
  const [best] = types
    .map((lines) => ({
      type: lines.split("\n", 1)[0],
      pairs: [...lines.matchAll(/^ {4}- id: (\S+) {2}\((.+), \w+\)$/gm)].flatMap(([, id = "", name = ""]) => {
        // Capitals in the column do not matter: "Home Town" fits a field named "Home town".
        const column = columns.find((one) => [id, name.toLowerCase()].includes(one.toLowerCase()));
        return column === undefined ? [] : [[id, column] as const];
      }),
    }))
    .sort((one, other) => other.pairs.length - one.pairs.length);
  // The sort is stable, so on a tie the type listed first wins, even when no field matched.
  return {
    type: best?.type ?? null,
    nameColumn: columns[0] ?? null,
    fieldColumns: Object.fromEntries(best?.pairs ?? []),
    reasoning: "This type has the most fields that are called as the columns are.",
  };
};

export default mapColumns;
