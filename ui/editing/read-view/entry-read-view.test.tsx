// @vitest-environment happy-dom
import { act, cleanup, fireEvent, render, screen, waitFor, within } from "@testing-library/react";
import { afterEach, expect, test } from "vitest";

import { TOO_LONG } from "../../../common/markdown-text.ts";
import type { RelationshipEdge } from "../../../common/relationships.ts";
import type { SchemaFieldDef } from "../../../common/schemas.ts";
import { useRelationshipEdgesStore } from "../../store/relationship-edges-store.ts";
import type { LoadedEntry } from "../../store/loaded-entry.ts";
import type { SpoilerThreshold } from "../../store/rules/spoilers.ts";
import { useSettingsStore } from "../../store/settings-store.ts";
import {
  FAKE_WORLD,
  fakeSchema,
  installFakeBridge,
  type FakeBridge,
  type FakeEntryFile,
} from "../../store/testing/fake-bridge.ts";
import { useShownEntry } from "../../store/use-visible-entries.ts";
import { useWorldStore, useEntry } from "../../store/world-store.ts";
import { EntryReadView } from "./entry-read-view.tsx";

let core: FakeBridge;
// The order matters: the page is taken down first, then the world is closed while the fake bridge
// still stands, and the bridge goes last. `core` is set by `read`, so a test has to call that
// before it ends.
afterEach(async () => {
  cleanup();
  await useWorldStore.getState().closeWorld();
  core.uninstall();
});

interface World {
  entries: readonly FakeEntryFile[];
  fields?: readonly SchemaFieldDef[];
  edges?: readonly Partial<RelationshipEdge>[];
  threshold?: SpoilerThreshold;
}

/** Shows the first entry, whose type has the given fields. */
async function read({ entries, fields = [], edges = [], threshold = "all" }: World) {
  // At least one entry has to be given. The first is the one on the page; the rest are the world
  // around it.
  const { type, fields: first } = entries[0]!;
  // The type of the first entry is left out here so that it does not get a second schema without
  // the given fields. For a place, the others are character and asset; for a dialogue, all three
  // are added.
  const others = ["character", "place", "asset"].filter((other) => other !== type);
  const schemas = [fakeSchema(type, { fields: [...fields] }), ...others.map((other) => fakeSchema(other))];
  core = installFakeBridge({ entries, schemas });
  // The edges have to lie in the fake world before the page asks for them. A test may give just
  // the parts of an edge that it needs, hence the cast.
  core.openWorld().oneFile.edge = edges as RelationshipEdge[];
  await act(() => useWorldStore.getState().loadInto(FAKE_WORLD));
  // `setState` merges at the top level only, so `view` is replaced as a whole and needs both of
  // its keys. It is set before the first drawing, which therefore already keeps to the threshold.
  useSettingsStore.setState({ view: { spoilerThreshold: threshold, worldFilter: "all" } });
  // The entry is read through hooks and not handed in once, so the page follows when a test
  // changes the store or a file afterwards.
  const Page = () => <EntryReadView entry={useShownEntry(useEntry(first.id, type)!)} actions={null} />;
  render(<Page />);
  // The edges arrive after the first drawing. Waiting for them here lets the tests look at
  // relationships at once.
  await waitFor(() => expect(useRelationshipEdgesStore.getState().status).toBe("ready"));
}

/**
 * The given fields are spread last, so a `name` among them wins; without one, an entry is called
 * by its id, as in `town`.
 */
const entry = (type: string, id: string, fields: object = {}, body = ""): FakeEntryFile => ({
  type,
  fields: { id, name: id, ...fields },
  body,
});
const section = (heading: string) => screen.getByRole("heading", { name: heading }).closest("section")!;
/**
 * Relies on the value standing directly behind its `dt`. `getByText` throws when the name is
 * missing or stands there twice, so a wrong page fails here and not with an empty text.
 */
const fact = (name: string) => screen.getByText(name, { selector: "dt" }).nextElementSibling!.textContent;

const king = entry("character", "king", { name: "The Drowned King", spoiler_level: "hidden" });

