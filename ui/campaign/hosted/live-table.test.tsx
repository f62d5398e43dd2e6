// @vitest-environment happy-dom
import { act, fireEvent, screen, within } from "@testing-library/react";
import { expect, onTestFinished, test, vi } from "vitest";

import { type Audience, PARTY, playerAudience } from "../../../common/campaign/audiences.ts";
import {
  CAMPAIGN_FILE,
  campaignOf,
  filesOf,
  mapOf,
  playerOf,
  stubCanvas,
  tokenAt,
} from "../../../test/hosted-campaign.ts";
import { giveIdentities } from "../../../test/hosted-world.ts";
import { pageOnCore } from "../../../test/page-on-core.ts";
import { accountStandIn } from "../../../test/services/account.ts";
import { campaignStandIn } from "../../../test/services/campaign.ts";
import { PEOPLE } from "../../../test/services/frame/accounts.ts";
import type { Fault } from "../../../test/services/frame/faults.ts";
import { startStandIns } from "../../../test/services/frame/stand-ins.ts";
import { signIn } from "../../../test/signed-in.ts";
import { worldOnDisk } from "../../../test/world-on-disk.ts";
import { addPlayer } from "../audience/roster.ts";
import { unsavedWork } from "../../services/close-guard.ts";
import { noteOtherWorld } from "../../services/newest-question.ts";
import { shareWithPlayer } from "../characters/access-requests.ts";
import { createCampaignFile, openCampaignFile } from "../files/campaign-files.ts";
import { campaignSaved, changeCampaign, heldCampaign, holdCampaign } from "../held-campaign.ts";
import { addScene, changeDeck, changeItem, changeScene } from "../scenes/deck-edits.ts";
import { newRung } from "../scenes/ladder-editor.tsx";
import { blackoutStage, revealOnStage } from "../scenes/live-stage.ts";
import { tableHoldings } from "../scenes/stage-media.ts";
import { followSound, stopOtherSounds } from "../scenes/table-playback.ts";
import { loadCampaign } from "../store/campaign-store.ts";
import { useWorldStore } from "../../store/world-store.ts";
import { tokenHandle } from "../scenes/live-board.ts";
import { newScene, newSceneItem } from "../store/scene-pieces.ts";
import { rereadRoster, useTableChairs } from "./chairs/table-chairs.ts";
import { refreshLiveState } from "./live-state-watch.ts";
import { followPieces, pressStage, takeStage, useStageState } from "./publishing/stage-changes.ts";
import { endTable, goLive } from "./session-actions.ts";
import { tablePace } from "./table-keeper.ts";

Object.assign(tablePace, { lookEveryMs: 300 });

const ODO = "3b241101-e2bb-4255-8caf-4136c566a962";
const viewOnlyFor = (audience: Audience) => ({ grants: [{ audience, capability: "view" }] }) as const;
const SLOW = { timeout: 60_000 };
const until = (check: () => unknown) => vi.waitFor(check, SLOW);
const click = async (name: string | RegExp) =>
  fireEvent.click(await screen.findByRole("button", { name }, SLOW));

async function hosting() {
  const standIns = await startStandIns();
  const service = await standIns.use(campaignStandIn);
  const map = mapOf("images/gate.png", 1, {
    tokens: [tokenAt(0, 0, { ownerPlayerId: "Bram", side: "party" })],
  });
  const scene = newScene({
    title: "Toll",
    status: "ready",
    audio: { assetRef: "sounds/rain.ogg", name: "Rain", loop: true, volume: 0.5 },
    items: [
      newSceneItem({ kind: "map", mapRef: map.map_uid, initiallyShown: true }),
      newSceneItem({ kind: "text", text: "The last page", initiallyShown: false }),
      newSceneItem({
        kind: "entry",
        entryRef: ODO,
        ladder: { rungs: [newRung(), newRung(), newRung()] },
        initiallyShown: false,
        andKnow: true,
        visibility: viewOnlyFor(playerAudience("Bram")),
      }),
      // Without a rung it never appears, so it teaches nothing.
      newSceneItem({ kind: "entry", entryRef: "untold", initiallyShown: true, andKnow: true }),
    ],
  });
  const fighter = {
    realName: "",
    side: "foe",
    healthBar: "shown",
    hiddenAtStart: false,
    defeated: false,
    revealed: true,
    conditions: [],
  } as const;
  const order = ["Wader", "Eel"].map((id) => ({ ...fighter, id, shownName: id }));
  const runningEncounter = { encounter_uid: "ambush", round: 1, turnIndex: 0, order, delayed: [], log: [] };
  const campaign = campaignOf([scene], {
    players: [playerOf("Bram"), playerOf("Cleo")],
    maps: [map],
    runningEncounter,
  });
  const tavro = await pageOnCore({
    files: {
      ...filesOf(campaign),
      "images/gate.png": "picture",
      "sounds/rain.ogg": "OggS rain",
      "images/odo.gif": "GIF89a",
      "characters/odo.md": `---\nid: odo\nname: Odo Pell\nobject_uid: ${ODO}\nimages: [{ path: images/odo.gif }]\n---\n`,
    },
    env: standIns.env,
    prepare: signIn,
  });
  onTestFinished(async () => {
    await tavro[Symbol.asyncDispose]();
    await standIns[Symbol.asyncDispose]();
  });
  stubCanvas();
  const loaded = await loadCampaign(tavro.bridge, campaign.campaign_uid);
  if (loaded.outcome !== "loaded") throw new Error(JSON.stringify(loaded));
  holdCampaign(loaded.handle, loaded.campaign);
  await tavro.go("/campaign?tab=players");

  const [text, odo] = [scene.items[1]!.uid, scene.items[2]!.uid];
  const reveal = (itemUid: string, show: boolean) =>
    pressStage({
      kind: "change",
      sceneUid: scene.scene_uid,
      make: (live, now) => revealOnStage(live, now, itemUid, show),
    });
  /** What Bram's chair is answered with at this moment. */
  const bramSees = () =>
    JSON.stringify(
      service
        .table()
        .generations.get(service.table().current ?? 0)
        ?.shares.get("player:Bram") ?? "",
    );
  async function putLive() {
    await click("Go live");
    await screen.findByRole("button", { name: /^Live/ }, SLOW);
    await act(() => pressStage({ kind: "put", sceneUid: scene.scene_uid }));
  }
  return { standIns, service, server: service.server, tavro, scene, text, odo, reveal, bramSees, putLive };
}

