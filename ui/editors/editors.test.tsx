// @vitest-environment happy-dom
import { act, fireEvent, screen, waitFor, within } from "@testing-library/react";
import { afterEach, expect, test } from "vitest";

import { DEFAULT_NAMING, DEFAULT_VIEW } from "../../common/settings.ts";
import { recordsIn } from "../../common/unknown-values.ts";
import { dump } from "../../common/yaml.ts";
import { pageOnCore } from "../../test/page-on-core.ts";
import { unsavedWork } from "../services/close-guard.ts";
import { useUiStore } from "../services/frame-state.ts";
import { useEntryModeStore } from "../store/editing-stores.ts";
import { useSettingsStore } from "../store/settings-store.ts";
import { useWorldStore } from "../store/world-store.ts";

/**
 * Builds the text of one Markdown file: YAML front matter between two --- lines, then the body.
 * The extra fields are spread after id and name, so a field called name would win over the
 * argument.
 */
const file = (id: string, name: string, fields: object = {}, body = "") =>
  `---\n${dump({ id, name, ...fields })}---\n${body}`;
/**
 * Looks the entry up again at each call, so it shows what the world store holds now; the text on
 * disk is checked separately through tavro.read. An id that is not in the store makes it throw.
 */
const saved = (id: string) => useWorldStore.getState().getEntryById(id)!.entry;
/**
 * Wrapped in act so that React has rendered the new mode before the next line looks at the page.
 */
const setMode = (mode: "read" | "edit") => act(() => useEntryModeStore.getState().setMode(mode));
/**
 * Waits for the button, so it can follow directly on a step that opens a dialog or menu. A string
 * must match the whole accessible name: "Remove" does not find "Remove the record as Abbot". More
 * than one match is an error, which is what the root argument is for.
 */
const press = async (name: string | RegExp, root: HTMLElement = document.body) =>
  fireEvent.click(await within(root).findByRole("button", { name }));
/**
 * Replaces the whole value in one change event. Unlike press it does not wait, so the field must
 * already be on the page.
 */
const type = (label: string | RegExp, value: string) =>
  fireEvent.change(screen.getByLabelText(label), { target: { value } });
/**
 * Passes only when no dialog at all is left, so that the next step cannot find a button in one
 * that is still closing.
 */
const closed = () => waitFor(() => expect(screen.queryByRole("dialog")).toBeNull());
/**
 * Returns once the page reports the save, so the file and the store can be read straight
 * afterwards.
 */
async function save(): Promise<void> {
  await press("Save");
  await screen.findByText("Saved ✓");
}
// The stores are modules shared by the tests in this file. Without the reset, edit mode or a
// lowered spoiler threshold would carry over into the next test.
afterEach(() => {
  useEntryModeStore.setState({ mode: "read" });
  useSettingsStore.setState({ view: DEFAULT_VIEW, naming: DEFAULT_NAMING });
});

// The name is only for choosing and showing: the file has to hold the type's id, festival-2, while
// the read page has to say "Lamp festival".
test("an event gets its type by name and repeats, and its page names the type", async () => {
  const types = [{ id: "festival-2", name: "Lamp festival", fill: "#112233", stroke: "#445566" }];
  await using tavro = await pageOnCore({
    files: { "events/fair.md": file("fair", "Fair", { date_start: "1200-03-04" }) },
    // The write hands back the token that came with the read, so the types must be read first.
    prepare: async (bridge) =>
      bridge.writeEventTypes({ types, token: (await bridge.readEventTypes()).token }),
    route: "/entries/fair",
  });
  setMode("edit");
  // The option is found by the name a user sees, and its own value is then used, so the test does
  // not assume what the select holds.
  const option = await screen.findByRole<HTMLOptionElement>("option", { name: "Lamp festival" });
  fireEvent.change(screen.getByTestId("event-type"), { target: { value: option.value } });
  type("Repeats", "annually");
  await save();
  // The pattern also fixes the layout: recurrence follows directly after type and is a map, with
  // frequency indented by two spaces.
  expect(await tavro.read("events/fair.md")).toMatch(
    /type: festival-2\nrecurrence:\n {2}frequency: annually/,
  );
  setMode("read");
  expect((await screen.findByTestId("entry-read")).textContent).toContain("Lamp festival");
});

