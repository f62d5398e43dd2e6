// @vitest-environment happy-dom
import { act, fireEvent, screen, within } from "@testing-library/react";
import { expect, test } from "vitest";

import { pageOnCore, press } from "../../test/page-on-core.ts";
import { useUiStore } from "../services/frame-state.ts";
import { useNotificationStore } from "../services/notifications.ts";
import { useEntryModeStore } from "../store/editing-stores.ts";
import { useSettingsStore } from "../store/settings-store.ts";

const file = (fields: string, body = "") => `---\n${fields}\n---\n${body}\n`;

/** Everything that is hidden has the word SECRET in it. */
const files = {
  "characters/spy.md": file(
    'name: The Stranger\nspoiler_level: hidden\ntags: [SECRET-tag]\nborn: "2024-03-02"',
    "SECRET life of [[ann]].",
  ),
  "characters/ann.md": file(
    'name: Ann\nsummary: SECRET summary\nmotto: "[[SECRET-field]]"\nfield_spoilers: { summary: hidden, motto: hidden }',
    "Met [[spy|SECRET caption]] in [[night-breach]] and [[nowhere]].\n\n> [spoiler:hidden] The mate is [[SECRET-traitor]].",
  ),
  "characters/bo.md": file(
    "name: Bo\ndescription: SECRET description\nfield_spoilers: { description: hidden }",
  ),
  "events/night-breach.md": file(
    'name: The Night Breach\ndate_start: "2024-03-15"\ndesigner_notes: "Where [[ann]] lost her boat."',
  ),
  "characters/torn.md": file("name: [SECRET name\nspoiler_level: hidden", "SECRET end"),
  "events/plot.md": file('name: SECRET plot\nspoiler_level: hidden\ndate_start: "2024-03-16"', "[[ann]]"),
  "factions/bell.md": file(
    'name: The Bell\nroles: [{ id: role_aaaaaa, title: Keeper }]\ntenures: [{ id: tenure_aaaaaa, role_id: role_aaaaaa, character: "[[spy]]" }]',
  ),
};

const shown = () => document.getElementById("main")!.innerHTML;
const showUpTo = (spoilerThreshold: "public" | "all") =>
  act(() => useSettingsStore.getState().updateView({ spoilerThreshold }));

test("with the filter at Public, no screen for reading shows what is hidden", async () => {
  await using tavro = await pageOnCore({ files, route: "/browser?type=character" });
  await screen.findByText(/SECRET life/);
  await showUpTo("public");
  expect(shown()).not.toContain("Stranger");
  expect(screen.getByTestId("browser-hidden-entries").textContent).toContain("hides 3 entries");
  // Whether Nowhere was ever hidden is known once the Bin has told.
  await screen.findByText("Met ■ hidden by spoiler filter in The Night Breach and Nowhere.");
  expect(shown()).not.toContain("SECRET");
  fireEvent.click(screen.getByRole("button", { name: /^Spoilers/ }));
  fireEvent.click(await screen.findByRole("menuitemcheckbox", { name: "Hidden" }));
  await screen.findByText("The Stranger");
  expect(shown()).not.toContain("SECRET");

  await tavro.go("/entries/spy");
  within(await screen.findByTestId("entry-read")).getByText("■ hidden by spoiler filter");
  expect(shown()).not.toContain("Stranger");
  screen.getByRole("button", { name: /^Edit/ });
  expect(shown()).not.toContain("SECRET");

  await tavro.go("/entries/ann");
  expect((await screen.findByTestId("canon-issues")).textContent).toContain("nowhere");
  screen.getByText("Where Ann lost her boat.");
  expect(shown()).not.toContain("SECRET");
  await showUpTo("all");
  expect(screen.getByTestId("canon-issues").textContent).toContain("SECRET-traitor");
  await showUpTo("public");

  await tavro.go("/family-tree");
  fireEvent.click(await screen.findByText("Ann"));
  await within(await screen.findByTestId("tree-inspector")).findByText(/in The Night Breach/);
  expect(shown()).not.toContain("SECRET");

  await tavro.go("/faction-tree");
  await tavro.go((await screen.findByText("The Bell")).closest("a")!.hash.slice(1));
  await screen.findByText("Hidden entry");
  expect(shown()).not.toContain("Stranger");

  await tavro.go("/connections");
  await screen.findByText(/^2 entries\./);

  await tavro.go("/timeline");
  expect((await screen.findByTestId("timeline-count")).textContent).toBe("1 event");

  await tavro.go("/calendar");
  fireEvent.click(await screen.findByRole("button", { name: /^On to March 2024/ }));
  await screen.findByText("The Night Breach");
  expect(shown()).not.toMatch(/SECRET|Stranger/);
});

test("once less is shown, an entry that hides something opens for reading, until Edit is pressed on it", async () => {
  await using tavro = await pageOnCore({
    files: {
      ...files,
      "characters/cy.md": file("name: Cy"),
      "documents/diary.md": file("name: Diary\nsummary: SECRET end\nfield_spoilers: { summary: hidden }"),
    },
    route: "/entries/cy",
  });
  const isForm = () => screen.queryByTestId("generic-entry-name") !== null;
  await press(/^Edit/);
  await tavro.go("/entries/ann");
  expect(isForm()).toBe(true);
  await tavro.go("/settings");
  await showUpTo("public");
  for (const route of ["/entries/ann", "/entries/spy", "/entries/diary?details", "/entries/bo"]) {
    await tavro.go(route);
    await screen.findByRole("button", { name: /^Edit/ });
    expect(shown(), route).not.toMatch(/SECRET|Stranger/);
  }
  await tavro.go("/entries/cy");
  expect(isForm()).toBe(true);

  await tavro.go("/entries/diary?details");
  await press(/^Edit/);
  await screen.findByText("SECRET end");
  // As a finding does that leads to what is wrong with an entry.
  await tavro.go("/warnings");
  act(() => useEntryModeStore.getState().setMode("edit"));
  await tavro.go("/entries/bo");
  fireEvent.change(await screen.findByTestId("generic-entry-name"), { target: { value: "Boris" } });
  await press(/^Save/);
  await expect.poll(() => tavro.read("characters/bo.md")).toContain("name: Boris");
  expect(isForm()).toBe(true);
});