const notices = () =>
  screen
    .queryAllByTestId("table-notice")
    .map((notice) => notice.textContent)
    .join("\n");

const turnDark = (sceneUid: string, dark: boolean) =>
  pressStage({ kind: "change", sceneUid, make: (live) => blackoutStage(live, dark) });

test("whichever answer of a publication is lost, the screen says what the table holds", async () => {
  const { standIns, server, text, reveal, bramSees, putLive } = await hosting();
  const logged = vi.spyOn(console, "warn");
  onTestFinished(() => logged.mockRestore());
  await putLive();
  // Whoever sees their piece may move it at once.
  const lastCall = (to: string) => server.received.findLastIndex(({ path }) => path.endsWith(to));
  expect(lastCall("/runtime-board")).toBeLessThan(lastCall("/advance"));
  const isShownHere = () => useStageState.getState().shown?.live.revealed.includes(text);
  const journal = () => heldCampaign()!.sessions[0]!.activity.length;
  const lost = (on: string, times = 1): Fault => ({ kind: "lose-answer", on, times });
  const dropped = (on: string): Fault => ({ kind: "drop", on });
  const NOT_THERE = "That did not reach your table.";
  const UNKNOWN = "Tavro could not tell whether that reached your table.";

  // The keeper publishes by itself whenever it likes, so a fault whose notice is expected lasts until it is lifted.
  const cases: [step: string, faults: Fault[], atTable: boolean, notice: string, prepare?: () => void][] = [
    ["a share", [lost("/stage")], true, ""],
    ["every share", [lost("/stage", Infinity)], false, NOT_THERE],
    ["the advance", [lost("/advance")], true, ""],
    ["the advance, on its way there", [{ ...dropped("/advance"), times: 1 }], true, ""],
    ["the advance, and the question after it", [lost("/advance"), dropped("/generation")], true, UNKNOWN],
    [
      "the advance on its way there, and the question",
      [dropped("/advance"), dropped("/generation")],
      false,
      UNKNOWN,
    ],
    ["the switch for moving", [lost("/movement", Infinity)], true, "its pieces may not move"],
    ["the board", [lost("/runtime-board", Infinity)], true, "its pieces may not move"],
    ["a piece", [lost("/token", Infinity)], true, "its pieces may not move"],
    // What is new of the map follows by itself, and holds nothing back.
    ["a tile", [lost("/media", Infinity)], true, NOT_THERE, () => uncover(4)],
    ["the list of tiles", [lost("/tile-sync", Infinity)], true, NOT_THERE, () => uncover(5)],
  ];
  for (const [step, faults, atTable, notice, prepare] of cases) {
    const linesBefore = journal();
    const lifts = faults.map(server.fault);
    await act(async () => {
      prepare?.();
      await reveal(text, true);
    });
    expect(bramSees().includes("The last page"), step).toBe(atTable);
    expect(notices(), step).toMatch(notice || /^$/);
    expect(isShownHere(), step).toBe(atTable && notice !== UNKNOWN);

    // The line returns. Nothing is shown that was not, and what was unknown is known.
    for (const lift of lifts) lift();
    // A look of the keeper's may have met the fault just now, and takes the first of these down with it.
    await act(() => pressStage({ kind: "refresh" }).then(() => pressStage({ kind: "refresh" })));
    expect([bramSees().includes("The last page"), isShownHere()], step).toEqual([atTable, atTable]);
    expect(notices(), step).toMatch(atTable ? /^$/ : NOT_THERE);
    expect(journal() - linesBefore, step).toBe(Number(atTable));
    await act(() => reveal(text, true).then(() => reveal(text, false)));
  }

  // Whoever helps them reads in the log what the notice does not say.
  const line = expect.stringMatching(/^\[Campaign TABLE-NETWORK\] .*"outcome":"unreachable"/);
  expect(logged).toHaveBeenCalledWith(line);

  // With no network at all, the sign-in cannot be checked either. That is no sign-out.
  const account = await standIns.use(accountStandIn);
  const lifts = [server, account.server].map((each) => each.fault({ kind: "drop" }));
  await act(() => Promise.all([reveal(text, true), reveal(text, false), reveal(text, true)]));
  expect(notices()).toMatch(/Your table stays on what it had.*2 later changes were not sent either/);
  expect(screen.getByRole("button", { name: /^Live/ })).toBeTruthy();
  for (const lift of lifts) lift();
  fireEvent.click(
    within(screen.getByText(NOT_THERE).closest("[data-testid]")!).getByRole("button", { name: "Try again" }),
  );
  await until(() => expect(bramSees()).toContain("The last page"));
});

