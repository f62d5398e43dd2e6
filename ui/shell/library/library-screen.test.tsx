// @vitest-environment happy-dom
import { act, cleanup, fireEvent, render, screen, waitFor } from "@testing-library/react";
import { createMemoryRouter, RouterProvider } from "react-router";
import { afterEach, expect, test } from "vitest";

import {
  FAKE_WORLD,
  installFakeBridge,
  type FakeBridge,
  type FakeEntryFile,
} from "../../store/testing/fake-bridge.ts";
import { useWorldStore } from "../../store/world-store.ts";
import { DialogHost } from "../../services/dialogs.tsx";
import { LibraryScreen } from "./library-screen.tsx";

/**
 * Set by each `openLibrary`, so the tests and the clean-up reach the bridge that was installed
 * last.
 */
let core: FakeBridge;
// The screen goes first, so that nothing mounted has to follow the closing of the world. The
// bridge stays until the store has finished closing.
afterEach(async () => {
  cleanup();
  await useWorldStore.getState().closeWorld();
  core.uninstall();
});

/**
 * Loads the world before the first render, so the screen starts with its entries in the store. Any
 * address other than the library's meets the empty route, which lets a test leave the screen and
 * come back, or read where a save has led. `DialogHost` stands beside the router to give the
 * questions a place to appear.
 */
async function openLibrary(entries: readonly FakeEntryFile[], address = "/browser") {
  core = installFakeBridge({ entries });
  await act(() => useWorldStore.getState().loadInto(FAKE_WORLD));
  const router = createMemoryRouter(
    [
      { path: "/browser", Component: LibraryScreen },
      { path: "*", element: null },
    ],
    {
      initialEntries: [address],
    },
  );
  render(
    <>
      <RouterProvider router={router} />
      <DialogHost />
    </>,
  );
  // An empty `act` lets effects and promises that are already due settle before the test looks at
  // the screen.
  await act(async () => {});
  return router;
}

/**
 * The id is the name too unless `fields` gives another, since the later spread wins. That is why
 * most cards here can be found by their id as text.
 */
const entry = (type: string, id: string, fields: object = {}): FakeEntryFile => ({
  type,
  fields: { id, name: id, ...fields },
});
/**
 * The keys come in document order, so a comparison checks the order of the cards too. A key is
 * type and id, as in `place|mill`.
 */
const cards = () =>
  [...document.querySelectorAll<HTMLElement>("[data-key]")].map((card) => card.dataset["key"]);
const byTestId = (id: string) => screen.getByTestId(id);

test("shows all entries, then those of the chosen type whose names are searched for, then all again", async () => {
  // The times fall from 3 to 1 January, and the cards are expected in that order, newest first.
  // The asset is there to show that it stays out while no type is chosen.
  const router = await openLibrary([
    entry("character", "hesper", { updated: "2026-01-03T00:00:00Z" }),
    entry("place", "harbour", { updated: "2026-01-02T00:00:00Z" }),
    entry("place", "mill", { updated: "2026-01-01T00:00:00Z" }),
    entry("asset", "map"),
  ]);
  expect(cards()).toEqual(["character|hesper", "place|harbour", "place|mill"]);

  fireEvent.click(byTestId("browser-type-place"));
  await waitFor(() => expect(cards()).toEqual(["place|harbour", "place|mill"]));
  expect(router.state.location.search).toBe("?type=place");

  // The search works within the chosen type. `hes` would fit hesper, but that is a character and
  // only places are on show, so nothing is left.
  fireEvent.change(byTestId("browser-search"), { target: { value: "hes" } });
  await waitFor(() => byTestId("browser-nothing-matches"));
  expect(screen.getByRole("status").textContent).toBe("0 entries found");
  fireEvent.click(screen.getByRole("button", { name: "Show all entries" }));
  // Three cards and not two: the button has taken away the type filter along with the search.
  await waitFor(() => expect(cards()).toHaveLength(3));
  expect(byTestId("browser-search")).toHaveProperty("value", "");
});

