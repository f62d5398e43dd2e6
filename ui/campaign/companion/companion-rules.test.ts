/*
 * Checks the companion's rules with plain values and without rendering a page: what a pasted link
 * is taken for, what may be logged, what a gesture on the map means, which notices a player gets
 * and what a Co-DM is offered. Tables of cases sit close to the limits, so a limit that shifts by
 * one step turns a case red. Many expectations use `toMatchObject`, which compares the named
 * fields and lets others pass. The shared fixtures `IVEN` and `boardWith` are spread into new
 * objects and not changed in place, so the tests do not depend on their order.
 */
import { expect, test } from "vitest";

import { capabilitiesOf } from "../../../common/campaign/hosted/control-verbs.ts";
import type { ProjectedScene } from "../../../common/campaign/scenes/projected-scene.ts";
import type {
  PendingChoice,
  SharedCharacter,
  SharedCombatant,
} from "../../../common/campaign/shared-payload.ts";
import { readCondition } from "../../../common/campaign/table-words.ts";
import { readMediaLink } from "./client/media-link.ts";
import { scrubForLog } from "./client/scrub-for-log.ts";
import { conditionFromInput, fightControlsView, stageControlsView } from "./codm/control-views.ts";
import { invitationFromPaste } from "./join-link.ts";
import { dragOutcome } from "./map/map-view.ts";
import { classChoiceSubmission, noticesAfter } from "./pages/character-view.ts";
import { familyGroups, fieldValueText } from "./pages/lore.ts";
import { stageBoxes } from "./stage/stage-boxes.ts";
import { closingNotice } from "./table/closing-notice.ts";

/**
 * The lower case matters: one case pastes this in capitals, and the expected address holds it as
 * spelled here.
 */
const UID = "3b241101-e2bb-4255-8caf-4136c566a962";

// In the long link the first `session=` is empty, so the search goes on to `SESSION=` behind the
// hash and stops at the space before “see you”. The link's own route, `/codm/stage`, has no effect
// on the address. In the last case “soon” is the first value found, and the good one behind it is
// not tried.
test.each([
  ["  ", "empty"],
  [UID.toUpperCase(), "join"],
  [`https://x.test/?session=&a=1#/codm/stage?SESSION=${UID} see you`, "join"],
  [`?session=${UID}0`, "not-a-link"],
  [`?session=soon&session=${UID}`, "not-a-link"],
])("pasting “%s” is %s", (pasted, kind) => {
  // A refusal is compared by its kind alone, which leaves the wording of its message free to
  // change.
  expect(invitationFromPaste(pasted)).toMatchObject(
    kind === "join" ? { to: `/play/scene?session=${UID}` } : { kind },
  );
});

test("a media link is used only when it plainly leads to the service", () => {
  const read = (url: string, service = "https://table.test") =>
    readMediaLink({ url, expiresAt: "2030-01-01" }, service);
  expect(read("https://table.test/campaign/media/a.b-c")).not.toBeNull();
  // Parsing hides several of these differences: `new URL` resolves `/x/../`, reports an empty
  // search for a bare `?`, and leaves the user name out of `origin`. A reader that compared parsed
  // parts alone would let those links through.
  for (const url of [
    "https://evil.test/campaign/media/a",
    "https://table.test:8443/campaign/media/a",
    "https://me@table.test/campaign/media/a",
    "https://table.test/campaign/media/a?",
    "https://table.test/x/../campaign/media/a",
    "https://table.test/campaign/media/..%2Fsession",
    "https://table.test/campaign/session/end",
  ])
    expect(read(url), url).toBeNull();
  // Agreeing with the service is not enough: both are plain http here, and the link is still
  // refused.
  expect(read("http://table.test/campaign/media/a", "http://table.test")).toBeNull();
});

test("no credential reaches the console", () => {
  // The line break and the double spaces come out as single spaces, and the error's text stands
  // without its “Error:” prefix or its stack.
  expect(scrubForLog(new Error("eyJa.b.c\n bearer  abc sb_publishable_x-y"))).toBe(
    "<jwt> Bearer <redacted> <key>",
  );
});

// On ten columns a cell is 0.1 of the width, so the press at 0.15 is in the middle of column 1.
// Releases 0.3 and 0.34 cells away, at 0.18 and 0.184, are both still in that column, yet the
// first is a ping and the second is a drag that went nowhere. A release 99 cells away is held to
// the last column, 9.
test.each([
  [0.3, "iven", { kind: "ping", cell: { cx: 1, cy: 1 } }],
  [0.34, "iven", { because: "same-cell" }],
  [2, null, { because: "dragged-nothing" }],
  [99, "iven", { kind: "move", cell: { cx: 9, cy: 1 } }],
])("a release %d cells from a press on %s", (cells, tokenId, outcome) => {
  const press = { xShare: 0.15, yShare: 0.15, tokenId };
  const release = { ...press, xShare: 0.15 + cells / 10 };
  expect(dragOutcome({ cols: 10, rows: 10 }, press, release, { mayPing: true })).toMatchObject(outcome);
});

