/*
 * Follows a question from its shape and the names in it to the entries that are gathered for it.
 * The early tests look at single steps, and the later ones run the whole plan over small worlds
 * made in memory. Expected entries are written as ids joined in order, so a wrong rank fails as
 * surely as a missing entry. The last tests cover the cap and the names that fit more than one
 * entry.
 */
import { expect, test } from "vitest";
import { entry } from "../lore/entry-testing.ts";
import { extractCandidateNames } from "./candidate-names.ts";
import { backlinksFor } from "./entry-links.ts";
import { ancestorsOf, descendantsOf } from "./family-ties.ts";
import { searchByName } from "./name-search.ts";
import { detectQuestionType } from "./question-kind.ts";
import { planRetrieval } from "./retrieval-planner.ts";

// The order of the checks decides these. "What species" is taken as a single fact before the broad
// scan is tried, but "What factions" is not, since the lead wants the whole word "faction". In the
// fourth question "character" wins over "place" because its row comes first in the table, not
// because of the sentence.
test.each([
  ["What species live in the marshes?", { kind: "single-fact" }],
  ["Which species live in the marshes?", { kind: "broad-scan", targetType: "species" }],
  ["What factions are there?", { kind: "broad-scan", targetType: "faction" }],
  ["List the places and characters", { kind: "broad-scan", targetType: "character" }],
  ["Which place is more deadly than Ash?", { kind: "comparison" }],
  ["Who are the heroes of the war?", { kind: "general" }],
])("%s has the shape %j", (question, kind) => {
  expect(detectQuestionType(question)).toEqual(kind);
});

// The whole question is expected as the last candidate, after the names found in it.
test.each([
  ["Tell me about Lords of Ember Hall", ["Lords of Ember Hall"]],
  ["Tell Me About Lords of Ember Hall", ["Tell Me About", "Lords of Ember Hall"]],
  ["did Ævar meet the Waders' chief, or McRae, or Ævar Þórr?", ["Ævar", "Waders", "McRae"]],
])("finds the names in: %s", (question, names) => {
  expect(extractCandidateNames(question)).toEqual([...names, question]);
});

/**
 * The family runs Vux, Yolk, Mirabel, Jinx from oldest to youngest, but its ties are written on
 * different sides: Mirabel names her mother, Vux names a child and Jinx names a parent. Zug has a
 * tie to an entry that does not exist and one that is plain text, and neither may disturb a
 * search.
 */
const WORLD = [
  entry("character", "Mirabel", {
    home: "[[quay]]",
    relationships: [{ type: "Mother", person: "[[yolk]]" }],
  }),
  entry("character", "Yolk"),
  entry("character", "Zug", { relationships: [{ type: "son", person: "[[unwritten]]" }, "odd"] }),
  entry("character", "Jinx", { relationships: [{ type: "parent", person: "[[mirabel]]" }] }),
  entry("character", "Vux", {
    aliases: ["The Pacer"],
    relationships: [{ type: "child", person: "[[yolk]]" }],
  }),
  entry("place", "Quay", {}, "Velmark eels are smoked here."),
  entry("event", "Flux", { date_start: "758 BC", date_end: "750 BC" }),
  entry("event", "Gyp", { date_end: 700 }),
  entry("event", "Wyk"),
];

// Questions that open with "how old was" or "who is" are single facts and take no step along
// links, so the first row leaves out Quay and Yolk. The family rows are single facts too, so their
// extra entries come from kinship alone. For "vëlmark" the word stands in the body of Quay, and
// Mirabel follows because her home links there. Gyp, dated only by its end in 700, belongs to the
// wider span but not to 755 BC.
test.each([
  ["a misspelt name, alone for a single fact", "How old was Mirabell?", "mirabel"],
  ["an alias", "Who is The Pacer?", "vux"],
  ["forward links, then backlinks", "Tell me about Mirabel", "mirabel yolk quay jinx"],
  ["ancestors, tied on either side", "Who was the father of Mirabel?", "mirabel yolk vux"],
  ["both directions", "Who is the daughter of Mirabel?", "mirabel yolk vux jinx"],
  ["a year with its era", "anything in 755bc?", "flux"],
  ["a span whose first year has no era", "anything between 754 and 760 BC?", "flux gyp"],
  ["words without their accents, and then links", "anything on vëlmark?", "quay mirabel"],
  ["a whole type", "List all events", "flux gyp wyk"],
  ["nothing", "xxxxxxxx", ""],
])("gathers %s", async (_name, question, ids) => {
  expect((await planRetrieval(question, WORLD)).entries.map(({ id }) => id).join(" ")).toBe(ids);
});

