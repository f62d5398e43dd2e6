// @vitest-environment happy-dom
import { readdir } from "node:fs/promises";
import { act, fireEvent, screen, waitFor, within } from "@testing-library/react";
import { expect, test } from "vitest";

import { gate, pageWithAi } from "../../../test/ai-page.ts";
import { signIn } from "../../../test/signed-in.ts";
import { worldOnDisk } from "../../../test/world-on-disk.ts";
import { createMemoryDraftDatabase } from "../../store/draft-database.ts";
import { keepDraft, recoveryDraftKey, setDraftDatabase } from "../../store/kept-drafts.ts";
import { useWorldStore } from "../../store/world-store.ts";
import { writeOperationsFor } from "../import-review/import-world.ts";

/**
 * Three words 400 times make 1200, the planner's default target, so a paragraph that holds this
 * fills a passage by itself.
 */
const filler = "and so on ".repeat(400);
/**
 * A world with one stored document, opened on the page of that document.
 */
const world = (text: string) => ({
  files: {
    "assets/notes.md": "---\nname: Notes\nfile_path: attachments/notes.txt\n---\n",
    "attachments/notes.txt": text,
  },
  route: "/entries/notes",
});
/**
 * Four paragraphs of 1203 words: two together would pass the limit of 1600, so the reading has
 * four passages.
 */
const LONG = world(
  ["Oda Vane", "Tam Reed", "Ursa Pike", "Wren Holt"].map((name) => `${name} rows. ${filler}`).join("\n\n"),
);
/**
 * Waits for the button to appear, so it can directly follow a step that is still rendering.
 */
const press = async (name: string | RegExp) => fireEvent.click(await screen.findByRole("button", { name }));
const suggested = async () =>
  (await screen.findAllByTestId("import-proposal")).map((one) => one.getAttribute("aria-label"));

test("a long reading shows its progress, can be stopped, and is not left without a question", async () => {
  await using tavro = await pageWithAi(LONG);
  // Holds back the third answer, so that Stop is pressed while a call is under way.
  const third = gate();
  const entity = (name: string, more = {}) => JSON.stringify([{ type: "character", name, ...more }]);
  // The value names the first entity, so that saving has a reference to turn into a link.
  const facts = [{ field: "notable_residents", value: "Oda Vane", quote: "Ursa Pike rows" }];
  // One answer per passage in turn: an entity, a refusal, and an entity that waits for the gate.
  // The fourth passage has none, as it must not be asked for.
  tavro.broker.script("extract-entities", entity("Oda Vane"), { refuse: "rate_limited" }, () =>
    third.passed.then(() => entity("Ursa Pike", { type: "place", facts })),
  );
  await press("Read this document");
  await screen.findByText("Reading passage 3 of 4…");
  await press("Stop");
  third.open();
  // Ursa Pike comes from the answer that arrived after Stop: a passage that was already asked for
  // is kept.
  expect(await suggested()).toEqual(["Oda Vane", "Ursa Pike"]);
  expect(screen.getByTestId("reading-shortfalls").textContent).toMatch(
    /Passage 2 of 4 .* busy .*stopped the reading after 3 of 4/,
  );
  expect(tavro.broker.calls).toHaveLength(3);

  // Leaving the review raises a question, and "Keep" stays, so the proposals are still there to be
  // edited below.
  await press(/^Edit/);
  await press("Keep");
  const [oda, ursa] = await screen.findAllByTestId("import-proposal");
  fireEvent.change(within(oda!).getByLabelText("Name"), { target: { value: "Oda of Wren" } });
  // A blank name holds back this proposal alone. The other one is saved and its card goes, which
  // the check of isConnected and the folder shows.
  fireEvent.change(within(ursa!).getByLabelText("Name"), { target: { value: " " } });
  await press("Save to my world");
  await screen.findByText("Give it a name first.");
  expect([oda!.isConnected, await readdir(`${tavro.world}/characters`)]).toEqual([false, ["oda-of-wren.md"]]);
  fireEvent.change(screen.getByLabelText("Name"), { target: { value: "Ursa" } });
  await press("Save to my world");
  await screen.findByText("2 entries made.");
  // The text knows the first one by another name.
  expect(await tavro.read("places/ursa.md")).toContain("[[oda-of-wren]]");
});

test("a reading can be left while the service does not answer, with what was found so far", async () => {
  await using tavro = await pageWithAi(LONG);
  // Stays shut until the checks are done, so the second passage gets no answer while the reading
  // is being left.
  const never = gate();
  tavro.broker.script("extract-entities", JSON.stringify([{ type: "character", name: "Oda Vane" }]), () =>
    never.passed.then(() => "[]"),
  );
  await press("Read this document");
  await screen.findByText("Reading passage 2 of 4…");
  // The first press still waits for the answer under way; "Stop now" gives up on it. The second
  // passage therefore counts as not read: 1 of 4.
  await press("Stop");
  await press("Stop now");
  expect(await suggested()).toEqual(["Oda Vane"]);
  expect(screen.getByTestId("reading-shortfalls").textContent).toContain("stopped the reading after 1 of 4");
  never.open();
});

