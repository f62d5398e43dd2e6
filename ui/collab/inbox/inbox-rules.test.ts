/*
 * Pins down what the inbox's helpers promise, by giving them hand-made answers, listings and texts
 * and comparing what comes out. The cases follow a change on its way: the state of the service,
 * the verdict on a whole change, its report, the rows of the list, parked marks, and at last how a
 * change is worded on screen. The fixtures hold little more than the property in question and are
 * cast past their types, so a helper that begins to read another property may need it added here.
 * The tests share no state but the stubbed globals, which are put back after each.
 */
import { afterEach, expect, test, vi } from "vitest";

import { type ObjectChange, pairKey } from "../../../common/collab/change-review.ts";
import { toLoadedEntry } from "../../store/loaded-entry.ts";
import { HIDDEN_BY_FILTER, HIDDEN_ENTRY } from "../../store/rules/visible-entries.ts";
import { collaborationViewOf, readCollaborationStatus } from "../collaboration-view.ts";
import { inboxListState, readUnreportedDecisions, unreportedDecisionsNotice } from "./inbox-notices.ts";
import { type InboxFacts, setRowsOf } from "./inbox-rows.ts";
import { parkConflict, readParkedConflicts } from "./parked-conflicts.ts";
import { changeReader, inOneLine } from "./shown-changes.ts";
import { uncoversWords } from "./uncovered-words.ts";
import { WholeChangeReportQueue } from "./whole-change-report-queue.ts";
import { type EntryDecision, wholeChangeVerdict } from "./whole-change-verdict.ts";

// The stubbed `localStorage` would otherwise stay in place for the tests that come after it.
afterEach(() => vi.unstubAllGlobals());

// Only an active status may lead to "empty". The bare list in the last row stands for an answer of
// the wrong shape, which has to end as "unavailable" and not as an inbox without changes.
test.each([
  [{ state: "active", role: "owner" }, "empty"],
  [{ state: "refused" }, "idle"],
  [{ state: "unreachable", reason: "" }, "unavailable"],
  [{ state: "continuity-unavailable" }, "unavailable"],
  [{ state: "of-a-newer-core" }, "unavailable"],
  [[], "unavailable"],
])("an inbox is called empty only when the service said so: %j", (status, kind) => {
  // The raw status goes through the same two readers as a real answer. No rows, no loading and no
  // narrowing are held fixed, so the status alone decides the kind.
  const view = collaborationViewOf(readCollaborationStatus(status));
  expect(inboxListState({ view, rowCount: 0, isLoading: false, isNarrowed: false }).kind).toBe(kind);
});

// An undefined kind means that no notice is shown, and only a plain "none" earns that.
// "Unreported" with an empty list, or with a decision whose reason is "settled", is taken as an
// answer that proves nothing.
test.each([
  [{ outcome: "none" }, undefined],
  [{ outcome: "unreported", decisions: [{ changesetUid: "a", reason: "refused" }] }, "undelivered"],
  [{ outcome: "unreported", decisions: [] }, "cannot-check"],
  [{ outcome: "unreported", decisions: [{ changesetUid: "a", reason: "settled" }] }, "cannot-check"],
  [{ outcome: "unreadable" }, "cannot-check"],
  [undefined, "cannot-check"],
])("silence about decisions means that all arrived: %j", (answer, kind) => {
  expect(unreportedDecisionsNotice(readUnreportedDecisions(answer))?.kind).toBe(kind);
});

/**
 * An entry taken in full. Its `reviewedByteHash` has to come out again as `ownerLocalEvidence` in
 * the request.
 */
const WHOLE = { state: "applied", isWhole: true, reviewedByteHash: "bytes" } as const;

// An entry taken in part gets the same code as a mixture of taken and rejected ones, since neither
// can be told as one answer. In the last row the stale entry outweighs the undecided one: a write
// that did not land is named first.
test.each<[EntryDecision[], object]>([
  [[WHOLE], { request: { state: "accepted", ownerLocalEvidence: "bytes" } }],
  [[{ state: "rejected" }], { request: { state: "rejected" } }],
  [[WHOLE, { state: "rejected" }], { code: "granular-verdict-not-representable" }],
  [[{ ...WHOLE, isWhole: false }], { code: "granular-verdict-not-representable" }],
  [[WHOLE, { state: "undecided" }], { code: "not-fully-decided" }],
  [[{ state: "undecided" }, { state: "stale" }], { code: "write-did-not-land" }],
])("a change has one answer only when every entry went the same way (%#)", (decisions, expected) => {
  // Only the properties named in the table are compared, so a verdict may carry more than these.
  expect(wholeChangeVerdict("set", decisions)).toMatchObject(expected);
});

