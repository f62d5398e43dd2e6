/*
 * Pins down how stat formulas are parsed, evaluated, checked against other stats and rounded.
 * Evaluation cases share one context and expect a result object even on failure, while the parser
 * throws errors carrying a message and a position. The check takes an edited definition with the
 * existing ones, and its result is turned into readable text.
 */
import { expect, test } from "vitest";
import {
  checkStatFormula,
  parseStatFormula,
  roundStatValue,
  runStatFormula,
  statFormulaProblem,
} from "./stat-formulas.ts";
import type { StatFormulaDef } from "./stat-formulas.ts";

/**
 * The null and the text are there for the failure cases; the expected results depend on the
 * numbers.
 */
const CONTEXT = { stats: { a: 5, empty: null, word: "x" }, class_level: 3, total_level: 8 };

test("formulas come to their value", () => {
  // Division groups from the left: 20 / 2 / 5 is 10 / 5 = 2, not 50. In the last case, max(1, 2,
  // 4) + 3 gives 7.
  const cases: [string, number][] = [
    ["2 + 3 * 4 - 1", 13],
    ["20 / 2 / 5", 2],
    ["2 − 1", 1],
    ["2 × 6 ÷ 4", 3],
    ["-2 * 3", -6],
    ["2 * -3 - -+1", -5],
    ["(stat.a + .5) * class_level", 16.5],
    ["max(1, floor(total_level / 3), abs(-4)) + round(2.5)", 7],
  ];
  for (const [formula, value] of cases) {
    // Pairing the formula with its result makes a failed assertion name the case.
    expect([formula, runStatFormula(formula, CONTEXT)]).toEqual([formula, { ok: true, value }]);
  }
});

test("a formula that cannot be read says what is wrong, and where", () => {
  // Positions count from zero, and an unexpected end points just past the text. An unknown
  // function is reported before its unfinished arguments.
  const cases: [string, string, number][] = [
    ["  ", "the formula is empty", 0],
    ["2 $ 3", "unexpected “$”", 2],
    ["$", "unexpected “$”", 0],
    ["1.2.3", "unexpected “0.3”", 3],
    ["stat.a.b", "unexpected “.”", 6],
    ["(stat.a + 1", "a bracket is not closed", 11],
    ["1 +", "unexpected end of formula", 3],
    ["1 + )", "unexpected “)”", 4],
    ["1 2", "unexpected “2”", 2],
    ["foo(1 +", "there is no foo() function", 0],
    ["constructor(1)", "there is no constructor() function", 0],
    ["1 + max()", "max() needs at least 1 value", 4],
    ["floor(1, 2)", "floor() takes exactly 1 value", 0],
  ];
  // A formula that parses is returned, so a missing error fails the match.
  const errorOf = (formula: string): unknown => {
    try {
      return parseStatFormula(formula);
    } catch (error) {
      return error;
    }
  };
  for (const [formula, message, pos] of cases) expect(errorOf(formula)).toMatchObject({ message, pos });
});

test("a formula without a value says why, and never throws", () => {
  // The long number is 1e308, still finite until multiplied by 10.
  const cases: [string, string][] = [
    ["10 / (stat.a - stat.a)", "division by zero"],
    ["stat.empty", "empty has no value yet"],
    ["stat.word", "word is not a number"],
    ["stat.toString", "no stat is called toString"],
    ["level", "nothing here is called level"],
    [`1${"0".repeat(308)} * 10`, "the result is too large"],
    ["(".repeat(100_000), "the formula is too long"],
  ];
  for (const [formula, error] of cases) {
    expect(runStatFormula(formula, CONTEXT)).toEqual({ ok: false, error });
  }
});

const calculated = (key: string, formula: string): StatFormulaDef => ({
  key,
  mode: "calculated",
  formula,
  numeric: true,
});

test("the check finds unknown stats, stats that are no numbers, and formulas that need themselves", () => {
  const defs: StatFormulaDef[] = [
    calculated("b", "stat.a"),
    { key: "motto", mode: "manual", numeric: false },
    { key: "m", mode: "manual", formula: "stat.a", numeric: true },
  ];
  // No cycle through m: it is manual, so its formula, which names a, is not followed.
  expect(checkStatFormula(calculated("a", "stat.m + 1"), defs)).toMatchObject({ ok: true, cycle: null });
  // The formula being edited counts, not the one that is still defined.
  const edited = checkStatFormula(calculated("a", "stat.b"), [...defs, calculated("a", "1")]);
  expect(edited).toMatchObject({ ok: false, cycle: ["a", "b", "a"] });
  expect(checkStatFormula(calculated("b", "stat.b"), defs).cycle).toEqual(["b", "b"]);

  // x occurs twice but is reported once.
  const broken = checkStatFormula(calculated("c", "stat.x + stat.motto + stat.x"), defs);
  expect(broken).toEqual({ ok: false, syntax: null, missing: ["x"], nonNumeric: ["motto"], cycle: null });
  expect(statFormulaProblem(broken)).toBe("no stat is called x; motto is not a number");
});

test("values are kept to two decimals, with halves rounded upwards", () => {
  // Halves go towards positive infinity, so -0.125 becomes -0.12. Scaling 1e307 by 100 would
  // overflow, yet it must come back unchanged.
  expect([1 / 3, -0.125, 0.125, 1e307].map(roundStatValue)).toEqual([0.33, -0.12, 0.13, 1e307]);
  // Object.is tells 0 from -0, which === does not.
  expect(Object.is(roundStatValue(-0.001), 0)).toBe(true);
});
