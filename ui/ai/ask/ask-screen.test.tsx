// @vitest-environment happy-dom
import { rename } from "node:fs/promises";

import { act, fireEvent, screen, waitFor, within } from "@testing-library/react";
import { afterEach, expect, onTestFinished, test, vi } from "vitest";

import { DEFAULT_VIEW } from "../../../common/settings.ts";
import { gate, pageWithAi } from "../../../test/ai-page.ts";
import { HOSTILE_MARKUP } from "../../../test/hostile-answers.ts";
import { PEOPLE } from "../../../test/services/frame/accounts.ts";
import { signIn } from "../../../test/signed-in.ts";
import { worldOnDisk } from "../../../test/world-on-disk.ts";
import { useSettingsStore } from "../../store/settings-store.ts";
import { manifestOf, useWorldManifestStore } from "../../store/world-identity-store.ts";
import { useWorldStore } from "../../store/world-store.ts";
import { prepareQuestion, useAssistantStore } from "./assistant-store.ts";

// The stores belong to their modules and outlive a test, so conversations, drafts and the spoiler
// threshold of one test would otherwise turn up in the next.
afterEach(() => {
  useAssistantStore.setState(useAssistantStore.getInitialState());
  useSettingsStore.setState({ view: DEFAULT_VIEW });
});

/**
 * The traitor is hidden as a whole entry, which the spoiler tests rely on. The list of hull names
 * has a single value, so a name taken from it can only be Tamsin.
 */
const files = {
  "characters/mira.md": "---\nname: Mira\n---\nA pacer.",
  "characters/traitor.md": "---\nname: The Traitor\nspoiler_level: hidden\n---\n",
  "factions/chalk.md": "---\nname: The Chalk Office\n---\n",
  "cultures/hullfolk.md":
    "---\nname: Hullfolk\nname_lists:\n  - label: Given names\n    list: hull-names\n---\n",
  "_enums/hull-names.yaml":
    "id: hull-names\nname: Hull names\nvalues:\n  - { id: v1, value: Tamsin }\ncreated_at: '2026-01-01'\nupdated_at: '2026-01-01'\n",
};
const route = "/halvek";
/**
 * The model replies with JSON in which the text is one field; further fields, such as
 * missingEntities or proposedEntry, come in through the second argument.
 */
const answer = (text: string, more: object = {}) => JSON.stringify({ answer: text, ...more });
const box = () => screen.getByLabelText<HTMLTextAreaElement>("Your question");
const press = async (name: string | RegExp) => fireEvent.click(await screen.findByRole("button", { name }));
const thread = () => screen.getByTestId("halvek-thread");
const shows = (text: string) => waitFor(() => expect(thread().textContent).toContain(text));

/**
 * Waits for the box but not for an answer, so each caller has to wait for what it expects. Enter
 * is pressed even where the screen should refuse to send, and some tests check just that.
 */
async function ask(question: string): Promise<void> {
  fireEvent.change(await screen.findByLabelText("Your question"), { target: { value: question } });
  fireEvent.keyDown(box(), { key: "Enter" });
}

// In the second case a prepare that does nothing leaves nobody signed in.
test.each([
  ["not configured in this build", { env: { HALVEK_BROKER_URL: "" } }],
  ["Sign in to use Tavro AI", { prepare: () => Promise.resolve() }],
])("says “%s”, asks nothing, and keeps what is typed", async (sentence, options) => {
  await using tavro = await pageWithAi({ files, route, ...options });
  expect((await screen.findByTestId("halvek-ai-status")).textContent).toContain(sentence);
  await ask("Who is Mira?");
  expect(box().value).toBe("Who is Mira?");
  // Read through the bridge and not from the store: a refused question must not leave an empty
  // conversation behind either.
  expect(await tavro.bridge.assistantConversationsList()).toEqual([]);
});