test("a queued report is never turned round, and is given up at the eighth failure", () => {
  const queue = new WholeChangeReportQueue();
  // All three calls go to one queue, and their order matters: the first answer stands, the same
  // one again changes nothing, and the opposite one is refused.
  const outcomes = (["accepted", "accepted", "rejected"] as const).map(
    (state) => queue.queue({ changesetUid: "set", state }).outcome,
  );
  expect(outcomes).toEqual(["queued", "already-queued", "refused"]);
  // The report is looked for before each failure is recorded. So it must still be pending after
  // the seventh, and only the eighth may end it.
  for (let failure = 1; failure <= 8; failure++) {
    expect(queue.pending()).toHaveLength(1);
    queue.record("set", { disposition: "retry" });
  }
  expect(queue.get("set")).toMatchObject({ state: "abandoned", code: "too-many-attempts" });
});

// The session is empty, so `taken` rests on whether the entry counts as ruled. With `withheld` it
// does, and `takenElsewhere` gives "name"; without it the list stays empty, although the verdict
// names the same field.
test.each([
  [true, ["name"]],
  // What was taken there and reads otherwise here is still to be decided.
  [false, []],
])("what the owner took on another computer counts as taken once it is settled: %j", (withheld, taken) => {
  // A new entry counts as created only when a decision here has accepted fields. There is no
  // decision, so this kind does not settle the entry by itself.
  const weir = { objectUid: "weir", changeKind: "new", fields: [], offeredFields: ["name", "summary"] };
  const verdict = { withheld, offerable: [], takenElsewhere: ["name"] };
  const facts = {
    listing: { sets: [{ changeset_uid: "set", authorName: "Bram", objects: [weir] }] },
    verdicts: new Map([[pairKey("set", "weir"), verdict]]),
    session: new Map(),
    results: new Map(),
    parked: [],
  } as unknown as InboxFacts;
  expect(setRowsOf(facts)[0]?.entries[0]?.taken).toEqual(taken);
});

// The columns are the owner's text, the declined one and a later one. In the first row "He did
// it." was declined and comes back, so the later change is marked. In the second it is gone, and
// "She saw." was never declined. In the third the declined act is the removal of a sentence, which
// the later text repeats.
test.each<[string, unknown, unknown, unknown, boolean]>([
  ["a sentence", "It rains.", "It rains. He did it.", "It rains. He did it. She saw.", true],
  ["a mended sentence", "It rains.", "It rains. He did it.", "It rains. She saw.", false],
  ["a sentence that goes", "It rains. He did it.", "It rains.", "It rains. She saw.", true],
  ["an item", ["wet"], ["wet", "cold"], ["wet", "cold", "old"], true],
])("what the owner turned down is told apart in a later change: %s", (_what, local, declined, later, is) => {
  // The declined text stands both before and after the later one, so the middle set is the one
  // under test.
  const sets = [declined, later, declined].map((proposed, place) => ({
    changeset_uid: `set ${place}`,
    timestamp: `2026-01-0${place + 1}`,
    authorName: "Bram",
    author: "bram",
    objects: [
      { objectUid: "ford", fields: [{ field: "f", base: local, local, proposed }], offeredFields: ["f"] },
    ],
  }));
  // Nothing accepted and the one offered field rejected: a refusal of the whole entry.
  const refusal = { originalOffer: ["f"], acceptedFields: [], rejectedFields: ["f"], wholeRejected: true };
  const facts = {
    listing: { sets },
    verdicts: new Map(),
    // What is declined later says nothing about what was there before.
    session: new Map([0, 2].map((place) => [pairKey(`set ${place}`, "ford"), refusal])),
    results: new Map(),
    parked: [],
  } as unknown as InboxFacts;
  // `withDeclinedWords` is drawn from open entries alone. The two refused sets therefore give 0 in
  // each case, and only the middle one can give 1.
  expect(setRowsOf(facts).map(({ withDeclinedWords }) => withDeclinedWords.length)).toEqual([
    0,
    is ? 1 : 0,
    0,
  ]);
});

