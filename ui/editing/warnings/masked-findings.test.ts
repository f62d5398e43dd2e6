/*
 * Checks when a warning must be held back because showing it would reveal something above the
 * reader's spoiler level. The tests build rows and warnings, then ask the masking function with
 * the entry, all loaded entries and a level. Most compare near-identical cases, so that one
 * changed detail, such as a hidden entry, field or passage, accounts for the different answer.
 */
import { expect, test } from "vitest";

import type { LoreReviewFinding } from "../../../common/review-findings.ts";
import { toLoadedEntry } from "../../store/loaded-entry.ts";
import type { EntryWarning } from "../../store/rules/entry-warning.ts";
import { findingToWarning } from "./entry-warnings.ts";
import { isFindingMasked } from "./masked-findings.ts";

/**
 * The extra fields are spread last, so a test can add a spoiler level, ties or any other field to
 * an otherwise open character.
 */
const row = (id: string, fields: object = {}) =>
  toLoadedEntry({
    type: "character",
    id,
    relativePath: `characters/${id}.md`,
    frontmatter: { id, name: id, ...fields },
    body: "",
    parseErrors: [],
    byteHash: "",
  });

test("a finding on an open entry is held back when it speaks of a hidden one", () => {
  const mira = row("mira");
  const entries = [mira, row("oda"), row("traitor", { spoiler_level: "hidden" })];
  // The title names nobody and the description is empty, so the related id is what ties the
  // finding to the other entry.
  const about = (id: string) => {
    const finding = {
      id: "f",
      entry_id: "mira",
      title: "Two fathers",
      description: "",
      related_entry_ids: [id],
    };
    return findingToWarning(finding as LoreReviewFinding, [mira]);
  };
  expect(isFindingMasked(about("traitor"), mira, entries, "public")).toBe(true);
  expect(isFindingMasked(about("traitor"), mira, entries, "all")).toBe(false);
  expect(isFindingMasked(about("oda"), mira, entries, "public")).toBe(false);
  // Its text and what Tavro writes into it name others.
  for (const friend of ["[[traitor]]", "traitor", "[[traitor|Odo]"]) {
    // Oda is open herself; only her friend field names the hidden entry, as a link, as a bare name
    // and as a link with other display text. Each form is enough to hold the finding back.
    const oda = row("oda", { friend });
    expect(isFindingMasked(about("oda"), mira, [mira, oda, entries[2]!], "public")).toBe(true);
  }
  // A finding gives a related id without a type, so one hidden entry with that id suffices, even
  // though the open character of the same id is loaded too.
  const namesake = { ...row("oda", { spoiler_level: "hidden" }), type: "place" };
  expect(isFindingMasked(about("oda"), mira, [...entries, namesake], "public")).toBe(true);
});

test("a finding about public text is shown to whoever had it read, until its words are hidden or gone", () => {
  const body = "She is 40.\n\n> [spoiler:hidden] She is 60.\n";
  // Gives null when the finding is held back and its severity otherwise, so one value tells both
  // whether it is shown and whether it was downgraded.
  const shown = (read: Partial<LoreReviewFinding>, nowIs = body) => {
    const ann = { ...row("ann"), body: nowIs };
    const finding = { id: "f", entry_id: "ann", title: "Age", description: "", related_entry_ids: [] };
    const found = { ...finding, severity: "high", evidence: "She is 40.", is_quote: true, ...read };
    const warning = findingToWarning(found as unknown as LoreReviewFinding, [ann]);
    return isFindingMasked(warning, ann, [ann], "public") ? null : warning.severity;
  };
  const underFilter = { spoiler_threshold: "public" } as const;
  expect(shown(underFilter)).toBe("warning");
  // With no recorded threshold the same finding is held back, although its quoted words are
  // public.
  expect(shown({})).toBeNull();
  expect(shown(underFilter, "> [spoiler:hidden] She is 40.\n")).toBeNull();
  // The quoted words are gone and hidden text remains, so the finding stays back; in the next case
  // they are gone too, but nothing is hidden, and it appears as info.
  expect(shown(underFilter, "> [spoiler:hidden] She is 60.\n")).toBeNull();
  expect(shown(underFilter, "She is 41.\n")).toBe("info");
});

test("what a finding says of a tie is held back when the other character hides theirs", () => {
  const bo = row("bo", { relationships: [{ person: "[[ann]]", type: "sister" }] });
  const finding = {
    entryId: "bo",
    entryType: "character",
    field: "relationships[0]",
    severity: "info",
    rule: "relationship",
    message: "Both are older.",
  } as unknown as EntryWarning;
  // Bo's side stays open throughout; only the other character's own relationships field changes.
  const isMasked = (ann: object) => isFindingMasked(finding, bo, [bo, row("ann", ann)], "public");
  expect([{}, { field_spoilers: { relationships: "hidden" } }].map(isMasked)).toEqual([false, true]);
});

test("a disagreement is held back when it quotes what a hidden entry says", () => {
  const [guild, spy] = [row("guild"), row("spy", { spoiler_level: "hidden" })];
  const finding = {
    entryId: "guild",
    entryType: "faction",
    field: "members",
    severity: "warning",
    rule: "faction-membership-sync",
    message: `[[spy]]'s role differs: the character says "Assassin", the faction says "Cook".`,
  } as const;
  // The link in the message is all that names the spy here, since the warning lists no related
  // entries and the guild's row has no members.
  expect(isFindingMasked(finding, guild, [guild, spy], "public")).toBe(true);
  expect(isFindingMasked(finding, guild, [guild, row("spy")], "public")).toBe(false);
});

test("that another entry has a link here is held back when it hides that link", () => {
  const kid = row("kid");
  const ties = { relationships: [{ person: "[[kid]]", type: "child" }] };
  const finding = {
    entryId: "kid",
    entryType: "character",
    field: "relationships",
    severity: "warning",
    rule: "one-sided-link",
    message: "[[queen]] lists a relationship to this character.",
  } as const;
  // The queen's entry is open in both cases. What changes is whether she hides the field that
  // holds the link, because the message alone would give that link away.
  const isMasked = (queen: object) =>
    isFindingMasked(finding, kid, [kid, row("queen", { ...ties, ...queen })], "public");
  expect([{}, { field_spoilers: { relationships: "hidden" } }].map(isMasked)).toEqual([false, true]);
});