test("a service that was away can be asked within a minute of its return, without leaving the screen", async () => {
  // Only intervals are faked, so promises and timeouts run as usual. With shouldAdvanceTime the
  // faked clock also moves along with the real one, which keeps waits that poll by interval from
  // hanging.
  vi.useFakeTimers({ toFake: ["setInterval", "clearInterval"], shouldAdvanceTime: true });
  onTestFinished(() => void vi.useRealTimers());
  // Starts on another screen so that the fault is in place before the status is asked for the
  // first time.
  await using tavro = await pageWithAi({ files, route: "/browser" });
  const lift = tavro.broker.server.fault({ kind: "refuse", status: 503 });
  await tavro.go(route);
  await screen.findByTestId("halvek-ai-status");
  lift();
  // 60,000 ms is one minute, enough for one tick of the check that repeats while the status is not
  // eligible. No online event is sent, so the tick alone has to clear the notice.
  act(() => void vi.advanceTimersByTime(60_000));
  await waitFor(() => expect(screen.queryByTestId("halvek-ai-status")).toBeNull());
});

test("offline, over the limit or unconfirmed, it says so; the question stays, and is stored once however often it is tried", async () => {
  await using tavro = await pageWithAi({ files, route });
  const { broker } = tavro;
  // Three different failures follow one another on the same question: a dropped connection, a
  // used-up allowance and an unconfirmed address. Each calls for its own sentence or control.
  const backOnline = broker.server.fault({ kind: "drop" });
  await ask("Who is Mira?");
  await shows("Could not reach Tavro AI.");
  expect(box().value).toBe("Who is Mira?");
  backOnline();

  const account = tavro.accounts.byEmail(PEOPLE.ada.email)!;
  broker.allowance = 0;
  fireEvent.click(screen.getByTestId("halvek-error-retry"));
  await shows("Tavro AI is busy.");
  // The retry control is still there from the busy answer. Pressing it now meets the new failure,
  // and the way forward changes from retrying to confirming.
  account.emailConfirmed = false;
  fireEvent.click(screen.getByTestId("halvek-error-retry"));
  await screen.findByTestId("halvek-error-confirm-email");

  account.emailConfirmed = true;
  broker.allowance = 1;
  // Stands in for the network coming back: useAiStatus listens for this event and checks again, so
  // the notice goes without waiting for the minute to pass.
  act(() => void window.dispatchEvent(new Event("online")));
  await waitFor(() => expect(screen.queryByTestId("halvek-ai-status")).toBeNull());
  // Nothing is typed here. The question has stayed in the box through every failure, and Enter
  // sends it once more.
  fireEvent.keyDown(box(), { key: "Enter" });
  await screen.findByTestId("wiki-link-badge-mira");
  await screen.findByTestId("halvek-drawn-from");
  expect(box().value).toBe("");
  // The question was tried four times: Enter, two retries, Enter again. Arrays in toMatchObject
  // must agree in length, so this allows one conversation with exactly one question and one
  // answer.
  expect(await tavro.bridge.assistantConversationsList()).toMatchObject([
    { messages: [{ role: "user" }, { role: "assistant" }] },
  ]);
});

test("an answer's markup stays text, and neither half a link nor a hidden entry's is shown in it", async () => {
  await using tavro = await pageWithAi({ files, route });
  await act(() => useSettingsStore.getState().updateView({ spoilerThreshold: "public" }));
  const rest = gate();
  // Cuts the reply inside the link to the hidden entry: the first part ends in “[[traitor”, and
  // the second begins after “|the”, which the script puts back when it sends the rest.
  const [start = "", end = ""] = answer(
    `${HOSTILE_MARKUP} **[[mira]]** fears [[traitor|the Traitor]] and [[gone|a ghost]].`,
  ).split("|the");
  // The first part goes out at once and the rest waits at the gate, so the screen can be examined
  // while it holds half a link.
  tavro.broker.script("assistant", async function* written() {
    yield start;
    await rest.passed;
    yield `|the${end}`;
  });
  await ask("Who is Mira?");
  await shows("Mira fears");
  // “Mira fears” is already on the screen, so the text before the link has been drawn while the
  // unfinished link, which would give away the id, is held back.
  expect(thread().textContent).not.toMatch(/traitor/i);
  rest.open();
  const text = within(await screen.findByTestId("halvek-message-assistant")).getByTestId(
    "markdown-preview-compact",
  );
  // Three links end in three ways: Mira is shown by name, the hidden entry is replaced by a
  // marker, and the one that leads nowhere keeps its label behind a warning sign.
  expect(text.textContent).toBe(`${HOSTILE_MARKUP} Mira fears ■ hidden by spoiler filter and ⚠ a ghost.`);
  // A script or img element would add an entry of its own to this list, so one href proves both
  // that the markup made no elements and that Mira's link is the only one.
  expect([...text.querySelectorAll("script, img, a")].map((element) => element.getAttribute("href"))).toEqual(
    ["#/entries/mira"],
  );
});

