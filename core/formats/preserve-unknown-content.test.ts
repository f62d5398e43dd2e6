/*
 * Checks the merge that carries content unknown to a writer from the file on disk into what a save
 * is about to write. A table drives it on plain trees: nodes in the prior but not in the known
 * tree are unknown, and the outcome tells what was grafted or what refuses the save. The later
 * tests go through the YAML and JSON wrappers, which parse, run the same merge and write text, so
 * parse failures, comments and the wrapper key come in there. The last test covers the path
 * listing alone.
 */
import { expect, test } from "vitest";
import {
  contentPaths,
  mergeUnknownContentTrees,
  preserveUnknownContent,
  preserveUnknownContentJson,
} from "./preserve-unknown-content.ts";
import type { ArrayAnchor, AuthorisedDeletion } from "./preserve-unknown-content.ts";

/**
 * Under an editable key a vanished `x` may be a rename, so its unknown content refuses the save
 * unless a deletion names `x`.
 */
const byName: ArrayAnchor = { arrayPath: "items", anchorKey: "name", keyIsStableIdentity: false };
/**
 * Here a vanished value counts as a removal, but only if the known tree held the element.
 */
const byStableId: ArrayAnchor = { arrayPath: "items", anchorKey: "id", keyIsStableIdentity: true };

interface Case {
  prior: unknown;
  /**
   * The prior as the family's own reader and writer would leave it.
   */
  known: unknown;
  candidate: unknown;
  anchors?: ArrayAnchor[];
  /**
   * Matched on list path and anchor value together, so a deletion of `y` does not excuse the loss
   * of `x`.
   */
  deletions?: AuthorisedDeletion[];
  /** The merged tree, or the paths that refuse it. */
  result: { tree: unknown; grafted?: string[] } | string[];
}

// Unknown nodes are handled shallowest first, which decides the paths a case expects. With two
// contents for one place, `items[0].extra` is grafted onto the only `x` left; `items[1].extra`
// then finds that key already grafted, so it alone is listed as unresolved. A key that the
// candidate itself sets is another matter: it wins, and the old value is dropped without a
// refusal.
test.each<[string, Case]>([
  [
    "an unknown key travels whole and stands after the candidate's own keys",
    {
      prior: { later: { list: [1] }, a: 1 },
      known: { a: 1 },
      candidate: { a: 2 },
      result: { tree: { a: 2, later: { list: [1] } }, grafted: ["later", "later.list", "later.list[0]"] },
    },
  ],
  [
    "unknown keys follow their element to its new place",
    {
      prior: { items: [{ name: "x" }, { name: "y", extra: 1 }] },
      known: { items: [{ name: "x" }, { name: "y" }] },
      candidate: { items: [{ name: "y" }, { name: "z" }] },
      anchors: [byName],
      result: { tree: { items: [{ name: "y", extra: 1 }, { name: "z" }] }, grafted: ["items[1].extra"] },
    },
  ],
  [
    "an element gone under an editable key may have been renamed",
    {
      prior: { items: [{ name: "x", extra: { deep: 1 } }] },
      known: { items: [{ name: "x" }] },
      candidate: { items: [] },
      anchors: [byName],
      deletions: [{ arrayPath: "items", anchorValue: "y" }],
      result: ["items[0].extra", "items[0].extra.deep"],
    },
  ],
  [
    "a key without a value holds nothing that would need a place",
    {
      prior: { items: [{ name: "x", empty: null }] },
      known: { items: [{ name: "x" }] },
      candidate: { items: [{ name: "x" }] },
      result: { tree: { items: [{ name: "x" }] } },
    },
  ],
  [
    "an element removed on purpose takes its unknown keys along",
    {
      prior: { items: [{ name: "x", extra: { deep: 1 } }] },
      known: { items: [{ name: "x" }] },
      candidate: { items: [] },
      anchors: [byName],
      deletions: [{ arrayPath: "items", anchorValue: "x" }],
      result: { tree: { items: [] }, grafted: [] },
    },
  ],
  [
    "an element gone under a stable key was removed",
    {
      prior: { items: [{ id: "x", extra: 1 }] },
      known: { items: [{ id: "x" }] },
      candidate: { items: [] },
      anchors: [byStableId],
      result: { tree: { items: [] } },
    },
  ],
  [
    "an element that the reader dropped was never seen, so nobody removed it",
    {
      prior: { items: [{ id: "x" }, { id: "odd", extra: 1 }] },
      known: { items: [{ id: "x" }] },
      candidate: { items: [{ id: "x" }] },
      anchors: [byStableId],
      result: ["items[1]", "items[1].extra", "items[1].id"],
    },
  ],
  [
    "two elements that could own the content",
    {
      prior: { items: [{ name: "x", extra: 1 }] },
      known: { items: [{ name: "x" }] },
      candidate: { items: [{ name: "x" }, { name: "x" }] },
      anchors: [byName],
      result: ["items[0].extra"],
    },
  ],
  [
    "two contents for one place",
    {
      prior: {
        items: [
          { name: "x", extra: 1 },
          { name: "x", extra: 2 },
        ],
      },
      known: { items: [{ name: "x" }, { name: "x" }] },
      candidate: { items: [{ name: "x" }] },
      anchors: [byName],
      result: ["items[1].extra"],
    },
  ],
  [
    "an element of a list that nothing anchors",
    {
      prior: { items: [{ name: "x", extra: 1 }], top: 1 },
      known: { items: [{ name: "x" }] },
      candidate: { items: [{ name: "x" }] },
      result: ["items[0].extra"],
    },
  ],
  [
    "a removed container comes back for what was unknown in it",
    {
      prior: { a: { known: 1, later: 2 } },
      known: { a: { known: 1 } },
      candidate: {},
      result: { tree: { a: { later: 2 } }, grafted: ["a.later"] },
    },
  ],
  [
    "a text where a container was",
    { prior: { a: { later: 2 } }, known: { a: {} }, candidate: { a: "text" }, result: ["a.later"] },
  ],
  [
    "a value that the edit sets wins over an unknown one",
    {
      prior: { type: { old: 1 }, keep: 1 },
      known: {},
      candidate: { type: { mine: 2 } },
      result: { tree: { type: { mine: 2 }, keep: 1 }, grafted: ["keep"] },
    },
  ],
  [
    "keys that look like paths",
    {
      prior: { "a.b": 1, "c[0]": 2, a: { b: 3 }, "": 4, ["__proto__"]: 5 },
      known: { a: { b: 3 } },
      candidate: { a: { b: 3 }, c: [7] },
      result: { tree: { a: { b: 3 }, c: [7], "a.b": 1, "c[0]": 2, "": 4, ["__proto__"]: 5 } },
    },
  ],
])("%s", (_, { prior, known, candidate, anchors = [], deletions = [], result }) => {
  const before = structuredClone({ prior, known, candidate });
  // The candidate goes before the known tree here, unlike in `Case`. All three are `unknown`, so
  // the compiler would not notice a swap.
  const outcome = mergeUnknownContentTrees(prior, candidate, known, anchors, deletions);
  // Lists must match in length and order, so a refusal has to name exactly these paths. Grafted
  // paths are compared only where the case gives them.
  expect(outcome).toMatchObject(
    Array.isArray(result)
      ? { ok: false, unresolvedPaths: result }
      : { ok: true, tree: result.tree, ...(result.grafted && { graftedPaths: result.grafted }) },
  );
  // The merge writes into a clone of the candidate and clones what it grafts, so the caller's
  // trees must come out unchanged.
  expect({ prior, known, candidate }).toEqual(before);
});

