import { SCRIPT_ELEMENT_TYPES, type ScriptElement } from "./elements.ts";

/** The same numbers for the same seed, so that a failure can be had again. */
export function randomNumbers(seed: number): (below: number) => number {
  let state = seed;
  return (below) => {
    state = (Math.imul(state, 1_664_525) + 1_013_904_223) >>> 0;
    return Math.floor((state / 2 ** 32) * below);
  };
}

const AWKWARD = [
  "INT. HALL",
  "ext house",
  "CUT TO:",
  "Title:",
  "Note: so",
  "SAM",
  "ЖЕНЯ",
  "(beat)",
  "(",
  ")",
  "!",
  "@",
  ".",
  "..",
  ">",
  "<",
  "^",
  "*",
  "[[odo-pell]]",
  "[[odo|him]]",
  "[[ ]]",
  "\n",
  "\n\n",
  "\n \n",
  " ",
  "  ",
  "\t",
  "word",
];

/** Elements whose texts look like other elements, as no careful writer would type them. */
export function awkwardElements(random: (below: number) => number, count: number): ScriptElement[] {
  const piece = () =>
    random(12) === 0 ? "the tide comes in ".repeat(random(30)) : AWKWARD[random(AWKWARD.length)];
  return Array.from({ length: count }, () => ({
    type: SCRIPT_ELEMENT_TYPES[random(SCRIPT_ELEMENT_TYPES.length)]!,
    text: Array.from({ length: random(5) }, piece).join(""),
  }));
}