// Yolk is the child of Vux and Mirabel the grandchild, yet Mirabel is expected first: kin come in
// the order of the world's list, not by nearness.
test("a name can be looked for among some types, kin among few generations, and links by who made them", () => {
  const idsOf = (found: readonly { id: string }[]) => found.map(({ id }) => id).join(" ");
  expect(idsOf(searchByName(WORLD, "Mirabell"))).toBe("mirabel");
  expect(idsOf(searchByName(WORLD, "Mirabell", { typeFilter: ["place"] }))).toBe("");
  expect(idsOf(ancestorsOf("jinx", WORLD))).toBe("mirabel yolk vux");
  expect(idsOf(ancestorsOf("jinx", WORLD, { maxDepth: 1 }))).toBe("mirabel");
  expect(idsOf(descendantsOf("vux", WORLD, { maxDepth: 2 }))).toBe("mirabel yolk");
  expect(idsOf(backlinksFor(WORLD, "yolk"))).toBe("mirabel vux");
});

// Мире finds Мира because both begin with the same three letters and their lengths differ by no
// more than two. 山田花子 is cut into halves of two signs, so 花子 is enough; 김서연 has three, and its
// halves 김서 and 서연 overlap. Мира comes before Злата Ковач because a name given in full goes ahead
// of one given in part. The угря question names no entry and reaches Quay by the words of its
// body.
test.each([
  ["Расскажи мне, пожалуйста, всё, что известно о Мире", "mira"],
  ["Τι ξέρουμε για τη ζωή της Μίρας στο παλιό λιμάνι;", "mira-greek"],
  ["緑の丘の魔女はどこに住んでいますか", "witch"],
  ["could somebody please tell me who keeps the old mill these days?", "mill"],
  ["Где здесь можно поесть жареного угря?", "quay"],
  ["Видела ли Злата, как Мира ушла?", "mira zlata"],
  ["花子さんは誰ですか", "hanako"],
  ["アルバートの塔はどこ？", "albert"],
  ["서연이는 어디 있어?", "seoyeon"],
  ["من هي ليلى؟", "layla"],
])("finds what is named in small letters or another script: %s", async (question, ids) => {
  const world = [
    { ...entry("character", "Мира"), id: "mira" },
    { ...entry("character", "Злата Ковач"), id: "zlata" },
    { ...entry("character", "Μίρα"), id: "mira-greek" },
    { ...entry("character", "緑の丘の魔女"), id: "witch" },
    { ...entry("character", "山田花子"), id: "hanako" },
    { ...entry("character", "アルバート・ワイズ"), id: "albert" },
    { ...entry("character", "김서연"), id: "seoyeon" },
    { ...entry("character", "ليلى بن حسن"), id: "layla" },
    { ...entry("place", "The Old Mill"), id: "mill" },
    entry("place", "Quay", {}, "Жареного угря подают на рассвете."),
  ];
  expect((await planRetrieval(question, world)).entries.map(({ id }) => id).join(" ")).toBe(ids);
});

test("counts before it cuts, and gives a seed of a comparison five neighbours", async () => {
  // Each of the 45 places links to Mirabel, so one step from her gathers 46 entries, of which the
  // cap leaves 30. A comparison takes only five neighbours for a seed, which makes six.
  const crowd = Array.from({ length: 45 }, (_, number) => entry("place", `x${number}`, {}, "[[mirabel]]"));
  const world = [entry("character", "Mirabel"), ...crowd];
  const wide = await planRetrieval("Tell me about Mirabel", world);
  expect([wide.entries.length, wide.totalMatched, wide.capped]).toEqual([30, 46, true]);
  expect((await planRetrieval("Mirabel versus the sea", world)).totalMatched).toBe(6);
});

test("says when a name fits several entries", async () => {
  // Guild fits by both of its aliases but may stand among the candidates only once.
  const halls = [
    entry("place", "Red Hall"),
    entry("faction", "Guild", { aliases: ["Red-Hall", "red hall"] }),
  ];
  // The two Cyrillic places must neither join the candidates nor be taken for each other.
  const { detectedAmbiguity } = await planRetrieval("Where is Red Hall?", [
    ...halls,
    entry("place", "Мира"),
    entry("place", "Лес"),
  ]);
  expect(detectedAmbiguity).toEqual([{ query: "Red Hall", candidates: halls }]);
});

// Both entries called Мира put that name forward, so it is looked up twice and must still be
// reported once. The two events share only the word 755, which does not make either of them named
// in full.
test("says so for the names of other scripts too, and takes none for another because of a number", async () => {
  const world = [
    { ...entry("character", "Мира"), id: "mira" },
    { ...entry("place", "Мира"), id: "mira" },
    { ...entry("event", "Битва 755"), id: "battle" },
    { ...entry("event", "Пожар 755"), id: "fire" },
  ];
  // The ambiguity is reported under the name as the entries write it, Мира, not under the form
  // Мире in the question.
  const { detectedAmbiguity } = await planRetrieval("Что известно о Мире в 755?", world);
  expect(detectedAmbiguity).toEqual([{ query: "Мира", candidates: world.slice(0, 2) }]);
  expect((await planRetrieval("755", world)).detectedAmbiguity).toBeNull();
});
