// @vitest-environment happy-dom
import type { Node } from "@tiptap/pm/model";
import { expect, test } from "vitest";

import type { LoadedEntry } from "../../store/loaded-entry.ts";
import { useWorldStore } from "../../store/world-store.ts";
import { WikiLinkChip } from "./wiki-link-chip.ts";

const row = (id: string, name: string): LoadedEntry => ({
  type: "place",
  relativePath: `places/${id}.md`,
  entry: { id, name, entry_type: "place" },
  body: "",
  rawFrontmatter: {},
  parseErrors: [],
  byteHash: "absent",
});

test("a link is drawn anew when its entry changes, and left alone when another one is saved", () => {
  useWorldStore.setState({ entries: [row("marsh", "The Marsh"), row("ebb", "Ebb")] });
  // The chip reads the attributes of its node and nothing else here. Without words of its own,
  // `display` being null, it shows the entry's name.
  const { dom } = new WikiLinkChip({ attrs: { slug: "marsh", display: null } } as unknown as Node);
  const drawn = dom.firstChild;
  expect(dom.textContent).toBe("The Marsh");
  useWorldStore.setState({ entries: [row("marsh", "The Marsh"), row("ebb", "Low Ebb")] });
  // Drawing anew would put another text node here, even for the same words. That it is the same
  // one shows that `#draw` stopped at the unchanged looks.
  expect(dom.firstChild).toBe(drawn);
  useWorldStore.setState({ entries: [row("marsh", "The Fen")] });
  expect(dom.textContent).toBe("The Fen");
  // With no entry to name it, the link falls back to its slug.
  useWorldStore.setState({ entries: [] });
  expect([dom.textContent, dom.className]).toEqual(["marsh", "hvk-entry-link hvk-entry-link--broken"]);
});