function uncover(w: number): void {
  changeCampaign((campaign) => ({
    ...campaign,
    maps: [{ ...campaign.maps[0]!, fog: { revealed: [{ x: 0, y: 0, w, h: 2 }] } }],
  }));
}

test("a Co-DM drives the stage and the fight, a reveal teaches, and a half-written edit stays here", async () => {
  const { service, server, tavro, scene, text, odo, reveal, bramSees, putLive } = await hosting();
  await putLive();
  const { uid } = service.table();
  const coDm = service.deviceOf(PEOPLE.owner);
  await tavro.bridge.campaignSessionAdmit({ accountUid: coDm.accountUid, role: "co-dm", playerUid: null });
  await act(() => rereadRoster());
  const press = (verb: string, itemUid: string | null, more = {}) =>
    coDm.invokeControl(uid, {
      verb,
      itemUid,
      controlRevision: service.table().controls!.revision,
      clientOpUid: crypto.randomUUID(),
      ...more,
    });

  const edit = (itemUid: string, patch: object) =>
    act(() =>
      changeCampaign(
        changeDeck((deck) =>
          changeScene(deck, scene.scene_uid, (now) =>
            changeItem(now, itemUid, (item) => ({ ...item, ...patch })),
          ),
        ),
      ),
    );
  const write = (words: string) => edit(text, { text: words });
  write("Odo did it");
  await until(() => expect(service.table().controls).not.toBeNull());
  const eel = service.table().controls!.manifest.combatantUids![1]!;
  await press("next-turn", null);
  await press("add-condition", eel, { condition: { name: "Prone" } });
  await Promise.all([press("show", text), press("show", odo)]);
  // The presses may arrive in either order, and the campaign records each once the table has it.
  await until(() => expect(bramSees()).toMatch(/(?=.*Odo Pell).*The last page/));
  await until(() =>
    expect(heldCampaign()).toMatchObject({
      runningEncounter: { turnIndex: 1, order: [{}, { conditions: [{ id: "Prone" }] }] },
      disclosures: { entries: [{ objectUid: ODO, origin: "scene-reveal", sessionUid: uid }] },
      sessions: [{ sessionUid: uid, sceneUidsPlayed: [scene.scene_uid] }],
    }),
  );

  edit(odo, { visibility: viewOnlyFor(PARTY) });
  await click("Send the edits");
  await until(() => expect(bramSees()).toContain("Odo did it"));
  await until(() =>
    expect(heldCampaign()!.disclosures.entries.map(({ audience }) => audience.kind)).toEqual([
      "player",
      "party",
    ]),
  );

  // A post of the controls that fails, or whose answer is lost, costs no press.
  for (const kind of ["drop", "lose-answer"] as const) {
    // Else the next change could bring the controls back to what the table was told last, and nothing would be posted.
    await until(() => expect(service.table().controls!.manifest.shown).toContain(text));
    const heal = server.fault({ kind, on: "/control-manifest" });
    const calls = (to: string) => server.received.filter(({ path }) => path.endsWith(to)).length;
    const { revision } = service.table().controls!;
    const posts = calls("/control-manifest");
    await act(() => reveal(text, false));
    await until(() => expect(calls("/control-manifest")).toBeGreaterThan(posts));
    await until(async () => expect(await press("show", text)).toMatchObject({ outcome: "ok" }));
    const drains = calls("/control-intents");
    await until(() => expect(calls("/control-intents")).toBeGreaterThan(drains + 1));
    heal();
    await until(() => expect(bramSees(), kind).toContain("Odo did it"));
    await until(() => expect(service.table().controls!.revision).toBeGreaterThan(revision));
  }

  // Nor does a line that is cut while the stage changes, however many there are by then.
  const reconnect = server.fault({ kind: "drop", on: "/control-intents" });
  for (let turn = 0; turn < 11; turn++) await press("next-turn", null);
  await act(() =>
    reveal(text, false)
      .then(() => reveal(text, true))
      .then(() => reveal(odo, false)),
  );
  server.received.length = 0;
  await until(() =>
    expect(server.received.filter(({ path }) => path.endsWith("/control-intents")).length).toBeGreaterThan(3),
  );
  reconnect();
  await until(() => expect(heldCampaign()!.runningEncounter).toMatchObject({ round: 7, turnIndex: 0 }));
  await act(() => reveal(odo, true));

  // A Tavro that was started anew finds the stage as the table has it. What was rewritten meanwhile waits to be sent.
  async function startAnew() {
    takeStage("");
    takeStage(uid);
    await act(() => pressStage({ kind: "refresh" }));
  }
  await startAnew();
  expect(bramSees()).toContain("Odo did it");
  expect(useStageState.getState().shown?.live.revealed).toContain(odo);
  await act(() => pressStage({ kind: "clear" }));
  expect(bramSees()).not.toContain("Odo did it");

  await act(() => pressStage({ kind: "put", sceneUid: scene.scene_uid }));
  await act(() => reveal(text, true));
  write("Or was it Iven?");
  await startAnew();
  expect(bramSees()).toContain("Odo did it");
  for (const [verb, isSeen] of [
    ["blackout", false],
    ["lights-up", true],
  ] as const) {
    // The screen posts its controls anew meanwhile, and a press on the former ones does not count.
    await until(async () => {
      await press(verb, null);
      const isDone = () => expect(bramSees().includes("Odo did it"), verb).toBe(isSeen);
      await vi.waitFor(isDone, { timeout: 5000 });
    });
  }
  await click("Send the edits");
  await until(() => expect(bramSees()).toContain("Or was it Iven?"));

  // Whoever presses without end does not keep the game master from the stage.
  const { current } = service.table();
  await until(async () => {
    await Promise.all(Array.from({ length: 200 }, (_, index) => press(index % 2 ? "show" : "hide", text)));
    await vi.waitFor(() => expect(service.table().current).toBeGreaterThan(current!), { timeout: 5000 });
  });
  await act(() => reveal(text, false));
  expect(service.table().current! - current!).toBeLessThan(50);

  // The next evening goes on from where the players left their pieces, also on a map that has left the stage.
  for (const place of service.table().places.values()) Object.assign(place, { col: 1, row: 1 });
  await act(() => pressStage({ kind: "clear" }));
  // What players sent last goes with the table, so it does not end unasked while that cannot be fetched.
  const deliver = server.fault({ kind: "drop", on: "/session/postbox" });
  const asked = endTable();
  await click("Keep the table open");
  await act(() => asked);
  // After a restart nothing has been fetched yet, and what the campaign has kept is there all the same.
  const letter = {
    materialUid: "m",
    clientOperationId: "m",
    kind: "note",
    text: "We owe the toll.",
  } as const;
  const relayedMaterial = [{ ...letter, fromPlayerUid: "Bram", receivedAtIso: "", sessionUid: uid }];
  act(() => changeCampaign((now) => ({ ...now, relayedMaterial })));
  await screen.findByText("Tavro can’t reach its sharing service.", {}, SLOW);
  screen.getByText("We owe the toll.");
  deliver();
  expect(service.table().state).toBe("playing");
  // Whoever quits while the table is still being told finds the evening ended; one that could not be ended goes on.
  const isOver = async () => (await tavro.read(CAMPAIGN_FILE)).includes("endedAtIso");
  const connect = server.fault({ kind: "drop", on: "/session/end" });
  await act(() => endTable());
  await until(async () => expect(await isOver()).toBe(false));
  connect();
  const answer = server.fault({ kind: "stall", on: "/session/end" });
  const ending = endTable();
  await until(async () => expect(await isOver()).toBe(true));
  expect(service.table().state).toBe("playing");
  answer();
  await act(() => ending);
  expect(heldCampaign()!.maps[0]!.tokens[0]!.initialCell).toEqual({ cx: 1, cy: 1 });
});

