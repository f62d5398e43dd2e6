import type { PlainAnswer } from "../broker.ts";

/** Asks for dice whenever somebody tries something, and reads seven or more as a success. */
const referee: PlainAnswer = ({ messages }) => {
  const said = messages.at(-1)?.content ?? "";
  const total = /^The app rolled .*, total (-?\d+)\./s.exec(said)?.[1];
  if (total)
    return Number(total) >= 7 ? "It works, and the way lies open." : "It fails, and someone has heard.";
  const attempt = /\b(?:try|tries|attempt)s? to ([^.\n|\]]+)/i.exec(said)?.[1];
  return attempt
    ? `That could go either way.\n[[roll 2d6 | ${attempt}]]`
    : "No Rule stands against that, so it is done. What next?";
};

export default referee;