test("a stat typed in the editor waits for Save; on the page a hidden class leaves no trace", async () => {
  // Gives two class rows, knight and spy, both at level 1 and each linked by its id.
  const classes = ["knight", "spy"].map((id) => ({ id, class: `[[${id}]]`, level: 1 }));
  // Only the Spy class carries this feature, so 2 points of might come from the class that is
  // hidden further down.
  const raise = { id: "f", type: "affect_stat", stat: "might", op: "add", value: 2 };
  const stats = [{ key: "might", label: "Might", type: "score", default: 10 }];
  await using tavro = await pageOnCore({
    files: {
      "characters/ann.md": file("ann", "Ann", { classes }),
      "classes/knight.md": file("knight", "Knight", { class_stats: stats }),
      "classes/spy.md": file("spy", "Spy", {
        spoiler_level: "hidden",
        class_stats: stats,
        class_levels: [{ features: [raise] }],
      }),
    },
    route: "/entries/ann?tab=abilities",
  });
  setMode("edit");
  const might = await screen.findByRole("textbox", { name: "Might" });
  fireEvent.change(might, { target: { value: "15" } });
  // Enter hands the typed value to the draft; the two checks after it show that the draft has
  // changed while the file has not.
  fireEvent.keyDown(might, { key: "Enter" });
  await screen.findByText("Unsaved changes");
  expect(await tavro.read("characters/ann.md")).not.toContain("class_stats");
  await save();
  // What the classes add stays on top of what is stored.
  expect(saved("ann")["class_stats"]).toEqual({ might: 13 });

  setMode("read");
  const panel = await screen.findByTestId("class-panel");
  expect(panel.textContent).toContain("Spy");
  // Spy has the level "hidden", so lowering the threshold to "public" must take it off a page that
  // is already open. The panel element found earlier is used again, so it has to stay mounted
  // through the change.
  act(() => useSettingsStore.setState(({ view }) => ({ view: { ...view, spoilerThreshold: "public" } })));
  expect(panel.textContent).toContain("Hidden entry");
  // Looks at the markup and not just the text, so a name or id left in a link or attribute fails
  // too. Ignoring case covers both "Spy" and "spy".
  expect(panel.innerHTML).not.toMatch(/spy/i);
});

