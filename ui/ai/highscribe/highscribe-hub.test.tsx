// @vitest-environment happy-dom
import { readdir } from "node:fs/promises";
import { act, fireEvent, screen, waitFor } from "@testing-library/react";
import { afterEach, expect, test } from "vitest";

import { DEFAULT_VIEW } from "../../../common/settings.ts";
import { gate, pageWithAi } from "../../../test/ai-page.ts";
import { worldOnDisk } from "../../../test/world-on-disk.ts";
import { applyEntryRename, buildRenamePreview } from "../../editing/rename/entry-rename.ts";
import { runNamingCheck } from "../../editors/naming/naming-check.ts";
import { findEntryById } from "../../store/entry-index.ts";
import { useSettingsStore } from "../../store/settings-store.ts";
import { useWorldStore } from "../../store/world-store.ts";
import { readRuleCheckTimes } from "./rule-check-times.ts";
import { useReadingRun } from "./scan-runs.ts";

// The settings store outlives a single test, so a spoiler filter that one test sets would
// otherwise hide findings in the next.
afterEach(() => useSettingsStore.setState({ view: DEFAULT_VIEW }));

/**
 * The two rules apply to three characters in all, which makes three checks of the laws. The spell
 * has the same file name as the rule about iron, so a law must be looked up as a rule first to get
 * the right text. Cor has one public and one hidden passage, and Bel's text has a name that no
 * entry bears.
 */
const files = {
  "characters/ash.md": "---\nname: Ash\n---\nHas iron teeth.",
  "characters/bel.md": "---\nname: Bel\n---\nShe once met Zorblat Quenn.",
  "characters/cor.md": "---\nname: Cor\n---\nOpen.\n\n> [spoiler:hidden] Cor is dead.\n",
  "rules/no-iron.md":
    '---\nname: No iron\nconstraint: Nobody has iron.\napplies_to: ["[[ash]]", "[[bel]]"]\n---\n',
  "spells/no-iron.md": "---\nname: Rustbane\n---\n",
  "rules/no-salt.md": '---\nname: No salt\napplies_to: ["[[cor]]"]\n---\n',
};
/**
 * An answer with a single finding. The title is also the evidence, so `found("Open.")` quotes
 * words that stand in Cor's text.
 */
const found = (title: string, severity = "high") =>
  JSON.stringify({
    findings: [
      {
        detection_class: "frontmatter-body",
        severity,
        title,
        description: "D",
        evidence: title,
        suggested_action: "S",
      },
    ],
  });
/**
 * Takes the rows in the order of the page, so a comparison with `lists` checks the sorting as
 * well.
 */
const titles = () =>
  screen.queryAllByTestId("highscribe-finding").map((row) => row.querySelector("h3")?.textContent);
const lists = (...expected: string[]) => waitFor(() => expect(titles()).toEqual(expected));

/**
 * Waits until the button is enabled, since a click on a disabled one would do nothing and the test
 * would fail only later.
 */
async function press(name: string | RegExp): Promise<void> {
  const button = await screen.findByRole<HTMLButtonElement>("button", { name });
  await waitFor(() => expect(button.disabled).toBe(false));
  fireEvent.click(button);
}

async function readCharacters(): Promise<void> {
  fireEvent.change(await screen.findByLabelText("Entries to read"), { target: { value: "character" } });
  await press("Read 3 entries");
}

