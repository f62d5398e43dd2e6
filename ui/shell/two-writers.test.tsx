// @vitest-environment happy-dom
import { rm } from "node:fs/promises";

import { fireEvent, screen, waitFor, within } from "@testing-library/react";
import { expect, test } from "vitest";

import { pageOnCore } from "../../test/page-on-core.ts";

/**
 * "Sea" stands on the variable that the form edits and "Purse" on its neighbour, so a test can
 * change either one in the same file by replacing a single word.
 */
const VARIABLES = `version: 1
variables:
  - { name: tide, type: string, scope: global, category: Sea }
  - { name: gold, type: string, scope: global, category: Purse }
`;
const PRESETS = `version: 1
presets:
  - { id: flood, name: Flood, values: { global: {}, perCharacter: {}, perFaction: {}, perPlace: {} }, relationships: {}, description: Sea }
`;
const STAMPS = "created_at: '2026-01-01T00:00:00.000Z'\nupdated_at: '2026-01-01T00:00:00.000Z'\n";
const PICK_LIST = `id: winds\nname: Winds\ndescription: Sea\nvalues: []\n${STAMPS}`;
/**
 * The tests swap "Sea" by a replace that minds capitals and takes the first match, so the
 * description changes and the key "season" further down stays as it is.
 */
const CALENDAR = `id: tides
name: Tides
description: Sea
era_markers: { positive: AD, negative: BC }
months: [{ name: High, days: 30, season: '' }]
weekdays: [Ebb]
leap_rule: { kind: none }
moons: []
year_zero: false
${STAMPS}`;

/** Not by its role, which takes seconds to work out for a whole page. */
const press = async (name: string) =>
  fireEvent.click(await screen.findByText(name, { selector: "#main button" }));
/**
 * The change event puts the whole new text in at once, in place of what the field held, rather
 * than letter by letter.
 */
const type = async (label: RegExp, text: string) =>
  fireEvent.change(await screen.findByLabelText(label, { selector: "#main *" }), { target: { value: text } });

/** Each opens a form in which the file's word "Sea" stands in the field. */
const forms = [
  {
    file: "_world/variables.yaml",
    text: VARIABLES,
    route: "/variables",
    open: async () => fireEvent.click(await screen.findByTestId("variable-edit-tide")),
    field: /^Category/,
  },
  {
    file: "_world/sim-presets.yaml",
    text: PRESETS,
    route: "/sim-presets",
    open: async () => fireEvent.click(await screen.findByTestId("preset-edit-flood")),
    field: /^Description/,
  },
  {
    file: "_enums/winds.yaml",
    text: PICK_LIST,
    route: "/schemas",
    open: async () => {
      fireEvent.click(await screen.findByText("Pick lists"));
      fireEvent.click(await screen.findByText("Winds"));
    },
    field: /^Description/,
  },
  {
    file: "calendars/tides.yaml",
    text: CALENDAR,
    route: "/calendars/tides",
    // This route shows the form straight away, so there is nothing to click. The wait for the
    // field in the next step covers the loading.
    open: async () => undefined,
    field: /^Description/,
  },
];

test.each(forms)(
  "what another program wrote into $file while its form was open goes only when the person says so",
  async ({ file, text, route, open, field }) => {
    // The page is disposed of when the test's scope ends, also when an expectation fails halfway.
    await using tavro = await pageOnCore({ files: { [file]: text }, route });
    await open();
    await type(field, "Mine");
    // The order matters: the form is already open and holds an edit when the file changes, so what
    // it was opened with is older than what is on disk at the save.
    await tavro.write(file, text.replace("Sea", "Theirs"));
    await press("Save");
    await screen.findByText(/was changed elsewhere since you opened it/);
    // A refused save must lose neither side: the file keeps the other program's word and the field
    // keeps the person's.
    expect(await tavro.read(file)).toContain("Theirs");
    expect(screen.getByLabelText<HTMLInputElement>(field).value).toBe("Mine");

    // Taking over the saved text replaces the draft. The field then starts from "Theirs", and the
    // next edit is made on top of that.
    await press("Show what is saved");
    expect(screen.getByLabelText<HTMLInputElement>(field).value).toBe("Theirs");
    await type(field, "Mine again");
    // The second half plays the same clash with a file that is gone instead of changed.
    await rm(`${tavro.world}/${file}`);
    await press("Save");
    await screen.findByText(/was removed elsewhere since you opened it/);
    // "Keep mine" only settles the question. It takes one more Save to write the file, which here
    // has to come into being again.
    await press("Keep mine");
    await press("Save");
    await waitFor(async () => expect(await tavro.read(file)).toContain("Mine again"));
  },
);