// The notice appears at exactly five minutes and is gone at zero. A GM's “kept” stands for less
// than a minute: at 59,999 ms it still holds, at 60,000 the countdown is back. With -1 it lies a
// millisecond in the future and does not count.
test.each([
  [300_001, null, { kind: "hidden" }],
  [300_000, 60_000, { countdown: "5:00", announcement: expect.stringContaining("in 5 minutes.") }],
  [59_000, -1, { announcement: expect.stringContaining("in 1 minute.") }],
  [59_000, 59_999, { kind: "kept" }],
  [0, null, { kind: "hidden" }],
])("%i ms before the close, kept %s ms ago", (remaining, sinceKept, notice) => {
  // The clock given to `closingNotice` is 0, so `remaining` is itself the closing time, and a keep
  // of some milliseconds ago falls before the epoch.
  const keptAtIso = sinceKept === null ? null : new Date(-sinceKept).toISOString();
  expect(
    closingNotice(0, { expiresAtIso: new Date(remaining).toISOString(), keptAtIso, asked: false }),
  ).toMatchObject(notice);
});

/**
 * Has neither `requests` nor `raised`; the tests below spread it and add what they need.
 */
const IVEN: SharedCharacter = { character: "iven", name: "Iven", classes: [] };

test("only picks that the choice offers, and no more than it allows, are sent", () => {
  const candidates = ["a", "b"].map((option) => ({ option, name: option, access: "readable" as const }));
  const choice: PendingChoice = {
    assignment: "x",
    feature: "y",
    className: "",
    level: 1,
    label: "",
    count: 1,
    candidates,
    values: ["c"],
  };
  expect(classChoiceSubmission(IVEN, choice, ["b"])).toMatchObject({ options: ["b"], values: [] });
  // No pick at all, one more than `count`, and “c”, which stands in `values` but is not among the
  // candidates: each gives null, so nothing is sent.
  for (const picks of [[], ["a", "b"], ["c"]]) expect(classChoiceSubmission(IVEN, choice, picks)).toBeNull();
});

test("a player is told of each answer once, while it holds", () => {
  // The same `atIso` with another status: one request, before and after its answer.
  const asked: SharedCharacter = { ...IVEN, requests: [{ status: "waiting", atIso: "1" }] };
  const shared: SharedCharacter = { ...IVEN, requests: [{ status: "shared", atIso: "1" }] };
  expect(noticesAfter([], IVEN, asked)).toEqual([]);
  const notices = noticesAfter([], asked, shared);
  expect(notices).toMatchObject([{ text: "Your DM shared the entry you chose. It is in What I know." }]);
  const raised = { className: "Pilot", level: 4 };
  // The answer was there before as well, so it is not told again, and the one notice is about the
  // raise. On the next line the earlier notice is carried along, which makes two. Once the
  // character no longer holds the answered request, its notice goes too.
  expect(noticesAfter([], shared, { ...shared, raised })).toHaveLength(1);
  expect(noticesAfter(notices, shared, { ...shared, raised })).toHaveLength(2);
  expect(noticesAfter(notices, shared, IVEN)).toEqual([]);
});

// Text that parses as JSON is put into words, with empty items left out; text that does not parse
// is shown as it was typed. Five thousand nested lists must end in “…” and not exhaust the stack.
test.each([
  ["[]", "Not set"],
  ['["a", "", "b"]', "a, b"],
  [{ home_port: null }, "Home port: Not set"],
  ["[the tide", "[the tide"],
  [`${"[".repeat(5000)}${"]".repeat(5000)}`, "…"],
])("field %# in words", (value, words) => expect(fieldValueText(value)).toBe(words));

test("an entry on the stage goes by its name for whoever may read it whole, and leaves no gap for the others", () => {
  const placement = { xPct: 0, yPct: 0, widthPct: 50, heightPct: 50 };
  const scene: ProjectedScene = {
    projectionUid: "scene",
    items: [
      { projectionUid: "told", kind: "entry", lines: [], entryProjectionUid: "odo", placement },
      { projectionUid: "words", kind: "text", text: "Fog", placement },
    ],
    spotlightProjectionUid: "told",
  };
  const odo = { projectionUid: "odo", fields: { name: "Odo Pell" } };
  expect(stageBoxes(scene, [odo])).toMatchObject([{ caption: "Odo Pell", entry: odo }, { dimmed: true }]);
  // Without the entry, the spotlit piece has no lines to show and gets no box. The spotlight then
  // falls on nothing visible, so the text must not stay dimmed.
  expect(stageBoxes(scene, [])).toMatchObject([{ projectionUid: "words", dimmed: false }]);
});