test("values are chosen from a pick list and taken back, and a class is replaced and removed", async () => {
  // Two of the three values below may be chosen, which is why the third box is expected to be
  // disabled once two are ticked.
  const oaths = { id: "f", type: "choose_from_list", list: "oaths", count: 2 };
  const values = ["Mercy", "Silence", "Thrift"].map((value) => ({ id: value.toLowerCase(), value }));
  // The key doubles as the label, so the replacement dialog shows the same words that the
  // character's class_stats use as keys.
  const stat = (key: string) => ({ key, label: key, type: "score" });
  await using _ = await pageOnCore({
    files: {
      "characters/ann.md": file("ann", "Ann", {
        classes: [{ id: "k", class: "[[knight]]", level: 1, display: "all" }],
        class_stats: { might: 15, honour: 3 },
      }),
      "classes/knight.md": file("knight", "Knight", {
        class_levels: [{ id: "l", features: [oaths] }],
        class_stats: [stat("might"), stat("honour")],
      }),
      "classes/bard.md": file("bard", "Bard", { class_stats: [stat("might"), stat("wit")] }),
    },
    prepare: (bridge) =>
      bridge.enumListsSave({ id: "oaths", name: "Oaths", values, created_at: "", updated_at: "" }, "absent"),
    route: "/entries/ann",
  });
  // A function and not a value, because expect.poll has to read the store afresh on each try.
  const held = () => recordsIn(saved("ann")["classes"]);
  // Opens the menu of one class by its name. After the replacement the same class row answers to
  // "Bard" and no longer to "Knight".
  const more = async (name: string, line: string) => {
    await press(`More for ${name}`);
    fireEvent.click(await screen.findByRole("menuitem", { name: line }));
  };
  // A click toggles, so the same call that ticks two values the first time clears them when the
  // dialog is opened again.
  const tick = async (...names: string[]) => {
    for (const name of names) fireEvent.click(await screen.findByRole("checkbox", { name }));
  };
  await press("Choose…");
  await tick("Mercy", "Thrift");
  expect(screen.getByRole<HTMLInputElement>("checkbox", { name: "Silence" }).disabled).toBe(true);
  await press("Choose");
  await closed();
  // The list item runs the chosen values together in its text content, hence no gap between the
  // two words.
  expect(screen.getByRole("listitem", { name: "Knight" }).textContent).toContain("MercyThrift");
  await press(/^Change: /);
  await tick("Mercy", "Thrift");
  // With both boxes cleared the choice is withdrawn as a whole, and the class asks for it again
  // with "not chosen yet".
  await press("Take the choice back");
  await closed();
  await screen.findByText("not chosen yet");

  await more("Knight", "Replace with another class…");
  type("Class", "bard");
  // Knight has might and honour, Bard has might and wit. So wit is new, might is shared and honour
  // goes.
  expect(screen.getByRole("dialog").textContent).toMatch(
    /New statswit.*Shared statsmight.*Stats that gohonour/,
  );
  await press("Replace class");
  await closed();
  // The level and the display setting belong to the character's row and must outlive the change of
  // class.
  expect(held()).toMatchObject([{ class: "[[bard]]", level: 1, display: "all" }]);
  // The shared might keeps its 15, while honour and its 3 are dropped along with the Knight.
  expect(saved("ann")["class_stats"]).toEqual({ might: 15 });
  await more("Bard", "Remove class…");
  await press("Remove class");
  // Nothing on the page is awaited after the removal, so the store is polled until the row is
  // gone.
  await expect.poll(held).toEqual([]);
});

// Works through four faults in one faction: a loop, a missing parent, a repeated id and a holder
// whose office does not exist. The mending is done in the draft, and one Save at the end writes it
// all.
test("every fault in a faction's offices is listed in its editor and mended there", async () => {
  // Hen and Egg report to each other, Lost reports to an id that is not there, and Twin repeats
  // the id of Hen. The key hat is not one the editor offers; it must come through the edit
  // unharmed.
  const roles = [
    { id: "hen", title: "Hen", parent_role_id: "egg", hat: "tall" },
    { id: "egg", title: "Egg", parent_role_id: "hen" },
    { id: "lost", title: "Lost", parent_role_id: "gone" },
    { id: "hen", title: "Twin" },
  ];
  // The first row points at no office and has no id. The second is never edited, so it must come
  // back exactly as it is, with its seal and still without an id.
  const tenures = [
    { role_id: "gone", character: "[[ann]]" },
    { role_id: "hen", character: "[[ann]]", start: 600, seal: 3 },
  ];
  await using _ = await pageOnCore({
    files: {
      "characters/ann.md": file("ann", "Ann"),
      "factions/bell.md": file("bell", "Bell", { roles, tenures }),
    },
    route: "/entries/bell?tab=organisation",
  });
  setMode("edit");
  const office = (name: string) => screen.findByRole("listitem", { name });
  // Confirming without a change is refused, because Hen would still report to Egg, which reports
  // to Hen. Clearing the parent breaks the loop for both offices.
  await press("Mend…", await office("Hen"));
  await press("Change office");
  await screen.findByText(/cannot report to itself, or to one that reports to it/);
  type(/^Reports to/, "");
  await press("Change office");
  await closed();
  // Here confirming is enough: the parent "gone" does not exist and is dropped, as the saved Lost
  // shows.
  await press("Mend…", await office("Lost"));
  await press("Change office");
  await closed();
  await press("Give it one", await office("Twin"));
  // Offices list their holders with the same button, so the search is narrowed to the region of
  // those without an office.
  await press("Edit this holder", screen.getByRole("region", { name: "Holders without an office" }));
  type("Office", "egg");
  await press("Change holder");
  await closed();

  // Hen still has one holder and Egg below it, so the deletion is refused and both are named.
  await press("More for Hen");
  fireEvent.click(await screen.findByRole("menuitem", { name: "Delete office" }));
  expect((await screen.findByText("“Hen” cannot be deleted yet.")).parentElement?.textContent).toContain(
    "• 1 tenure record: Ann• 1 child role: Egg",
  );
  await save();
  // Egg is the untouched second row and still reports to Hen. Only Twin has a new id, with the
  // prefix role_.
  expect(saved("bell")["roles"]).toEqual([
    { id: "hen", title: "Hen", hat: "tall" },
    roles[1],
    { id: "lost", title: "Lost" },
    { id: expect.stringMatching(/^role_/), title: "Twin" },
  ]);
  // Editing the first tenure gave it an id and the office egg; its link to the character is
  // unchanged.
  expect(saved("bell")["tenures"]).toEqual([
    { id: expect.stringMatching(/^tenure_/), role_id: "egg", character: "[[ann]]" },
    tenures[1],
  ]);
});