test("the table does not wait for the picture of an entry that was shared whole", async () => {
  const { service, server, text, reveal, bramSees, putLive } = await hosting();
  await putLive();
  const held = service.table().media.size;
  const arrive = server.fault({ kind: "stall", on: "/media" });
  const now = { atIso: new Date().toISOString(), sessionUid: null };
  await act(async () => {
    changeCampaign((campaign) => shareWithPlayer(campaign, "Bram", ODO, "full", now));
    await reveal(text, true);
  });
  expect(bramSees()).toMatch(/(?=.*artProjectionUid).*The last page/);
  arrive();
  await until(() => expect(service.table().media.size).toBe(held + 1));

  // A look at another world cuts that short. The game master changes nothing after it, and the picture follows.
  const answer = server.fault({ kind: "stall", on: "/advance" });
  act(() => changeCampaign((campaign) => shareWithPlayer(campaign, "Cleo", ODO, "full", now)));
  server.received.length = 0;
  const pressed = reveal(text, false);
  await until(() => expect(server.received.map(({ path }) => path).join()).toContain("/advance"));
  noteOtherWorld();
  answer();
  await act(() => pressed);
  await until(() => expect(service.table().media.size).toBe(held + 2));
});

test("a look at another campaign changes nothing at the table, and a press on its way is recorded all the same", async () => {
  const { server, tavro, text, reveal, bramSees, putLive } = await hosting();
  const connect = server.fault({ kind: "drop", on: "/session/open" });
  await click("Go live");
  await until(() => expect(notices()).toContain("Try again"));
  const first = await openCampaignFile(tavro.bridge, heldCampaign()!.campaign_uid);
  const other = await createCampaignFile(tavro.bridge, "Another");
  const look = async (opened: Awaited<ReturnType<typeof openCampaignFile>>) => {
    if (opened.outcome !== "opened") throw new Error(opened.detail);
    await act(async () => holdCampaign(opened.handle, opened.campaign));
  };
  await look(other);
  // It would open a table for the first one.
  expect(notices()).toBe("");
  await look(first);
  connect();
  await putLive();
  const sceneName = () => JSON.parse(JSON.parse(bramSees()).scenePayload).projectionUid;
  const nameBefore = sceneName();
  const { campaign_uid } = heldCampaign()!;
  for (const [show, line] of [
    [true, "Showed a text."],
    [false, "Took a text off the stage."],
  ] as const) {
    const answer = server.fault({ kind: "stall", on: "/advance" });
    server.received.length = 0;
    const pressed = reveal(text, show);
    await until(() => expect(server.received.map(({ path }) => path).join()).toContain("/advance"));
    expect(await campaignSaved()).toBe(true);
    await look(other);
    answer();
    await act(() => pressed);
    // The second time, the window closes before the game master comes back.
    if (!show) await unsavedWork().save();
    const closed = await openCampaignFile(tavro.bridge, campaign_uid);
    expect(JSON.stringify(closed).includes(line)).toBe(!show);
    await look(closed);
    expect(heldCampaign()!.sessions[0]!.activity.at(-1)!.text).toBe(line);
  }
  await act(() => pressStage({ kind: "refresh" }));
  expect(sceneName()).toBe(nameBefore);
});