// Of 602 stored items two are rubbish. They must go before the list is cut to its last 500, which
// leaves `entry-100` in front; cutting first would leave `entry-102` there.
test("parked marks survive rubbish beside them, and one that was not stored is not shown", () => {
  const marks = Array.from({ length: 600 }, (_, place) => ({
    changesetUid: "set",
    objectUid: `entry-${place}`,
  }));
  // Reading works and writing throws, as when the storage is full. The new mark must then be
  // missing from the answer, or the owner would see a mark that is gone at the next start.
  vi.stubGlobal("localStorage", {
    getItem: () => JSON.stringify([...marks, null, { changesetUid: 7 }]),
    setItem() {
      throw new Error("full");
    },
  });
  const parked = readParkedConflicts();
  expect([parked.length, parked[0]?.objectUid]).toEqual([500, "entry-100"]);
  expect(parkConflict({ changesetUid: "set", objectUid: "new", parkedAt: "" })).toEqual({
    parked,
    stored: false,
  });
});

test("a change is read in names, unless two entries have the same one", () => {
  // `ford` and `old-ford` are both named "The Ford", while "Wrackham" is the name of one entry
  // only.
  const rows = ["wrackham", "ford", "old-ford"].map((id) =>
    toLoadedEntry({
      type: "place",
      relativePath: `places/${id}.md`,
      frontmatter: { id, name: id === "wrackham" ? "Wrackham" : "The Ford" },
    } as never),
  );
  const shownSides = (field: string, local: string, proposed: string) => {
    const change = { objectUid: "pell", label: "Pell", fields: [{ field, local, proposed }] };
    const [shown] = changeReader(rows, [], "all").show(change as never).fields;
    return [shown?.yours, shown?.theirs];
  };
  expect(shownSides("birthplace", "[[wrackham]]", "[[ford]]")).toEqual(["Wrackham", "The Ford"]);
  // By name both sides would read "The Ford" and the change would seem to change nothing, so the
  // links stay as written. Beside "Wrackham", one line up, the same link may be read as a name.
  expect(shownSides("birthplace", "[[old-ford]]", "[[ford]]")).toEqual(["[[old-ford]]", "[[ford]]"]);
  // In running text the brackets stay round the name, for here the link itself is all that is new.
  expect(shownSides("body", "In Wrackham.", "In [[wrackham]].")).toEqual([
    "In Wrackham.",
    "In [[Wrackham]].",
  ]);
  // The pattern leaves the hour open, so that it does not hang on the time zone of the computer.
  expect(shownSides("updated", "", "2026-12-27T14:05:09.000Z")[1]).toMatch(/^27 Dec 2026, \d\d:05$/);
});

test("a change is hidden with any file of its entry, for a copy may not say yet that it is", () => {
  // Two files share one `object_uid`, and only one is marked hidden. The public one must not be
  // enough to show the name or the summary.
  const rows = ["hidden", "public"].map((spoiler_level) =>
    toLoadedEntry({
      type: "place",
      relativePath: `places/${spoiler_level}.md`,
      frontmatter: { object_uid: "den", name: "Den", spoiler_level },
    } as never),
  );
  const change = { objectUid: "den", label: "Den", fields: [{ field: "summary", local: "Smugglers." }] };
  expect(changeReader(rows, [], "public").show(change as never)).toMatchObject({
    label: HIDDEN_ENTRY,
    fields: [{ yours: HIDDEN_BY_FILTER }],
  });
  // The file of this one is damaged, so nothing but its name came with it.
  const unread = { objectUid: "lair", label: "Lair", fields: [] };
  // No row has this uid and the change has no fields, so nothing tells whether the entry is
  // hidden, and its name is withheld.
  expect(changeReader(rows, [], "public").labelOf(unread as never)).toBe(HIDDEN_ENTRY);
});

test("a change names no hidden entry, and shows no list in which a tie or a picture is hidden", () => {
  const spy = { id: "spy", name: "Odo", spoiler_level: "hidden" };
  const rows = [
    toLoadedEntry({
      type: "character",
      relativePath: "characters/spy.md",
      frontmatter: spy,
      parseErrors: [],
    } as never),
  ];
  // The body names the hidden entry by a link address and by a wiki link with its own wording.
  // Each list holds a single hidden item, on one side only.
  const fields = [
    { field: "body", local: "", proposed: "By [Odo](#/entries/spy), by [[spy|Odo]]." },
    { field: "relationships", proposed: [{ person: "Odo", type: "parent", spoiler_level: "hidden" }] },
    { field: "images", local: [{ path: "images/odo.png", spoiler_level: "hidden" }], proposed: [] },
  ];
  const shown = changeReader(rows, [], "public").show({ objectUid: "pell", label: "Pell", fields } as never);
  expect(shown.hidesSomething).toBe(true);
  // In the body just the names are replaced. A list is covered on both sides, also where one is
  // empty or absent, since the bare side would tell that something was added or removed.
  expect(shown.fields.map(({ yours, theirs }) => [yours, theirs])).toEqual([
    ["", `By ${HIDDEN_ENTRY}, by ${HIDDEN_ENTRY}.`],
    [HIDDEN_BY_FILTER, HIDDEN_BY_FILTER],
    [HIDDEN_BY_FILTER, HIDDEN_BY_FILTER],
  ]);
});

