/*
 * Checks that reusing earlier findings never changes a report, and that an unreadable file gets
 * only the finding about itself. The first test makes 150 random saves and compares each report
 * with one made from clones. What is reused lives in module state, so the order of calls within a
 * step matters.
 */
import { expect, test } from "vitest";

import type { Schema } from "../../common/schemas.ts";
import type { LoadedEntry } from "./loaded-entry.ts";
import { worldStateOf, type ReferenceData } from "./world-report.ts";

const TYPES = ["character", "place", "class"];

function row(type: string, id: string, fields: object, body = ""): LoadedEntry {
  const entry = { id, name: id, entry_type: type, ...fields };
  return {
    type,
    relativePath: `${type}/${id}.md`,
    entry,
    body,
    rawFrontmatter: {},
    parseErrors: [],
    byteHash: "",
  };
}

const schemas = TYPES.map((type) => ({
  id: type,
  name: type,
  folder: type,
  sort_order: 1,
  custom: false,
  fields: [{ id: "home", name: "Home", type: "link", target_type: "place", required: true }],
})) as Schema[];

test("a report that builds on the last one says what a fresh one would", () => {
  let seed = 11;
  // The fixed seed makes a failing step repeatable. From 11 the next seed is 1401261800, about
  // 0.65 of the modulus, so the first `below(12)` gives 7.
  const below = (limit: number): number => {
    seed = (seed * 1_103_515_245 + 12_345) % 2_147_483_648;
    return Math.floor((seed / 2_147_483_648) * limit);
  };
  const randomRow = (): LoadedEntry => {
    const link = `[[e${below(12)}]]`;
    const classes = below(2) === 0 ? [{ id: "ca_1", class: link, level: 1 + below(30) }] : [];
    const levels = below(2) === 0 ? [{ level: 1, features: [] }] : [];
    // Few are there to choose from, so that a save often leaves what the checks across entries read.
    const across = { parent_place: `[[e${below(2)}]]`, relationships: [{ person: `[[e${below(2)}]]` }] };
    const fields = { home: link, classes, levels, ...across };
    // Ids end at e11 while the text links as far as e13, so some links lead to no entry.
    return row(TYPES[below(3)]!, `e${below(12)}`, fields, `See [[e${below(14)}]].`);
  };
  // Findings are made only when asked for; spreading the map asks for those of all entries.
  const plain = ({ report, backlinks }: ReturnType<typeof worldStateOf>) => ({
    findings: [...report.warningsByEntryId],
    backlinks: Array.from({ length: 14 }, (_, number) => backlinks.get(`e${number}`)),
  });

  let rows: LoadedEntry[] = [];
  let references: ReferenceData = {};
  let findings = 0;
  for (let step = 0; step < 150; step += 1) {
    const next = randomRow();
    const place = rows.findIndex((one) => one.relativePath === next.relativePath);
    // Rows that are not touched stay the same objects, which lets their findings be reused.
    if (place < 0) rows = [...rows, next];
    else rows = below(5) === 0 ? rows.toSpliced(place, 1) : rows.with(place, next);
    if (step % 30 === 15) references = step % 60 === 15 ? { schemas, enumLists: [] } : { enumLists: [] };

    const continued = plain(worldStateOf(rows, references));
    // Nothing is left of it to build on.
    worldStateOf([]).report.warningsByEntryId.get("e1");
    // Findings are kept by row object, so clones find none, while the original rows keep theirs
    // for the next step.
    const fresh = plain(worldStateOf(structuredClone(rows), structuredClone(references)));
    expect(continued, `step ${step}`).toEqual(fresh);
    findings += continued.findings.length;
  }
  // Guards against a run that only compares empty lists.
  expect(findings).toBeGreaterThan(150);
});

test("an entry that cannot be read is not blamed for what it does not say", () => {
  const ada = row("character", "ada", { relationships: [{ person: "[[ben]]" }] });
  const ben = { ...row("character", "ben", {}), parseErrors: ["unexpected end"] };
  const rulesOf = (...rows: LoadedEntry[]) =>
    worldStateOf(rows)
      .report.warningsByEntryId.get("ben")
      ?.map(({ rule }) => rule);
  expect(rulesOf(ada, ben)).toEqual(["unreadable-file"]);
  // Without the parse error the same link is reported, so the check above does leave something
  // out.
  expect(rulesOf(ada, { ...ben, parseErrors: [] })).toContain("one-sided-link");
});