// The scripted answers are used up in the order of the calls: Ash, Bel, Cor, and then Bel once
// more when the failed entry is tried again.
test("a reading goes on past a failure, adds the failed entry later, and replaces only what is known of those that it reached", async () => {
  await using tavro = await pageWithAi({ files, route: "/highscribe?tab=reading" });
  tavro.broker.script(
    "lore-review",
    found("of Ash", "low"),
    { refuse: "rate_limited" },
    found("of Cor"),
    found("of Bel"),
  );
  await readCharacters();
  expect((await screen.findByTestId("highscribe-reading-failures")).textContent).toContain(
    "Bel: Tavro AI is busy.",
  );
  // Ash was read first but stands last, because its finding has the low severity.
  await lists("of Cor", "of Ash");
  // Asks about Bel alone and adds its finding to the two that are there.
  await press("Try these again");
  await lists("of Cor", "of Bel", "of Ash");

  await act(() => useSettingsStore.getState().updateView({ spoilerThreshold: "public" }));
  await lists("of Bel", "of Ash");

  // Ash is refused this time, and Bel's answer is held back until the gate opens, so that the stop
  // falls in the middle of an entry.
  const [refused, answer] = [{ refuse: "rate_limited" } as const, gate()];
  tavro.broker.script("lore-review", refused, () => answer.passed.then(() => found("again")));
  await press("Read 3 entries");
  // Four calls from before, then the refused one for Ash and the waiting one for Bel.
  await expect.poll(() => tavro.broker.calls).toHaveLength(6);
  // Until the new answer is in, Bel's earlier finding stays.
  await lists("of Bel", "of Ash");
  await press("Stop");
  answer.open();
  // The button comes back when the run has ended, so nothing is compared too early.
  await screen.findByRole("button", { name: "Read 3 entries" });
  // Bel was already being read at the stop, so its new finding replaces the old one. Ash keeps its
  // finding because the refusal told nothing new, and the count of six shows that Cor was not
  // asked about.
  expect([titles(), tavro.broker.calls.length]).toEqual([["again", "of Ash"], 6]);
});

test("under the filter, a finding about public text is shown until what it quotes is hidden; once that is reworded, it says so", async () => {
  await using tavro = await pageWithAi({ files, route: "/highscribe?tab=reading" });
  const showUpTo = (spoilerThreshold: "public" | "all") =>
    act(() => useSettingsStore.getState().updateView({ spoilerThreshold }));
  const read = () => act(() => useReadingRun.getState().run([{ entryId: "cor", entryName: "Cor" }]));
  // Looks the row up anew for each rewrite, so that the second one builds on the entry as the
  // first one left it.
  const rewrite = (body: string) => {
    const cor = findEntryById(useWorldStore.getState().entries, "cor")!;
    return act(() => useWorldStore.getState().updateEntry({ ...cor, body }));
  };
  // The first answer quotes the hidden passage and the second the public one. Each belongs to one
  // of the two readings below.
  tavro.broker.script("lore-review", found("Cor is dead."), found("Open."));
  await showUpTo("all");
  await read();
  await lists("Cor is dead.");
  await showUpTo("public");
  await lists();
  await read();
  await lists("Open.");
  // The reading under the filter has not replaced the finding about the hidden passage, so both
  // are there again.
  await showUpTo("all");
  await lists("Cor is dead.", "Open.");

  await showUpTo("public");
  // The quoted “Open.” still stands in the text, but now inside the hidden passage, so the filter
  // takes this finding away too.
  await rewrite("> [spoiler:hidden] Open. Cor is dead.");
  await lists();
  // “Opened.” no longer contains “Open.” with its full stop, while “Cor is dead.” is still there
  // word for word. Only the second finding is therefore reworded, and under the filter it stays
  // hidden.
  await rewrite("> [spoiler:hidden] Opened. Cor is dead.");
  await lists();
  await showUpTo("all");
  await lists("Cor is dead.", "Open.");
  expect(screen.getAllByTestId("highscribe-finding")[1]?.textContent).toContain("Reworded");
});

test("a run that the window would cut short is asked about, and takes nothing from what it did not reach", async () => {
  await using tavro = await pageWithAi({ files, route: "/highscribe?tab=reading" });
  const targets = ["ash", "bel"].map((entryId) => ({ entryId, entryName: entryId }));
  const answer = gate();
  // The first two answers serve the run that fills the store. The second run gets “again” for Ash
  // and then waits at the gate for Bel.
  tavro.broker.script("lore-review", found("of Ash"), found("of Bel"), found("again"), () =>
    answer.passed.then(() => found("again of Bel")),
  );
  await act(() => useReadingRun.getState().run(targets));
  const longRuns: string[][] = [];
  // Keeps a copy of each list that is announced. It is put in place after the first run, so only
  // the second one is recorded.
  const setLongRuns: typeof tavro.bridge.setLongRuns = async (runs) => void longRuns.push([...runs]);
  globalThis.devadidov = { ...tavro.bridge, setLongRuns };
  // Not awaited here, because the run cannot end before the gate is opened further down.
  const running = useReadingRun.getState().run(targets);
  // The fourth call is the second run's question about Bel. By then Ash is done, which gives the
  // “1 of 2” in the message.
  await expect.poll(() => tavro.broker.calls).toHaveLength(4);
  expect(longRuns.at(-1)?.[0]).toMatch(/^Highscribe’s reading is not finished: 1 of 2 done\./);
  const { findings } = await tavro.bridge.loreReviewFindingsRead();
  // Ash's old finding has given way to “again”, which now stands last; Bel's is untouched while
  // its answer is still out.
  expect(findings.map(({ title }) => title)).toEqual(["of Bel", "again"]);
  answer.open();
  await act(() => running);
  // An empty list at the end takes the warning about the unfinished run back.
  expect(longRuns.at(-1)).toEqual([]);
});

