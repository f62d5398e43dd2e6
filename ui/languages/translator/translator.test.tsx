// @vitest-environment happy-dom
import { act, fireEvent, screen } from "@testing-library/react";
import { mkdir, rm } from "node:fs/promises";
import { expect, test, vi } from "vitest";

import { pageWithAi } from "../../../test/ai-page.ts";
import { turnHistoryOn } from "../../../test/history-on.ts";
import { pageOnCore, type PageOptions } from "../../../test/page-on-core.ts";
import { accountStandIn } from "../../../test/services/account.ts";
import { brokerStandIn } from "../../../test/services/broker.ts";
import { startStandIns } from "../../../test/services/frame/stand-ins.ts";
import { signIn } from "../../../test/signed-in.ts";
import { unsavedWork } from "../../services/close-guard.ts";
import type { SpoilerThreshold } from "../../store/rules/spoilers.ts";
import { useSettingsStore } from "../../store/settings-store.ts";
import { resetWorldStores } from "../../store/world-reset.ts";
import { translate } from "./translating.ts";
import { changeResult, useTranslatorStore } from "./translator-store.ts";

/**
 * The language itself is hidden, which is why `typePassage` opens the filter first and why the
 * first test can close it again to see the name leave the screen.
 */
const files = {
  "languages/wall.md": "---\nname: Wallspeech\ntranslator_enabled: true\nspoiler_level: hidden\n---\n",
};
/**
 * Where an accepted "veth" is written. One test puts a folder at this path to make the move to the
 * Bin fail.
 */
const VETH = "languages/wall/vocabulary/veth.md";
/**
 * The proposed word also stands in the translation, so a change of headword shows there: "Veth
 * karn." becomes "Tesh karn." once veth is replaced by tesh.
 */
const ANSWER = JSON.stringify({
  translation: "Veth karn.",
  new_words: [{ headword: "veth", english: "hold" }],
});

/**
 * Waits for the button to appear, so a press also waits for the step before it. What the click
 * itself starts is not awaited; the next line of a test has to do that.
 */
const press = async (name: string | RegExp) => fireEvent.click(await screen.findByRole("button", { name }));
/**
 * Reads the store at the moment of the call. Ask again after each step, since an object taken
 * earlier does not follow the changes.
 */
const shown = () => useTranslatorStore.getState();
/**
 * Sets the threshold straight in the store and leaves the rest of the view as it was; `act` lets
 * the screen react before the test goes on.
 */
const showUpTo = (spoilerThreshold: SpoilerThreshold) =>
  act(async () =>
    useSettingsStore.setState(({ view }) => ({
      view: { ...view, spoilerThreshold },
    })),
  );

/**
 * The filter has to be opened before the passage is typed: a later change to "public" then finds a
 * passage written while everything was shown.
 */
async function typePassage(): Promise<void> {
  await showUpTo("all");
  fireEvent.change(await screen.findByLabelText("Text in English"), { target: { value: "The wall holds." } });
}

async function openTranslator(prepare: PageOptions["prepare"] = signIn) {
  const standIns = await startStandIns();
  await standIns.use(accountStandIn);
  const broker = await standIns.use(brokerStandIn);
  const tavro = await pageOnCore({ files, route: "/translator", env: standIns.env, prepare });
  await typePassage();
  return {
    tavro,
    broker,
    // The page goes first, while the services it may still be calling are there to answer.
    async [Symbol.asyncDispose]() {
      await tavro[Symbol.asyncDispose]();
      await standIns[Symbol.asyncDispose]();
    },
  };
}

