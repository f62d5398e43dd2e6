// @vitest-environment happy-dom

import { act, fireEvent, screen } from "@testing-library/react";
import { expect, test } from "vitest";

import { gate, pageWithAi } from "../../../test/ai-page.ts";
import { pageOnCore } from "../../../test/page-on-core.ts";
import { worldOnDisk } from "../../../test/world-on-disk.ts";
import { flushKeptDrafts } from "../../store/kept-drafts.ts";
import { useSettingsStore } from "../../store/settings-store.ts";
import { resetWorldStores } from "../../store/world-reset.ts";
import { useWorldStore } from "../../store/world-store.ts";
import { changeTokens, newToken } from "./board-edits.ts";
import { useLiveTableStore } from "./live-table-store.ts";
import { useProvingGroundSessionStore } from "./session-store.ts";
import { newSession, useProvingGroundSetupStore } from "./setup-store.ts";
import { playTurn, setDraft } from "./turn-store.ts";

// Two turns run against one open page: the first is overtaken by edits to its own table, the
// second by a change of world.
test("a token placed and a rule renamed while the referee thinks are kept, and a turn never lands in a world opened meanwhile", async () => {
  await using tavro = await pageWithAi({
    files: { "rules/toll.md": "---\nid: toll\nname: Toll\n---\n" },
    route: "/proving-ground",
  });
  await using other = await worldOnDisk({ "rules/other.md": "---\nid: other\nname: Other\n---\n" });
  const session = { ...newSession("Gate"), board: { imageRef: "gate.png" } };
  session.durableState.activeRuleIds = ["toll"];
  useProvingGroundSessionStore.getState().show(session);

  // Runs `meanwhile` at a known point inside a turn. `asked` opens once the reply is first pulled,
  // so the turn has already read its session; `answer` holds the reply back until the change is
  // done.
  async function turnWhile(meanwhile: () => unknown): Promise<boolean> {
    const [asked, answer] = [gate(), gate()];
    tavro.broker.script(
      "proving-ground-turn",
      (async function* () {
        asked.open();
        await answer.passed;
        yield "So be it.";
      })(),
    );
    // Not awaited yet: the turn cannot end before `answer` opens, so waiting here would hang the
    // test.
    const turn = playTurn("Mira", "I wait.");
    await asked.passed;
    await meanwhile();
    answer.open();
    return turn;
  }

  // The state is read after the token is added, so the saved session includes it. The rename then
  // goes through the bridge, and the turn learns of it because `persistTurnResult` calls
  // `readRulesAgain` before it saves.
  async function changeTable(): Promise<void> {
    changeTokens(() => [newToken(0)]);
    const { active, save } = useProvingGroundSessionStore.getState();
    await save(active!);
    await tavro.bridge.entryRenameFollowUp({
      type: "rule",
      fromId: "toll",
      toId: "gate-toll",
      ambiguous: false,
    });
  }
  expect(await turnWhile(changeTable)).toBe(true);
  // Read back through the bridge, so this checks what was stored and not what the session store
  // has in memory.
  expect(await tavro.bridge.provingGroundSessionRead(session.metadata.id)).toMatchObject({
    metadata: { turnNumber: 1 },
    durableState: { activeRuleIds: ["gate-toll"] },
    board: { tokens: [{ shape: "circle" }] },
  });

  tavro.drop(other.world);
  // The world changes after the request went out. When the reply arrives `isSameWorld` is false,
  // the next guarded step rejects, and `playTurn` gives false.
  expect(await turnWhile(() => useWorldStore.getState().loadInto(other.world, { activate: true }))).toBe(
    false,
  );
  // Both lists now come from the world just opened; empty means that neither the session nor the
  // cost of the call was written there.
  expect(await tavro.bridge.provingGroundSessionList()).toEqual([]);
  expect(await tavro.bridge.provingGroundLedgerList()).toEqual([]);
});

test("a player's turn that failed is played again, and not what the host is writing", async () => {
  await using tavro = await pageWithAi({
    files: { "rules/toll.md": "---\nid: toll\nname: Toll\n---\n" },
    route: "/proving-ground",
  });
  const session = newSession("Gate");
  act(() => {
    useProvingGroundSessionStore.getState().show(session);
    useProvingGroundSetupStore.getState().enterPlay();
    // Puts a player's action in the queue directly, without a live connection. Its `seq` is what
    // `playTurn` notes as `failedAction`, which tells a retry whose words to send.
    useLiveTableStore.setState({ waiting: [{ seq: 1, seat: "Scout", body: "I look ahead." }] });
    setDraft(session.metadata.id, "Half a thou");
  });
  // The first call is refused and the second answered, so the retry has something to succeed with.
  tavro.broker.script("proving-ground-turn", { refuse: "rate_limited" }, "So be it.");
  fireEvent.click(await screen.findByRole("button", { name: "Play Scout’s turn" }));
  fireEvent.click(await screen.findByRole("button", { name: "Try again" }));
  // A click does not wait for the turn, hence the poll. Two calls are the refused one and its
  // retry.
  await expect.poll(() => tavro.broker.calls).toHaveLength(2);
  expect(JSON.stringify(tavro.broker.calls.at(-1))).toContain("I look ahead.");
  // The host's draft must survive both attempts, as it was never the action being played.
  expect(screen.getByDisplayValue("Half a thou")).toBeTruthy();
});