test("findings can be cleared", async () => {
  await using tavro = await pageWithAi({ files, route: "/highscribe?tab=reading" });
  tavro.broker.script("lore-review", found("of Ash"), found("of Bel"), found("of Cor"));
  await readCharacters();
  // The button is left out while a run is going on, so waiting for it also waits for the end of
  // the reading.
  await press("Clear the findings…");
  await press("Clear them");
  await lists();
  // The time of the last run goes with the findings, so the world counts as never read.
  expect(await tavro.bridge.loreReviewFindingsRead()).toMatchObject({ last_scan_at: null, findings: [] });
});

test("a world that is opened during a run gets nothing of it", async () => {
  await using tavro = await pageWithAi({ files, route: "/highscribe?tab=reading" });
  // Has the same files, so the ids of the run would also fit entries in this world, and a finding
  // written to the wrong place would show up.
  await using other = await worldOnDisk(files);
  const answer = gate();
  tavro.broker.script("lore-review", () => answer.passed.then(() => found("of the first world")));
  const running = useReadingRun
    .getState()
    .run(["ash", "bel"].map((entryId) => ({ entryId, entryName: entryId })));
  // The world may change only once Ash has been asked about, so that an answer is still on its
  // way.
  await expect.poll(() => tavro.broker.calls).toHaveLength(1);
  tavro.drop(other.world);
  await act(() => useWorldStore.getState().loadInto(other.world, { activate: true }));
  answer.open();
  await act(() => running);
  expect(
    (await readdir(other.world, { recursive: true })).filter((path) => path.includes("findings")),
  ).toEqual([]);
  // The single call shows that the run did not go on to Bel after the world had changed.
  expect([useReadingRun.getState().progress, tavro.broker.calls.length]).toEqual([{ state: "idle" }, 1]);
});

test("what a run has found follows an entry to its new file name", async () => {
  await using tavro = await pageWithAi({ files, route: "/highscribe?tab=reading" });
  const answer = gate();
  tavro.broker.script("lore-review", found("of Ash"), () => answer.passed.then(() => found("of Bel")));
  const running = useReadingRun
    .getState()
    .run(["ash", "bel"].map((entryId) => ({ entryId, entryName: entryId })));
  // The second call means that the finding about Ash is stored already. The rename thus meets a
  // saved finding and a run that still has one to add.
  await expect.poll(() => tavro.broker.calls).toHaveLength(2);
  const ash = findEntryById(useWorldStore.getState().entries, "ash")!;
  const outcome = await act(async () =>
    applyEntryRename(await buildRenamePreview(ash, "cinder"), "character"),
  );
  expect(outcome).toMatchObject({ ok: true });
  answer.open();
  await act(() => running);
  const { findings } = await tavro.bridge.loreReviewFindingsRead();
  // The finding about Bel, saved after the rename, must not bring the old id of Ash back.
  expect(findings.map(({ entry_id }) => entry_id)).toEqual(["cinder", "bel"]);
});