test("nothing slips to a live table unasked, and nothing that was taken back stays there", async () => {
  const { service, server, tavro, scene, bramSees, putLive } = await hosting();
  let awaited: string | null = null;
  const setAwaited: typeof tavro.bridge.setAwaited = async (what) => void (awaited = what);
  globalThis.devadidov = { ...tavro.bridge, setAwaited };
  await putLive();
  await tavro.go("/campaign?tab=scene");
  fireEvent.click(await screen.findByRole("radio", { name: "Run" }, SLOW));
  await click("Play to the table");
  await screen.findByRole("button", { name: "Stop" }, SLOW);
  // Only the answer is lost, so the phones fall silent, and the screen finds that out.
  const findAnswers = server.fault({ kind: "lose-answer", on: "session/playback" });
  await click("Pause");
  await screen.findByText(/^Tavro can’t reach/, {}, SLOW);
  findAnswers();
  await click("Play to the table");
  await screen.findByRole("button", { name: "Stop" }, SLOW);
  // One phone falls silent and the other plays on. The first must not hear it again by itself.
  const tracks = [...service.table().playback.keys()];
  server.fault({ kind: "drop", on: "session/playback", times: 1 });
  await click("Stop");
  await screen.findByText(/^Tavro can’t reach/, {}, SLOW);
  await act(() => followSound(service.table().uid, scene.audio!, tracks));
  expect(service.table().playback.size).toBe(1);
  await click("Stop");
  await click("Play to the table");
  await screen.findByRole("button", { name: "Stop" }, SLOW);
  // As another Scene does, which has no sound of its own.
  await act(() => stopOtherSounds(service.table().uid, undefined));
  await screen.findByText(/^Nothing is playing/, {}, SLOW);
  await click("Play to the table");
  await screen.findByRole("button", { name: "Stop" }, SLOW);
  // As after a restart, Tavro knows nothing of this table's sound and asks a service whose clock is ahead. Whoever comes
  // later hears it too.
  const anHourOn = new Date(Date.now() + 3_600_000).toISOString();
  for (const sound of service.table().playback.values()) sound.atIso = anHourOn;
  await act(() => followSound("another table", scene.audio!, ["track"]));
  expect(screen.queryByRole("button", { name: "Stop" })).toBeNull();
  await screen.findByRole("button", { name: "Stop" }, SLOW);
  act(() => changeCampaign((now) => addPlayer(now, "Dana", "Dana")));
  await until(() => expect(service.table().playback.size).toBe(3));

  // A moment in the dark does not send the players the whole map once more.
  const files = () => server.received.filter(({ path }) => path.includes("/media")).length;
  const filesBefore = files();
  expect(filesBefore).toBeGreaterThan(0);
  for (const dark of [true, false]) {
    await act(() => turnDark(scene.scene_uid, dark));
    expect(bramSees().includes("mapPayload")).toBe(!dark);
  }
  expect(files()).toBe(filesBefore);

  // Pressed again before the table has answered, it tells no second step.
  const stepOn = screen.getByRole("button", { name: "Step on to step 2 of 3" });
  for (const button of [stepOn, stepOn]) fireEvent.click(button);
  await act(() => pressStage({ kind: "refresh" }));
  screen.getByRole("button", { name: "Step on to step 3 of 3" });

  await click("Combatant");
  const newcomer = await screen.findByRole("textbox", { name: "New combatant" });
  fireEvent.change(newcomer, { target: { value: "The traitor" } });
  fireEvent.submit(newcomer.closest("form")!);
  await act(() => pressStage({ kind: "refresh" }));
  expect(heldCampaign()!.runningEncounter!.order).toHaveLength(3);
  expect(bramSees()).not.toContain("traitor");

  // The table keeps the map until the edit is sent, so its grid must not slide under the fog meanwhile.
  const withoutMap = changeDeck((deck) =>
    changeScene(deck, scene.scene_uid, (now) => ({ ...now, items: now.items.slice(1) })),
  );
  act(() => changeCampaign(withoutMap));
  await tavro.go("/campaign?tab=maps");
  await screen.findByText(/its grid stays as it is/, {}, SLOW);

  await act(() => pressStage({ kind: "refresh" }));
  const mapSent = () => JSON.parse(JSON.parse(bramSees()).mapPayload);
  expect(mapSent().revealed).toHaveLength(1);

  // The party has left the room that is covered now, and their piece stays where it went.
  for (const place of service.table().places.values()) Object.assign(place, { col: 2, row: 1 });
  const revealed = [{ x: 1, y: 0, w: 2, h: 2 }];
  act(() => changeCampaign((now) => ({ ...now, maps: [{ ...now.maps[0]!, fog: { revealed } }] })));
  await act(() => pressStage({ kind: "refresh" }));
  expect(mapSent()).toMatchObject({ revealed, tokens: [{ cell: { cx: 2, cy: 1 } }] });

  // Bram goes on into the dark, the room behind him closes, and his piece is still his: nobody else is sent it until it
  // comes out again.
  const cleoSees = () => {
    const { current, generations } = service.table();
    return JSON.stringify(generations.get(current ?? 0)?.shares.get("player:Cleo"));
  };
  const piecesOf = (share: string) => JSON.parse(JSON.parse(share).mapPayload).tokens.length;
  const moveAll = (col: number) => {
    for (const place of service.table().places.values()) Object.assign(place, { col, row: 1 });
  };
  moveAll(5);
  const nextRoom = [{ x: 0, y: 0, w: 1, h: 2 }];
  act(() => changeCampaign((now) => ({ ...now, maps: [{ ...now.maps[0]!, fog: { revealed: nextRoom } }] })));
  await act(() => pressStage({ kind: "refresh" }));
  expect([bramSees(), cleoSees()].map(piecesOf)).toEqual([1, 0]);
  moveAll(0);
  await until(() => expect([bramSees(), cleoSees()].map(piecesOf)).toEqual([1, 1]));

  // A foe that a Co-DM took into the dark stands again where the game master puts it back.
  const setFoe = (cx: number) =>
    changeCampaign((now) => {
      const [first] = now.maps[0]!.tokens;
      const foe = { ...tokenAt(cx, 0, { side: "npc" }), id: "foe" };
      return { ...now, maps: [{ ...now.maps[0]!, tokens: [first!, foe] }] };
    });
  const foeCell = () => heldCampaign()!.maps[0]!.tokens[1]!.initialCell;
  act(() => setFoe(0));
  await act(() => pressStage({ kind: "refresh" }));
  const handle = tokenHandle(service.table().uid, heldCampaign()!.maps[0]!.map_uid, "foe");
  const placeAtTable = () => service.table().places.get(handle)!;
  Object.assign(placeAtTable(), { col: 5, row: 0 });
  await until(() => expect(foeCell()).toEqual({ cx: 5, cy: 0 }));
  await act(() => pressStage({ kind: "refresh" }));
  // The line is cut just before the table hears of it.
  const connect = server.fault({ kind: "drop", on: "/token-move" });
  act(() => setFoe(0));
  await act(() => pressStage({ kind: "refresh" }).then(() => followPieces()));
  connect();
  await act(() => pressStage({ kind: "refresh" }));
  // What was known of its place before is not so any more, also when the next look fails.
  const lookAgain = server.fault({ kind: "drop", on: "/snapshot" });
  await act(() => followPieces());
  lookAgain();
  expect(placeAtTable()).toMatchObject({ col: 0, row: 0 });
  expect(foeCell()).toEqual({ cx: 0, cy: 0 });

  // The fog closes behind a press that fails. No change of the campaign is announced, so only that refresh knows.
  heldCampaign()!.maps[0]!.fog.revealed = [];
  await act(() =>
    Promise.all([pressStage({ kind: "put", sceneUid: "gone" }), pressStage({ kind: "refresh" })]),
  );
  await until(() => expect(mapSent().revealed).toEqual([]));

  // A room that is covered again while the map is still on its way is shown to nobody. Closing Tavro waits for that.
  const arrive = server.fault({ kind: "stall", on: "/media" });
  server.received.length = 0;
  const bodies = () => server.received.map(({ bytes }) => bytes.toString()).join("");
  act(() => uncover(5));
  const refreshed = pressStage({ kind: "refresh" });
  await until(() => expect(bodies()).toContain('"tile"'));
  act(() => uncover(4));
  expect(awaited).toContain("what you have just covered");
  arrive();
  await act(() => refreshed);
  await until(() => expect(awaited).toBeNull());
  expect(mapSent().revealed).toMatchObject([{ w: 4 }]);
  expect(bodies()).not.toContain(String.raw`\"w\":5`);

  await act(() => pressStage({ kind: "clear" }));
  await until(() => expect(service.table().playback.size).toBe(0));

  // Whoever takes the stage dark while the next Scene is on its way does not want that one seen either.
  const grave = newSceneItem({ kind: "text", text: "A grave", initiallyShown: true });
  const next = newScene({ title: "Cellar", status: "ready", items: [grave] });
  act(() => changeCampaign(changeDeck((deck) => addScene(deck, next))));
  await act(() => pressStage({ kind: "put", sceneUid: scene.scene_uid }));
  const { scene_uid: sceneUid } = next;
  await act(() => Promise.all([pressStage({ kind: "put", sceneUid }), turnDark(scene.scene_uid, true)]));
  expect(useStageState.getState().shown?.live).toMatchObject({ liveSceneUid: sceneUid, blackout: true });
  expect(bodies()).not.toContain("A grave");
  await act(() => turnDark(sceneUid, false));
  expect(bodies()).toContain("A grave");
});