// Follows one word through both ways out of the vocabulary: replaced by another proposal, and
// moved to the Bin by hand. File, pin and history record are each checked, because they are kept
// in different places.
test("an accepted word is pinned and recorded; once in the Bin it is neither accepted nor pinned, whatever the model says", async () => {
  await using open = await openTranslator(async (bridge) => {
    await turnHistoryOn(bridge);
    await signIn(bridge);
  });
  const { tavro, broker } = open;
  broker.script("translate", ANSWER);
  await press("Translate");
  await press("Accept veth");
  await screen.findByText("Added");
  expect(await tavro.read(VETH)).toContain("added_by: ai-generated");
  expect(shown().pinnedWords).toEqual([{ headword: "veth", english: "hold" }]);
  // Polled, since the record can reach the store later than the "Added" that the screen shows.
  await expect
    .poll(() => shown().history)
    .toMatchObject([{ input: "The wall holds.", new_words_added: ["veth"] }]);

  // Two answers for two presses: the first request is refused, the second brings "tesh".
  broker.script(
    "translate-regenerate-word",
    { refuse: "rate_limited" },
    '{"headword": "tesh", "english": "hold"}',
  );
  await press("Regenerate veth");
  await screen.findByTestId("proposal-error");
  // The old word went to the Bin before the model was asked, so a refusal leaves it as a mere
  // proposal that can be accepted again.
  await screen.findByRole("button", { name: "Accept veth" });
  // The request must not tell the model that veth is accepted when it has just lost its file.
  expect(broker.calls.at(-1)?.messages[0]?.content).not.toContain("already accepted");
  expect(await tavro.bridge.listTrash()).toMatchObject([{ label: "veth" }]);

  await press("Regenerate veth");
  // The new headword takes the place of the old one in the translation too.
  await screen.findByDisplayValue("Tesh karn.");
  await press("Accept tesh");
  await press("Move tesh to the Bin");
  // Moving the word to the Bin leaves the translation as it is, and the message has to say so.
  await screen.findByText(/^Moved "tesh" to the Bin\. It still appears/);
  expect([await tavro.bridge.listVocabulary("wall"), shown().pinnedWords]).toEqual([[], []]);

  await showUpTo("public");
  expect(screen.getByTestId("translator-screen").textContent).not.toMatch(/Wallspeech|wall holds|tesh/i);
});

// The typed headword is followed through three places: a screen that was left, a result set aside
// for a newer one, and the proposal it finally changes.
test("what was typed for a proposed word is there again after a look elsewhere, and holds the window", async () => {
  await using open = await openTranslator();
  const { tavro, broker } = open;
  broker.script("translate", ANSWER, '{"translation": "Karn."}');
  await press("Translate");
  await press("Edit veth");
  fireEvent.change(await screen.findByLabelText("Headword"), { target: { value: "vethra" } });
  // "vethra" differs from the proposed "veth", and that difference alone counts as unsaved work.
  expect(unsavedWork().dirty).toBe(true);
  await tavro.go("/languages");
  await tavro.go("/translator");
  await screen.findByDisplayValue("vethra");
  await press("Translate");
  await screen.findByDisplayValue("Karn.");
  // The first result is off the screen, but its record is still in the history, so the word typed
  // in it can be reached and still holds the window.
  expect(unsavedWork().dirty).toBe(true);
  fireEvent.click(await screen.findByTitle(/Veth karn/));
  await screen.findByDisplayValue("vethra");
  // Once used, the typed word is part of the proposal and the editor is closed, so nothing is left
  // to lose.
  await press("Use this word");
  await screen.findByDisplayValue("Vethra karn.");
  expect(unsavedWork().dirty).toBe(false);
});

test("a word that cannot be moved to the Bin stays accepted, and the model is not asked", async () => {
  vi.spyOn(console, "warn").mockImplementation(() => undefined);
  await using open = await openTranslator();
  const { tavro, broker } = open;
  broker.script("translate", ANSWER);
  await press("Translate");
  await press("Accept veth");
  await screen.findByText("Added");
  // A folder in place of the word's file makes the move fail, while the screen still takes the
  // word for accepted.
  await rm(`${tavro.world}/${VETH}`);
  await mkdir(`${tavro.world}/${VETH}`);
  await press("Regenerate veth");
  await screen.findByText('Could not move "veth" to the Bin, so it was not replaced.');
  // The one call is the translation. A second would mean that the model was asked although the old
  // word could not be removed.
  expect([shown().result?.proposals[0]?.status, broker.calls.length]).toEqual(["accepted", 1]);
});

test.each([
  ["it was cancelled", () => press("Cancel")],
  ["another world was opened", () => act(async () => resetWorldStores())],
])("two presses start one translation, and nothing of it is kept once %s", async (_name, interrupt) => {
  await using open = await openTranslator();
  const { tavro, broker } = open;
  // Replaced by the real release once the scripted answer is running. Until then the request
  // hangs, which leaves time to interrupt it.
  let goOn = () => {};
  broker.script("translate", async function* slowly() {
    await new Promise<void>((resolve) => (goOn = resolve));
    yield ANSWER;
  });
  // Both start before either is awaited, so the second has to notice the first without waiting for
  // its answer.
  const both = Promise.all([translate(), translate()]);
  // The interruption must fall between the request and its answer, so the request has to have
  // arrived first.
  await expect.poll(() => broker.calls.length).toBe(1);
  await interrupt();
  // The answer is let go after the interruption. It comes too late and must be dropped.
  goOn();
  await both;
  // An interruption is not an error either, and the history in the world has gained no record.
  expect([shown().result, shown().error, await tavro.bridge.translatorHistoryList()]).toEqual([
    null,
    null,
    [],
  ]);
  expect(broker.calls).toHaveLength(1);
});