test("YAML files are compared as YAML, dates included, and anything else is refused", () => {
  // Only `seen` is missing from the known text, so it is grafted, and it must come back as the
  // same short date.
  const prior = "a: 1\nseen: 2024-05-01\n";
  expect(preserveUnknownContent(prior, "a: 2\n", "a: 1\n", [])).toEqual({
    ok: true,
    bytes: "a: 2\nseen: 2024-05-01\n",
    graftedPaths: ["seen"],
  });

  // Each of these parses, but not to a mapping, so the document is refused as a whole and no path
  // is listed.
  for (const odd of ["", "# nothing\n", "- 1\n"]) {
    expect(preserveUnknownContent(odd, "a: 2\n", "a: 1\n", [])).toEqual({
      ok: false,
      reason: "preservation needs three mappings: prior, candidate and the prior round trip",
      unresolvedPaths: [],
    });
  }
  // The unclosed list makes the parser throw. The final dot of the pattern demands that some of
  // the parser's message follows the colon.
  expect(preserveUnknownContent("a: [", "a: 2\n", "a: 1\n", [])).toMatchObject({
    ok: false,
    reason: expect.stringMatching(/^a document could not be re-read while preserving unknown content: ./),
  });
});

test.each(["---\n# Mine\n", "# Mine\n---\n"])("comments of a YAML file outlive a save: %j", (top) => {
  // `007` is there to show that values are written anew: it comes back as `7`, while the comments
  // are kept.
  const prior = `${top}a: 1 # one\nb:\n  - x # ex\n  - y\nc: 007\n`;
  const written = (a: number, b: string) => `a: ${a}\nb:\n  - x\n  - ${b}\nc: 7\n`;
  // Only `a` changes, from 1 to 2. Its comment stays with the key, and the untouched list keeps `#
  // ex` on its element.
  const saved = preserveUnknownContent(prior, written(2, "y"), written(1, "y"), []);
  expect(saved).toMatchObject({ bytes: "# Mine\na: 2 # one\nb:\n  - x # ex\n  - y\nc: 7\n" });
  // Now the list itself changes, `y` becoming `z`, and `# ex` moves above the key `b` instead of
  // being lost.
  expect(preserveUnknownContent(prior, written(1, "z"), written(1, "y"), [])).toMatchObject({
    bytes: "# Mine\na: 1 # one\n# ex\nb:\n  - x\n  - z\nc: 7\n",
  });
});

test("a JSON list is merged under its wrapper key and written as a list", () => {
  const prior = JSON.stringify([{ id: "a", extra: 1 }]);
  // The file's root is a bare list, so the anchor names the wrapper key as the path to it.
  const anchors = [{ arrayPath: "types", anchorKey: "id", keyIsStableIdentity: false }];
  const merged = preserveUnknownContentJson(
    prior,
    [{ id: "b" }, { id: "a" }],
    [{ id: "a" }],
    "types",
    anchors,
  );
  // `a` moved from position 0 to 1 and still gets its `extra`, because it is found by id. The
  // reported path gives the old position, under a wrapper key that the written text does not
  // contain.
  expect(merged).toEqual({
    ok: true,
    bytes: JSON.stringify([{ id: "b" }, { id: "a", extra: 1 }], null, 2),
    graftedPaths: ["types[0].extra"],
  });
  // Broken JSON comes back as a refusal, not as an exception.
  expect(preserveUnknownContentJson("{", [], [], "types", anchors)).toMatchObject({ ok: false });
});

test("content paths name containers as well as leaves", () => {
  // Paths come depth first in key order, without the sorting by depth that the merge applies. The
  // date is a single node with nothing below it.
  expect(contentPaths({ fields: [{ hint: "x" }, "s"], born: new Date() })).toEqual([
    "fields",
    "fields[0]",
    "fields[0].hint",
    "fields[1]",
    "born",
  ]);
});
