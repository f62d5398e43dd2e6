/*
 * Checks the rules behind the pack screens: how rows become shelves, which version counts, what an
 * update asks and sends, and how results are put into words. Most tests feed small plans or rows
 * to pure functions and compare the whole result. The last one drives the shared store itself,
 * with a stubbed bridge whose answers the test releases by hand.
 */
import { expect, test, vi } from "vitest";

import type { Catalogue } from "../../common/packs/catalogue.ts";
import type { CachedPackRecord } from "../../common/packs/downloads.ts";
import type { InstalledPackRecord } from "../../common/packs/installed.ts";
import type { PackUpdatePlan } from "../../common/packs/update.ts";
import { NO_FILTER, shelvesOf } from "./browse/shelves.ts";
import { catalogueModel, libraryPacks } from "./model/marketplace-model.ts";
import { useMarketplaceStore } from "./model/marketplace-store.ts";
import { relationshipSentence, stateBadge, supportLines, versionText } from "./pack-words.ts";
import { KEEP_EVERYTHING, supportChoicesOf } from "./review/support-answers.ts";
import { decisionItems, dispositionsOf, optionalItems, reviewCounts } from "./review/update-review.ts";

/**
 * Rows name only the fields that a test is about. Empty categories and genres are filled in first,
 * so a row can still bring its own, and the cast lets the incomplete rows through.
 */
function modelOfRows({ packs = [], versions = [], collections = [] }: Record<string, object[]>) {
  const rows = packs.map((row) => ({ categories: [], genres: [], ...row }));
  return catalogueModel({ packs: rows, versions, collections } as unknown as Catalogue);
}

const state = "published";
/**
 * The pack "d" has two versions and stands in two collections, while "a", "b" and "c" come out on
 * three days in a row. The first row is upcoming, so a rule that simply took the first pack would
 * show.
 */
const model = modelOfRows({
  packs: [
    { packUid: "soon", state: "upcoming" },
    ...["a", "b", "c"].map((packUid, day) => ({ packUid, state, releasedAt: `2026-01-0${day + 1}` })),
    {
      packUid: "d",
      state,
      name: "Forêt noire",
      latestVersion: "2.0.0",
      entryCount: 5,
      categories: ["Places"],
    },
  ],
  versions: [
    { packUid: "d", state, version: "2.0.0", releasedAt: "2026-02-01" },
    { packUid: "d", state, version: "1.0.0", entryCount: 1, releasedAt: "2020-01-01" },
  ],
  collections: ["first", "last"].map((collectionUid) => ({ collectionUid, state, packUids: ["d", "a"] })),
});

// For "d" the entry count is 5 and not the 1 of version 1.0.0, and the date is that of 2.0.0. Of
// its two collections, the later one is named.
test("the front page features the first released pack, and only the latest version speaks for a pack", () => {
  expect(model.featuredPackUid).toBe("a");
  expect(model.packs.at(-1)).toMatchObject({
    entryCount: 5,
    updatedLabel: "2026-02-01",
    collectionUid: "last",
  });
  expect(modelOfRows({})).toMatchObject({ rails: [], featuredPackUid: null });
});

// The new shelf runs from the latest date back, and "d" leads it by its version's date, as its row
// has none. The search ignores case, accents, outer spaces and the order of words. A collection
// keeps its own order, "d" before "a", and a category narrows it further. Without a match there is
// no shelf at all.
test.each([
  [{}, ["new: d c b", "upcoming: soon", "all: soon a b c d"]],
  [{ text: " NOIRE foret" }, ["found: d"]],
  [{ collection: "first" }, ["found: d a"]],
  [{ collection: "first", category: "Places" }, ["found: d"]],
  [{ text: "nothing" }, []],
])("the shelves under the filter %j", (filter, expected) => {
  const shelves = shelvesOf(model, { ...NO_FILTER, ...filter });
  expect(shelves.map(({ id, packs }) => `${id}: ${packs.map(({ packUid }) => packUid).join(" ")}`)).toEqual(
    expected,
  );
});

// The versions must be compared number by number: as plain text, "1.10.0" would sort before
// "1.9.0" and no update would be seen. The name comes from the installed record, since the
// catalogue is empty.
test("without a catalogue, a higher version on this computer is an update", () => {
  const cached = ["1.9.0", "1.10.0"].map((version) => ({ packUid: "d", version }) as CachedPackRecord);
  const installed = [
    { pack_uid: "d", installed_version: "1.9.0", pack_title: "Dunes" } as InstalledPackRecord,
  ];
  const shown = libraryPacks([], { cached, installed }).map((pack) => [
    pack.name,
    versionText(pack),
    stateBadge(pack)?.word,
  ]);
  expect(shown).toEqual([["Dunes", "v1.9.0 installed · v1.10.0 available", "update"]]);
});