test("a title cannot turn round or hide what stands beside it", () => {
  // U+202E turns the reading direction round, U+202C ends that, and U+200B has no width. All three
  // go, and the line break becomes a space.
  expect(inOneLine("Mend \u202Egnp.txt\u202C\nthe \u200Bbell")).toBe("Mend gnp.txt the bell");
  expect(inOneLine("\u2067\u200B")).toBe("Untitled");
  // The field holds only a reference with the file's id. What is shown is the file's name, which
  // has to be cleaned just as a title is.
  const change = { objectUid: "pell", label: "Pell", fields: [{ field: "body", proposed: "wr-binary:1" }] };
  const files = [{ binaryId: "1", filename: "\u202Egnp.exe" }];
  const [text] = changeReader([], [], "all").show(change as never, files as never).fields;
  expect(text?.theirs).toBe("gnp.exe");
});

/**
 * The same two sentences three times: open to all, with the second under a spoiler mark, and with
 * the second kept for one audience.
 */
const TOLD = "The ford is deep. The miller did it.";
const QUIET = "The ford is deep.\n\n> [spoiler:hidden] The miller did it.";
const FOR_ONE = "The ford is deep.\n\n> [audience:dm]\n> The miller did it.";

// The columns are field, common beginning, the owner's version, theirs, and whether theirs
// uncovers something. In the first row the owner has put "The miller did it." under a mark and
// theirs still says it openly, so it is true. A weaker mark counts as well: from hidden to teased
// is true, from teased to teased is not. "Odo" is hidden in one place but also stands open in the
// owner's own text, so repeating it uncovers nothing.
test.each<[string, unknown, unknown, unknown, boolean]>([
  ["body", TOLD, QUIET, `${TOLD} It rains.`, true],
  ["body", TOLD, FOR_ONE, `${TOLD} It rains.`, true],
  // The collaborator wrote in the very words that are hidden now.
  ["body", TOLD, QUIET, "The ford is deep. The old miller did it.", true],
  [
    "body",
    "- It rains and he did it",
    "- It rains\n- > [spoiler:hidden] and he did it",
    "- It rains and he did it.",
    true,
  ],
  // Nothing of it stands open word for word, neither there nor in what both began with.
  ["body", "", "> [spoiler:hidden] The miller did it.", "The old miller did it all.", true],
  ["body", QUIET, QUIET, "The ford is deep. Everyone knows that the miller did it!", true],
  ["body", QUIET, `${QUIET}\n\nThe miller sold it.`, `${QUIET}\n\nThe miller sold it. It rains.`, false],
  ["body", "Odo rows.", "Odo rows.\n\n> [spoiler:hidden] Odo", "Odo rows well.", false],
  ["body", "", "> [spoiler:hidden] He did it.", "> [spoiler:teased] He did it.", true],
  ["body", "", "> [spoiler:teased] He did it.", "> [spoiler:teased] He did it.\n\nIt rains.", false],
  ["body", TOLD, QUIET, `${FOR_ONE}\n\nIt rains.`, false],
  ["body", QUIET, `${QUIET} With an axe.`, `It rains. ${QUIET}`, false],
  ["body", "The ford.", "The ford.\n\n> [spoiler:hidden] The miller did it.", "The ford. It rains.", false],
  ["field_spoilers", undefined, { summary: "hidden" }, { rumour: "hidden" }, true],
  ["field_spoilers", undefined, { summary: "hidden" }, { summary: "hidden", rumour: "hidden" }, false],
  ["spoiler_level", undefined, "hidden", "teased", true],
])("their version is told apart when it shows what the owner hides: %s (%#)", (...row) => {
  const [field, base, local, proposed, uncovers] = row;
  // Each row is dressed as a conflict in which both sides changed the field, so only the texts
  // make the difference.
  const change = { field, base, local, proposed, overlap: "both-changed", disposition: "conflicted" };
  expect(uncoversWords({ fields: [change] } as unknown as ObjectChange)).toBe(uncovers);
});
