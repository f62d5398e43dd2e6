import { counted } from "../../../../common/display-words.ts";
import { messageOf } from "../../../../common/unknown-values.ts";
/**
 * The small formula language of class stats: "10 + stat.strength * class_level". Every error is a short phrase that is
 * shown after the stat's label.
 */

export class StatFormulaError extends Error {
  /** The character offset in the formula where the problem was found. */
  readonly pos: number;

  constructor(message: string, pos: number) {
    super(message);
    this.name = "StatFormulaError";
    this.pos = pos;
  }
}

export type StatFormulaToken =
  | { kind: "num"; value: number; pos: number }
  | { kind: "name"; value: string; pos: number }
  | { kind: "op"; value: Operator | "(" | ")" | ","; pos: number }
  | { kind: "end"; pos: number };

type Operator = "+" | "-" | "*" | "/";

export type StatFormulaNode =
  | { kind: "num"; value: number }
  | { kind: "ref"; name: string }
  | { kind: "neg"; arg: StatFormulaNode }
  | { kind: "bin"; op: Operator; left: StatFormulaNode; right: StatFormulaNode }
  | { kind: "call"; fn: string; args: StatFormulaNode[] };

export interface StatFormulaContext {
  /** Values by stat key; null while a stat has none. */
  stats: Readonly<Record<string, unknown>>;
  /** The level of the class that owns the stat. */
  class_level: number;
  /** The character's level over all classes. */
  total_level: number;
}

interface StatFunction {
  least: number;
  greatest: number;
  run: (...values: number[]) => number;
}

const FUNCTIONS: ReadonlyMap<string, StatFunction> = new Map([
  ["min", { least: 1, greatest: Infinity, run: Math.min }],
  ["max", { least: 1, greatest: Infinity, run: Math.max }],
  ["floor", { least: 1, greatest: 1, run: Math.floor }],
  ["ceil", { least: 1, greatest: 1, run: Math.ceil }],
  ["round", { least: 1, greatest: 1, run: Math.round }],
  ["abs", { least: 1, greatest: 1, run: Math.abs }],
]);

const NUMBER = /\d+(?:\.\d+)?|\.\d+/y;
const NAME = /[\p{L}_][\p{L}\d_]*(?:\.[\p{L}_][\p{L}\d_]*)?/uy;
const OPERATORS: ReadonlyMap<string, Operator | "(" | ")" | ","> = new Map([
  ["+", "+"],
  ["-", "-"],
  ["−", "-"],
  ["*", "*"],
  ["×", "*"],
  ["/", "/"],
  ["÷", "/"],
  ["(", "("],
  [")", ")"],
  [",", ","],
]);

export function tokenizeStatFormula(text: string): StatFormulaToken[] {
  const tokens: StatFormulaToken[] = [];
  const match = (pattern: RegExp, at: number) => {
    pattern.lastIndex = at;
    return pattern.exec(text)?.[0];
  };
  let pos = 0;
  while (pos < text.length) {
    const character = String.fromCodePoint(text.codePointAt(pos)!);
    const number = match(NUMBER, pos);
    const name = match(NAME, pos);
    const operator = OPERATORS.get(character);
    if (number !== undefined) tokens.push({ kind: "num", value: Number(number), pos });
    else if (name !== undefined) tokens.push({ kind: "name", value: name, pos });
    else if (operator !== undefined) tokens.push({ kind: "op", value: operator, pos });
    else if (character.trim() !== "") throw new StatFormulaError(`unexpected “${character}”`, pos);
    pos += (number ?? name ?? character).length;
  }
  tokens.push({ kind: "end", pos: text.length });
  return tokens;
}

