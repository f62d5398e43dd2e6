/*
 * Checks that a save keeps the comments and the untouched lines of a front matter. The helper save
 * reads the old file, merges the changes, writes plain text with serializeMarkdown and hands both
 * texts to keepComments. A table fixes the exact result for chosen cases. A seeded loop then
 * builds random commented files and checks what must hold whatever the layout: data, body and
 * comments survive.
 */
import { expect, test } from "vitest";

import type { FrontMatter } from "../../common/entries.ts";
import { parseMarkdownUncached } from "../../common/markdown-text.ts";
import { keepComments } from "./commented-front-matter.ts";
import { serializeMarkdown } from "./entry-file-format.ts";

/** The file after a save that gives some keys new values. An undefined one is taken away. */
function save(file: string, changes: FrontMatter): string {
  // An undefined change overrides the old value in the spread, and serializeMarkdown writes no
  // undefined value. So a file without an identity gets none either.
  const { data, content } = parseMarkdownUncached(file);
  // The save engine adds the identity last, wherever it stands in the file.
  const { object_uid, ...fields } = { ...data, ...changes };
  return keepComments(file, serializeMarkdown({ ...fields, object_uid }, content));
}

const text = (...lines: string[]) => ["---", ...lines, "---", "Body # one", ""].join("\n");

// A comment stays beside a new value only if old and new value take one line each and it is the
// only comment there. The tags row shows the other way: three comments lie within the old list,
// the indented "# - c" among them, and go above the key, while "# Now his age" starts its line and
// so belongs to age.
test.each<[what: string, before: string, changes: FrontMatter, after: string]>([
  [
    "other lines keep their layout, and a comment stays beside its value",
    text(
      "# The hero",
      "name:   'Mira'   # of the hills",
      "home: [[dale]] # for now",
      "tags: [a,  b]",
      "# End",
    ),
    { name: "Mira Dale" },
    text(
      "# The hero",
      "name: Mira Dale # of the hills",
      "home: [[dale]] # for now",
      "tags: [a,  b]",
      "# End",
    ),
  ],
  [
    "comments within a list go above the new one",
    text("tags: # all", "  - a # first", "  # - c", "# Now his age", "age: 3"),
    { tags: ["b"] },
    text("# all", "# first", "# - c", "tags:", "  - b", "# Now his age", "age: 3"),
  ],
  [
    "a comment outlives its key",
    text("# Guessed", "age: 3 # or 4", "", "name: Mira"),
    { age: undefined },
    text("# Guessed", "# or 4", "", "name: Mira"),
  ],
  [
    "a new key takes its place among the old ones",
    text("name: Mira", "", "# From Tavro", "object_uid: 1", "home: dale"),
    { age: 3 },
    text("name: Mira", "age: 3", "", "# From Tavro", "object_uid: 1", "home: dale"),
  ],
  [
    "the identity keeps a line of its own, where a copy can be told apart",
    text("object_uid: 'a1'   # do not touch", "name: Mira"),
    {},
    text("# do not touch", "object_uid: a1", "name: Mira"),
  ],
  [
    "what only looks like a comment is not taken for one",
    text("a: |", "  # Heading", "  text", "b: 'x # y'", "c: x#y", "d: >-", "  # no", "# yes"),
    { a: "# Other\ntext", b: "z", c: "z" },
    text("a: |-", "  # Other", "  text", "b: z", "c: z", "d: >-", "  # no", "# yes"),
  ],
  [
    "a file with the line breaks of Windows keeps them",
    "---\r\n# Note\r\na: 1\r\nb: 'x'\r\n---\r\nBody\r\n",
    { a: ["y"] },
    "---\r\n# Note\r\na:\r\n  - 'y'\r\nb: 'x'\r\n---\r\nBody\r\n",
  ],
  [
    "where an anchor goes that others refer to, the comments go to the top",
    text("a: &same [1] # one", "b: *same # two"),
    { a: 2 },
    text("# one", "# two", "a: 2", "b:", "  - 1"),
  ],
  [
    "and so they do for a mapping in braces",
    text("{ a: 1, # one", "  b: 2 }"),
    { a: 2 },
    text("# one", "a: 2", "b: 2"),
  ],
  [
    "numbers and times keep the figures that a person chose",
    text("edition: 5.0", "colour: 0xFF8800", "made: 2024-01-05T10:00:00+02:00", "name: 'Mira'"),
    { name: "Ann" },
    text("edition: 5.0", "colour: 0xFF8800", "made: 2024-01-05T10:00:00+02:00", "name: Ann"),
  ],
  [
    "without comments the file is written as ever",
    text("a:   '#1'", "b: [1]"),
    { a: "#2" },
    text("a: '#2'", "b:", "  - 1"),
  ],
])("%s", (_what, before, changes, after) => {
  // The exact text counts. In the last row the # stands in quotes, so no comment is found, and
  // even the unchanged b takes the writer's own list layout.
  expect(save(before, changes)).toBe(after);
});

