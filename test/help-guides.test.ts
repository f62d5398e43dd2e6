// @vitest-environment happy-dom
import { readdirSync, readFileSync } from "node:fs";

import { expect, test } from "vitest";

import { screenAt } from "../ui/shell/routes.tsx";
import { HELP_GUIDES } from "../ui/community/help/guides.ts";

const slugs = HELP_GUIDES.map(({ slug }) => slug);

test("every guide's file is listed, and every link in one leads to a guide or a screen", () => {
  expect(readdirSync("ui/community/help/guides").toSorted()).toEqual(
    slugs.map((slug) => `${slug}.md`).toSorted(),
  );
  const paths = HELP_GUIDES.flatMap(({ markdown }) =>
    [...markdown.matchAll(/\]\(#?(\/[^)?]*)/g)].map(([, path = ""]) => path),
  );
  const leadsSomewhere = (path: string) =>
    path.startsWith("/help/") ? slugs.includes(path.slice("/help/".length)) : screenAt(path);
  expect(paths.filter((path) => !leadsSomewhere(path))).toEqual([]);
});

test("every question mark beside a field leads to a guide", () => {
  const named = readdirSync("ui", { recursive: true, encoding: "utf8" })
    .filter((file) => file.endsWith(".tsx") && !file.includes(".test."))
    .flatMap((file) =>
      [...readFileSync(`ui/${file}`, "utf8").matchAll(/\bguide(?:: |=)"([^"]+)"/g)].map(([, slug]) => slug),
    );
  expect(named).toContain("the-spoiler-system");
  expect(slugs).toEqual(expect.arrayContaining(named));
});