// Both choices delete records in several files, so the test breaks off half way and then runs the
// same action again from the same dialog.
test("a mixed faction is locked until one record is kept, and a failed attempt can be run again", async () => {
  // The second membership belongs to another faction. It has to survive the clearing of the ones
  // for Bell.
  const member = (id: string, role: string) =>
    file(id, id, { faction_memberships: [{ faction: "[[bell]]", role }, { faction: "[[other]]" }] });
  // Ann is "Captain" as a member and "captain" as an office holder. That counts as the same title,
  // so she is no difference between the records.
  const organisation = {
    members: [{ character: "[[ann]]", role: "Captain" }],
    roles: [{ id: "r", title: "captain" }],
    tenures: [{ id: "t", role_id: "r", character: "[[ann]]" }],
  };
  await using tavro = await pageOnCore({
    files: {
      "characters/ann.md": member("ann", "Captain"),
      "characters/bo.md": member("bo", "Cook"),
      "factions/bell.md": file("bell", "Bell", organisation),
    },
    route: "/entries/bell?tab=organisation",
  });
  setMode("edit");
  await press("Compare and choose…");
  const dialog = await screen.findByTestId("mixed-faction-dialog");
  // While both records exist the offices cannot be edited, so the button for adding one must be
  // absent.
  expect(screen.queryByText("Add an office…")).toBeNull();
  // Bo has no tenure and is the one difference. The heading for people found only in an office is
  // left out because its list is empty.
  expect(dialog.querySelector(".hvk-facts")?.textContent).toBe("Only as a memberbo, Cook");

  const { updateEntry } = useWorldStore.getState();
  // Only the save of Bo fails. The code under test takes updateEntry from the store at each save,
  // so swapping it there is enough.
  useWorldStore.setState({
    updateEntry: (row) =>
      row.entry.id === "bo" ? Promise.reject(new Error("the disk is full")) : updateEntry(row),
  });
  fireEvent.click(within(dialog).getByText("Keep the offices"));
  await press("Remove the members");
  await screen.findByText(/^Tavro could not finish updating the files \(the disk is full\)/);
  // The faction is written last, so after the failure it still has its members and still counts as
  // mixed.
  expect(await tavro.read("factions/bell.md")).toContain("members:");

  useWorldStore.setState({ updateEntry });
  // The second run may meet a character already cleared by the first; filtering that one again
  // removes nothing more.
  await press("Remove the members");
  await screen.findByText("Add an office…");
  expect(["ann", "bo"].map((id) => saved(id)["faction_memberships"])).toEqual([
    [{ faction: "[[other]]" }],
    [{ faction: "[[other]]" }],
  ]);
  // The offices are the record that was kept, so roles and tenures must be the very ones the
  // faction started with.
  expect(saved("bell")).toMatchObject({ roles: organisation.roles, tenures: organisation.tenures });
  expect(await tavro.read("factions/bell.md")).not.toContain("members:");
});

