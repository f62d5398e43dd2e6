// @vitest-environment happy-dom
import { act, fireEvent, screen, waitFor } from "@testing-library/react";
import { expect, test } from "vitest";

import { pageWithAi } from "../../../test/ai-page.ts";
import { turnHistoryOn } from "../../../test/history-on.ts";
import { pageOnCore } from "../../../test/page-on-core.ts";
import { ANN, sessionWith } from "../../../test/builder-worlds.ts";
import { useSettingsStore } from "../../store/settings-store.ts";
import { developRoute, sessionRoute } from "../route.ts";
import { serialiseSession } from "../session/session-text.ts";
import { markSaved, WORLD_SUBJECT } from "../session/session.ts";

const ann = { "characters/ann.md": "---\nid: ann\nname: Ann\n---\nA ferrywoman.\n" };
/**
 * The lookup throws while no such button is there, so the wait covers both its appearing and its
 * becoming enabled. It is looked up again for the click, as a render may have replaced it. Of
 * several with the same name, the first is pressed.
 */
const press = async (name: string | RegExp) => {
  await waitFor(() =>
    expect(screen.getAllByRole<HTMLButtonElement>("button", { name })[0]!.disabled).toBe(false),
  );
  fireEvent.click(screen.getAllByRole("button", { name })[0]!);
};
const type = async (value: string) =>
  fireEvent.change(await screen.findByLabelText("Your answer"), { target: { value } });

test("a question that the AI suggested is answered and saved like any other", async () => {
  await using tavro = await pageWithAi({ files: ann, route: developRoute(ANN) });
  // Only a refusal is scripted, so the first "Suggest questions" ends in the error and the second
  // shows that the dialog can be tried again from there.
  tavro.broker.script("world-builder", { refuse: "rate_limited" });
  await press("Ask Tavro AI for questions…");
  await screen.findByText(/^Tavro will read 1 entry and/);
  await press("Suggest questions");
  await screen.findByTestId(/^wb-ai-error$/);
  await press("Suggest questions");
  await screen.findByText("Who would be the first to notice if Ann were gone?");
  await press("Answer");
  await screen.findByText(/^Suggested by Tavro AI/);
  await type("The miller.");
  await press("Next");
  await press("Review and save…");
  await press("Save to your world");
  await screen.findByText("Saved to your world");
  // The question goes into the body as a bold line with its answer under it, after the text that
  // was there.
  expect(await tavro.read("characters/ann.md")).toContain(
    "A ferrywoman.\n\n**Who would be the first to notice if Ann were gone?**\n\nThe miller.\n",
  );
});

// Both cases hold another answer to the same question. They differ in the thread it belongs to: in
// the second, the stored session has no thread about Ann for the typed answer to return to.
test.each([
  ["the same subject", sessionWith(ANN, { "characters.voice": { text: "Mind the gap." } })],
  ["another subject alone", sessionWith(WORLD_SUBJECT, { "characters.voice": { text: "Mind the gap." } })],
])(
  "a session that turned elsewhere to %s is not written over, and what was typed stays",
  async (_, elsewhere) => {
    const session = sessionWith(ANN, {});
    const path = `_world/world-builder/sessions/${session.id}.yaml`;
    await using tavro = await pageOnCore({
      files: { ...ann, [path]: serialiseSession(session) },
      route: sessionRoute(session.id),
    });
    await type("Coiling a rope.");
    // Written straight to the file under the same id, so the session on the screen is out of date
    // when "Next" tries to save it.
    await tavro.write(path, serialiseSession({ ...elsewhere, id: session.id, state: "ended" }));
    await press("Next");
    await screen.findByText(/changed somewhere else/);
    // Opening again reads the stored session but stays at the question that was being typed, so
    // the next press saves that answer to it.
    await press("Open it again");
    await screen.findByText("Mind the gap.");
    await press("Next");
    // Both answers have to be in the file, the one from elsewhere first. `[^]*` matches across
    // line breaks.
    await waitFor(async () => expect(await tavro.read(path)).toMatch(/Mind the gap\.[^]*Coiling a rope\./));
  },
);

/**
 * Puts the session into the world as a file and opens the page at its route, so a test can begin
 * with answers already given.
 */
const opening = (session: ReturnType<typeof sessionWith>, files: Record<string, string>) => ({
  files: { ...files, [`_world/world-builder/sessions/${session.id}.yaml`]: serialiseSession(session) },
  route: sessionRoute(session.id),
});