test("draws every card of a small world, and only those in view of a large one", async () => {
  // One entry more than the 200 that are still drawn whole. `slice(1)` below leaves exactly 200,
  // so the two halves of the test stand on either side of the limit.
  const many = Array.from({ length: 201 }, (_, index) => entry("place", `place-${index}`));
  await openLibrary(many);
  const grid = byTestId("home-grid");
  expect(grid.dataset).toMatchObject({ windowed: "true", total: "201" });
  expect(cards().length).toBeLessThan(100);

  await act(() => useWorldStore.getState().closeWorld());
  // Two mounted screens would give two grids, and `getByTestId` throws when it finds more than
  // one.
  cleanup();
  await openLibrary(many.slice(1));
  expect(byTestId("home-grid").dataset).toMatchObject({ windowed: "false", total: "200" });
  expect(cards()).toHaveLength(200);
});

test("a copy is an entry of its own with the original's fields and text", async () => {
  const original = {
    type: "place",
    fields: { id: "mill", name: "Old Mill", founded: 1047, object_uid: "uid-1", world: "pack/fen" },
    body: "It turns.",
  };
  // The second entry already has the file name that the copy would take first. `old-mill-copy` is
  // in use, so the dialog has to offer `old-mill-copy-2`.
  const router = await openLibrary([original, entry("place", "old-mill-copy")]);
  fireEvent.contextMenu(screen.getByText("Old Mill"));
  fireEvent.click(await screen.findByTestId("browser-entry-menu-copy"));
  expect(byTestId("new-entry-file-name")).toHaveProperty("value", "old-mill-copy-2");
  fireEvent.click(byTestId("new-entry-confirm"));
  await waitFor(() => expect(router.state.location.pathname).toBe("/entries/old-mill-copy-2"));
  const copy = core.file("place", "old-mill-copy-2");
  expect(copy).toMatchObject({ frontmatter: { name: "Old Mill (copy)", founded: 1047 }, body: "It turns." });
  expect(copy?.frontmatter["object_uid"]).not.toBe("uid-1");
  // Or it would leave with that pack, for which nobody has chosen it.
  expect(copy?.frontmatter).not.toHaveProperty("world");
});

test("a new entry that the core refuses leaves its name on the screen, with the reason", async () => {
  await openLibrary([entry("place", "mill")]);
  fireEvent.contextMenu(screen.getByText("mill"));
  fireEvent.click(await screen.findByTestId("browser-entry-menu-copy"));
  fireEvent.change(byTestId("new-entry-name"), { target: { value: "Weir" } });
  // `mill` is the id of the entry that is already there, so the dialog must not let this name
  // through.
  fireEvent.change(byTestId("new-entry-file-name"), { target: { value: "mill" } });
  expect(byTestId("new-entry-confirm")).toHaveProperty("disabled", true);

  fireEvent.change(byTestId("new-entry-file-name"), { target: { value: "weir" } });
  // From here a save is answered with a refusal. `weir` is a free name, so the dialog lets it pass
  // and the refusal comes from the core.
  core.answer(
    "saveEntryIntent",
    () => () => Promise.resolve({ ok: false, status: "io-error", error: "The disk is full." } as never),
  );
  fireEvent.click(byTestId("new-entry-confirm"));
  await screen.findByText("The disk is full.");
  expect(byTestId("new-entry-name")).toHaveProperty("value", "Weir");
});

test("chosen files take tags and a licence, each as one save", async () => {
  await openLibrary(
    [
      entry("asset", "map", { tags: ["old"], license: "unknown" }),
      entry("asset", "sketch"),
      entry("place", "mill"),
    ],
    "/browser?type=asset",
  );
  fireEvent.contextMenu(screen.getByText("map"));
  fireEvent.click(await screen.findByTestId("browser-entry-menu-select"));
  fireEvent.click(screen.getByRole("checkbox", { name: "sketch" }));
  expect(byTestId("browser-selection-bar").textContent).toContain("2 selected");

  // This action is on offer because both chosen rows are assets; with the place among them it
  // would be missing.
  fireEvent.click(byTestId("browser-selection-license"));
  fireEvent.change(byTestId("bulk-set-license-select"), { target: { value: "CC-BY" } });
  fireEvent.click(byTestId("bulk-set-license-confirm"));
  await waitFor(() => expect(screen.queryByTestId("bulk-set-license-dialog")).toBeNull());
  // `old` was there before, so this also shows that a new licence leaves the tags alone.
  expect(core.file("asset", "map")?.frontmatter).toMatchObject({ license: "CC-BY", tags: ["old"] });
  expect(core.file("asset", "sketch")?.frontmatter).toMatchObject({ license: "CC-BY" });
  // Two files are changed by one request, not by one request for each.
  expect(core.requestsOf("saveEntryIntent")).toHaveLength(1);
});