// The record is stored with the faction Bell although it is edited on Ann's page. "Save record"
// and "Remove" write at once, without the form's own Save.
test("a service record is changed and removed from the character's side", async () => {
  const roles = [{ id: "r", title: "Abbot" }];
  const tenures = [{ id: "t", role_id: "r", character: "[[ann]]", start: 600, notes: "Twice" }];
  await using _ = await pageOnCore({
    files: {
      "characters/ann.md": file("ann", "Ann"),
      "factions/bell.md": file("bell", "Bell", { roles, tenures }),
      "factions/old.md": file("old", "Old", { members: [{ character: "[[ann]]" }] }),
    },
    route: "/entries/ann?tab=ties",
  });
  setMode("edit");
  await press("Add a service record…");
  // Old lists its people as members and has no offices, so it is offered but cannot be chosen.
  expect((await screen.findByRole<HTMLOptionElement>("option", { name: /^Old/ })).disabled).toBe(true);
  // Without a faction the dialog stays open and says what is needed.
  await press("Add record");
  await screen.findByText("Choose the faction this service was given to.");
  await press("Not now");

  await press("Edit the record as Abbot");
  // An emptied note must leave no notes key with text in it: the record saved below has none.
  type(/^Notes/, "");
  await press("Save record");
  await closed();
  expect(saved("bell")["tenures"]).toEqual([{ id: "t", role_id: "r", character: "[[ann]]", start: 600 }]);
  await press("Remove the record as Abbot");
  await screen.findByText(/Faction: Bell\s+Role: Abbot\s+Period: since 600/);
  await press("Remove");
  // Removing the last record leaves an empty list under tenures.
  await expect.poll(() => saved("bell")["tenures"]).toEqual([]);
});

// The connection is only chosen, not added, when the tab is changed. Save must still find it
// although its fields were on the tab that was left.
test("a connection that was chosen is saved with the form from another of its tabs", async () => {
  await using tavro = await pageOnCore({
    files: { "characters/ann.md": file("ann", "Ann"), "characters/bo.md": file("bo", "Bo") },
    route: "/entries/ann?tab=ties",
  });
  setMode("edit");
  const person = await screen.findByTestId("kin-person");
  // Focusing runs the field's own handlers, so it is wrapped in act to let React finish before the
  // key is pressed.
  act(() => person.focus());
  fireEvent.keyDown(person, { key: "ArrowDown" });
  fireEvent.click(await screen.findByRole("option", { name: /Bo/ }));
  fireEvent.change(await screen.findByTestId("kin-type"), { target: { value: "friend" } });
  fireEvent.click(screen.getByRole("tab", { name: "Who" }));
  await save();
  expect(await tavro.read("characters/ann.md")).toContain("[[bo]]");
});