test("under the spoiler filter the model is told no secret, and an earlier answer that drew on one is held back", async () => {
  // Each way to hold a secret occurs once: a field with its own spoiler level, a list of allies, a
  // wiki link, a Markdown link, a spoiler passage and a comment that is never closed.
  const mira =
    "---\nname: Mira\nborn: SECRET-YEAR\nallies: [traitor]\nfield_spoilers: { born: hidden }\n---\n" +
    "A pacer, wed to [[traitor|the Traitor]] or [the Traitor](#/entries/traitor).\n\n> [spoiler:hidden] SECRET-PASSAGE\n\n<!-- COMMENT";
  // The bracket after name is not closed, so the front matter is not valid YAML, although it says
  // hidden. SECRET-END must stay out of the filtered call all the same.
  const torn = "---\nname: [Mira\nspoiler_level: hidden\n---\nSECRET-END of Mira";
  await using tavro = await pageWithAi({
    files: { ...files, "characters/mira.md": mira, "characters/mira-torn.md": torn },
    route,
  });
  const showUpTo = (spoilerThreshold: "public" | "all") =>
    act(() => useSettingsStore.getState().updateView({ spoilerThreshold }));
  await tavro.bridge.halvekContextPinEntry("traitor");
  const missingEntities = [{ name: "Traitor", suggestedType: "character" }];
  tavro.broker.script("assistant", answer("SECRET-ANSWER"), answer("She paces.", { missingEntities }));
  await ask("Who is Mira?");
  await screen.findByTestId("halvek-drawn-from");
  // While everything may be shown, the secrets do reach the model; without this the later checks
  // for their absence would prove nothing. [^] also matches line breaks, so the pattern spans the
  // whole prompt.
  expect(tavro.broker.calls[0]?.system).toMatch(/The Traitor[^]*SECRET-YEAR[^]*SECRET-PASSAGE/);
  expect(tavro.broker.calls[0]?.system).not.toContain("COMMENT");

  await showUpTo("public");
  await screen.findByTestId("halvek-message-held-back");
  await ask("Who is Mira, again?");
  await screen.findByTestId("halvek-drawn-from");
  // Both forms of link lose their label as well as their target, since either would name the
  // entry.
  expect(tavro.broker.calls[1]?.system).toContain("A pacer, wed to Hidden entry or Hidden entry.");
  // Case is ignored, so this catches the id “traitor” as well as the name “The Traitor”.
  expect(tavro.broker.calls[1]?.system).not.toMatch(/SECRET|traitor/i);
  // Whoever asks for a hidden entry by its name is not told that there is one.
  expect(thread().textContent).toMatch(/She paces\.[^]*“Traitor” has no entry yet\./);
  // Looks for “the traitor” and not for “traitor” alone: the line about the missing entry rightly
  // repeats the name the model gave.
  expect(thread().textContent).not.toMatch(/SECRET|the traitor/i);
  // The answer was only held back, not removed, so it returns once the filter allows it.
  await showUpTo("all");
  await shows("SECRET-ANSWER");
});