test("over the limit and offline each say so, and the passage and the writer's last translation stay", async () => {
  await using open = await openTranslator();
  const { broker } = open;
  broker.script("translate", ANSWER);
  await press("Translate");
  await screen.findByDisplayValue("Veth karn.");
  // Stands for a change by the writer. The key stays the same, so this is still the current
  // result, with a text that no scripted answer contains.
  act(() => changeResult(shown().result!, (result) => ({ ...result, translation: "Mine." })));
  broker.allowance = 0;
  await press("Translate");
  await expect.poll(() => shown().error?.kind).toBe("rate-limit");
  // With the server closed the third press gets no answer at all. The kind has to move on from
  // "rate-limit", so the error of the second press cannot satisfy the poll.
  await broker.server.close();
  await press("Translate");
  await expect.poll(() => shown().error?.kind, { timeout: 60_000 }).toBe("network");
  expect(screen.getByTestId("translator-error").textContent).toContain(shown().error?.message);
  await screen.findByDisplayValue("The wall holds.");
  await screen.findByDisplayValue("Mine.");
});

test("a translation that gave way to another comes back from the history as the writer left it", async () => {
  await using open = await openTranslator();
  open.broker.script("translate", ANSWER, '{"translation": "Karn."}');
  await press("Translate");
  await screen.findByDisplayValue("Veth karn.");
  // The record in the history still says "Veth karn.", which is how the row is found below.
  // "Mine." can come back only from the result that was set aside.
  act(() => changeResult(shown().result!, (result) => ({ ...result, translation: "Mine." })));
  await press("Translate");
  await screen.findByDisplayValue("Karn.");
  fireEvent.click(await screen.findByTitle(/Veth karn/));
  await screen.findByDisplayValue("Mine.");
  // The history record alone would not bring the proposals back in their state, so they are
  // checked as well.
  expect(shown().result?.proposals).toMatchObject([{ word: { headword: "veth" }, status: "proposed" }]);
});

test("a row of the history leaves a passage that is not translated yet in the box", async () => {
  await using open = await openTranslator();
  open.broker.script("translate", ANSWER, '{"translation": "Karn."}');
  await press("Translate");
  await screen.findByDisplayValue("Veth karn.");
  const box = screen.getByLabelText("Text in English");
  fireEvent.change(box, { target: { value: "It falls." } });
  await press("Translate");
  await screen.findByDisplayValue("Karn.");
  // Now the box holds neither of the two translated passages, so taking one from the history would
  // overwrite unsent words.
  fireEvent.change(box, { target: { value: "Not sent yet." } });
  fireEvent.click(await screen.findByTitle(/Veth karn/));
  await screen.findByDisplayValue("Veth karn.");
  // The row brings back its translation but not its passage, because the box was not empty.
  expect(box).toHaveProperty("value", "Not sent yet.");
  fireEvent.change(box, { target: { value: "" } });
  // The same row again with an empty box: nothing can be lost, so its passage is filled in.
  fireEvent.click(screen.getByTitle(/Veth karn/));
  expect(box).toHaveProperty("value", "The wall holds.");
});