test("after any edit of any commented file, the data is what was meant and every comment is there", () => {
  // The seed is fixed, so a round that fails will fail again in the next run.
  let seed = 20261226;
  const below = (limit: number): number => {
    seed = (Math.imul(seed, 1103515245) + 12345) >>> 0;
    return Math.floor((seed / 2 ** 32) * limit);
  };
  const pick = <T>(choices: readonly T[]): T => choices[below(choices.length)] as T;
  let comments: string[] = [];
  const comment = (): string => {
    // The running number makes each comment unique, and the closing bracket keeps 1 from matching
    // within 10.
    const words = `# ${pick(["note", "key: value", "it's", '"', "- [", "---", "[[x]] # y", "&a *b"])} <${comments.length}>`;
    comments.push(words);
    return words;
  };
  const maybe = (make: () => string) => (below(2) === 0 ? make() : "");
  const beside = () => maybe(() => ` ${comment()}`);
  // Each maker gives what follows the colon of a key. A "# no" stands inside a text or a link and
  // is no comment. The real comment under >- is indented less than the text, which is what ends
  // that text.
  const values: (() => string)[] = [
    () => ` word${beside()}`,
    () => ` 'it''s # no'${beside()}`,
    () => ` "a # no\\n\n   # no"${beside()}`,
    () => ` [[link # no]]${beside()}`,
    () => ` 2024-05-01${beside()}`,
    () => `${beside()}`,
    () => ` |${pick(["", "-", "+"])}${beside()}\n  # no\n\n  text # no\n${pick(["", "\n", " \n"])}`,
    () => ` >-\n   # no\n   text\n ${comment()}`,
    () => ` plain\n  text${beside()}`,
    () =>
      `${beside()}\n- one${beside()}\n${maybe(comment)}\n- deep: 1${beside()}\n  er: [x,${beside()}\n   y]`,
    () => `${beside()}\n   one: 1${beside()}\n   ${maybe(comment)}\n   two: { a: "#" }${beside()}`,
    () => ` &anchor x${beside()}`,
  ];
  const changed = [
    1,
    "x",
    "# no",
    "a\n# no\n",
    null,
    ["a", { b: "#" }],
    { c: new Date(0) },
    undefined,
    "---",
  ];

  for (let round = 0; round < 300; round++) {
    comments = [];
    const names = ["a", "'b'", "c c", "7", "---d", "<<x"].filter(() => below(3) > 0);
    // A line that starts with --- would close the front matter, so this one key is written in
    // quotes.
    const lines = names.flatMap((name) => [
      ...(below(3) === 0 ? [pick(["", comment(), ` ${comment()}`])] : []),
      `${name === "---d" ? '"---d"' : name}:${pick(values)()}`,
    ]);
    // Choices that were not taken leave no comment behind.
    const block = [...lines, comment(), ""].join(pick(["\n", "\n", "\n\n"]));
    const lineBreak = pick(["\n", "\r\n"]);
    const file = `---\n${block}---\nBody`.replaceAll("\n", lineBreak);
    const { data } = parseMarkdownUncached(file);
    // Nothing has changed yet, so the file must come back character for character, although
    // serializeMarkdown lays out its text anew.
    expect(keepComments(file, serializeMarkdown(data, "Body"))).toBe(file);

    // The random comparator shuffles the keys, and about a third get another value. The key "new"
    // has no old value, so it appears only when one is drawn for it.
    const next = Object.fromEntries(
      ["new", ...Object.keys(data)]
        .toSorted(() => below(3) - 1)
        .flatMap((key) => {
          const value = below(3) === 0 ? pick(changed) : data[key];
          return value === undefined ? [] : [[key, value]];
        }),
    );
    const body = pick(["", "Body", "---\n# no\r\n"]);
    const saved = keepComments(file, serializeMarkdown(next, body));
    // Comments that were drawn but not picked never reached the file and are sorted out first. A
    // text that occurs once splits the file into two parts, so another count means a comment lost
    // or doubled.
    const lost = comments.filter((words) => file.includes(words) && saved.split(words).length !== 2);
    expect({ file, saved, lost, ...parseMarkdownUncached(saved) }).toEqual({
      file,
      saved,
      lost: [],
      data: next,
      content: body,
      parseErrors: [],
    });
  }
});
