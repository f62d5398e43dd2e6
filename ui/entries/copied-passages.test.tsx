// @vitest-environment happy-dom
import { act, cleanup, fireEvent, render, screen } from "@testing-library/react";
import { afterEach, expect, test } from "vitest";

import { DEFAULT_VIEW } from "../../common/settings.ts";
import { pastedHtml } from "../editing/rich-text/pasted-html.ts";
import { useSettingsStore } from "../store/settings-store.ts";
import { FAKE_WORLD, installFakeBridge, type FakeBridge } from "../store/testing/fake-bridge.ts";
import { useWorldStore } from "../store/world-store.ts";
import { keepFormOfCopies, passageHtml } from "./copied-passages.ts";
import { EntryBody } from "./entry-body.tsx";

/**
 * Each test puts its own bridge here before it renders, because the hook below uninstalls whatever
 * stands in this variable, even when an expectation has failed.
 */
let core: FakeBridge;
afterEach(() => {
  cleanup();
  core.uninstall();
});

test("a copied passage has the links, the pictures and the hidden parts of its text", async () => {
  core = installFakeBridge({
    entries: [
      { type: "character", fields: { id: "hesper", name: "Hesper Sallow" } },
      { type: "asset", fields: { id: "dawn", name: "Dawn", file_path: "images/dawn.png" } },
      { type: "asset", fields: { id: "will", name: "Will", file_path: "will.pdf" } },
    ],
  });
  // The entries have to be in the store before the copy is made: linkOf compares a link's words
  // with the name that it finds there.
  await act(() => useWorldStore.getState().loadInto(FAKE_WORLD));
  const text =
    "Ask [[hesper]] or [[hesper|her]].\n\n[[dawn|At low water]]\n\n[[will|Her will]]\n\n> [spoiler:hidden] She did it.";
  const { container } = render(<EntryBody text={text} />);
  const copied = (node: Node) => {
    const range = document.createRange();
    range.selectNodeContents(node);
    const page = document.createElement("div");
    page.innerHTML = passageHtml(range) ?? "";
    const links = [...page.querySelectorAll<HTMLElement>("[data-wiki-link]")];
    return { page, links: links.map(({ dataset }) => `${dataset["slug"]}|${dataset["display"]}`) };
  };
  const { page, links } = copied(container);
  // The first link shows just the entry's name, so its display stays empty. The word "her" differs
  // from "Hesper Sallow" and is kept as the display.
  expect(links).toEqual(["hesper|", "hesper|her", "dawn|At low water", "will|Her will"]);
  expect(page.querySelector("blockquote")?.textContent).toBe("[spoiler:hidden] She did it.");
  // A range inside this text node holds bare words and no sign that they were hidden. clonePassage
  // finds the closest spoiler around them and wraps the clone in it, so hiddenQuote can still
  // write the level in front.
  const part = container.querySelector("[data-spoiler] p:last-child")!.firstChild!;
  expect(copied(part).page.textContent).toBe("[spoiler:hidden] She did it.");
});

test("rows that are dragged or copied into a text are links to their entries there, and words without one", async () => {
  core = installFakeBridge({
    entries: [
      { type: "character", fields: { id: "hesper", name: "Hesper Sallow" } },
      { type: "document", fields: { id: "sea", name: "The Sea" } },
      { type: "place", fields: { id: "vault", name: "Drowned Vault", spoiler_level: "hidden" } },
    ],
  });
  await act(() => useWorldStore.getState().loadInto(FAKE_WORLD));
  // The vault's level is hidden and the reader sees public entries, so its link must say "Hidden
  // entry" and not "Drowned Vault", though it keeps the slug.
  useSettingsStore.setState({ view: { ...DEFAULT_VIEW, spoilerThreshold: "public" } });
  keepFormOfCopies();
  // linkOf finds the count by this class and takes it off first. Otherwise "Hesper Sallow ×1"
  // would not equal the name, and the words would become a display.
  const count = <b className="hvk-count">×1</b>;
  const { container } = render(
    <>
      <a href="#/entries/hesper?type=character">Hesper Sallow {count}</a>
      <a href="#/entries/hesper">
        <span>Character</span> <b>Hesper Sallow</b> Keeps the light.
      </a>
      <a href="#/documents/sea">The Sea {count}</a>
      <a href="#/entries/vault">Hidden entry</a>
      <a href="#/maps">Maps {count}</a>
    </>,
  );
  const hesper = '<span data-wiki-link="true" data-slug="hesper" data-display="">Hesper Sallow</span>';
  const links = [
    hesper,
    hesper,
    '<span data-wiki-link="true" data-slug="sea" data-display="">The Sea</span>',
    '<span data-wiki-link="true" data-slug="vault" data-display="">Hidden entry</span>',
  ];
  // Nothing is selected yet, so the dragstart listener takes its second branch and gives the
  // dragged link alone. The link to the maps has no entry behind it: that drag is prevented and
  // its data stays empty.
  const dragged = screen.getAllByRole("link").map((link) => {
    const dataTransfer = new DataTransfer();
    fireEvent.dragStart(link, { dataTransfer });
    return dataTransfer.getData("text/html");
  });
  expect(dragged).toEqual([...links, ""]);
  // With a selection that holds the dragged link, the whole selection is given, whichever link the
  // drag starts from.
  getSelection()!.selectAllChildren(container);
  const dataTransfer = new DataTransfer();
  fireEvent.dragStart(container.lastChild!, { dataTransfer });
  expect(dataTransfer.getData("text/html")).toBe(`${links.join("")}Maps`);
  // This range lies within the anchor, so its clone has no link in it. Without the anchor that
  // clonePassage puts back, passageHtml would answer null.
  const range = document.createRange();
  range.selectNodeContents(container.lastChild!);
  expect(passageHtml(range)).toBe("Maps");
});

test("footnotes that are copied with their text are footnotes of the text that gets them", () => {
  core = installFakeBridge({});
  const { container } = render(
    <EntryBody text={"Salt[^a], sand[^b] and salt[^a].\n\n[^a]: From the bay."} />,
  );
  const copied = (node: Node) => {
    const range = document.createRange();
    range.selectNodeContents(node);
    const page = document.createElement("div");
    // The text that gets the passage already has a footnote 4, so the pasted one has to become 5.
    page.innerHTML = pastedHtml(passageHtml(range)!, "Old[^4]");
    return page.textContent;
  };
  // Both signs for "a" lead to the one note. The sign for "b" has no note, so linkFootnotes
  // removes it: left alone, it would read as part of "sand".
  expect(copied(container)).toBe("Salt[^5], sand and salt[^5].[^5]:  From the bay.");
  // Without the note's paragraph, no sign has anything to lead to and all three go. The answer is
  // still not null, since passageHtml counts the signs before it removes them.
  expect(copied(container.querySelector("p")!)).toBe("Salt, sand and salt.");
});