test("chosen entries are named before they go, and stay chosen when they cannot", async () => {
  // The question names eight entries and counts the rest, so nine is the smallest number that
  // brings up its last line, `… and 1 more.`
  const nine = Array.from({ length: 9 }, (_, index) => entry("place", `place-${index + 1}`));
  await openLibrary([...nine, entry("place", "stays")]);
  fireEvent.contextMenu(screen.getByText("place-1"));
  fireEvent.click(await screen.findByTestId("browser-entry-menu-select"));
  // The first was chosen through the menu. Only after that do the other cards answer as tick
  // boxes.
  for (const { fields } of nine.slice(1)) fireEvent.click(screen.getByRole("checkbox", { name: fields.id }));

  // Changes the file without telling the store, so the loaded entry no longer agrees with it. One
  // such file among nine holds back the whole move: ten cards and nine ticks are expected
  // afterwards.
  core.file("place", "place-9")!.body = "Written elsewhere.";
  fireEvent.click(byTestId("browser-selection-delete"));
  const question = await screen.findByText(/^Move 9 entries to the Bin\?/);
  expect(question.textContent).toMatch(/• place-8\n… and 1 more\./);
  fireEvent.click(screen.getByRole("button", { name: "Move 9 to the Bin" }));
  await screen.findByText(/^Nothing was deleted: “place-9” was changed elsewhere/);
  expect(byTestId("browser-selection-bar").textContent).toContain("9 selected");
  expect(cards()).toHaveLength(10);
});

test("an entry that comes back from the Bin is not chosen any more", async () => {
  await openLibrary([entry("place", "inn"), entry("place", "mill")]);
  const choose = async (name: string, line: string) => {
    fireEvent.contextMenu(screen.getByText(name));
    fireEvent.click(await screen.findByTestId(`browser-entry-menu-${line}`));
  };
  await choose("inn", "select");
  fireEvent.click(screen.getByRole("checkbox", { name: "mill" }));
  // Taken before the move, while it still holds both rows. Putting it back below makes `mill`
  // return as it would from the Bin.
  const { entries } = useWorldStore.getState();
  await choose("mill", "delete");
  fireEvent.click(await screen.findByRole("button", { name: "Move to Bin" }));
  await waitFor(() => expect(cards()).toHaveLength(1));
  act(() => useWorldStore.setState({ entries }));
  await waitFor(() => expect(cards()).toHaveLength(2));
  // Both were chosen. A count of one means that `mill` lost its tick when it went, and that `inn`
  // kept its own.
  expect(byTestId("browser-selection-bar").textContent).toContain("1 selected");
});

test("a list keeps its place for a coming back, and gives it to no other list", async () => {
  // Makes `.hvk-scroll` a scrolling box in the test's document. `cleanup` removes only what was
  // rendered, so the test takes this element out itself at the end.
  const style = document.head.appendChild(document.createElement("style"));
  style.textContent = ".hvk-scroll { overflow-y: auto; }";
  const router = await openLibrary([entry("place", "inn"), entry("character", "ann")], "/browser?type=place");
  const scroller = () => document.querySelector(".hvk-scroll")!;
  // Goes to the empty route first, so that the screen is unmounted and built again and does not
  // merely get another address.
  const topOf = async (address: string) => {
    await act(() => router.navigate("/elsewhere"));
    await act(() => router.navigate(address));
    return scroller().scrollTop;
  };
  scroller().scrollTop = 500;
  // Sent by hand, so that listeners hear of the new position whether or not the test's DOM reports
  // it.
  fireEvent.scroll(scroller());
  expect(await topOf("/browser?type=place")).toBe(500);
  // Without `type=place` this is another list, so it must start at the top and not at 500.
  expect(await topOf("/browser")).toBe(0);
  style.remove();
});