test("neither the library's search and tags nor a notice tell later what was shown before", async () => {
  await using tavro = await pageOnCore({
    files: { ...files, "characters/cy.md": file("name: Cy\ntags: [harbour]") },
  });
  const search = () => screen.findByRole<HTMLInputElement>("searchbox", { name: "Search the library" });
  const tags = () => screen.findByRole("button", { name: /^Tags/ });
  fireEvent.change(await search(), { target: { value: "Stranger" } });
  fireEvent.click(await tags());
  for (const tag of ["SECRET-tag", "harbour"]) fireEvent.click(await screen.findByText(tag));
  const { push, dismiss } = useNotificationStore.getState();
  act(() => push({ kind: "problem", message: "The Stranger was not saved." }));
  act(dismiss);

  await tavro.go("/settings");
  await showUpTo("public");
  await tavro.go("/browser");
  expect((await search()).value).toBe("");
  expect((await tags()).textContent).toBe("Tags1");
  await screen.findByText("Cy");
  fireEvent.click(screen.getByTestId("notification-bell"));
  await screen.findByText(/^This notice is about an entry that/);
  expect(document.body.innerHTML).not.toMatch(/SECRET|Stranger/);

  await tavro.go("/settings");
  await showUpTo("all");
  await tavro.go("/browser");
  expect((await search()).value).toBe("Stranger");
});

test("a form does not name the hidden entry that a field links to, and saves the link as it was", async () => {
  const ann = 'name: Ann\nbirthplace: "[[vault]]"\ncultures: ["[[vault]]", "[[sea-folk]]"]';
  await using tavro = await pageOnCore({
    files: {
      "characters/ann.md": file(ann, "Born in [[vault]]."),
      "places/vault.md": file("name: SECRET vault\nspoiler_level: hidden"),
    },
    route: "/entries/ann",
  });
  await showUpTo("public");
  fireEvent.click(await screen.findByRole("button", { name: /^Edit/ }));
  const name = await screen.findByRole("textbox", { name: "Name" });
  expect(screen.getByRole("combobox", { name: /^Birthplace/ })).toHaveProperty("value", "Hidden entry");
  expect(shown()).not.toContain("SECRET");
  fireEvent.change(name, { target: { value: "Anne" } });
  fireEvent.click(screen.getByRole("button", { name: /^Save/ }));
  await expect.poll(() => tavro.read("characters/ann.md")).toContain("name: Anne");
  const saved = await tavro.read("characters/ann.md");
  for (const link of ann.match(/\[\[[^\]]+\]\]/g)!) expect(saved).toContain(link);
  expect(saved).toContain("Born in [[vault]].");
});

test("a pack in the studio opens only once the filter is lifted", async () => {
  await using tavro = await pageOnCore({ env: { HALVEK_OWNER_GATE_STUB: "owner" } });
  await showUpTo("public");
  await tavro.go("/owner/content/pack/fen/preview");
  fireEvent.click(await screen.findByRole("button", { name: "Show everything" }));
  await screen.findByRole("link", { name: "Back to the pack" });
  expect((await tavro.bridge.getSettings()).view.spoilerThreshold).toBe("all");
});

test("neither files that share or lack an identity nor ignored names tell of hidden entries", async () => {
  const spy = file("name: Spy\nspoiler_level: hidden\nobject_uid: 0b9f5f0e-1c2d-4e3f-8a4b-5c6d7e8f9a0b");
  await using tavro = await pageOnCore({
    files: {
      "characters/SECRET.md": spy,
      "characters/SECRET-copy.md": spy,
      "places/SECRET-vault.md": file("name: Vault\nspoiler_level: hidden"),
      "_config/naming-ignores.yaml":
        'version: 1\nignores: [{ phrase: SECRET, ignored_at: "2024-01-01" }, { phrase: Old Tom, ignored_at: "2024-01-01" }]',
    },
    prepare: (bridge) => bridge.worldIdentityAdopt(),
  });
  await showUpTo("public");
  await tavro.go("/settings?topic=world");
  const question = await screen.findByTestId("identity-settings-asks");
  fireEvent.click(await screen.findByTestId("object-identities-check"));
  await screen.findByTestId("object-identities-plan");
  act(() => useUiStore.getState().openNamingPanel());
  fireEvent.click(await screen.findByRole("tab", { name: "Ignored names 1" }));
  await screen.findByText("Old Tom");
  expect(document.body.innerHTML).not.toContain("SECRET");
  act(() => useUiStore.getState().closeNamingPanel());
  fireEvent.click(within(question).getByRole("button", { name: "Show everything" }));
  await within(question).findByRole("button", { name: "characters/SECRET" });
});

test("an entry whose file has a misspelt level is found in the library, though no filter shows it", async () => {
  await using _tavro = await pageOnCore({
    files: { "characters/mira.md": file("name: Mira\nspoiler_level: Hidden") },
  });
  await screen.findByTestId("browser-hidden-entries");
  fireEvent.click(screen.getByRole("button", { name: /^Spoilers/ }));
  fireEvent.click(await screen.findByRole("menuitemcheckbox", { name: "Hidden" }));
  expect(await screen.findByText("Mira")).toBeDefined();
});
