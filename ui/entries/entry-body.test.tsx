// @vitest-environment happy-dom
import { act, cleanup, fireEvent, render, screen } from "@testing-library/react";
import { afterEach, expect, test } from "vitest";

import { DialogHost } from "../services/dialogs.tsx";
import { useSettingsStore } from "../store/settings-store.ts";
import { FAKE_WORLD, installFakeBridge, type FakeBridge } from "../store/testing/fake-bridge.ts";
import { useWorldStore } from "../store/world-store.ts";
import { EntryBody } from "./entry-body.tsx";

/**
 * Set by show, which each test has to call before the cleanup below can uninstall it.
 */
let core: FakeBridge;
afterEach(() => {
  // Unmounting comes first, so that the components go while the bridge is still installed.
  cleanup();
  core.uninstall();
});

/**
 * Draws a text in a small world where spy and mask are the two entries marked hidden. DialogHost
 * stands beside the page because the question before a website opens is drawn there.
 */
async function show(text: string, onEnlargePicture?: (index: number) => void) {
  const asset = (id: string, file_path: string) => ({ type: "asset", fields: { id, name: id, file_path } });
  core = installFakeBridge({
    entries: [
      { type: "character", fields: { id: "spy", name: "Iven Marl", spoiler_level: "hidden" } },
      { type: "character", fields: { id: "hesper", name: "Hesper Sallow" } },
      asset("dawn", "images/dawn.png"),
      asset("notes", "files/notes.pdf"),
      asset("dusk", "images/dusk.png"),
      { type: "asset", fields: { id: "mask", file_path: "images/mask.png", spoiler_level: "hidden" } },
    ],
  });
  // Awaited, so that the load is over before the page is first drawn and links can find their
  // entries.
  await act(() => useWorldStore.getState().loadInto(FAKE_WORLD));
  // At this threshold spy and mask are kept from the reader, and a passage marked hidden is left
  // out.
  act(() => useSettingsStore.setState(({ view }) => ({ view: { ...view, spoilerThreshold: "revealed" } })));
  render(
    <>
      <EntryBody text={text} onEnlargePicture={onEnlargePicture} />
      <DialogHost />
    </>,
  );
}

test("links lead to entries, tell when one is missing, and give nothing hidden away", async () => {
  await show(
    "Ask **[[hesper]]**, [[ ghost ]] or [[spy|the stranger]], [a stranger](#/entries/spy).\n\n> [spoiler:hidden] It was [[hesper]].",
  );
  const link = screen.getByTestId("entry-read-body-link-hesper");
  expect([link.textContent, link.getAttribute("href")]).toEqual(["Hesper Sallow", "#/entries/hesper"]);
  const broken = screen.getByTestId("entry-read-body-broken-ghost");
  expect([broken.textContent, broken.title]).toEqual([
    "⚠ ghost",
    'Broken link: "ghost" does not resolve to an entry',
  ]);
  // One mask is for the wiki link to spy and one for the plain address of the same entry. The
  // spoiler passage leaves no mask, since it is taken out whole before anything is drawn.
  const masked = screen
    .getAllByTestId("entry-read-body-spoiler-hidden")
    .map(({ textContent }) => textContent);
  expect(masked).toEqual(["■ hidden by spoiler filter", "■ hidden by spoiler filter"]);
  // The markup is searched and not only the text, so that a name left in a title or data attribute
  // fails too.
  expect(document.body.innerHTML).not.toMatch(/stranger|Marl|It was/);
});

test("a text that would hold up the window is shown in portions", async () => {
  // The text has 7 + 2,500,000 + 8 = 2,500,015 letters, so the first portion stops 15 letters
  // before its end and the second holds all of it.
  await show(`Begin. ${"word ".repeat(500_000)}The end.`);
  expect(screen.queryByText(/The end\./)).toBeNull();
  fireEvent.click(screen.getByRole("button", { name: /Show more/ }));
  expect(screen.getByText(/The end\./).textContent).toMatch(/^Begin\./);
  expect(screen.queryByRole("button", { name: /Show more/ })).toBeNull();
});

