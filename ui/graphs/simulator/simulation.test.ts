/*
 * Plays small hand-made graphs through the simulator and checks what comes out: condition answers,
 * changed values, travel through referenced graphs, refusals, the place shown and typed answers. A
 * test describes its nodes and edges in short form, graphOf builds the graph, and play starts a
 * run on the one called "host" and hands it the choices in order. The tests share one starting
 * state and one context, so they also rely on the functions giving back new states and leaving the
 * given one alone.
 */
import { expect, test, vi } from "vitest";

import type { Variable } from "../../../common/world-settings.ts";
import { salvageEntryGraph } from "../../store/rules/graphs/entry-graph.ts";
import { computeCoverage, playRun, shownPlace, startRun, variableToAsk, type RunWorld } from "./sim-run.ts";
import { applyConsequence, initialSimState, parseTypedInput, readVariable } from "./sim-state.ts";
import { gateHolds } from "./step-simulation.ts";

/**
 * Each entry sets up an edge case. "bags" mixes text with a number, so a comparison that ignores
 * types would show itself. "constructor" has no default, and plain objects inherit a property of
 * that name, so a lookup that goes past own keys would find a function instead of no value.
 */
const VARIABLES: Variable[] = [
  { name: "gold", type: "integer", scope: "global", default: 6 },
  { name: "bags", type: "list", scope: "global", default: ["salt", 2] },
  { name: "constructor", type: "integer", scope: "global" },
  { name: "trust", type: "integer", scope: "per-faction", default: 0 },
];
const context = { variables: new Map(VARIABLES.map((one) => [one.name, one])), subjects: {} };
/**
 * No value is stored here for gold; the 6 that the tests count on comes from the variable's
 * default.
 */
const fresh = initialSimState(undefined);
const compare = (name: string, op: string, literal: unknown) => ({
  op,
  left: { var: name },
  right: { literal },
});
const adjust = (variable: string, op: string, by: number) => ({
  kind: "adjust-variable",
  variable,
  op,
  by: { literal: by },
});

/** A node's id begins with its type. An edge is written `from>to`, or `from/handle>to`. */
function graphOf(nodes: Record<string, object>, edges = "") {
  // One digit at the end is cut off to get the type, so "dialogue-line1" and "dialogue-line2" are
  // both of type "dialogue-line". With two digits, only the last would go, and the type would be
  // wrong.
  return salvageEntryGraph({
    nodes: Object.entries(nodes).map(([id, data]) => ({
      id,
      type: id.replace(/\d$/, ""),
      position: { x: 0, y: 0 },
      data,
    })),
    edges: edges.split(" ").flatMap((edge) => {
      // "choice/pay>end" splits into "choice/pay" and "end", and then into source "choice" and
      // handle "pay". Without a slash the handle stays undefined; a piece without ">" has no
      // target and is dropped, which covers a graph without edges.
      const [from = "", target] = edge.split(">");
      const [source, sourceHandle] = from.split("/");
      return target ? { id: edge, source, sourceHandle, target } : [];
    }),
  }).graph;
}

/**
 * The graphs need a "host" key, because the run starts there. The first playRun gets no choice and
 * goes on until the run stops by itself; each choice then continues from the run before it.
 */
function play(graphs: Record<string, ReturnType<typeof graphOf>>, ...choices: string[]) {
  const world: RunWorld = { ...context, graphs: new Map(Object.entries(graphs)) };
  const first = playRun(startRun("host", initialSimState(undefined, "start")), world);
  return { world, run: choices.reduce((run, choice) => playRun(run, world, choice), first) };
}

// Gold is 6 throughout. Text does not count as a number, so 6 is not below "7" and does differ
// from "6". In the last row the first arm is true, yet the unreadable second arm makes the whole
// answer null.
test.each([
  [compare("gold", ">=", 6), true],
  [compare("gold", "<", "7"), false],
  [compare("gold", "!=", "6"), true],
  [compare("constructor", "<", 1), false],
  [compare("bags", "contains", "salt"), true],
  [compare("bags", "intersection-not-empty", ["2"]), false],
  [compare("gold", "in", [5, 6]), true],
  [{ op: "&&", args: [compare("gold", "==", 6), { op: "!", arg: compare("gold", "==", 6) }] }, false],
  [{ op: "||", args: [compare("gold", "==", 5), compare("gold", "==", 6)] }, true],
  [{ op: "||", args: [compare("gold", "==", 6), { op: "xor" }] }, null],
])("the condition %j comes to %s", (condition, holds) => {
  expect(gateHolds(condition, fresh, context)).toBe(holds);
});

test("a consequence that cannot apply leaves the state as it was", () => {
  const warn = vi.spyOn(console, "warn").mockImplementation(() => {});
  // Three ways to fail: a name that is not declared, a variable with no value to add to, and a
  // per-faction variable while the context names no faction. toBe asks for the very same object,
  // not an equal copy.
  for (const name of ["unknown", "constructor", "trust"])
    expect(applyConsequence(fresh, adjust(name, "+", 1), context)).toBe(fresh);
  warn.mockRestore();
  expect(readVariable("gold", applyConsequence(fresh, adjust("gold", "/", 0), context), context)).toBe(6);
});