test("what is taken off the stage does not wait for a map that is on its way, and no tile goes twice", async () => {
  const { service, server, scene, text, reveal, bramSees, putLive } = await hosting();
  await putLive();
  await act(() => reveal(text, true));
  const arrive = server.fault({ kind: "stall", on: "/media" });
  server.received.length = 0;
  const tiles = () =>
    server.received
      .filter(({ path }) => path.endsWith("/media"))
      .map(({ bytes }) => JSON.parse(bytes.toString()).sessionMediaUid);
  act(() => uncover(5));
  const sending = pressStage({ kind: "refresh" });
  await until(() => expect(tiles()).toHaveLength(1));

  const turn = (dark: boolean) => turnDark(scene.scene_uid, dark);
  void reveal(text, false);
  await until(() => expect(bramSees()).not.toContain("The last page"));
  expect(bramSees()).toContain("mapProjectionUid");
  void turn(true);
  await until(() => expect(bramSees()).not.toContain("mapProjectionUid"));
  const lit = turn(false);
  await until(() => expect(bramSees()).toContain("mapProjectionUid"));
  arrive();
  await act(() => Promise.all([sending, lit]));
  expect(JSON.parse(JSON.parse(bramSees()).mapPayload).revealed).toMatchObject([{ w: 5 }]);
  expect(tiles()).toHaveLength(2);

  // Nor does it wait for the map of the next Scene.
  const cellar = mapOf("images/gate.png", 1);
  const next = newScene({
    title: "Cellar",
    status: "ready",
    items: [newSceneItem({ kind: "map", mapRef: cellar.map_uid, initiallyShown: true })],
  });
  act(() => changeCampaign((now) => ({ ...now, maps: [...now.maps, cellar] })));
  act(() => changeCampaign(changeDeck((deck) => addScene(deck, next))));
  await act(() => reveal(text, true));
  const arriveToo = server.fault({ kind: "stall", on: "/media" });
  const coming = pressStage({ kind: "put", sceneUid: next.scene_uid });
  await until(() => expect(tiles()).toHaveLength(3));
  void reveal(text, false);
  await until(() => expect(bramSees()).not.toContain("The last page"));
  const liveScene = () => useStageState.getState().shown?.live.liveSceneUid;
  expect(liveScene()).toBe(scene.scene_uid);
  arriveToo();
  await act(() => coming);
  expect(liveScene()).toBe(next.scene_uid);
  expect(tiles()).toEqual([...new Set(tiles())]);

  // Nor does another Scene that is chosen instead, and the first is then never shown.
  const fire = newScene({ title: "Fire", status: "ready" });
  act(() => changeCampaign(changeDeck((deck) => addScene(deck, fire))));
  const arriveAtLast = server.fault({ kind: "stall", on: "/media" });
  const back = pressStage({ kind: "put", sceneUid: scene.scene_uid });
  await until(() => expect(tiles()).toHaveLength(5));
  void pressStage({ kind: "put", sceneUid: fire.scene_uid });
  arriveAtLast();
  await act(() => back);
  expect(liveScene()).toBe(fire.scene_uid);
  expect(JSON.stringify(heldCampaign()?.sessions).split("Put “Toll”")).toHaveLength(2);

  // Nor does a map that comes back after a Scene without one, or one that was at the table before a restart.
  const put = (sceneUid: string) => act(() => pressStage({ kind: "put", sceneUid }));
  await put(scene.scene_uid);
  const sent = tiles();
  await put(fire.scene_uid);
  await put(scene.scene_uid);
  const { uid } = service.table();
  takeStage("");
  tableHoldings("");
  takeStage(uid);
  await act(() => pressStage({ kind: "refresh" }));
  expect(bramSees()).toContain("mapProjectionUid");
  expect(tiles()).toEqual(sent);
  // What it holds of that is not taken on trust: a tile that has gone since is sent again.
  service.table().media.clear();
  takeStage("");
  tableHoldings("");
  takeStage(uid);
  await act(() => pressStage({ kind: "refresh" }));
  await until(() =>
    expect(
      service
        .table()
        .tiles.get("player:Bram")
        ?.every((tile) => service.table().media.has(tile)),
    ).toBe(true),
  );
});

