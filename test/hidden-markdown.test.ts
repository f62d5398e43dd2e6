// @vitest-environment happy-dom
/** One law for all markdown: nothing hidden reaches a reader, and what stands apart from it does. */
import { act, cleanup, render } from "@testing-library/react";
import { createElement } from "react";
import { expect, onTestFinished, test } from "vitest";

import { EVERYONE } from "../common/campaign/audiences.ts";
import type { ParsedEntry } from "../common/entries.ts";
import { withoutComments } from "../common/markdown-comments.ts";
import { shownEntries } from "../core/ai/lore/shown-entries.ts";
import { payloadForAudience } from "../ui/campaign/audience/audience-payload.ts";
import { grantAccess } from "../ui/campaign/audience/grants.ts";
import { createProjectionRegistry } from "../ui/campaign/audience/projection-registry.ts";
import { buildShareSource } from "../ui/campaign/audience/share-source.ts";
import { buildCampaignWorld } from "../ui/campaign/campaign-world.ts";
import { newCampaign } from "../ui/campaign/store/campaign-record.ts";
import { buildExportBundle } from "../ui/documents/export/build-bundle.ts";
import { engineEntryRecord } from "../ui/documents/export/engine-files.ts";
import { planExport } from "../ui/documents/manuscript/export-plan.ts";
import { buildManuscript, manuscriptMarkdown } from "../ui/documents/manuscript/manuscript.ts";
import { randomNumbers } from "../ui/documents/screenplay/script-testing.ts";
import { EntryBody } from "../ui/entries/entry-body.tsx";
import { maskedExcerpt } from "../ui/entries/entry-excerpt.ts";
import type { LoadedEntry } from "../ui/store/loaded-entry.ts";
import { useSettingsStore } from "../ui/store/settings-store.ts";
import { useWorldStore } from "../ui/store/world-store.ts";

/** `zqx` stands in all that is hidden, `Iven` is what a link calls it. */
const LINKS = [
  "[[spy-zqx|Iven]]",
  "[[spy-zqx|]]",
  "[[gate|to [[spy-zqx|Iven]]",
  "[Iven \\[a\\] **b**](#/entries/spy-zqx 'Iven')",
  "[Iven][1]",
  "[1]",
  "![Iven][2]",
  '<a class="b" href="#/entries/spy-zqx">Iven</a>',
  "`[[spy-zqx]]`",
  "![Iven](images/zqx.png)",
  "[[picture-zqx]]",
  "<!-- Zqx -->",
  "**[[spy-zqx]]**",
  "[to [[spy-zqx|Iven]]](#/entries/gate)",
  "[to [[spy-zqx]]](https://merrow.org)",
  '<a href="#/entries/gate">to [Iven][1]</a>',
  "#/entries/spy-zqx",
  "`#/entries/spy-zqx`",
  "[Iven](#/entries/spy\\-zqx)",
  '<img src="images/zqx.png" alt="Iven">',
  // Mistyped.
  "[[spy-zqx|Iven]",
  "[Iven](#/entries/spy-zqx",
  '<a title="a > b" href="#/entries/spy-zqx>Iven</a>',
  '<a href="#/entries/spy-zqx"\n\n>Iven</a>',
  '<a\n\nhref="#/entries/spy-zqx">Iven\n\nIven</a>',
  "http://tavro.localhost/#/entries/spy-zqx",
  "<!-- [[spy-zqx|Iven -->",
  // Never closed, they are no link.
  "<a ",
  "[gate](",
];
const DEFINITIONS = "[1]: #/entries/spy-zqx\n[2]: images/zqx.png 'Iven'";