test("what was typed and translated while the filter showed more waits for it, and joins what was typed since", async () => {
  // Without a spoiler level the language stays open under "public". What leaves the screen is then
  // the passage and its result, not the whole language.
  const wall = "---\nname: Wallspeech\ntranslator_enabled: true\n---\n";
  await using tavro = await pageWithAi({ files: { "languages/wall.md": wall }, route: "/translator" });
  await typePassage();
  tavro.broker.script("translate", ANSWER);
  await press("Translate");
  await screen.findByDisplayValue("Veth karn.");
  act(() => changeResult(shown().result!, (result) => ({ ...result, translation: "Mine." })));
  const box = screen.getByLabelText("Text in English");
  fireEvent.change(box, { target: { value: "The wall holds. SECRET" } });
  await showUpTo("public");
  // The markup is searched, not only the text, so that a title or another attribute cannot give
  // the passage away. The value of the box is checked on its own.
  expect(screen.getByTestId("translator-screen").outerHTML).not.toMatch(/wall holds|Mine|SECRET/);
  expect(box).toHaveProperty("value", "");
  fireEvent.change(box, { target: { value: "Since then." } });
  await showUpTo("all");
  // The waiting passage comes first and what was typed since follows after a blank line.
  expect(box).toHaveProperty("value", "The wall holds. SECRET\n\nSince then.");
  await screen.findByDisplayValue("Mine.");
  await screen.findByTitle(/The wall holds/);
  await showUpTo("public");
  // With the history emptied, the waiting result has to come back without a record that leads to
  // it.
  act(() => useTranslatorStore.setState({ history: [] }));
  await showUpTo("all");
  await screen.findByDisplayValue("Mine.");
});

test("signed out it says so, and the passage is still there after a visit to the account", async () => {
  // Nothing is prepared, so nobody is signed in.
  await using open = await openTranslator(async () => undefined);
  await screen.findByText(/Sign in to use Tavro AI/);
  expect(screen.getByTestId("translator-translate")).toHaveProperty("disabled", true);
  await open.tavro.go("/account");
  await open.tavro.go("/translator");
  await screen.findByDisplayValue("The wall holds.");
});

test("where no language is open to the translator, its link leads to the box that opens one", async () => {
  // Tidespeech lacks `translator_enabled`, so the screen has no language to offer and shows the
  // link instead.
  await using _tavro = await pageOnCore({
    files: { "languages/tide.md": "---\nname: Tidespeech\n---\n" },
    route: "/translator",
  });
  // What it leads to is loaded at first use, which takes longer than an answer of the screen.
  await import("../../shell/entry-page/entry-page.tsx");
  fireEvent.click(await screen.findByRole("link", { name: "Tidespeech" }));
  expect((await screen.findAllByText("Translator enabled")).length).toBeGreaterThan(0);
});

test("a build without Tavro AI says so", async () => {
  // No `env` is passed here, unlike in `openTranslator`, so the page knows of no service to ask.
  await using _tavro = await pageOnCore({ files, route: "/translator" });
  await typePassage();
  await screen.findByText(/not configured in this build/);
  expect(screen.getByTestId("translator-translate")).toHaveProperty("disabled", true);
});

test("under the spoiler filter the model is told no hidden rule, and its earlier notes are gone", async () => {
  // SECRET stands in each place that must not reach the model: a hidden field, a folded link with
  // an alias, and the speakers both as a link and as plain text.
  const wall =
    "---\nname: Wallspeech\ntranslator_enabled: true\ngrammar_notes: SECRET\n" +
    // A long text is folded at its blanks, within a link too.
    "naming_rules: >-\n  Short words, [[SECRET\n  court|the SECRET]]\nspeakers: ['[[SECRET court]]', SECRET court]\n" +
    "field_spoilers: { grammar_notes: hidden, translator_enabled: hidden }\n---\n";
  await using tavro = await pageWithAi({
    files: { "languages/wall.md": wall, "factions/SECRET court.md": "---\nspoiler_level: hidden\n---\n" },
    route: "/translator",
  });
  await typePassage();
  // Only the first answer carries notes, so they can vanish only because the filter changed.
  tavro.broker.script("translate", JSON.stringify({ translation: "Karn.", notes: "By SECRET." }), ANSWER);
  await act(() => translate());
  await screen.findByText("By SECRET.");
  await act(() => useSettingsStore.getState().updateView({ spoilerThreshold: "public" }));
  expect(screen.queryByText("By SECRET.")).toBeNull();
  fireEvent.change(screen.getByLabelText("Text in English"), { target: { value: "It holds." } });
  await act(() => translate());
  // In order of the requests: the first was made with everything shown, the second under "public".
  const [whole, filtered] = tavro.broker.calls.map(({ system }) => system);
  // Proves that the word does reach the model when the filter is open; without this the last check
  // could pass for the wrong reason.
  expect(whole).toContain("SECRET");
  expect(filtered).toContain("spoken by its speaker community");
  expect(filtered).toContain("Short words, Hidden entry");
  expect(filtered).not.toContain("SECRET");
});