test("what was asked, or prepared for asking, while the filter showed more is neither shown nor sent", async () => {
  await using tavro = await pageWithAi({ files, route });
  const { broker } = tavro;
  const missingEntities = [{ name: "Moon", suggestedType: "place" }];
  // The first question is answered and the second refused. That leaves one secret in the thread
  // and another in the box, with a retry control beside it.
  broker.script("assistant", answer("SECRET is not.", { missingEntities }), { refuse: "rate_limited" });
  await ask("Is SECRET true?");
  await shows("SECRET is not.");
  act(() => prepareQuestion("Highscribe found SECRET"));
  fireEvent.keyDown(box(), { key: "Enter" });
  await screen.findByTestId("halvek-error-retry");
  expect(box().value).toBe("Highscribe found SECRET");
  // Marks where the calls made under the filter begin; everything from this index on must be free
  // of the secret.
  const before = broker.calls.length;

  await act(() => useSettingsStore.getState().updateView({ spoilerThreshold: "public" }));
  // What is typed into a textarea is not part of the page's textContent, so the box is read
  // separately.
  expect(document.body.textContent + box().value).not.toContain("SECRET");
  // Matches “Try again” as well as “Ask it again”: either would send a question that the filter
  // now hides.
  expect(screen.queryByRole("button", { name: /again$/i })).toBeNull();
  await ask("Who is Mira?");
  await shows("Your world tells of Mira.");
  await ask("And now?");
  await expect.poll(() => broker.calls).toHaveLength(before + 2);
  const sent = JSON.stringify(broker.calls.slice(before));
  // The earlier question goes along as history only if it was asked under the filter. “Who is
  // Mira?” was, “Is SECRET true?” was not.
  expect(sent).toContain("user: Who is Mira?");
  expect(sent).not.toContain("SECRET");

  await act(() => useSettingsStore.getState().updateView({ spoilerThreshold: "all" }));
  // The hidden draft was set aside, and asking two other questions in the meantime has not used it
  // up.
  expect(box().value).toBe("Highscribe found SECRET");
  fireEvent.change(box(), { target: { value: "Typed SECRET" } });
  await act(() => useSettingsStore.getState().updateView({ spoilerThreshold: "public" }));
  // The same holds for text typed by hand, not only for a question that was prepared or had
  // failed.
  expect(box().value).toBe("");
  await act(() => useSettingsStore.getState().updateView({ spoilerThreshold: "all" }));
  expect(box().value).toBe("Typed SECRET");
  await shows("Is SECRET true?");
});

test("of an older conversation, the questions that were answered under the filter go along", async () => {
  await using tavro = await pageWithAi({
    files,
    route,
    // Signs in here and then writes the conversation straight through the bridge, so that its
    // messages carry exactly the fields under test.
    async prepare(bridge, { world: worldPath }) {
      await signIn(bridge);
      const { id } = await bridge.assistantConversationsCreate({ initialQuestion: "Old" });
      // Gives two pairs: “SECRET?” with an answer that records no threshold, and “Open?” with one
      // that records public. Only the second is known to have been answered under the filter, so
      // only that question may be sent.
      for (const [content, more] of [
        ["SECRET", {}],
        ["Open", { spoilerThreshold: "public" }],
      ] as const) {
        for (const message of [
          { role: "user", content: `${content}?` },
          { role: "assistant", content: "Yes.", ...more },
        ] as const)
          await bridge.assistantConversationsAppendMessage(id, { ...message, worldPath });
      }
    },
  });
  await press("Old");
  await act(() => useSettingsStore.getState().updateView({ spoilerThreshold: "public" }));
  await ask("And now?");
  await waitFor(() => expect(tavro.broker.calls[0]?.system).toContain("user: Open?"));
  expect(tavro.broker.calls[0]?.system).not.toContain("SECRET");
});

test("one can go on writing while an answer comes in", async () => {
  await using tavro = await pageWithAi({ files, route });
  const late = gate();
  // The reply waits at the gate, so the request is still running while the next text is typed and
  // Enter is pressed.
  tavro.broker.script("assistant", () => late.passed.then(() => answer("Late.")));
  await ask("One?");
  await expect.poll(() => tavro.broker.calls).toHaveLength(1);
  expect(box().readOnly).toBe(false);
  await ask("Two");
  late.open();
  await shows("Late.");
  // Enter during a running request sends nothing, and the arriving answer does not clear the box:
  // “Two” is still there after a single call.
  expect([box().value, tavro.broker.calls.length]).toEqual(["Two", 1]);
});