test("an update asks about what blocks it, offers the rest, and counts everything once", () => {
  // An entry blocks when its classification ends in "conflict"; the extra fields come last and can
  // replace any of these.
  const entry = (key: string, classification: string, more = {}) => ({
    key,
    classification,
    entry_id: key,
    incoming_entry_id: key,
    blocking: classification.endsWith("conflict"),
    ...more,
  });
  const plan = {
    entries: [
      entry("a", "conflict", { name: "Ada" }),
      entry("b", "removal-conflict"),
      entry("c", "converged"),
      entry("d", "removed-upstream"),
      entry("e", "locally-deleted"),
      entry("f", "locally-deleted", { incoming_entry_id: null }),
      entry("g", "new-upstream", { known_as: "deleted" }),
    ],
    images: [
      { file: "a", classification: "different", blocking: true },
      { file: "b.png", classification: "image-local-only", blocking: false },
    ],
  } as PackUpdatePlan;
  // The "image:" prefix keeps the picture "a" apart from the entry "a", as both are answered in
  // one map.
  expect(decisionItems(plan).map(({ id, entryName, options }) => [id, entryName, options.length])).toEqual([
    ["a", "Ada", 3],
    ["b", "b", 2],
    ["image:a", "a", 2],
  ]);
  // Of the two entries deleted locally, only "e" is offered, because nothing comes in for "f". The
  // new entry "g" is known as deleted, so its usual answer is to keep it away.
  expect(optionalItems(plan).map(({ id, usual }) => [id, usual])).toEqual([
    ["d", "take-update"],
    ["e", "keep-mine"],
    ["g", "keep-mine"],
  ]);
  // The four counts add up to 9, which is the seven entries and two images, so nothing is counted
  // twice.
  expect(reviewCounts(plan)).toEqual({ unchanged: 1, safelyUpdated: 2, userModified: 3, needsDecision: 3 });
  const answers = new Map([
    ["a", "keep-both"],
    ["image:a", "take-update"],
  ] as const);
  // The usual answers for "d" and "e" are not sent, but that for "g" is, even though nobody
  // answered it. The unanswered conflict "b" is left out.
  expect(dispositionsOf(plan, answers)).toEqual({
    entries: { a: "keep-both", g: "keep-mine" },
    images: { a: "take-update" },
  });
});

// Of three schemas only the "different" one reaches the result. The plan's calendar is marked
// active, and makeCalendarActive stays false even with switchTo set to "theirs".
test("only what differs is chosen, and the world's own is kept until the person says otherwise", () => {
  const schemas = (["missing", "same", "different"] as const).map((id) => ({ id, name: id, state: id }));
  const plan = { schemas, calendar: { id: "c", name: "C", state: "different", active: true } as const };
  expect(supportChoicesOf(plan, KEEP_EVERYTHING)).toEqual({
    schemas: { different: "keep-mine" },
    calendar: "keep-mine",
    makeCalendarActive: false,
  });
  expect(
    supportChoicesOf(plan, {
      types: new Map([["different", "theirs"]]),
      calendar: "theirs",
      switchTo: "theirs",
    }),
  ).toEqual({ schemas: { different: "use-pack" }, calendar: "use-pack", makeCalendarActive: false });
});

test("what nobody has changed follows the pack by itself, and only its keeping is sent", () => {
  const schemas = [{ id: "boat", name: "Boat", state: "outdated" }] as const;
  const plan = { schemas: [...schemas], calendar: null };
  const sent = (answers: [string, "keep" | "theirs"][]) =>
    supportChoicesOf(plan, { ...KEEP_EVERYTHING, types: new Map(answers) }).schemas;
  // "use-pack" would also replace what somebody changes before the update lands.
  expect([sent([]), sent([["boat", "theirs"]]), sent([["boat", "keep"]])]).toEqual([
    {},
    {},
    { boat: "keep-mine" },
  ]);
});

// The system "a" has no name, so it gets no line, and alone it does not even bring the
// storytelling line.
test("support is told only for the game systems that have a name here", () => {
  const support = { b: { level: "partial", complete: 3, of: 7 } } as const;
  expect(supportLines(["a"], support, new Map())).toEqual([]);
  expect(supportLines(["a", "b"], support, new Map([["b", "Brass"]])).map(({ text }) => text)).toEqual([
    "Storytelling: every entry",
    "Brass: partial support (3 of 7 complete)",
  ]);
});

test.each([
  [{ written: 1 }, "1 relationship added."],
  [{ failed: 2 }, "0 relationships added, 2 could not be saved."],
  [{ written: 3, already_present: 1 }, "3 relationships added, 1 already here and left as they were."],
])("the relationships %j of an import", (counts, sentence) => {
  const none = { written: 0, already_present: 0, dropped: 0, failed: 0, created_paths: [] };
  expect(relationshipSentence({ ...none, ...counts })).toBe(sentence);
});

// The answer for "ferry" is released only after the review of "hart" has begun. Without the
// identity check in the store, the late plan would take its place. The second promise is never
// answered, so the state must still be "previewing".
test("a review that was closed does not come back in the place of the next one", async () => {
  const asked: ((answer: object) => void)[] = [];
  vi.stubGlobal("devadidov", {
    marketplacePreviewPackUpdate: () => new Promise((answer) => asked.push(answer)),
  });
  const { previewUpdate, closeUpdateReview } = useMarketplaceStore.getState();
  const first = previewUpdate("ferry", "2.0.0");
  closeUpdateReview();
  void previewUpdate("hart", "2.0.0");
  asked[0]?.({ kind: "plan", plan: {} });
  await first;
  vi.unstubAllGlobals();
  expect(useMarketplaceStore.getState().updateReview).toEqual({ kind: "previewing", packUid: "hart" });
});