export function parseStatFormula(text: string): StatFormulaNode {
  const tokens = tokenizeStatFormula(text);
  if (text.trim() === "") throw new StatFormulaError("the formula is empty", 0);
  let at = 0;

  const peek = (): StatFormulaToken => tokens[at]!;
  const take = (...operators: string[]): string | null => {
    const token = peek();
    if (token.kind !== "op" || !operators.includes(token.value)) return null;
    at += 1;
    return token.value;
  };
  const closeBracket = (): void => {
    if (!take(")")) throw new StatFormulaError("a bracket is not closed", peek().pos);
  };

  function leftToRight(term: () => StatFormulaNode, operators: Operator[]): StatFormulaNode {
    let left = term();
    for (let op = take(...operators); op !== null; op = take(...operators)) {
      left = { kind: "bin", op: op as Operator, left, right: term() };
    }
    return left;
  }
  const sum = (): StatFormulaNode => leftToRight(product, ["+", "-"]);
  const product = (): StatFormulaNode => leftToRight(signed, ["*", "/"]);

  function signed(): StatFormulaNode {
    if (take("-")) return { kind: "neg", arg: signed() };
    if (take("+")) return signed();
    return primary();
  }

  function primary(): StatFormulaNode {
    const token = peek();
    if (take("(")) {
      const inner = sum();
      closeBracket();
      return inner;
    }
    if (token.kind !== "num" && token.kind !== "name") throw unexpected(token);
    at += 1;
    if (token.kind === "num") return { kind: "num", value: token.value };
    return take("(") ? call(token.value, token.pos) : { kind: "ref", name: token.value };
  }

  function call(fn: string, pos: number): StatFormulaNode {
    const known = FUNCTIONS.get(fn);
    if (!known) throw new StatFormulaError(`there is no ${fn}() function`, pos);
    const args: StatFormulaNode[] = [];
    if (!take(")")) {
      do args.push(sum());
      while (take(","));
      closeBracket();
    }
    if (args.length < known.least || args.length > known.greatest) {
      const wanted = known.greatest === Infinity ? "needs at least" : "takes exactly";
      throw new StatFormulaError(`${fn}() ${wanted} ${counted(known.least, "value")}`, pos);
    }
    return { kind: "call", fn, args };
  }

  const formula = sum();
  if (peek().kind !== "end") throw unexpected(peek());
  return formula;
}

function unexpected(token: StatFormulaToken): StatFormulaError {
  const message = token.kind === "end" ? "unexpected end of formula" : `unexpected “${token.value}”`;
  return new StatFormulaError(message, token.pos);
}

/** The formula's value. A formula that has none throws an error whose message is the phrase to show. */
export function evaluateStatFormula(node: StatFormulaNode, context: StatFormulaContext): number {
  switch (node.kind) {
    case "num":
      return node.value;
    case "ref":
      return referencedValue(node.name, context);
    case "neg":
      return -evaluateStatFormula(node.arg, context);
    case "call":
      return FUNCTIONS.get(node.fn)!.run(...node.args.map((arg) => evaluateStatFormula(arg, context)));
    case "bin": {
      const left = evaluateStatFormula(node.left, context);
      const right = evaluateStatFormula(node.right, context);
      if (node.op === "+") return left + right;
      if (node.op === "-") return left - right;
      if (node.op === "*") return left * right;
      if (right === 0) throw new Error("division by zero");
      return left / right;
    }
  }
}

const STAT_PREFIX = "stat.";

function referencedValue(name: string, context: StatFormulaContext): number {
  if (name === "class_level" || name === "total_level") return context[name];
  if (!name.startsWith(STAT_PREFIX)) throw new Error(`nothing here is called ${name}`);
  const key = name.slice(STAT_PREFIX.length);
  if (!Object.hasOwn(context.stats, key)) throw new Error(`no stat is called ${key}`);
  const value = context.stats[key] ?? null;
  if (value === null) throw new Error(`${key} has no value yet`);
  if (typeof value !== "number" || !Number.isFinite(value)) throw new Error(`${key} is not a number`);
  return value;
}

export type StatFormulaResult = { ok: true; value: number } | { ok: false; error: string };

export function runStatFormula(text: string, context: StatFormulaContext): StatFormulaResult {
  const parsed = readFormula(text);
  if (!parsed.node) return { ok: false, error: parsed.error };
  try {
    const value = evaluateStatFormula(parsed.node, context);
    return Number.isFinite(value) ? { ok: true, value } : { ok: false, error: "the result is too large" };
  } catch (error) {
    return { ok: false, error: phraseOf(error) };
  }
}

interface ReadFormula {
  /** Null when the formula cannot be read; `error` then says why. */
  node: StatFormulaNode | null;
  error: string;
  /** The stats it names, each once, in order. */
  refs: readonly string[];
}