test("a website opens outside the window, after a question; other addresses do not open", async () => {
  await show("[site](https://a.example/x) and [file](file:///etc/passwd) and [script](javascript:alert)");
  core.answer("openWebLink", () => () => Promise.resolve({ ok: true }));
  const link = screen.getByTestId("entry-link-web");
  // fireEvent gives false when a handler prevented the default, which here means that the browser
  // does not follow the link itself.
  expect(fireEvent(link, new MouseEvent("auxclick", { bubbles: true, cancelable: true, button: 1 }))).toBe(
    false,
  );
  expect(fireEvent.click(link)).toBe(false);
  expect(core.requestsOf("openWebLink")).toEqual([]);
  fireEvent.click(await screen.findByRole("button", { name: "Open the website" }));
  // Lets the promises that follow the answer settle before the requests are read.
  await act(async () => {});
  expect(core.requestsOf("openWebLink")).toEqual([["https://a.example/x"]]);
  expect(screen.getAllByTestId("entry-link-blocked")).toHaveLength(2);
});

test("the address of a link can stand below a spoiler", async () => {
  // The first line has the form of a link definition but is speech: it must be shown, and only
  // once, although definitions are repeated for the parts of a page.
  await show("[Guard]: Halt!\n\nSee [the pier][1].\n\n> [spoiler:teased] So.\n\n[1]: https://a.example/x");
  expect(screen.getByTestId("entry-link-web").textContent).toBe("the pier");
  expect(screen.getAllByText(/Halt!/)).toHaveLength(1);
});

test("a link to a heading of the same page reads as its words", async () => {
  await show("See [the cause](#the-cause).");
  expect(screen.getByText(/^See/).textContent).toBe("See the cause.");
});

test("a table stays a table, with its links", async () => {
  // The escaped bar belongs to the wiki link; a bare one would end the cell.
  await show("| Who | Where |\n|---|---|\n| [[hesper\\|Hes]] | *Saltmarsh* |");
  expect(screen.getAllByRole("columnheader").map((cell) => cell.textContent)).toEqual(["Who", "Where"]);
  const [who, where] = screen.getAllByRole("cell");
  expect(who?.querySelector("a")?.getAttribute("href")).toBe("#/entries/hesper");
  expect([who?.textContent, where?.textContent]).toEqual(["Hes", "Saltmarsh"]);
});

test("pictures know their place among all pictures of the page", async () => {
  const enlarged: number[] = [];
  await show("[[dusk]]\n\nText.\n\n[[dawn]] [[notes]] [[dusk|At low water]]", (index) =>
    enlarged.push(index),
  );
  for (const picture of screen.getAllByRole("button", { name: /^Enlarge/ })) fireEvent.click(picture);
  // The first dusk has place 0. In the second line dawn has 1, notes is no image and takes no
  // place, and dusk has 2.
  expect(enlarged).toEqual([0, 1, 2]);
  expect(screen.getByText("At low water")).toBeTruthy();
});

test("a picture of the world is drawn by its path too, unless its entry is hidden, and no other is loaded", async () => {
  // The bell has no entry and is drawn. The second mask, with a dot segment and a capital, must be
  // known as the same hidden file, and the picture of a site is left as its words.
  await show(
    "![The bell](images/collaboration/bell.png)\n\nA ![mask](images/mask.png), ![mask](images/./Mask.png), ![a site's](https://a.example/b.png).",
  );
  const addresses = screen.getAllByRole("img").map((picture) => picture.getAttribute("src"));
  expect(addresses).toEqual(["halvek-asset://world/images/collaboration/bell.png"]);
  expect(document.body.textContent).toContain(
    "A ■ hidden by spoiler filter, ■ hidden by spoiler filter, a site's.",
  );
});