test("shows fields by their kind, and marks those that players do not see", async () => {
  await read({
    fields: [
      { id: "price", name: "Price", type: "number", prefix: "£", decimal_places: 2 },
      { id: "weight", name: "Weight", type: "number", suffix: " lb" },
      { id: "cursed", name: "Cursed", type: "boolean" },
      { id: "ruler", name: "Ruler", type: "link" },
      { id: "seen", name: "Seen", type: "link_list" },
      { id: "lost", name: "Lost", type: "text" },
    ],
    entries: [
      entry("place", "town", {
        price: 3,
        weight: "heavy",
        cursed: false,
        ruler: "[[king]]",
        seen: ["[[gone|the old road]]", "[[gone]]", "somewhere"],
        lost: "in a fire",
        field_spoilers: { lost: "teased" },
      }),
      king,
    ],
  });
  // The number 3 gets its prefix and two decimals. "heavy" is no number, so it stays as written
  // and gets no " lb", and `false` is an answer to show, not an empty field.
  expect(fact("Price")).toBe("£3.00");
  expect(fact("Weight")).toBe("heavy");
  expect(fact("Cursed")).toBe("No");
  expect(fact("Ruler")).toBe("The Drowned King");
  // No entry has the id `gone`: the first link falls back on its own label, the second on the id.
  // "somewhere" is no link at all and is still listed.
  expect(fact("Seen")).toBe("the old road, gone, somewhere");
  // With the threshold at "all" the teased value is shown, and the trailing word is the mark
  // beside it.
  expect(fact("Lost")).toBe("in a fire Hidden");
});

test("a field's link leads to the entry of the field's type, also where a hidden one shares its id", async () => {
  await read({
    threshold: "public",
    fields: [{ id: "valley", name: "Valley", type: "link", target_type: "place" }],
    entries: [
      entry("place", "town", { valley: "[[ash]]" }),
      entry("place", "ash", { name: "Ash Valley" }),
      entry("character", "ash", { name: "Ash", spoiler_level: "hidden" }),
    ],
  });
  expect(fact("Valley")).toBe("Ash Valley");
  const link = screen.getByText("Ash Valley", { selector: "dd a" });
  // The address carries the type as well, since the id `ash` alone would fit the character too.
  expect(link.getAttribute("href")).toBe("#/entries/ash?type=place");
});

test("keeps everything above the reader's threshold off the page", async () => {
  // Each word stands in a place that has to stay hidden: the king's name, the label of links to
  // him, the field `truth` and the caption of the gate, the field `founded`, and the spoiler
  // blocks with the alias.
  const secret = /Drowned|Sunken|masons|ashes|Below/;
  await read({
    threshold: "public",
    fields: [
      { id: "ruler", name: "Ruler", type: "link" },
      { id: "heir", name: "Heir", type: "link" },
      { id: "founded", name: "Founded", type: "text" },
      { id: "truth", name: "Truth", type: "long_text" },
      { id: "told", name: "Told", type: "text" },
      {
        id: "stores",
        name: "Stores",
        type: "data_table",
        row_mode: "dynamic",
        columns: [{ id: "what", name: "What", type: "text" }],
      },
    ],
    edges: [
      { id: "e1", from_entry_id: "town", to_entry_id: "king", type: "enemy", score: 0, created_at: "1" },
    ],
    entries: [
      entry(
        "place",
        "town",
        {
          ruler: "[[king|the Sunken]]",
          // As people write it by hand.
          heir: "king",
          founded: "on ashes",
          truth: "The masons did it.",
          // As a long text of before.
          told: "Open to [[king|the Sunken]].\n\n> [spoiler:hidden] Below.",
          stores: [{ what: "Grain of [[king|the Sunken]].\n\n> [spoiler:hidden] Below." }],
          aliases: ["Below"],
          // A level that nobody knows hides as well.
          field_spoilers: { founded: "teased", truth: "hidden", aliases: "verysecret" },
        },
        "Built for [[king|the Sunken One]].\n\n> [spoiler:hidden] By [[builder]].\n\n[[gate]]\n\n[[wall]]",
      ),
      entry("asset", "gate", {
        file_path: "images/gate.webp",
        caption: "By masons",
        field_spoilers: { caption: "hidden" },
      }),
      entry("asset", "wall", { file_path: "images/wall.webp", caption: "**High**, by [[king]]" }),
      king,
      entry("character", "builder", {
        name: "Oda",
        hometown: "[[town]]",
        field_spoilers: { hometown: "hidden" },
      }),
    ],
  });
  expect(document.body.textContent).not.toMatch(secret);
  // An address would give the king away even where his name is not drawn, so the markup is
  // searched and not just the text.
  expect(document.body.innerHTML).not.toContain("#/entries/king");
  // `heir` holds the bare id without brackets and has to be recognised as a link all the same.
  expect([fact("Ruler"), fact("Heir")]).toEqual(["Hidden entry", "Hidden entry"]);
  expect(fact("Founded")).toBe("■ hidden by spoiler filter");
  // The label inside the link is replaced and the spoiler block is gone; `trim` leaves aside the
  // white space around what remains.
  expect(fact("Told").trim()).toBe("Open to Hidden entry.");
  // Two pictures stand in the text but one caption is expected, because the gate's own caption is
  // hidden. The wall's caption loses its asterisks, and its link to the king is covered.
  expect([...document.querySelectorAll("figcaption")].map((caption) => caption.textContent)).toEqual([
    "High, by ■ hidden by spoiler filter",
  ]);
  expect(section("Truth").textContent).toContain("■ hidden by spoiler filter");
  expect(section("Relationships").textContent).toContain("Hidden entry");
  // That the passage or the field names her would give it away.
  expect(document.body.textContent).not.toContain("Oda");

  // After a slip in the head of a hidden file nobody can tell that it is hidden.
  const tear = (row: LoadedEntry): LoadedEntry =>
    row.entry.id === "king"
      ? { ...row, entry: { id: "king", name: "king", entry_type: "character" }, parseErrors: ["line 2"] }
      : row;
  // The torn row has no `spoiler_level` any more, so the page must keep the king hidden without
  // one. `act` lets the page draw again before it is looked at.
  act(() => useWorldStore.setState(({ entries }) => ({ entries: entries.map(tear) })));
  expect(fact("Ruler")).toBe("Hidden entry");
  expect(document.body.textContent).not.toMatch(secret);
  expect(document.body.innerHTML).not.toContain("#/entries/king");
});

