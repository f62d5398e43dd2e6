import { expect, test } from "vitest";

import type { LoadedEntry } from "../../store/loaded-entry.ts";
import { markdownLineToPlainText } from "./beat-preview.ts";
import { commitBeat, idForBeat, type BeatCommit, type LinkRow } from "./commit-beat.ts";
import {
  changeBeat,
  deleteBeat,
  freeBeatId,
  labelLine,
  moveBeats,
  openPlanner,
  setBeatText,
  storePlanner,
  type Planner,
} from "./planner-edits.ts";
import { setRemovedSecrets } from "../../store/rules/visible-entries.ts";
import { plannerStats } from "./planner-stats.ts";

const beat = (id: string, data: object = {}) => ({ id, position: { x: 0, y: 0 }, data });
/**
 * The id is both ends run together, so a line from "a" to "b" is "ab". Ends with spaces can thus
 * give the same id twice, which one test below relies on.
 */
const line = (source: string, target: string) => ({ id: source + target, source, target });
/**
 * The planner from before is needed for storing as well, since storePlanner takes both and works
 * out the result from the two.
 */
function edited(graph: unknown, body: string, change: (planner: Planner) => Planner) {
  const before = openPlanner(graph, body);
  return storePlanner(before, change(before));
}

test("an edit keeps other keys, broken parts and an odd body", () => {
  const graph = {
    zoom: 2,
    nodes: [{ ...beat("a", { title: "A", note: "old", mood: "grim" }), colour: 1 }, beat("b"), "stray"],
    edges: [{ ...line("a", "b"), weight: 3 }, line("a", "beat-4")],
  };
  const body = "\n\n<!-- beat: a -->\n\n\nText.";
  // Only the touched beat is rewritten: it gains a type, its x of 1.4 is rounded to 1, and its
  // emptied note disappears. Beat "b", the stray node and both lines must come back as they were.
  const after = edited(graph, body, (planner) =>
    moveBeats(changeBeat(planner, "a", { note: "" }), new Map([["a", { x: 1.4, y: 2 }]])),
  );
  const moved = { id: "a", type: "narrative-beat", position: { x: 1, y: 2 }, colour: 1 };
  expect(after.graph).toEqual({
    ...graph,
    nodes: [{ ...moved, data: { title: "A", mood: "grim" } }, beat("b"), "stray"],
  });
  expect(after.body).toBe(body);
  // No beat is called "beat-4", but a broken line still points to that id. A new beat that took it
  // would become the end of that line.
  expect(freeBeatId(openPlanner(graph, body))).not.toBe("beat-4");
});

test("a deleted beat takes its text and its lines, and no others", () => {
  const graph = { nodes: [beat("a"), beat("b"), beat("c")], edges: [line("a", "b"), line("b", "c")] };
  const after = edited(graph, "<!-- beat: a -->\nOne\n\n<!-- beat: b -->\nTwo\n", (all) =>
    deleteBeat(all, "a"),
  );
  expect(after).toMatchObject({ graph: { edges: [line("b", "c")] }, body: "<!-- beat: b -->\nTwo\n" });
});

test("beats and lines with odd or repeated ids are edited each by itself", () => {
  // Both lines have the id "a bc": the first from "a b" + "c", the second by being given it. The
  // label must land on the first alone.
  const edges = [line("a b", "c"), { ...line("c", "a b"), id: "a bc" }];
  const after = edited({ nodes: [beat("a b"), beat("c")], edges }, "", (planner) =>
    labelLine(setBeatText(planner, "a b", "Words"), "a bc", "if so"),
  );
  // The beat's id is read back from the stored graph, because "a b" may have been replaced by one
  // that the body can hold.
  const { graph, body } = openPlanner(after.graph, after.body);
  expect(body.texts.get(graph.nodes[0]!.id)).toBe("Words");
  expect(graph.edges.map(({ label }) => label)).toEqual(["if so", undefined]);
});