// The few formulas of a world are checked anew for every character. Bounded, as an editor passes each half-typed text.
const readFormulas = new Map<string, ReadFormula>();
const MOST_REMEMBERED = 1000;

function readFormula(text: string): ReadFormula {
  let read = readFormulas.get(text);
  if (!read) {
    try {
      const node = parseStatFormula(text);
      read = { node, error: "", refs: [...new Set(statRefsIn(node))] };
    } catch (error) {
      read = { node: null, error: phraseOf(error), refs: [] };
    }
    if (readFormulas.size >= MOST_REMEMBERED) readFormulas.clear();
    readFormulas.set(text, read);
  }
  return read;
}

function phraseOf(error: unknown): string {
  // The engine's own error when a formula is nested deeper than the stack goes.
  return error instanceof RangeError ? "the formula is too long" : messageOf(error);
}

function statRefsIn(node: StatFormulaNode): string[] {
  switch (node.kind) {
    case "num":
      return [];
    case "ref":
      return node.name.startsWith(STAT_PREFIX) ? [node.name.slice(STAT_PREFIX.length)] : [];
    case "neg":
      return statRefsIn(node.arg);
    case "bin":
      return [...statRefsIn(node.left), ...statRefsIn(node.right)];
    case "call":
      return node.args.flatMap(statRefsIn);
  }
}

/** The keys of the stats a formula names; none when it cannot be read. */
export function statFormulaRefs(text: string): readonly string[] {
  return readFormula(text).refs;
}

/** A stat definition as the check sees it. */
export interface StatFormulaDef {
  key: string;
  mode: "calculated" | "manual";
  formula?: string | undefined;
  /** Whether the stat holds a number. */
  numeric: boolean;
}

export interface StatFormulaCheck {
  ok: boolean;
  syntax: string | null;
  /** Named stats that do not exist. */
  missing: string[];
  nonNumeric: string[];
  /** The path of stats that leads back to one already on it, which is named again at the end. */
  cycle: string[] | null;
}

/** Whether a stat's formula can be trusted among all stats in play. Of several with one key the first counts. */
export function checkStatFormula(
  stat: StatFormulaDef,
  definitions: Iterable<StatFormulaDef>,
): StatFormulaCheck {
  const defs = new Map<string, StatFormulaDef>();
  for (const def of definitions) if (!defs.has(def.key)) defs.set(def.key, def);
  const { node, error, refs } = readFormula(stat.formula ?? "");
  const check = {
    syntax: node ? null : error,
    missing: refs.filter((key) => !defs.has(key)),
    nonNumeric: refs.filter((key) => defs.get(key)?.numeric === false),
    cycle: findCycle(stat, defs),
  };
  const ok = !check.syntax && check.missing.length === 0 && check.nonNumeric.length === 0 && !check.cycle;
  return { ok, ...check };
}

function findCycle(stat: StatFormulaDef, defs: ReadonlyMap<string, StatFormulaDef>): string[] | null {
  const path: string[] = [];
  const cleared = new Set<string>();

  function walk(key: string): string[] | null {
    if (path.includes(key)) return [...path.slice(path.indexOf(key)), key];
    const def = key === stat.key ? stat : defs.get(key);
    if (def?.mode !== "calculated" || cleared.has(key)) return null;
    path.push(key);
    for (const ref of statFormulaRefs(def.formula ?? "")) {
      const cycle = walk(ref);
      if (cycle) return cycle;
    }
    path.pop();
    cleared.add(key);
    return null;
  }
  return walk(stat.key);
}

/** One line that says what is wrong with a formula; empty when the check found nothing. */
export function statFormulaProblem(check: StatFormulaCheck): string {
  return [
    ...(check.syntax === null ? [] : [check.syntax]),
    ...check.missing.map((key) => `no stat is called ${key}`),
    ...check.nonNumeric.map((key) => `${key} is not a number`),
    ...(check.cycle ? [`the formula depends on itself: ${check.cycle.join(" → ")}`] : []),
  ].join("; ");
}

/** A calculated value as it is kept and shown: two decimals, a half rounded upwards. */
export function roundStatValue(value: number): number {
  const hundredths = Math.round(value * 100);
  // Adding 0 turns −0 into 0.
  return Number.isFinite(hundredths) ? hundredths / 100 + 0 : value;
}