test("lists family from the character's own file and each relationship once", async () => {
  const pair = { type: "ally", score: 5, created_at: "1" };
  await read({
    entries: [
      entry("character", "hesper", {
        relationships: [
          { person: "[[maud]]", type: "mother" },
          { person: "", type: "sibling", label: "lost twin" },
          { person: "[[iven]]", type: "friend" },
        ],
      }),
      entry("character", "maud", { name: "Maud" }),
      entry("character", "iven", { name: "Iven" }),
    ],
    edges: [
      { ...pair, id: "a", from_entry_id: "hesper", to_entry_id: "iven", mirror_of: "b" },
      { ...pair, id: "b", from_entry_id: "iven", to_entry_id: "hesper", mirror_of: "a" },
      { ...pair, id: "c", from_entry_id: "maud", to_entry_id: "hesper", type: "debt" },
    ],
  });
  const rows = [...section("Relationships").querySelectorAll("dt")].map((label) => [
    label.textContent,
    label.nextElementSibling!.textContent,
  ]);
  // The mother comes from the file as a parent, and the sibling without a person keeps its label.
  // The friend in the file is no family and adds no row. Edges `a` and `b` mirror each other and
  // make one row with a double arrow, while `c` comes in from Maud, who therefore stands here
  // twice.
  expect(rows).toEqual([
    ["parent", "Maud"],
    ["lost twin", "unknown"],
    ["← debt", "Maud"],
    ["⇄ ally", "Iven"],
  ]);
});

test("lists what the entry links to, and the entries whose fields name it", async () => {
  await read({
    entries: [
      entry("place", "town", { near: "[[sea]]" }, "[[town]] lies by [[nowhere]] and [[sea]]."),
      entry("place", "sea", { name: "The sea" }),
      entry("character", "keeper", { name: "Keeper", home: "[[town]]" }),
      entry("character", "poet", { name: "Poet" }, "I sing of [[town]]."),
    ],
  });
  const namesIn = (heading: string) =>
    within(section(heading))
      .getAllByRole("link")
      .map((link) => link.textContent);
  // The link of the town to itself is left out, and the sea, named in a field and in the text,
  // counts once. `nowhere` has no entry and is listed by its id.
  expect(namesIn("Links")).toEqual(["nowhere", "The sea"]);
  // The poet names the town in running text alone, which does not count as a mention here.
  expect(namesIn("Mentioned in")).toEqual(["Keeper"]);
});