test("changes that were kept from an earlier edit are not restored over a review without a question", async () => {
  // Starts away from the document's page, because the draft has to be in place before that page
  // opens.
  await using tavro = await pageWithAi({ ...world("Oda Vane rows."), route: "/" });
  setDraftDatabase(createMemoryDraftDatabase());
  const { path, entries } = useWorldStore.getState();
  const { entry, byteHash } = entries[0]!;
  // The key holds the world's path, the type and the id, and loadedAs is the hash of the entry as
  // it was loaded, so the draft belongs to this very page.
  keepDraft(recoveryDraftKey(path!, "asset", "notes"), { loadedAs: byteHash, entry, body: "Typed." });
  await tavro.go("/entries/notes");
  await press("Read this document");
  await suggested();
  // Restoring would replace the review, so it asks first. After "Keep" the suggestion must still
  // be there.
  await press("Restore changes");
  await press("Keep");
  expect(await suggested()).toEqual(["Oda Vane"]);
  await press("Discard them");
});

test("signed out, offline and over the limit each say so, and the reading can be tried again", async () => {
  // The empty prepare step leaves the page signed out, which the first message depends on.
  await using tavro = await pageWithAi({ ...world("Oda Vane rows."), prepare: async () => {} });
  await press("Read this document");
  await screen.findByText(/You need to be signed in .* The document is still stored as it is\./);
  await act(() => signIn(tavro.bridge));
  // The fault lasts until the returned function is called, so the first retry fails to connect and
  // the later ones get through.
  const backOnline = tavro.broker.server.fault({ kind: "drop" });
  await press("Try again");
  await screen.findByText(/I couldn't reach the AI helper/);
  backOnline();
  tavro.broker.allowance = 0;
  await press("Try again");
  await screen.findByText(/The AI helper is busy right now/);
  // One call is enough, since the short text is a single passage.
  tavro.broker.allowance = 1;
  await press("Try again");
  expect(await suggested()).toEqual(["Oda Vane"]);
});

test("a value is added to the entry that has the name, whose text stays, and the import is reported", async () => {
  const { files, route } = world("Oda Vane (she/her) rows.");
  // The file has a key and a text that the import knows nothing of; both must survive the update.
  const oda = { "characters/oda.md": "---\nname: Oda Vane\nown_key: 1\n---\nHer text.\n" };
  await using tavro = await pageWithAi({ files: { ...files, ...oda }, route });
  const reported: string[] = [];
  // A copy of the bridge in which one method is replaced, so that the reported ids can be
  // collected while the rest works as before.
  globalThis.devadidov = { ...tavro.bridge, importReviewApplied: async (ids) => void reported.push(...ids) };
  const facts = [{ field: "pronouns", value: "she/her", quote: "(she/her)" }];
  tavro.broker.script("extract-entities", JSON.stringify([{ type: "character", name: "Oda Vane", facts }]));
  await press("Read this document");
  await press("Save to my world");
  await screen.findByText("1 entry updated.");
  // [^]* also matches line breaks, so this checks the old key, the new value and the old text in
  // that order.
  expect(await tavro.read("characters/oda.md")).toMatch(/own_key: 1[^]*pronouns: she\/her[^]*Her text\./);
  expect(reported).toEqual(["oda"]);
});

test("a build without Tavro AI says that, and not that it is worth another try", async () => {
  await using _tavro = await pageWithAi({ ...world("Oda Vane rows."), env: { HALVEK_BROKER_URL: "" } });
  await press("Read this document");
  await screen.findByText(/Tavro AI is not configured in this build/);
  // The notice about the build takes the place of the list of shortfalls; the two are not shown
  // together.
  expect(screen.queryByTestId("reading-shortfalls")).toBeNull();
});

test("a world that is opened during a reading gets nothing of it, though it has the same page", async () => {
  await using tavro = await pageWithAi(LONG);
  await using other = await worldOnDisk(LONG.files);
  // Keeps the first passage unanswered until the other world is open.
  const answer = gate();
  tavro.broker.script("extract-entities", () => {
    return answer.passed.then(() => '[{"type": "character", "name": "Oda Vane"}]');
  });
  // Taken while the first world is open. It stays bound to that path, which the last check relies
  // on.
  const ofFirstWorld = writeOperationsFor(useWorldStore.getState().path);
  await press("Read this document");
  // The call must be under way before the worlds change, or there would be no late answer to
  // ignore.
  await waitFor(() => expect(tavro.broker.calls).toHaveLength(1));
  tavro.drop(other.world);
  await act(() => useWorldStore.getState().loadInto(other.world, { activate: true }));
  answer.open();
  await tavro.go(LONG.route);
  await screen.findByRole("button", { name: "Read this document" });
  await tavro.bridge.halvekAiStatus();
  // Still one: the late answer did not lead to a call for the second passage.
  expect(tavro.broker.calls).toHaveLength(1);
  const write = {
    kind: "create",
    key: "k",
    type: "character",
    base: { id: "oda", name: "Oda" },
    body: "",
  } as const;
  // Both worlds have the same files, so without this refusal the entry would land in the wrong one
  // unnoticed.
  await expect(ofFirstWorld.bulkCreate([write])).rejects.toThrow("Another world is open");
});