// The first answer fills a field of Ann's own file. The second makes a file for Bo and a
// relationship, which shows as a button on the page.
test("in a world with history, a field, a new entry and its relationship land together", async () => {
  const session = sessionWith(ANN, {
    "characters.first-sight": { text: "Coiling a rope." },
    "characters.friend": { newEntries: ["Bo"] },
  });
  await using tavro = await pageOnCore({ ...opening(session, ann), prepare: turnHistoryOn });
  await press("Review and save…");
  await press("Save to your world");
  await screen.findByText("Nothing waits to be saved");
  expect(await tavro.read("characters/ann.md")).toContain("description: Coiling a rope.");
  expect(await tavro.read("characters/bo.md")).toContain("object_uid:");
  await screen.findByRole("button", { name: /^Bo.*Friend/ });
});

test("answers are saved into what another program has written since", async () => {
  const session = sessionWith(ANN, { "characters.first-sight": { text: "Coiling a rope." } });
  await using tavro = await pageOnCore(opening(session, ann));
  await press("Review and save…");
  // The review has to be open before the file is written, or it would already take in the new
  // sentence and the save would meet no later change.
  await screen.findByText("Review your changes");
  await tavro.write("characters/ann.md", `${ann["characters/ann.md"]}Now a smuggler.\n`);
  await press("Save to your world");
  await screen.findByText("Nothing waits to be saved");
  expect(await tavro.read("characters/ann.md")).toMatch(/Coiling a rope\.[^]*Now a smuggler\./);
});

// The thread is about the world, so its subject does not get the session hidden. The answer has to
// be held back on account of the entry it made.
test("a saved answer is hidden with the entry that it made", async () => {
  const key = "characters.overlooked";
  const session = sessionWith(WORLD_SUBJECT, { [key]: { newEntries: ["Mr Ash"], text: "The poisoner." } });
  await using _tavro = await pageOnCore(
    opening(markSaved(session, 0, [key]), {
      "characters/mr-ash.md": "---\nid: mr-ash\nname: Mr Ash\nspoiler_level: hidden\n---\n",
    }),
  );
  // Seen here first, since the check for its absence would also pass on a page that never showed
  // it.
  await screen.findByText("The poisoner.; Mr Ash");
  act(() => useSettingsStore.setState(({ view }) => ({ view: { ...view, spoilerThreshold: "public" } })));
  expect(document.body.textContent).not.toMatch(/poisoner|Mr Ash/);
});

test("what the AI asked while the filter showed more is held back, and what it asked since is not", async () => {
  // Ann herself is not hidden, only a block in her text. The session therefore stays, and just the
  // run that read the block is held back.
  const ann = "---\nid: ann\nname: Ann\n---\nA ferrywoman.\n\n> [spoiler:hidden] SECRET\n";
  await using tavro = await pageWithAi({ files: { "characters/ann.md": ann }, route: developRoute(ANN) });
  const asking = (question: string) =>
    JSON.stringify({
      suggestions: [{ kind: "gap", question, why: "Unsaid.", entries: ["character/ann"], follow_ups: [] }],
    });
  // The replies are used in order: the first while everything is shown, the second once the filter
  // is at "public".
  tavro.broker.script("world-builder", asking("Why SECRET?"), asking("Why a ferry?"));
  const showUpTo = (spoilerThreshold: "public" | "all") =>
    act(() => useSettingsStore.getState().updateView({ spoilerThreshold }));
  await showUpTo("all");
  const askAi = async () => {
    await press("Ask Tavro AI for questions…");
    await press("Suggest questions");
  };
  await askAi();
  await screen.findByText("Why SECRET?");
  await showUpTo("public");
  await screen.findByTestId("wb-held-back");
  await askAi();
  await screen.findByText("Why a ferry?");
  expect(document.body.textContent).not.toContain("SECRET");
  // `calls[1]` is the second request. What the model is told then must not hold the secret either.
  expect(tavro.broker.calls[1]?.system).not.toContain("SECRET");
  // With the filter wide again, the first question returns after leaving and coming back, so it
  // was held back from view and not deleted.
  await tavro.go("/browser");
  await showUpTo("all");
  act(() => history.back());
  await screen.findByText("Why SECRET?");
});