test("each faction has a value of its own, and a relationship keeps what a change does not name", () => {
  const about = (faction: string) => ({ ...context, subjects: { faction } });
  const between = { kind: "relationship-mutate", from: "ann", to: "bo" };
  // Guild's trust goes from its default 0 to -2, while crown still reads 0. The adjust adds 3 to
  // the score but does not take over "friend", so the type stays "rival" and the notes survive.
  const state = [
    adjust("trust", "-", 2),
    { ...between, op: "set", type: "rival", notes: "Old debt" },
    { ...between, op: "adjust", type: "friend", score: 3 },
  ].reduce((now, change) => applyConsequence(now, change, about("guild")), fresh);
  expect(["guild", "crown"].map((id) => readVariable("trust", state, about(id)))).toEqual([-2, 0]);
  expect(state.relationships).toEqual({ "ann::bo": { type: "rival", score: 3, notes: "Old debt" } });
  // The changes were folded from the shared state, so a write in place would show here.
  expect(fresh.values.perFaction).toEqual({});
});

const enters = (targetEntry: string) =>
  graphOf(
    { start: {}, "subgraph-reference": { targetEntry }, end: { outcome: "home" } },
    "start>subgraph-reference subgraph-reference>end",
  );

test("a run comes back from a referenced graph, whose nodes do not count as the host's", () => {
  const inner = graphOf(
    {
      start: {},
      choice: { options: [{ id: "pay", consequence: adjust("gold", "-", 5) }] },
      end: { outcome: "inner" },
    },
    "start>choice choice/pay>end",
  );
  const host = enters("inner");
  // The run now waits at the inner choice. Both graphs have nodes called "start" and "end", so
  // counting by id alone would mix them up; of the host's nodes only "end" is left.
  expect(computeCoverage(play({ host, inner }).run, host, "host").unreachedNodes).toMatchObject([
    { id: "end" },
  ]);
  const { run } = play({ host, inner }, "pay");
  expect(run.last).toMatchObject({ kind: "terminal", outcome: "home" });
  expect(run.state).toMatchObject({ frameStack: [], values: { global: { gold: 1 } } });
  // Gold went 6 - 5 = 1. The choice was stepped twice, once to ask and once to answer, but stands
  // in the path once; the two "end" entries are the inner one and then the host's.
  expect(run.state.path).toEqual(["start", "subgraph-reference", "start", "choice", "end", "end"]);
});

// Each row breaks one thing. In the first, inner refers back to host, which is still waiting for
// inner to end.
test.each([
  ["subgraph-cycle-refused", { host: enters("inner"), inner: enters("host") }],
  ["subgraph-not-found", { host: enters("gone") }],
  ["subgraph-has-no-start", { host: enters("inner"), inner: graphOf({ end: {} }) }],
  ["condition-unreadable", { host: graphOf({ start: {}, condition: {} }, "start>condition") }],
  ["no-outgoing-edge", { host: graphOf({ start: {} }) }],
])("a broken graph stops the run with %s", (reason, graphs) => {
  expect(play(graphs).run.last).toMatchObject({ kind: "refused", reason });
});

test("a graph that goes round for ever gives the screen back, and says so", () => {
  const host = graphOf(
    { start: {}, consequence1: {}, consequence2: {} },
    "start>consequence1 consequence1>consequence2 consequence2>consequence1",
  );
  // None of these nodes stops a run, so without a limit inside playRun this call would not return.
  expect(play({ host }).run).toMatchObject({ last: { kind: "advance" }, isCircling: true });
});

test("the person is on the line that they read, not on the next one, and on a choice once they have it", () => {
  const host = graphOf(
    { start: {}, "dialogue-line1": {}, consequence: {}, "dialogue-line2": {}, choice: {} },
    "start>dialogue-line1 dialogue-line1>consequence consequence>dialogue-line2 dialogue-line2>choice",
  );
  const { run, world } = play({ host });
  expect(shownPlace(run, world)).toEqual({ graphId: "host", nodeId: "dialogue-line1" });
  // The second play passes the consequence, says the second line and arrives at the choice, which
  // then is the place shown.
  expect(shownPlace(playRun(run, world), world).nodeId).toBe("choice");
});

test("a line behind a closed gate is not said, and a variable without a value is asked for", () => {
  const host = graphOf(
    {
      start: {},
      "dialogue-line": { condition: compare("gold", ">", 9), consequence: adjust("gold", "*", 2) },
      condition: { condition: compare("constructor", ">", 0) },
    },
    "start>dialogue-line dialogue-line>condition",
  );
  const { run, world } = play({ host });
  expect(run).toMatchObject({ said: null, state: { currentNodeId: "condition" } });
  // Gold is 6, so "more than 9" fails and the line is skipped. Had its consequence run, gold would
  // be stored here as 12.
  expect(run.state.values.global).toEqual({});
  expect(variableToAsk(run, world)?.name).toBe("constructor");
});

// Spaces around a number are ignored, blank list items are dropped, and a blank answer means no
// value instead of an error.
test.each([
  ["integer", " -5 ", { value: -5 }],
  ["integer", "2.5", { message: "Enter a whole number." }],
  ["float", "many", { message: "Enter a number." }],
  ["list", "salt, ,rope,", { value: ["salt", "rope"] }],
  ["boolean", " ", { kind: "unset" }],
] as const)("a typed %s: “%s”", (type, typed, answer) => {
  expect(parseTypedInput({ type }, typed)).toMatchObject(answer);
});