test("the naming check mends a name, ignores and un-ignores others, lists placeholders and keeps secrets", async () => {
  // Merrowhithe differs by one letter from the place Merrowhythe, no entry is called Quillon or
  // Zebedee, and Ossuary stands inside a passage marked hidden.
  const body =
    "She rode to Merrowhithe with old Quillon and young Zebedee.\n\n> [spoiler:hidden]\n> It was Ossuary all along.\n";
  await using tavro = await pageOnCore({
    files: {
      "characters/ann.md": file("ann", "Ann", {}, body),
      "places/merrowhythe.md": file("merrowhythe", "Merrowhythe"),
      "places/merrowhythes.md": file("merrowhythes", "Merrowhythes", { spoiler_level: "hidden" }),
    },
    route: "/entries/merrowhythe",
  });
  setMode("edit");
  // Gives the names in the order of the page. Other lists have items too, so rows without the
  // class naming-issue are skipped.
  const issues = () =>
    screen
      .queryAllByRole("listitem")
      .flatMap((row) => (row.matches(".naming-issue") ? [row.getAttribute("aria-label")] : []));
  const issue = (name: string) => screen.findByRole("listitem", { name });
  act(() => useUiStore.getState().openNamingPanel());
  await waitFor(() =>
    expect(issues()).toEqual(["Merrowhythe", "Merrowhithe", "Quillon", "Zebedee", "Ossuary"]),
  );
  expect(
    screen.getByTestId("generic-entry-name").closest("[data-naming-issue-type=spelling-variant]"),
  ).not.toBeNull();

  await press("Accept", await issue("Merrowhithe"));
  // Accepting writes to Ann's file in the background, hence the poll. The words on either side
  // show that only the name was replaced.
  await expect.poll(() => tavro.read("characters/ann.md")).toContain("to Merrowhythe with");
  // Merrowhythes is a hidden entry and Ossuary a word in a hidden passage, so at "public" neither
  // may leave an issue in the list.
  act(() => useSettingsStore.setState(({ view }) => ({ view: { ...view, spoilerThreshold: "public" } })));
  await waitFor(() => expect(issues()).toEqual(["Quillon", "Zebedee"]));

  fireEvent.click(screen.getByLabelText("Choose all"));
  await press("Always ignore 2…");
  await press("Add 2 to ignores");
  await screen.findByText("The names agree");
  // The pattern [^]* also runs across line breaks, so the two names may stand on different lines,
  // Quillon first.
  expect(await tavro.read("_config/naming-ignores.yaml")).toMatch(/Quillon[^]*Zebedee/);
  fireEvent.click(screen.getByRole("tab", { name: /^Ignored names/ }));
  await press("Remove", await issue("Quillon"));
  // The count in the tab's name is part of the wait: it becomes 1 when Quillon is back among the
  // issues.
  fireEvent.click(await screen.findByRole("tab", { name: "Issues 1" }));
  // No entry bears a similar name here, so accepting Quillon does not rewrite the text but puts it
  // on the list for follow-up.
  await press("Accept", await issue("Quillon"));
  fireEvent.click(await screen.findByRole("tab", { name: "Marked for follow-up 1" }));
  await screen.findByRole("link", { name: "Quillon" });
});

// The names differ only in the accent on the i. The naming panel is never opened, so the notice on
// the entry has to come from the background check.
test("with the background check switched on, a wrong name is marked without anybody asking", async () => {
  await using tavro = await pageOnCore({
    files: { "places/a.md": file("a", "Aldric"), "places/b.md": file("b", "Aldríc") },
    route: "/settings",
  });
  fireEvent.click(await screen.findByRole("tab", { name: /^Writing/ }));
  fireEvent.click(await screen.findByLabelText(/^Check names in the background/));
  await tavro.go("/entries/a");
  expect((await screen.findByTestId("canon-issues")).textContent).toContain(
    "Spelling variant: similar to 1 other: Aldríc",
  );
});

// The asset points at a file that is not among those created here, so opening it has to fail.
test("a file that no page can show is handed to the system, and a refusal is told", async () => {
  await using tavro = await pageOnCore({
    files: { "assets/ledger.md": file("ledger", "Ledger", { file_path: "attachments/ledger.odt" }) },
  });
  // The same button and the same refusal are expected in the list of assets and on the asset's own
  // page.
  for (const route of ["/assets", "/entries/ledger"]) {
    await tavro.go(route);
    await screen.findByTestId(route === "/assets" ? "assets-view" : "entry-read");
    await press("Open Ledger");
    const told = await screen.findByText("The file was not opened");
    expect(told.parentElement?.textContent).toContain("That file is no longer where Tavro left it.");
    // Closes the dialog by its one button. Were it left open, the second round would find the
    // message of the first.
    fireEvent.click(within(told.closest<HTMLElement>(".hvk-dialog")!).getByRole("button"));
  }
});