test("a relative shows once, whichever side records the link", () => {
  const person = (projectionUid: string, ...kin: ["parent" | "spouse", string][]) => ({
    projectionUid,
    fields: {},
    kin: kin.map(([relation, to]) => ({ relation, to })),
  });
  // `ma` is recorded as parent and as spouse and shows as parent alone. `untold` is not among the
  // people handed over, so it is left out. `una` names `odo` as parent, which makes her a child
  // here though `odo` records nothing of it.
  const odo = person("odo", ["parent", "ma"], ["spouse", "ma"], ["spouse", "untold"]);
  const [ma, una] = [person("ma"), person("una", ["parent", "odo"])];
  expect(familyGroups([odo, ma, una], odo)).toEqual({ parent: [ma], spouse: [], sibling: [], child: [una] });
});

const coDm = capabilitiesOf({ role: "co-dm", playerUid: null });
/**
 * Three pieces, of which “b” and “c” are shown and “b” has the spotlight, in the scene that is
 * live. `may` overrides single capabilities of the seat.
 */
const boardWith = (may: object = {}) => ({
  capabilities: { ...coDm, ...may },
  rosterEpoch: 1,
  controlRevision: 1,
  manifest: {
    itemUids: ["a", "b", "c"],
    shown: ["b", "c"],
    spotlightItemUid: "b",
    blackout: false,
    movesWith: {},
    sceneUids: ["s"],
    liveSceneUid: "s",
    combatantUids: ["x", "y"],
  },
});

test("a Co-DM is offered what the seat allows, and knows by name only what is on the frame", () => {
  const placement = { xPct: 0, yPct: 0, widthPct: 1, heightPct: 1 };
  const odo = { projectionUid: "p", kind: "entry" as const, lines: [], shownName: "Odo", placement };
  const text = { projectionUid: "t", kind: "text" as const, text: "Fog.", placement };
  const received = { projectionUid: "s", items: [odo, text] };
  // The frame's ids, “p” and “t”, differ from the board's, so names can be matched by order alone:
  // the first received piece is “b”, the second “c”. “a” is not on the frame and the text has no
  // `shownName`, so both go by their number.
  expect(stageControlsView(boardWith(), received).rows).toMatchObject([
    { title: "Piece 1 of 3", show: { verb: "show" }, spotlight: { absence: expect.any(String) } },
    { title: "Odo", show: { verb: "hide" }, spotlight: { verb: "unspotlight", itemUid: null } },
    { title: "Piece 3 of 3", spotlight: { verb: "spotlight", itemUid: "c" } },
  ]);
  // A piece that is kept from the Co-DM would move its name to the next.
  expect(stageControlsView(boardWith(), { ...received, items: [odo] }).rows?.[1]?.title).toBe("Piece 2 of 3");
  const limited = stageControlsView(boardWith({ mayDriveLiveScene: false }), received);
  // Searching the serialised view finds a verb wherever it sits. What remains is one show or hide
  // for each of the three pieces, and no spotlight.
  expect(JSON.stringify(limited).match(/"verb":"[\w-]+"/g)).toEqual([
    '"verb":"show"',
    '"verb":"hide"',
    '"verb":"hide"',
  ]);
});

test("a fight in which somebody is hidden is not matched to the handles", () => {
  const wader: SharedCombatant = {
    handle: "c1",
    shownName: "Wader",
    side: "foe",
    defeated: false,
    isYou: false,
  };
  const fight = (...order: SharedCombatant[]) =>
    fightControlsView(boardWith(), { round: 2, current: 0, order });
  // The board has two handles, “x” and “y”, and one combatant was received. Which handle is meant
  // cannot be told, so both rows are numbered.
  expect(fight(wader).rows?.map(({ row }) => row.name)).toEqual(["Combatant 1", "Combatant 2"]);
  // The other combatant is defeated and passed over, so the turn after Wader's is Wader's again.
  expect(fight(wader, { ...wader, shownName: "Eel", defeated: true })).toMatchObject({
    acting: "Wader",
    upNext: "Wader",
  });
});

test("a condition is read as it is typed", () => {
  // Blanks around both inputs are dropped, and the leading zero does not stop “07” from being read
  // as 7.
  expect(conditionFromInput(" Slowed ", " 07")).toEqual({
    ok: true,
    condition: { name: "Slowed", value: 7 },
  });
  for (const [name, value] of [
    [" ", ""],
    ["x".repeat(65), ""],
    ["Slowed", "100"],
    ["Slowed", "-1"],
  ] as const)
    expect(conditionFromInput(name, value).ok).toBe(false);
});

test("the longest condition that a Co-DM may give is one that every player can read", () => {
  const longest = { name: "x".repeat(64) };
  // An empty value input leaves the condition without a value and does not make it 0.
  expect(conditionFromInput(longest.name, "")).toEqual({ ok: true, condition: longest });
  expect(readCondition(longest)).toEqual(longest);
});