test("what was renamed or hidden before its turn, or while it was read, does not count as read", async () => {
  await using tavro = await pageWithAi({ files, route: "/highscribe?tab=reading" });
  const answer = gate();
  // One answer is enough, because only Ash is to be asked about.
  tavro.broker.script("lore-review", () => answer.passed.then(() => found("of Ash")));
  const running = useReadingRun
    .getState()
    .run(["ash", "bel", "cor"].map((entryId) => ({ entryId, entryName: entryId })));
  await expect.poll(() => tavro.broker.calls).toHaveLength(1);
  const row = (id: string) => findEntryById(useWorldStore.getState().entries, id)!;
  // Ash is renamed while its answer is awaited, Bel before its turn has come.
  for (const [id, name] of [
    ["ash", "cinder"],
    ["bel", "bell"],
  ] as const)
    await act(async () => applyEntryRename(await buildRenamePreview(row(id), name), "character"));
  // Cor keeps its name but is hidden as a whole. That has an effect only together with the public
  // filter that is set next.
  const { entry, ...cor } = row("cor");
  await act(() =>
    useWorldStore.getState().updateEntry({ ...cor, entry: { ...entry, spoiler_level: "hidden" } }),
  );
  await act(() => useSettingsStore.getState().updateView({ spoilerThreshold: "public" }));
  answer.open();
  await act(() => running);
  // The failed targets keep the ids with which the run was started, not the new file names.
  expect(useReadingRun.getState().failed?.targets.map(({ entryId }) => entryId)).toEqual([
    "ash",
    "bel",
    "cor",
  ]);
  // Bel and Cor cost no call, and the answer about Ash was dropped instead of being saved under
  // either name.
  expect([tavro.broker.calls.length, (await tavro.bridge.loreReviewFindingsRead()).findings]).toEqual([
    1,
    [],
  ]);
});

test("a check of the laws notes the rules it reached; a finding is ignored, brought back, and taken to the assistant", async () => {
  await using tavro = await pageWithAi({ files, route: "/highscribe" });
  const failure = { refuse: "provider_error" } as const;
  // The checks go by rule: Ash and Bel against the one about iron, then Cor against the one about
  // salt. The first finds something and the other two fail.
  tavro.broker.script("rule-contradiction", found("Iron teeth"), failure, failure);
  await press("Make 3 checks");
  await screen.findByText(/Bel against No iron and Cor against No salt/);
  const { entries, updateEntry } = useWorldStore.getState();
  const cor = findEntryById(entries, "cor")!;
  // Once Cor is hidden and the filter is on, the list of failures must not name it any longer, nor
  // the law it was checked against.
  await act(() => updateEntry({ ...cor, entry: { ...cor.entry, spoiler_level: "hidden" } }));
  await act(() => useSettingsStore.getState().updateView({ spoilerThreshold: "public" }));
  await screen.findByText(/Bel against No iron and Hidden entry/);
  await act(() => useSettingsStore.getState().updateView({ spoilerThreshold: "all" }));
  // One answered check is enough for the rule about iron to count as reached, though Bel's failed.
  // The rule about salt had a single check, which failed.
  expect([...readRuleCheckTimes(useWorldStore.getState().path).keys()]).toEqual(["no-iron"]);

  await press("Ignore");
  await waitFor(() => screen.getByText("No open findings."));
  // The section is closed at first, so it has to be opened before its row can be pressed. Its
  // button also bears the count, hence the pattern.
  await press(/^Ignored/);
  await press("Stop ignoring");
  await screen.findByRole("button", { name: "Ignore" });
  expect(await tavro.bridge.ruleIntegrityIgnoresList()).toEqual([]);

  await press("Ask Tavro about this");
  // The draft has several lines, which `[^]*` can cross. The words of the constraint show that the
  // law was taken from the rule and not from the spell of the same file name.
  expect((await screen.findByLabelText<HTMLTextAreaElement>("Your question")).value).toMatch(
    /Ash: Iron teeth[^]*Nobody has iron/,
  );
  // The conversation is about Ash and still has no messages: the draft waits for the person to
  // send it.
  expect(await tavro.bridge.assistantConversationsList()).toMatchObject([
    { focusedEntryId: "ash", messages: [] },
  ]);
});

test("without the service no run starts, and a doubtful name can still be ignored", async () => {
  await using tavro = await pageWithAi({ files, route: "/review?entry=ash", env: { HALVEK_BROKER_URL: "" } });
  await screen.findByText(/not configured in this build/);
  // The entry in the address narrows the choice to one, and the button is there but cannot be
  // pressed.
  expect(screen.getByRole<HTMLButtonElement>("button", { name: "Read 1 entry" }).disabled).toBe(true);
  // The check of the names runs here although no AI service is set up.
  await act(runNamingCheck);
  await press(/^Doubtful names/);
  await press("Ignore…");
  await press("Add to ignores");
  await expect
    .poll(() => tavro.bridge.namingIgnoresList())
    .toMatchObject([{ phrase: "Zorblat Quenn", type: "unresolved-reference" }]);
});