test("a story arc's quests can be put in another order, each with all that its row holds", async () => {
  // The key mine is not one that Tavro defines, and the second row has no branch_type. Each row
  // has to move whole, without gaining or losing a key.
  const rows = [{ quest_id: "[[toll]]", branch_type: "optional", mine: 1 }, { quest_id: "[[ford]]" }];
  await using _tavro = await pageOnCore({
    files: { "storyArcs/road.md": file("road", "Road", { quest_sequence: rows }) },
    route: "/entries/road",
  });
  setMode("edit");
  await press("Move or remove row 2 of Quests");
  fireEvent.click(await screen.findByRole("menuitem", { name: "Move up" }));
  await save();
  // With two rows, moving the second up is the same as reversing them. toReversed makes a copy, so
  // the rows stay as written.
  expect(saved("road")["quest_sequence"]).toEqual(rows.toReversed());
});

test("a condition that is half typed as text moves with its row, and goes with it", async () => {
  // A condition that compares gold with a number: gate(3) means gold > 3. The number is what tells
  // the typed condition from the others.
  const gate = (gold: number) => ({ op: ">", left: { var: "gold" }, right: { literal: gold } });
  // Nothing else tells these rows apart.
  const objectives = ["a", "b"].map((id) => ({ id, description: "", completion_condition: gate(3) }));
  await using _ = await pageOnCore({
    files: { "quests/toll.md": file("toll", "Toll", { objectives }) },
    route: "/entries/toll?tab=objectives",
  });
  setMode("edit");
  // Rows are named by their position, so the row that was "Objective 1" answers to "Objective 2"
  // once it has moved down.
  const rearrange = async (row: string, how: RegExp) => {
    await press(`Move or remove ${row}`);
    fireEvent.click(await screen.findByRole("menuitem", { name: how }));
  };
  // Parses what the text boxes hold, so the spacing of the JSON does not matter, only the
  // conditions and their order.
  const typed = () =>
    screen
      .queryAllByLabelText<HTMLTextAreaElement>("Condition as text")
      .map(({ value }) => JSON.parse(value));
  await press("Edit as text", await screen.findByRole("group", { name: "Objective 1" }));
  type("Condition as text", JSON.stringify(gate(4)));
  await rearrange("Objective 1", /^Move down/);
  // The typed 4 started in the first row and must now be in the second. If the text stayed with
  // the position, the list would read 4, 3.
  await waitFor(() => expect(typed()).toEqual([gate(3), gate(4)]));
  await rearrange("Objective 2", /^Remove/);
  await waitFor(() => expect(typed()).toEqual([gate(3)]));
  await save();
  // The text of the removed row must not linger as unsaved work after the save.
  expect(unsavedWork().dirty).toBe(false);
});

test("a short field is hidden with the hidden words that are pasted into it", async () => {
  await using _ = await pageOnCore({
    files: { "characters/ann.md": file("ann", "Ann") },
    route: "/entries/ann",
  });
  setMode("edit");
  // A simulated paste event does not put text into a field by itself, so the change event supplies
  // the words and the blur ends the edit.
  const paste = async (name: RegExp, words: string, html: string) => {
    const field = await screen.findByRole("textbox", { name });
    const clipboardData = new DataTransfer();
    clipboardData.setData("text/plain", words);
    clipboardData.setData("text/html", html);
    fireEvent.paste(field, { clipboardData });
    fireEvent.change(field, { target: { value: words } });
    fireEvent.blur(field);
  };
  // From a page that is read, the words come without their marker.
  await paste(/^Pronouns/, "the spy", "<blockquote><p>[spoiler:hidden] the spy</p></blockquote>");
  // The counterpart without a spoiler marker: an ordinary paste that must still be saved as an
  // alias.
  await paste(/^Aliases/, "Heron", "<p>Heron</p>");
  await save();
  const hidden = { field_spoilers: { pronouns: "hidden" } };
  expect(saved("ann")).toMatchObject({ pronouns: "the spy", aliases: ["Heron"], ...hidden });
});