test("a broad question is held until the person has chosen, and is then answered without what they took out", async () => {
  // The ids run from p0 to p20. Twenty-one matches are enough for the screen to ask for a choice
  // before it sends anything.
  const places = Array.from({ length: 21 }, (_, number) => [`places/p${number}.md`, "Wet."] as const);
  await using tavro = await pageWithAi({ files: Object.fromEntries(places), route });
  await ask("List all places");
  // p1 is clicked once and is taken out; p2 is clicked twice, so it is taken out and put back.
  for (const id of ["p1", "p2", "p2"])
    fireEvent.click(await screen.findByTestId(`halvek-breadth-chip-${id}`));
  expect(tavro.broker.calls).toEqual([]);
  await press("Proceed");
  // The 21 counts all matches, the excluded one among them.
  await shows("Proceeded. Answered from 21 matching entries (1 excluded).");
  // The closing bracket in the pattern keeps p10 to p20 from matching, so p1 and p2 are the only
  // ids it can find.
  expect(tavro.broker.calls[0]?.system.match(/\(id: p[12]\)/g)).toEqual(["(id: p2)"]);
});

test("a question that is answered after others have been asked is written down again above its answer", async () => {
  const places = Array.from({ length: 21 }, (_, number) => [`places/p${number}.md`, "Wet."] as const);
  await using tavro = await pageWithAi({ files: Object.fromEntries(places), route });
  // The replies are used in the order of the calls: “Where is p3?” gets the first, Proceed is
  // refused, and Try again gets the last.
  tavro.broker.script("assistant", answer("Here."), { refuse: "rate_limited" }, answer("All of them."));
  await ask("List all places");
  await screen.findByRole("button", { name: "Proceed" });
  await ask("Where is p3?");
  await shows("Here.");
  await press("Proceed");
  await press("Try again");
  await shows("Proceeded. Answered from 21 matching entries.");
  const [conversation] = await tavro.bridge.assistantConversationsList();
  // The held question stands at the top and once more above its late answer. It is written down
  // again only once, although Proceed failed and had to be retried.
  expect(conversation?.messages.map(({ content }) => content)).toEqual([
    "List all places",
    "",
    "Where is p3?",
    "Here.",
    "List all places",
    "All of them.",
  ]);
});

test("what the world lacks is made and asked about again, and a proposal is written only when it is saved", async () => {
  // A rule exists under this name, but its type is not read for answers, so making it again or
  // asking again could not help.
  const oath = { "rules/oath.md": "---\nname: Oath\n---\n" };
  await using tavro = await pageWithAi({ files: { ...files, ...oath }, route });
  // Gives no name and links to tide-court, which is no entry until the test has made that place.
  const proposedEntry = {
    type: "character",
    links: { cultures: ["hullfolk"], factions: ["chalk"], birthplace: ["tide-court"] },
  };
  tavro.broker.script(
    "assistant",
    answer("No such place.", {
      missingEntities: [
        { name: "Tide Court", suggestedType: "place" },
        { name: "Oath", suggestedType: "rule" },
      ],
    }),
    answer("Here.", { proposedEntry }),
  );
  await ask("Make me a clerk of the Tide Court");
  await shows("Oath has an entry, but Ask Tavro does not read entries of its type.");
  expect(screen.queryByRole("button", { name: "Ask again" })).toBeNull();
  await press("Create it and ask again");
  // Ask reads no rules, and would say once more that there is none.
  fireEvent.click(await screen.findByLabelText("Type"));
  await screen.findByRole("option", { name: "Event" });
  expect(screen.queryByRole("option", { name: "Rule" })).toBeNull();
  fireEvent.click(screen.getByRole("option", { name: "Place" }));
  await press("Make the entry");
  // The proposal had no name of its own; Tamsin comes from the name list of its culture, Hullfolk.
  await waitFor(() => expect(screen.getByLabelText<HTMLInputElement>("Name").value).toBe("Tamsin"));
  // The repeated question carries the earlier answer as history and, after it, the place that has
  // just been made.
  expect(tavro.broker.calls[1]?.system).toMatch(/assistant: No such place\.[^]*\[place\] Tide Court/);
  // The form is already filled in, yet there is no file: showing a proposal writes nothing.
  await expect(tavro.read("characters/tamsin.md")).rejects.toThrow("ENOENT");

  await press("Save as an entry");
  // The id of the saved entry is stored with the message that proposed it. It is polled for
  // because the save goes on after the click.
  await expect
    .poll(
      async () =>
        (await tavro.bridge.assistantConversationsList())[0]?.messages.at(-1)?.proposedEntry?.savedAsEntryId,
    )
    .toBe("tamsin");
  // The dot stands for whichever quotation mark the YAML is written with.
  expect(await tavro.read("characters/tamsin.md")).toMatch(/birthplace: .\[\[tide-court\]\]/);
  // Saving also changes the linked faction, whose file now points back to the new character.
  expect(await tavro.read("factions/chalk.md")).toContain("[[tamsin]]");
  expect(screen.queryByRole("button", { name: "Save as an entry" })).toBeNull();
});