/** Hidden passages in quotes, items and notes, however deep. */
function randomMarkdown(seed: number, isLoose: boolean): string {
  const random = randomNumbers(seed);
  const any = <Item>(items: readonly Item[]): Item => items[random(items.length)]!;
  let words = 0;
  const within = (first: string, others: string, text: string) =>
    first + text.replaceAll("\n", `\n${others}`).replaceAll(/[ \t]+$/gm, "");
  type Place = "open" | "quoted" | "hidden";
  function blocks(place: Place, depth: number): string {
    return Array.from({ length: 1 + random(3) }, () => block(place, depth)).reduce(
      (above, below) =>
        above + (isLoose ? "\n\n" : any(["\n\n", below.startsWith("[^") ? "\n\n" : "\n"])) + below,
    );
  }
  function block(place: Place, depth: number): string {
    const isHidden = place === "hidden";
    // Below a hidden passage, the rest of the quote around it is hidden, too.
    const word = () => (isHidden ? "Zqx" : place === "quoted" ? "said" : `w${(words += 1)}w`);
    const inner = (within = place) => blocks(within, depth - 1);
    const plain = [
      () => word(),
      () => `${word()} ${isHidden ? word() : LINKS[(seed + words) % LINKS.length]}\n${word()}`,
      () => `## ${word()}\n\n${word()}`,
      () => `${word()} <!-- Zqx\nZqx -->`,
      () => `\`\`\`\n${word()}\n\n${word()}\n\`\`\``,
      () => `| ${word()} |\n| --- |\n| ${word()} |`,
    ];
    if (depth === 0) return any(plain)();
    return any([
      ...plain,
      () => within("> ", "> ", inner(isHidden ? place : "quoted")),
      () => within("- ", "  ", inner()),
      () => within("1. ", "   ", inner()),
      () => within(`[^${(words += 1)}]: `, "    ", inner()),
      ...Array<() => string>(3).fill(() => {
        const passage = blocks("hidden", depth - 1);
        const begins = passage.startsWith("Zqx")
          ? `[spoiler:hidden] ${passage}`
          : `[spoiler:hidden]\n\n${passage}`;
        return within("> ", any(["> ", "> ", ">"]), begins);
      }),
    ])();
  }
  const link = LINKS[(seed >> 1) % LINKS.length];
  return `${blocks("open", 3)}\n\nw0w ${link} w00w\n\n${DEFINITIONS}\n`;
}

const row = (type: string, id: string, fields: object, body = ""): LoadedEntry => {
  const entry = { id, name: id, entry_type: type, object_uid: `uid-${id}`, ...fields };
  const relativePath = `${type}/${id}.md`;
  return { type, relativePath, entry, body, rawFrontmatter: entry, parseErrors: [], byteHash: "" };
};
const hidden = { spoiler_level: "hidden" };
const worldWith = (body: string) => [
  row("document", "open", { notes: body }, body),
  row("place", "gate", {}),
  row("character", "spy-zqx", { ...hidden, name: "Iven" }),
  row("asset", "picture-zqx", { ...hidden, file_path: "images/zqx.png" }),
];

function told(rows: readonly LoadedEntry[]): Record<string, string> {
  const [document] = rows as [LoadedEntry];
  const bundle = buildExportBundle(rows, "public", "all");
  const plan = planExport({ document, entries: rows }, "document", "public");
  const sheet = { ...plan, scope: "document", byline: "", titlePage: false } as const;
  const grant = { audience: EVERYONE, capability: "view", atIso: "", sessionUid: null } as const;
  const { campaign } = grantAccess(newCampaign("c", ""), { ...grant, objectUid: "uid-open" });
  const { inputs, facts } = buildCampaignWorld(rows);
  const table = { campaign, share: buildShareSource(inputs, campaign), facts, conditionNames: [] };
  const parsed = rows.map(({ entry, body, ...rest }): ParsedEntry => {
    const { type, relativePath, parseErrors, byteHash } = rest;
    return { type, relativePath, parseErrors, byteHash, id: entry.id, frontmatter: entry, body };
  });
  return {
    export: JSON.stringify(bundle.entries),
    "engine file": JSON.stringify(
      bundle.entries.map((entry) => engineEntryRecord(entry, "document", { plain: true, pictures: true })),
    ),
    manuscript: manuscriptMarkdown(buildManuscript(plan.document, plan.book, plan.chapters, sheet)),
    players: JSON.stringify(payloadForAudience(table, EVERYONE, createProjectionRegistry("c"))),
    prompt: JSON.stringify(shownEntries(parsed, "public").map(({ body }) => withoutComments(body))),
  };
}

test("of random markdown, readers get no hidden word and all that stands apart from one", () => {
  onTestFinished(cleanup);
  act(() => useSettingsStore.setState(({ view }) => ({ view: { ...view, spoilerThreshold: "public" } })));
  const page = render(null);
  // A few of the tens of thousands that were tried.
  for (let seed = 0; seed < 150; seed += 1) {
    // Right below a hidden passage, words can belong to it.
    const isLoose = seed % 2 === 0;
    const text = randomMarkdown(seed, isLoose);
    const rows = worldWith(text);
    act(() => useWorldStore.setState({ entries: rows }));
    page.rerender(createElement(EntryBody, { text }));
    const open = isLoose ? (text.match(/w\d+w/g) ?? []) : [];
    const excerpt = maskedExcerpt(text, { entries: rows, threshold: "public" }, text.length);
    for (const [where, words] of Object.entries({ page: page.container.innerHTML, excerpt, ...told(rows) })) {
      // In a story, the words that its writer chose for a link are printed.
      const secret = (where === "manuscript" ? /zqx|\]\[/i : /zqx|iven/i).exec(words)?.[0];
      const lost = open.filter((word) => !words.includes(word));
      expect({ where, secret, lost, text }).toEqual({ where, secret: undefined, lost: [], text });
    }
  }
});