test("marking a placeholder complete takes the mark out of its file", async () => {
  await read({ entries: [entry("place", "town", { needs_followup: true, note: "kept" })] });
  fireEvent.click(screen.getByRole("button", { name: "Mark complete" }));
  await waitFor(() => expect(screen.queryByTestId("stub-banner")).toBeNull());
  // This looks at the file in the fake core, not at the page: other fields have to survive the
  // save, and the mark has to be removed, not set to `false`.
  expect(core.file("place", "town")!.frontmatter).toMatchObject({ note: "kept" });
  expect(core.file("place", "town")!.frontmatter).not.toHaveProperty("needs_followup");
});

test("draws each picture of the entry once and shows it large from where it was pressed", async () => {
  await read({
    fields: [{ id: "hero_image", name: "Hero image", type: "image_asset" }],
    entries: [
      entry(
        "place",
        "town",
        {
          hero_image: "[[harbour]]",
          images: [
            { path: "images/harbour.webp" },
            { path: "images/gate.webp" },
            { path: "images/downs.webp", caption: "The downs" },
          ],
        },
        "Come in.\n\n[[gate]]",
      ),
      entry("asset", "harbour", { file_path: "images/harbour.webp", alt_text: "Ships" }),
      entry("asset", "gate", { file_path: "images/gate.webp" }),
    ],
  });
  // Five references lead to three files: the harbour is both hero image and listed picture, the
  // gate is both listed and embedded in the text. The first place in reading order decides where
  // each is drawn.
  const sources = [...document.querySelectorAll("article img")].map((image) => image.getAttribute("src"));
  expect(sources.map((source) => source!.split("/").at(-1))).toEqual([
    "harbour.webp",
    "gate.webp",
    "downs.webp",
  ]);
  fireEvent.click(screen.getByRole("button", { name: "Enlarge gate" }));
  const dialog = await screen.findByRole("dialog");
  expect(dialog.querySelector("img")!.src).toContain("gate.webp");
  // The key is pressed on a button inside the dialog and bubbles up from there. The picture after
  // the gate is the downs, and the dialog takes its name from that caption.
  fireEvent.keyDown(within(dialog).getByRole("button", { name: "Close" }), { key: "ArrowRight" });
  expect(screen.getByRole("dialog", { name: "The downs" }).querySelector("img")!.src).toContain("downs.webp");
});

test("a file whose head cannot be understood is shown as it is written, until it can be read", async () => {
  await read({ entries: [entry("place", "town", {}, "The town.")] });
  cleanup();
  const { entries } = useWorldStore.getState();
  // Only the row in the store is broken; the file in the fake core is still whole, which is why
  // reading it again can succeed. The row is swapped while no page is drawn.
  const broken = {
    ...entries[0]!,
    byteHash: "before",
    parseErrors: ["line 2"],
    body: "---\nname: [Town\n---\nThe town.",
  };
  useWorldStore.setState({ entries: [broken] });
  const Page = () => <EntryReadView entry={useShownEntry(useEntry("town")!)} actions={null} />;
  render(<Page />);
  // The whole text is compared, with the lines of the head, so nothing of the file may be left out
  // or turned into formatting.
  expect(screen.getByText(/name: \[Town/).textContent).toBe(broken.body);
  fireEvent.click(screen.getByRole("button", { name: "Read it again" }));
  await waitFor(() => expect(screen.queryByTestId("entry-unreadable")).toBeNull());
  screen.getByText("The town.");
});

test("a file that was too large to read is not offered as an empty page to write on", async () => {
  await read({ entries: [entry("place", "town", {}, "")] });
  // Shows that an empty entry does offer the button. Without this, its absence below would prove
  // nothing.
  screen.getByRole("button", { name: "Start writing" });
  cleanup();
  const [town] = useWorldStore.getState().entries;
  // The row is handed in directly with its error, so the store and the file stay as they were.
  const Page = () => (
    <EntryReadView entry={useShownEntry({ ...town!, parseErrors: [TOO_LONG] })} actions={null} />
  );
  render(<Page />);
  screen.getByText("This file is too large for Tavro.");
  expect(screen.queryByRole("button", { name: "Start writing" })).toBeNull();
});

test("a dialogue that is written in its graph is not called empty", async () => {
  await read({ entries: [entry("dialogue", "toll", { graph: { nodes: [{ id: "line-1" }] } })] });
  // The body is empty and the graph's single node has no text, yet that node is enough for the
  // entry to count as written.
  expect(screen.queryByText("Nothing written yet")).toBeNull();
});