test("an answer that comes after Stop, or after another world was opened, goes to its own conversation, and is told to no other world", async () => {
  await using tavro = await pageWithAi({ files, route });
  await using other = await worldOnDisk({ "places/far.md": "" });
  // One gate for each question, so that their answers can be let in after the person has moved on.
  const [first, second] = [gate(), gate()];
  tavro.broker.script(
    "assistant",
    () => first.passed.then(() => answer("First.")),
    () => second.passed.then(() => answer("Second.")),
  );
  await ask("One?");
  await expect.poll(() => tavro.broker.calls).toHaveLength(1);
  await press("Stop");
  await press("New conversation");
  await ask("Two?");
  await expect.poll(() => tavro.broker.calls).toHaveLength(2);
  // Joins the messages of each conversation into one string, so “One? First.” shows that the
  // answer came to stand under its own question.
  const stored = () =>
    useAssistantStore
      .getState()
      .conversations.map(({ messages }) => messages.map(({ content }) => content).join(" "));
  first.open();
  await waitFor(() => expect(stored()).toContain("One? First."));
  // The pattern is tied to the end of the thread: the second question is still waiting, and the
  // first answer has not been added below it.
  expect(thread().textContent).toMatch(/Two\?Reading your world…$/);

  tavro.drop(other.world);
  await act(() => useWorldStore.getState().loadInto(other.world, { activate: true }));
  await tavro.go(route);
  second.open();
  await waitFor(() => expect(stored()).toContain("Two? Second."));
  await shows("Nothing asked yet");

  await press(/^Two\?/);
  await ask("Three?");
  await expect.poll(() => tavro.broker.calls).toHaveLength(3);
  // The conversation can be opened and continued from the other world, but what was asked before
  // the change is not sent along.
  expect(tavro.broker.calls[2]?.system).not.toContain("Two?");
});

test.each([
  ["that has an identity", true],
  ["that has none", false],
])("a conversation goes on after the folder of a world %s was moved", async (_name, hasIdentity) => {
  await using tavro = await pageWithAi({ files, route });
  const isKnown = () => manifestOf(useWorldManifestStore.getState().resolution) !== null;
  // Only the first case gives the world an identity. The second has to recognise the moved folder
  // without one.
  if (hasIdentity) await act(() => useWorldManifestStore.getState().adopt());
  await expect.poll(isKnown).toBe(hasIdentity);
  await ask("Where is Mira?");
  await screen.findByTestId("halvek-drawn-from");
  const moved = `${tavro.world}-moved`;
  await rename(tavro.world, moved);
  tavro.drop(moved);
  await act(() => useWorldStore.getState().loadInto(moved, { activate: true }));
  // Waits until the identity of the moved world has been looked up; a question asked sooner could
  // be judged against an unfinished answer.
  await expect.poll(isKnown).toBe(hasIdentity);
  await tavro.go(route);
  await press(/^Where is Mira\?/);
  await ask("Two?");
  await expect.poll(() => tavro.broker.calls).toHaveLength(2);
  // Unlike after a change to another world, the earlier question is sent along here, because the
  // world is the same one in a new place.
  expect(tavro.broker.calls[1]?.system).toContain("user: Where is Mira?");
});