test("the counts: a fork is one branch, a link counts once, and the planner is not its own commit", () => {
  const nodes = [
    beat("a", { title: "The Fall", entry_refs: [" ann ", "[[tom]]"] }),
    beat("b", { title: "Plan" }),
    beat("c"),
    beat("d"),
  ];
  // Three lines leave "a" and one leaves "b", which makes one branch.
  const edges = [line("a", "b"), line("a", "c"), line("a", "d"), line("b", "c")];
  const text = "<!-- beat: a -->\n[[tom|Old Tom]]\n<!-- beat: b -->\n[[tom|Tommy]] [[ann|her]]";
  const { graph, body } = openPlanner({ nodes, edges }, text);
  const entries = ["the-fall", "plan", "ann"].map(
    (id) =>
      ({ type: "event", relativePath: `${id}.md`, entry: { id, name: id.toUpperCase() } }) as LoadedEntry,
  );
  // "tom" is linked from the refs and from two texts but is listed once, under the first display
  // text, as no entry gives him a name. "ann" has an entry, so its name wins over "her".
  expect(plannerStats(graph, body.texts, entries, "plan")).toEqual({
    beats: 4,
    branches: 1,
    committed: 1,
    linked: [
      { id: "tom", label: "Old Tom", exists: false },
      { id: "ann", label: "ANN", exists: true },
    ],
  });
  // One that was hidden when it left the world is not offered as unwritten, which would name it.
  setRemovedSecrets([["tom", "hidden"]]);
  expect(plannerStats(graph, body.texts, entries, "plan", "public").linked[0]).toMatchObject({
    exists: true,
  });
  // The removed secrets are held outside the test, so they are emptied again for the tests that
  // follow.
  setRemovedSecrets([]);
});

test.each([
  ["> > - **Bold** and __bold__", "Bold and bold"],
  ["12) *one* _two_ ~~three~~ `four`", "one two three four"],
  ["[[ann|Ann]] met [[bo]] at [the gate](https://x.test)", "Ann met bo at the gate"],
  ["-5 and a lone * star", "-5 and a lone * star"],
])("%s reads as plain text", (markdown, plain) => {
  expect(markdownLineToPlainText(markdown)).toBe(plain);
});

const row = (linkId: string, id: string): LinkRow => ({
  linkId,
  id,
  name: linkId,
  create: true,
  type: "event",
});
const taken = (id: string) => `A event with the file name "${id}" already exists.`;

// Each row changes one or two fields of a commit that would otherwise pass. In the last one "a"
// clashes with the beat's own entry and "b" with an existing one; of the twins "c" keeps the id
// and only "d" is refused.
test.each<[Partial<BeatCommit>, object]>([
  [{ name: " " }, { name: "Name is required." }],
  [{ id: " " }, { id: "Id is required." }],
  [{ id: "../x" }, { id: expect.stringMatching(/^Use lowercase/) }],
  [{ id: "old" }, { id: taken("old") }],
  [{ rows: [row("a", ""), row("b", " ")] }, { a: "Id is required.", b: "Id is required." }],
  [
    { rows: [row("a", "fall"), row("b", "old"), row("c", "twin"), row("d", "twin")] },
    { a: 'Same as the beat entry (event "fall").', b: taken("old"), d: taken("twin") },
  ],
])("a commit with %j is refused and writes nothing", async (change, expected) => {
  const refusal = await commitBeat(
    { name: "Fall", id: "fall", type: "event", body: "", rows: [], ...change },
    {
      isFree: (_, id) => id !== "old",
      typeName: (type) => type,
      createEntry: () => Promise.reject(new Error("Nothing may be written.")),
    },
  );
  // Refusals of rows come in a map, which is turned into a plain object here; the others are
  // compared as they are.
  expect(refusal?.rows ? Object.fromEntries(refusal.rows) : refusal).toEqual(expected);
});

test("a committed beat takes no links from an entry of another type", () => {
  const town = { type: "place", relativePath: "places/fall.md", entry: { id: "fall", name: "Fall" } };
  // "fall" belongs to a place. An event has to move on to "fall-2", while a place may keep "fall".
  const idFor = (type: string) => idForBeat("Fall", type, [town as LoadedEntry]);
  expect([idFor("event"), idFor("place")]).toEqual(["fall-2", "fall"]);
});