// From the third form on, which leaves the pick list and the calendar. Each of these has a file to
// itself, so one broken write makes the whole of what is edited unreadable.
test.each(forms.slice(2))(
  "$file, which cannot be read while another program is at it, is not taken for removed",
  async ({ file, text, route, open, field }) => {
    await using tavro = await pageOnCore({ files: { [file]: text }, route });
    await open();
    await type(field, "Mine");
    // An opened bracket that is never closed is not valid YAML, like a file caught in the middle
    // of being written.
    await tavro.write(file, "id: [");
    await press("Save");
    // The message must differ from the one for a removed file: the file is still there, and its
    // content is merely unknown for now.
    await screen.findByText(/changed on disk since this edit/);
    // Once the file can be read again, the same Save can tell what happened and reports an
    // ordinary change by somebody else.
    await tavro.write(file, text.replace("Sea", "Theirs"));
    await press("Save");
    await screen.findByText(/was changed elsewhere since you opened it/);

    // Now the file breaks while the notice of a change is already up. Coming back to the window
    // makes the page look again, and the notice goes, since there is no readable text left to
    // speak of.
    await tavro.write(file, "id: [");
    fireEvent.focus(window);
    await waitFor(() => expect(screen.queryByText(/elsewhere since you opened it/)).toBeNull());
    // With readable text back, the next focus has to bring the notice up again. Otherwise the
    // person could overwrite "Theirs" without having been told of it.
    await tavro.write(file, text.replace("Sea", "Theirs"));
    fireEvent.focus(window);
    await screen.findByText(/was changed elsewhere since you opened it/);
    await press("Keep mine");
    await press("Save");
    await expect.poll(() => tavro.read(file)).toContain("Mine");
  },
);

test("a pick list that cannot be read while another program is at it does not pass for one in the Bin", async () => {
  const { file, text, route, open, field } = forms[2]!;
  await using tavro = await pageOnCore({ files: { [file]: text }, route });
  await open();
  await type(field, "Mine");
  await tavro.write(file, "id: [");
  await press("Save");
  await screen.findByText(/changed on disk since this edit/);
  // Moving to the Bin is refused as well while the list cannot be read. The form stays open with
  // the draft in it, so nothing typed is lost by trying.
  await press("Move to Bin");
  await screen.findByText(/^Nothing was moved to the Bin: Tavro cannot read this list/);
  expect(screen.getByLabelText<HTMLInputElement>(field).value).toBe("Mine");
});

test("what another program wrote beside the variable that is edited stays, and is no conflict", async () => {
  // The cast to a tuple of one tells TypeScript that the first form exists, so its parts need no
  // check for undefined.
  const [{ file, text, route, open, field }] = forms as [(typeof forms)[0]];
  await using tavro = await pageOnCore({ files: { [file]: text }, route });
  await open();
  await type(field, "Mine");
  // "Purse" belongs to gold, while the form edits tide. A conflict is judged by the variable and
  // not by the whole file, so one Save is enough here.
  await tavro.write(file, text.replace("Purse", "Theirs"));
  await press("Save");
  // "Mine" comes first because tide is listed above gold. The class [^] matches line breaks too,
  // so the pattern can reach from one variable to the other.
  await expect.poll(() => tavro.read(file)).toMatch(/Mine[^]*Theirs/);
});

test("notes on a relationship outlive what another program wrote about it, even where it changed its place", async () => {
  // Each of the two files describes the relationship from one end and names the other as its
  // mirror, so the helper takes the ends and the partner as they differ.
  const edge = (id: string, ends: string, partner: string) =>
    `id: ${id}\n${ends}\ntype: allied\nscore: 60\nnotes: Ours\nmirror_of: ${partner}\n${STAMPS}`;
  const ours = edge("one", "from_entry_id: ann\nto_entry_id: bob", "two");
  await using tavro = await pageOnCore({
    files: {
      "characters/ann.md": "---\nname: Ann\n---\n",
      "characters/bob.md": "---\nname: Bob\n---\n",
      "relationships/one.yaml": ours,
      "relationships/two.yaml": edge("two", "from_entry_id: bob\nto_entry_id: ann", "one"),
    },
    route: "/entries/ann",
  });
  fireEvent.click(await screen.findByTestId("entry-mode-edit"));
  fireEvent.click(await screen.findByTestId("edit-relationship-open"));
  const form = screen.getByTestId("edit-relationship").querySelector("form")!;
  fireEvent.change(form.querySelector("textarea")!, { target: { value: "Mine" } });
  // The other program changes two things: the notes, which the person is editing too, and the
  // score, which the form leaves alone.
  await tavro.write("relationships/one.yaml", ours.replace("Ours", "Theirs").replace("60", "-5"));
  fireEvent.submit(form);
  fireEvent.click(await within(form).findByText("Keep mine"));
  // Choosing "Keep mine" has not written anything yet, so the file still holds the other notes.
  expect(await tavro.read("relationships/one.yaml")).toContain("Theirs");
  // The second submit puts only the edited notes over the file. The score stays at -5, where
  // writing back the whole record as it was opened would have returned it to 60.
  fireEvent.submit(form);
  await expect.poll(() => tavro.read("relationships/one.yaml")).toMatch(/score: -5\nnotes: Mine/);
});