test("a half-written action is there again when its table is, also at the next start", async () => {
  await using _tavro = await pageOnCore({ route: "/proving-ground" });
  const session = newSession("Gate");
  // Both visits show the same session object. The draft is kept under the session id, so a new
  // session would find nothing.
  const sitDown = () =>
    act(() => {
      useProvingGroundSessionStore.getState().show(session);
      useProvingGroundSetupStore.getState().enterPlay();
    });
  sitDown();
  fireEvent.change(await screen.findByLabelText(/Your turn/), { target: { value: "I climb" } });
  fireEvent.click(screen.getByRole("button", { name: "Leave table" }));
  // The kept draft has to be written out before the reset empties the turns in memory. After that
  // the text can come back only by way of `loadWritten`.
  await act(flushKeptDrafts);
  act(() => resetWorldStores());
  sitDown();
  expect(await screen.findByDisplayValue("I climb")).toBeTruthy();
});

test("what was played or typed while the filter showed more waits for it, and the Warden is not told of it", async () => {
  await using tavro = await pageWithAi({ route: "/proving-ground" });
  const showUpTo = (spoilerThreshold: "public" | "all") =>
    act(() => useSettingsStore.getState().updateView({ spoilerThreshold }));
  const session = { ...newSession("Gate"), summary: "SECRET recap" };
  act(() => {
    useProvingGroundSessionStore.getState().show(session);
    useProvingGroundSetupStore.getState().enterPlay();
  });
  // One reply for each of the three turns below, in order.
  tavro.broker.script("proving-ground-turn", "SECRET is done.", "So be it.", "Indeed.");
  await act(() => playTurn("Mira", "I seek SECRET."));
  act(() => setDraft(session.metadata.id, "SECRET half"));

  await showUpTo("public");
  const screenText = () => `${document.body.textContent} ${screen.getByRole("textbox").textContent}`;
  expect(screenText()).toContain("comes back when you show more");
  expect(screenText()).not.toContain("SECRET");
  await act(() => playTurn("Mira", "I wait."));
  // The second call is the one made under "public". Recap, first turn and half-written draft all
  // contain the word, so a leak from any of them fails here.
  expect(JSON.stringify(tavro.broker.calls[1])).not.toContain("SECRET");

  // Typed under the narrower filter, this becomes a second draft beside "SECRET half" instead of
  // replacing it.
  act(() => setDraft(session.metadata.id, "Since"));
  await showUpTo("all");
  const box = await screen.findByDisplayValue("Since");
  fireEvent.change(box, { target: { value: "" } });
  // A Backspace that is held must not go on to what waited behind.
  expect(box).toHaveProperty("value", "");
  // Letting go of the key calls `leaveDraft`, which drops the emptied draft, and only then does
  // the older one move into the box.
  fireEvent.keyUp(box);
  await screen.findByDisplayValue("SECRET half");
  await act(() => playTurn("Mira", "I go on."));
  const told = JSON.stringify(tavro.broker.calls[2]);
  // The pattern also checks the order: what was held back returns to its own place, before the
  // turn that was played without it.
  expect(told).toMatch(/SECRET recap.*I seek SECRET\..*SECRET is done\..*I wait\..*So be it\..*I go on\./);
});

test("a rule that gets a new file name stays in force at the table at hand", async () => {
  await using tavro = await pageOnCore({ route: "/proving-ground" });
  const { save, show } = useProvingGroundSessionStore.getState();
  const session = newSession("Gate");
  session.durableState.activeRuleIds = ["toll"];
  show(session);
  await save(session);
  // The rename happens while another page is showing, with no turn running that would read the
  // rules again on saving.
  await tavro.go("/browser");
  const renamed = { type: "rule", fromId: "toll", toId: "gate-toll", ambiguous: false };
  await tavro.bridge.entryRenameFollowUp(renamed);
  await tavro.go("/proving-ground");
  // Coming back reads the rules asynchronously, so the store is polled until the new id appears.
  await expect
    .poll(() => useProvingGroundSessionStore.getState().active?.durableState.activeRuleIds)
    .toEqual(["gate-toll"]);
});