test("what is covered or taken off while the lights go up is shown to nobody, also when somebody writes all the time", async () => {
  const { server, scene, text, reveal, bramSees } = await hosting();
  const setFoe = (initiallyHidden: boolean) =>
    changeCampaign((now) => ({
      ...now,
      maps: [{ ...now.maps[0]!, tokens: [{ ...tokenAt(1, 1), id: "foe", initiallyHidden }] }],
    }));
  act(() => setFoe(false));
  act(() => uncover(5));
  await click("Go live");
  await screen.findByRole("button", { name: /^Live/ }, SLOW);
  const { scene_uid: sceneUid } = scene;
  const turn = (dark: boolean) => turnDark(sceneUid, dark);
  const arrive = server.fault({ kind: "stall", on: "/media" });
  await act(() => Promise.all([pressStage({ kind: "put", sceneUid }), turn(true), reveal(text, true)]));
  server.received.length = 0;
  const lit = turn(false);
  const write = () => changeCampaign((now) => ({ ...now, name: `${now.name}!` }));
  const writing = setInterval(() => act(write), 50);
  onTestFinished(() => clearInterval(writing));
  const aMoment = () => new Promise((over) => setTimeout(over, 300));
  await aMoment();
  act(() => uncover(4));
  act(() => setFoe(true));
  void reveal(text, false);
  await aMoment();
  arrive();
  await act(() => lit);
  expect(JSON.parse(JSON.parse(bramSees()).mapPayload)).toMatchObject({ revealed: [{ w: 4 }], tokens: [] });
  const bodies = server.received.map(({ bytes }) => bytes.toString()).join("");
  for (const secret of [String.raw`\"w\":5`, String.raw`\"npc\"`, "The last page"])
    expect(bodies).not.toContain(secret);
});

test("the lights stay down when one of the pieces that are taken off meanwhile cannot be", async () => {
  const { server, scene, text, odo, reveal, bramSees } = await hosting();
  await click("Go live");
  await screen.findByRole("button", { name: /^Live/ }, SLOW);
  const { scene_uid: sceneUid } = scene;
  const turn = (dark: boolean) => turnDark(sceneUid, dark);
  const arrive = server.fault({ kind: "stall", on: "/media" });
  const setUp = [pressStage({ kind: "put", sceneUid }), turn(true), reveal(text, true), reveal(odo, true)];
  await act(() => Promise.all(setUp));
  server.fault({ kind: "refuse", status: 400, json: { error: "malformed" }, on: "/stage", times: 1 });
  const lit = turn(false);
  void reveal(text, false);
  void reveal(odo, false);
  await until(() => expect(useStageState.getState().failure).not.toBeNull());
  arrive();
  await act(() => lit);
  expect(bramSees()).not.toContain("The last page");
  expect(useStageState.getState()).toMatchObject({
    shown: { live: { blackout: true } },
    failure: { dropped: 2 },
  });
});