test("a member's new role lands beside what another program wrote, and over its own word on them only when asked again", async () => {
  // The role and the text below the front matter vary separately, so a test can change the member
  // itself or only something beside it.
  const guild = (role: string, text: string) =>
    `---\nname: Guild\nmembers: [{ character: "[[ann]]", role: ${role} }]\n---\n${text}\n`;
  const file = "factions/guild.md";
  await using tavro = await pageOnCore({
    files: { "characters/ann.md": "---\nname: Ann\n---\n", [file]: guild("Mason", "") },
    route: "/entries/guild",
  });
  fireEvent.click(await screen.findByTestId("entry-mode-edit"));
  fireEvent.click(await screen.findByText("Organisation", { selector: "[role=tab]" }));
  const changeRole = async (role: string) => {
    fireEvent.click(await screen.findByLabelText("Edit this member"));
    fireEvent.change(await screen.findByLabelText("Role"), { target: { value: role } });
  };
  const save = () => fireEvent.click(screen.getByTestId("member-confirm"));

  await changeRole("Clerk");
  // The role on disk is still "Mason", as it was when the dialog opened, and only the text is new.
  // So the save goes through at once and keeps both.
  await tavro.write(file, guild("Mason", "Theirs"));
  save();
  await expect.poll(() => tavro.read(file)).toMatch(/Clerk[^]*Theirs/);
  await waitFor(() => expect(screen.queryByTestId("member-dialog")).toBeNull());

  // The other program's word is read at the save, or when the person comes back from it.
  for (const theirs of ["Thief", "Smith"]) {
    // In the first round the page learns of "Thief" only at the save. In the second, the focus
    // brings "Smith" onto the page while the dialog is open, and that must not pass for the word
    // the person started from.
    await changeRole("Master");
    await tavro.write(file, guild(theirs, "Theirs"));
    if (theirs === "Smith") {
      fireEvent.focus(window);
      await screen.findByText("Smith");
    }
    save();
    await screen.findByText(/This member was changed elsewhere/);
    // The first save only warns, and the file is untouched. The second one counts as the answer
    // and writes the person's role, still beside the other program's text.
    expect(await tavro.read(file)).toContain(theirs);
    save();
    await expect.poll(() => tavro.read(file)).toMatch(/Master[^]*Theirs/);
    await waitFor(() => expect(screen.queryByTestId("member-dialog")).toBeNull());
  }

  // Removal is held to the same rule: the page knows the member as "Master" and the file now says
  // "Thief", so the member is not taken out on the first confirmation.
  await tavro.write(file, guild("Thief", "Theirs"));
  fireEvent.click(screen.getByLabelText("Remove this member"));
  fireEvent.click(await screen.findByText("Remove"));
  await screen.findByText(/This member was changed elsewhere/);
  expect(await tavro.read(file)).toContain("Thief");
});

test("a holder's notes land beside what another program wrote, and over its own only when asked again", async () => {
  // The notes are kept in the organisation's file, although the test edits them from the person's
  // entry. The clash is therefore about a file other than the one on screen.
  const guild = (notes: string, text: string) =>
    `---\nname: Guild\nroles: [{ id: clerk, title: Clerk }]\ntenures: [{ id: one, role_id: clerk, character: "[[ann]]", notes: ${notes} }]\n---\n${text}\n`;
  const file = "factions/guild.md";
  await using tavro = await pageOnCore({
    files: { "characters/ann.md": "---\nname: Ann\n---\n", [file]: guild("Old", "") },
    route: "/entries/ann",
  });
  fireEvent.click(await screen.findByTestId("entry-mode-edit"));
  fireEvent.click(await screen.findByText("Kin and allegiance", { selector: "[role=tab]" }));
  const changeNotes = async (notes: string) => {
    fireEvent.click(await screen.findByLabelText("Edit the record as Clerk"));
    fireEvent.change(await screen.findByLabelText(/^Notes/), { target: { value: notes } });
  };
  const save = () => fireEvent.click(screen.getByTestId("service-record-confirm"));
  // The dialog closes only after a save that went through, so its absence is the sign that the
  // file can be read and compared.
  const isSaved = () => waitFor(() => expect(screen.queryByTestId("service-record-dialog")).toBeNull());

  await changeNotes("Mine");
  await tavro.write(file, guild("Old", "Theirs"));
  save();
  await isSaved();
  expect(await tavro.read(file)).toMatch(/Mine[^]*Theirs/);

  // The other program's word is read at the save, or when the person comes back from it.
  for (const theirs of ["Thief", "Smith"]) {
    // The text differs in each round, so what the first round saved cannot satisfy the second
    // round's check.
    await changeNotes(`Not ${theirs}`);
    await tavro.write(file, guild(theirs, "Theirs"));
    if (theirs === "Smith") {
      fireEvent.focus(window);
      await screen.findByText("Smith");
    }
    save();
    await screen.findByText(/This organisation was changed elsewhere/);
    // The key is part of the match on purpose: "Not Thief" contains "Thief" as well, and the bare
    // word would not show whose notes are in the file.
    expect(await tavro.read(file)).toContain(`notes: ${theirs}`);
    save();
    await isSaved();
    expect(await tavro.read(file)).toMatch(new RegExp(`Not ${theirs}[^]*Theirs`));
  }
});