test("a stopped question can be asked again, and its late answer does not stand under the next one", async () => {
  await using tavro = await pageWithAi({ files, route });
  const late = gate();
  // The first call is held at the gate, while the repeated question and the next one are answered
  // at once.
  tavro.broker.script(
    "assistant",
    () => late.passed.then(() => answer("Late.")),
    answer("Asked again."),
    answer("Next."),
  );
  await ask("One?");
  await expect.poll(() => tavro.broker.calls).toHaveLength(1);
  await press("Stop");
  await press("Ask it again");
  await screen.findByTestId("halvek-drawn-from");
  late.open();
  await ask("Two?");
  await shows("Next.");
  // “One?” is stored once although it was asked twice, and “Late.” is not stored at all, since the
  // question already has an answer.
  await expect
    .poll(async () =>
      (await tavro.bridge.assistantConversationsList())[0]?.messages.map((one) => one.content),
    )
    .toEqual(["One?", "Asked again.", "Two?", "Next."]);
});

test("a question that was stopped or failed does not turn up in the box of another conversation", async () => {
  await using tavro = await pageWithAi({ files, route });
  const [stopped, failed] = [gate(), gate()];
  const broken = { refuse: "provider_error" } as const;
  tavro.broker.script(
    "assistant",
    () => stopped.passed.then(() => broken),
    () => failed.passed.then(() => broken),
  );
  await ask("One?");
  await expect.poll(() => tavro.broker.calls).toHaveLength(1);
  await press("Stop");
  await press("New conversation");
  await ask("Two?");
  await expect.poll(() => tavro.broker.calls).toHaveLength(2);
  // Both calls fail only after their conversations were left, the first after Stop and the second
  // without it.
  stopped.open();
  await press("New conversation");
  failed.open();
  // Waits for the failure to arrive, since an empty box would prove nothing before that.
  await waitFor(() => expect(useAssistantStore.getState().lastError).not.toBeNull());
  expect(box().value).toBe("");
  // The error belongs to the conversation in which it happened and is shown when that one is
  // opened again.
  await press(/^Two\?/);
  await screen.findByTestId("halvek-error");
});

test("an answer that cannot be kept is still shown", async () => {
  await using tavro = await pageWithAi({ files, route });
  // Refuses only the assistant's messages, so the question is still stored and the failure falls
  // on the answer alone.
  const assistantConversationsAppendMessage: typeof tavro.bridge.assistantConversationsAppendMessage = (
    id,
    message,
  ) =>
    message.role === "assistant"
      ? Promise.reject(new Error("The disk is full."))
      : tavro.bridge.assistantConversationsAppendMessage(id, message);
  globalThis.devadidov = { ...tavro.bridge, assistantConversationsAppendMessage };
  tavro.broker.script("assistant", answer("She paces."));
  await ask("Who is Mira?");
  await shows("She paces.");
  expect((await screen.findByTestId("halvek-error")).textContent).toContain("The disk is full.");
});

test("an example question gives back what it took the place of", async () => {
  await using tavro = await pageWithAi({ files, route });
  await screen.findByLabelText("Your question");
  // Each round types something and then replaces it with the example, so two texts are set aside,
  // “Half a thought” below “What happened then?”.
  for (const value of ["Half a thought", "What happened then?"]) {
    fireEvent.change(box(), { target: { value } });
    fireEvent.click(screen.getByTestId("halvek-example-1"));
  }
  fireEvent.keyDown(box(), { key: "Enter" });
  await screen.findByTestId("halvek-drawn-from");
  expect(tavro.broker.calls[0]?.messages[0]?.content).toBe("What happened during [an event]?");
  // The texts come back last in, first out: sending the example returns the newer one, and sending
  // that returns the older.
  expect(box().value).toBe("What happened then?");
  fireEvent.keyDown(box(), { key: "Enter" });
  expect(box().value).toBe("Half a thought");
  await expect.poll(() => screen.getAllByTestId("halvek-drawn-from")).toHaveLength(2);

  fireEvent.change(box(), { target: { value: "My own" } });
  fireEvent.click(screen.getByTestId("halvek-example-1"));
  fireEvent.change(box(), { target: { value: "" } });
  // A held key goes on.
  expect(box().value).toBe("");
  // Emptying the box does not bring the text back until the key is released. Otherwise a held
  // Backspace would go on and delete what had just been returned.
  fireEvent.keyUp(box(), { key: "Backspace" });
  expect(box().value).toBe("My own");
});