test("play is started by hand, two are admitted at once, and a table that timed out can be left", async () => {
  const { service, server, scene } = await hosting();
  service.limits.lifetimeMs = 4 * 60_000;
  server.fault({ kind: "refuse", status: 503, on: "/start", times: 1 });
  await click("Go live");
  await click("Start play");
  await screen.findByText("Send them the link. That is the whole process.", {}, SLOW);

  for (const typed of [
    "bram@tavro.test",
    ...[PEOPLE.bram, PEOPLE.cleo].map((person) => ` ${service.deviceOf(person).accountUid.toUpperCase()} `),
  ]) {
    fireEvent.change(screen.getByLabelText("Account id"), { target: { value: typed } });
    await click("Add to the list");
    expect(notices()).toContain(typed.includes("@") ? "That is not an account id." : "Added to the list.");
  }
  server.fault({ kind: "lose-answer", on: "/admit", times: 1 });
  for (const admit of screen.getAllByRole("button", { name: "Admit" })) fireEvent.click(admit);
  await screen.findByText("All 2 players are seated", {}, SLOW);
  await until(() =>
    expect(useTableChairs.getState().list.seats.map(({ standing }) => standing)).toEqual([
      "seated",
      "seated",
    ]),
  );

  // Its players move a piece in the last minutes, and nobody can ask about it once the table has closed.
  await act(() => pressStage({ kind: "put", sceneUid: scene.scene_uid }));
  for (const place of service.table().places.values()) Object.assign(place, { col: 1, row: 1 });
  server.received.length = 0;
  const looks = () => server.received.filter(({ path }) => path.endsWith("/snapshot")).length;
  // Each round asks for the sound and for the pieces.
  await until(() => expect(looks()).toBeGreaterThan(5));
  service.table().expiresAt = 0;
  await act(() => rereadRoster());
  await screen.findByText(/^This hosted session has ended\./);
  await click("End session");
  await click("Go live");
  await until(() => expect(screen.getAllByRole("button", { name: "Admit" })).toHaveLength(2));
  expect(heldCampaign()!.sessions.map(({ endedAtIso }) => endedAtIso !== undefined)).toEqual([true, false]);
  expect(heldCampaign()!.maps[0]!.tokens[0]!.initialCell).toEqual({ cx: 1, cy: 1 });

  // A double click, whose second press comes when "Remove" has taken the place of "Admit".
  fireEvent.click(screen.getAllByRole("button", { name: "Admit" })[0]!, { detail: 1 });
  fireEvent.click(await screen.findByRole("button", { name: "Remove" }, SLOW), { detail: 2 });
  expect(useTableChairs.getState().inFlight).toEqual([]);

  // Who leaves the campaign leaves its table too, also when the line is cut just then.
  const connect = server.fault({ kind: "drop", on: "/remove" });
  await click("Remove from this campaign…");
  await click("Remove them");
  await until(() => expect(notices()).toContain("Nobody knows whether that arrived."));
  connect();
  await until(() => expect(service.table().participants.map(({ role }) => role)).toEqual(["gm"]));
  await until(() =>
    expect(useTableChairs.getState().list.seats.map(({ playerUid }) => playerUid)).toEqual(["Cleo"]),
  );

  // The table ends, and the answer is lost. Nobody has to end it once more.
  const findAnswers = server.fault({ kind: "lose-answer", on: "/session/end" });
  await act(() => endTable());
  screen.getByText(/^This hosted session has ended\./);
  expect(notices()).not.toContain("still live");
  findAnswers();
  await screen.findByRole("button", { name: "Go live" }, SLOW);
});

test("going live in another world asks before it leaves the players of the first to themselves", async () => {
  const { service, tavro } = await hosting();
  await click("Go live");
  await screen.findByRole("button", { name: /^Live/ }, SLOW);
  await using other = await worldOnDisk({});
  tavro.drop(other.world);
  await act(() => useWorldStore.getState().loadInto(other.world, { activate: true }));
  await giveIdentities(tavro.bridge);
  await act(refreshLiveState);
  for (const [answer, tables] of [
    ["Not now", 1],
    ["Go live here", 2],
  ] as const) {
    const going = goLive("3f0c8c1e-5d0b-4a0a-9d53-0f6f4f1f6a10");
    await click(answer);
    await act(() => going);
    expect(service.tables.size).toBe(tables);
  }
});

test("nothing is sent that differs from what the game master was shown of it", async () => {
  const { tavro, text, reveal, bramSees, putLive } = await hosting();
  await putLive();
  await tavro.go("/campaign?tab=who-sees-what");
  await click(/^Everyone/);
  await act(() => reveal(text, true).then(() => reveal(text, false)));
  await act(() => pressStage({ kind: "refresh" }));
  expect(notices()).toBe("");

  // As a fault of ours would: what is kept for the table does not learn of a change.
  Object.assign(heldCampaign()!.sessions[0]!, { recap: { text: "The toll was paid.", shared: true } });
  await click(/^The party/);
  await screen.findByText("The toll was paid.");
  await act(() => reveal(text, true));
  expect(notices()).toContain("is not exactly what you were shown, so it sent nothing.");
  expect(bramSees()).not.toContain("The last page");
  await screen.findByText("Tavro cannot vouch for what these previews are showing you.");

  await click("Try again");
  await until(() => expect(bramSees()).toMatch(/The toll was paid.*The last page/));
  expect(screen.queryByText(/cannot vouch/)).toBeNull();
});