test("a conversation had in another world says so, and the spoiler filter does not show what may be secret there", async () => {
  await using _ = await pageWithAi({
    files,
    route,
    // The message names an entry, far-king, that this world does not have, and no world is given
    // with it.
    async prepare(bridge) {
      const { id } = await bridge.assistantConversationsCreate({ initialQuestion: "Who rules?" });
      await bridge.assistantConversationsAppendMessage(id, {
        role: "assistant",
        content: "SECRET",
        retrievedEntryIds: ["far-king"],
      });
    },
  });
  await press("Who rules?");
  await screen.findByTestId("halvek-other-world");
  await shows("SECRET");
  // This world cannot tell whether far-king is hidden where it comes from, so the answer is held
  // back as if it were.
  await act(() => useSettingsStore.getState().updateView({ spoilerThreshold: "public" }));
  await screen.findByTestId("halvek-message-held-back");
  expect(thread().textContent).not.toContain("SECRET");
});

test("a conversation about a place does not turn to the hidden person who shares its id", async () => {
  // With the shared files, three entries now have the id chalk: a faction, a hidden character and
  // a place. Only the type in the route tells which one is meant.
  await using tavro = await pageWithAi({
    files: {
      ...files,
      "characters/chalk.md": "---\nname: SECRET-PERSON\nspoiler_level: hidden\n---\n",
      "places/chalk.md": "---\nname: The Chalk Pits\n---\n",
    },
    route: "/entries/chalk?type=place",
  });
  await press("Tavro AI");
  const askAboutThis = await screen.findByRole("menuitem", { name: "Ask Tavro about this" });
  // Highscribe would read the person.
  expect(screen.getAllByRole("menuitem")).toEqual([askAboutThis]);
  fireEvent.click(askAboutThis);
  await screen.findByTestId("halvek-focused-entry");
  await act(() => useSettingsStore.getState().updateView({ spoilerThreshold: "public" }));
  expect((await screen.findByTestId("halvek-focused-entry")).textContent).toContain("The Chalk Pits");
  // The link gives the bare id, which could mean the hidden person as well as the place.
  tavro.broker.script("assistant", answer("They are [[chalk|white]]."));
  await ask("What are they?");
  // Nothing hidden was read, so the answer is not held back, and it names what it drew on.
  expect((await screen.findByTestId("halvek-drawn-from")).textContent).toContain("The Chalk Pits");
  expect(tavro.broker.calls[0]?.system).toMatch(/^FOCUSED MODE:.*type: place/m);
  expect(tavro.broker.calls[0]?.system).not.toContain("SECRET");
});

test("a conversation begun on an entry's page is about it, takes pins and a budget, and can be renamed and deleted", async () => {
  await using tavro = await pageWithAi({ files, route: "/entries/chalk" });
  // Pinned before the conversation begins, so the pin has to be picked up from the world and not
  // from something done on the screen.
  await tavro.bridge.halvekContextPinEntry("hullfolk");
  await press("Tavro AI");
  fireEvent.click(await screen.findByRole("menuitem", { name: "Ask Tavro about this" }));
  await press(/^Context/);
  fireEvent.click(await screen.findByRole("radio", { name: "Wide" }));
  // Matches nothing in the world, so the entries read can only come from the focus and the pin:
  // chalk and hullfolk.
  await ask("xxxxxxxx");
  await screen.findByTestId("halvek-drawn-from");
  expect(await tavro.bridge.assistantConversationsList()).toMatchObject([
    { contextBudgetMode: "wide", messages: [{}, { retrievedEntryIds: ["chalk", "hullfolk"] }] },
  ]);
  await press("Unpin Hullfolk");
  await expect.poll(() => tavro.bridge.halvekContextList()).toMatchObject({ entries: [] });

  // The menu is found by the conversation's title, which comes from the entry and not from the
  // question; after renaming it has to be found as “Chalk”.
  await press("More for “About The Chalk Office”");
  fireEvent.click(await screen.findByRole("menuitem", { name: "Rename…" }));
  fireEvent.change(await screen.findByLabelText("Title"), { target: { value: "Chalk" } });
  await press("Rename");
  await press("More for “Chalk”");
  fireEvent.click(await screen.findByRole("menuitem", { name: "Delete…" }));
  await press("Delete");
  await shows("Nothing asked yet");
  expect(await tavro.bridge.assistantConversationsList()).toEqual([]);
});
