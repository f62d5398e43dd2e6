import { describe, expect, test } from "vitest";

import { EVERYONE, PARTY, playerAudience } from "../../../common/campaign/audiences.ts";
import { buildControlManifest } from "../../../common/campaign/hosted/control-manifest.ts";
import type { SessionParticipant } from "../../../common/campaign/hosted/wire-types.ts";
import { grantAccess, revokeAccess } from "../audience/grants.ts";
import { addPlayer } from "../audience/roster.ts";
import { addScene, changeScene } from "../scenes/deck-edits.ts";
import { emptyLiveStage } from "../scenes/live-stage.ts";
import { newCampaign, serialiseCampaign } from "../store/campaign-record.ts";
import { setThreshold } from "../store/disclosures.ts";
import { emptyDeck } from "../store/scene-deck.ts";
import { newScene, newSceneItem } from "../store/scene-pieces.ts";
import { addJournalLine, startSession } from "../store/sessions.ts";
import { readCampaignCall, readHostedOpen, readLiveState } from "./answer-reading.ts";
import {
  applyAdmitAnswer,
  readBackRoster,
  type ChairList,
  NO_CHAIRS,
  type Seat,
} from "./chairs/chair-list.ts";
import { closingView, expiryWarning } from "./closing-warnings.ts";
import { followHostedSession } from "./hosted-session-follow.ts";
import { POSTBOX_LIMIT, postboxNoteText } from "./postbox-rows.ts";
import { type ControlIntent, whyNotAdmitted } from "./publishing/control-intents.ts";
import { advanceStoredPointer, EMPTY_STORE, stageGeneration } from "./publishing/generation-store.ts";
import { publishWithRecovery } from "./publishing/publish-generation.ts";
import {
  type PlannedPress,
  planPress,
  type Press,
  recordPublished,
  type ShownStage,
} from "./publishing/stage-presses.ts";
import { stageFrom, stageToKeep } from "./publishing/stage-receipt.ts";
import type { TablePointerReading } from "./publishing/table-clients.ts";
import { companionJoinLinks } from "./table-links.ts";

/**
 * Seconds count from one fixed moment, and Date.UTC carries overflow: at(600) is ten minutes later
 * and at(-60) one minute earlier.
 */
const at = (seconds: number) => new Date(Date.UTC(2026, 0, 1, 20, 0, seconds)).toISOString();

// In turn: no answer at all, a success without its value, a refusal without its code, and a reason
// that is no listed reason. The last is toString because every plain object inherits that name, so
// a careless lookup would accept it.
test("an answer that is not exactly as expected is never half-used", () => {
  for (const answer of [
    null,
    { outcome: "ok" },
    { outcome: "refused", reason: "" },
    { outcome: "withheld", because: "toString", detail: "" },
  ])
    expect(readCampaignCall(answer, (value) => value).outcome, JSON.stringify(answer)).toBe(
      "unreadable-reply",
    );
  // Losing the answer to an open request does not prove that no table was opened, so the reading
  // has to carry that doubt.
  expect(readHostedOpen({ outcome: "unreachable", reason: "" })).toMatchObject({ possiblyOrphaned: true });
  const live = {
    serviceConfigured: true,
    live: true,
    playing: true,
    campaignUid: "c",
    sessionUid: "s",
    expiresAtIso: null,
  };
  expect(readLiveState(live)).toEqual(live);
  // Each change makes the facts contradict each other: live without a session, live without a
  // service, or a session named while nothing is live. The whole reading is refused and not
  // repaired.
  for (const damage of [{ sessionUid: null }, { serviceConfigured: false }, { live: false }])
    expect(readLiveState({ ...live, ...damage })).toBeNull();
});

// Putting the scene records one disclosure, because its item is both shown and known from the
// start. After the game master revokes it, a refresh with the same item still on the table must
// not record it again.
test("what players were told stays taken back while the piece that told them is still on the table", () => {
  const rung = { label: "", lines: [], includesEntryProse: false };
  const items = [
    newSceneItem({
      kind: "entry",
      entryRef: "odo",
      ladder: { rungs: [rung] },
      initiallyShown: true,
      andKnow: true,
    }),
  ];
  const scene = newScene({ title: "Gate", status: "ready", items });
  let campaign = newCampaign("c", "Tides");
  campaign = { ...campaign, sceneDeck: { ...campaign.sceneDeck, scenes: [scene] } };
  let shown: ShownStage = { live: emptyLiveStage("s"), scene: null };
  // Goes through a press as the program does: plan, record, then move the stage on. Recording
  // takes the stage from before the press, so shown may be replaced only afterwards. The result is
  // the number of disclosures on record.
  const press = (wanted: Press) => {
    const plan = planPress(wanted, shown, campaign, at(0)) as PlannedPress;
    campaign = recordPublished(campaign, shown, plan);
    shown = plan.after;
    return campaign.disclosures.entries.length;
  };
  expect(press({ kind: "put", sceneUid: scene.scene_uid })).toBe(1);
  // Revoked for everyone while the stage is left alone, so the refresh below finds the piece still
  // on display.
  campaign = revokeAccess(campaign, EVERYONE, "odo").campaign;
  expect(press({ kind: "refresh" })).toBe(0);
});

// Ruth keeps the default threshold and Imke is set to all, so one grant to the party can reach
// them differently.
test("at a live table a grant is told tonight, and says who of its audience receives it", () => {
  const party = ["Ruth", "Imke"].reduce((now, name) => addPlayer(now, name, name), newCampaign("c", "Tides"));
  const campaign = setThreshold(startSession(party, "s", at(0)), playerAudience("Imke"), "all");
  // Null has to be passed to mean no live table, since undefined would bring back the default
  // session. The answer joins the sentence and the session of the first disclosure, so one pattern
  // can check both.
  const grant = (spoilerLevel?: string, liveSessionUid: string | null = "s", seated = ["Ruth", "Imke"]) => {
    const request = { audience: PARTY, objectUid: "odo", capability: "view", atIso: at(0) } as const;
    const isSeated = (uid: string) => seated.includes(uid);
    const granted = grantAccess(campaign, { ...request, liveSessionUid, isSeated, spoilerLevel });
    return `${granted.sentence} ${granted.campaign.disclosures.entries[0]!.sessionUid}`;
  };
  const nobody = /Nothing has been put on anybody’s screen/;
  expect(grant()).toMatch(/on its way to Ruth and Imke, .* s$/);
  // Hidden is beyond Ruth's threshold but within Imke's, so the sentence names Imke alone.
  expect(grant("hidden")).toMatch(/on its way to Imke, /);
  // An unknown level reaches nobody, not even Imke, whose threshold is all.
  expect(grant("no such level")).toMatch(nobody);
  expect(grant("public", null)).toMatch(nobody);
  // Imke may know it but has no seat here, so she is not named among those who receive it.
  expect(grant("public", "s", ["Ruth"])).toMatch(/on its way to Ruth, /);
});

test("the close is announced by bands, a dismissal holds for one close, and the last minutes cannot be dismissed", () => {
  // Tries both sides of each border. One second over an hour announces nothing, and 3600 opens the
  // first band. Minutes are rounded up, so 61 seconds count as 2 and 60 as 1, and each new minute
  // in the last band gets a new key.
  const warned = [3601, 3600, 900, 61, 60, 0].map((left) => expiryWarning(at(left), at(0)).announcementKey);
  expect(warned).toEqual([undefined, "one-hour", "fifteen-minutes:15", "final:2", "final:1", "expired"]);

  // Ten minutes are left, two people ask for more time, and the strip was dismissed for exactly
  // this closing time.
  const facts = {
    expiresAtIso: at(600),
    nowIso: at(0),
    keptAtIso: null,
    askers: ["Ruth", "Imke"],
    dismissedFor: at(600),
  };
  // The dismissal hides the strip but not the request, which is a question and still needs its
  // answer.
  expect(closingView(facts)).toEqual({
    chip: expect.objectContaining({ urgent: false }),
    request: { firstAsker: "Ruth", headline: "Ruth and Imke ask to keep the session open." },
  });
  // The close has moved to 700 while the dismissal names 600, so it no longer holds and the strip
  // returns.
  expect(closingView({ ...facts, expiresAtIso: at(700) }).strip?.phase).toBe("warn");
  // 600 less 535 leaves 65 seconds, shown as 1:05. This near the close the strip overrides the
  // dismissal, and the askers move into its tag in place of a request of their own.
  expect(closingView({ ...facts, nowIso: at(535) })).toEqual({
    chip: { label: "Closes in 1:05", urgent: true },
    strip: expect.objectContaining({ dismissable: false, askedTag: "Ruth and Imke asked to keep it open" }),
  });
  // The word that the table was kept open stands for less than a minute: 59 seconds ago shows it,
  // 60 does not. A time still ahead of now is not believed either. Both then fall back to the
  // dismissed strip, hence undefined.
  expect([-59, -60, 1].map((kept) => closingView({ ...facts, keptAtIso: at(kept) }).strip?.phase)).toEqual([
    "kept",
    undefined,
    undefined,
  ]);
  // At the moment of closing nothing is left to warn of, not even the chip.
  expect(closingView({ ...facts, nowIso: at(600) })).toEqual({});
});

describe("the list of chairs", () => {
  const seat = (accountUid: string, playerUid: string, standing: Seat["standing"]): Seat => ({
    accountUid,
    playerUid,
    role: "player",
    standing,
  });
  // Epoch 4 with two chairs waiting and one seated. Each test starts from this list and copies it,
  // so none sees what another did.
  const list: ChairList = {
    ...NO_CHAIRS,
    rosterEpoch: 4,
    seats: [seat("a", "1", "waiting"), seat("b", "2", "seated"), seat("c", "3", "waiting")],
  };
  // The table seats account d in the chair of player 1, where the list has account a waiting.
  const roster: SessionParticipant[] = [
    { accountUid: "d", playerUid: "1", role: "player", joinedAtIso: at(0) },
  ];
  const read = (rosterEpoch: number) =>
    ({ participantUid: "gm", audienceKey: "dm", state: "playing", rosterEpoch, roster }) as const;

  test("takes the table's word, unless a later answer overtook it", () => {
    // The same epoch is still accepted. Account d takes over the chair of player 1, b is dropped
    // because the table does not list it as seated, and c stays because a waiting account is not
    // yet expected on the roster.
    expect(readBackRoster(list, read(4), 0).seats).toEqual([
      seat("d", "1", "seated"),
      seat("c", "3", "waiting"),
    ]);
    // Epoch 3 is older than the 4 already held, so the very same list comes back.
    expect(readBackRoster(list, read(3), 0)).toBe(list);
    // The epoch is newer, but the list has counted a write since the reading began with 0. The
    // reading may predate that write, so the seats stay as they are.
    expect(readBackRoster({ ...list, writes: 1 }, read(5), 0).seats).toBe(list.seats);
  });

  // The roster that confirms the admission must not wipe the note that tells of it. The order of
  // the seats changes too: d, now at the table, comes before c, who waits.
  test("tells of an admission until something else has happened", () => {
    const waiting = { ...list, seats: [seat("c", "3", "waiting"), seat("d", "1", "waiting")] };
    const admitted = applyAdmitAnswer(waiting, waiting.seats[1]!, "Ann", { outcome: "ok", value: null });
    expect(readBackRoster(admitted, read(5), 1)).toMatchObject({
      note: { headline: "They are at the table." },
      seats: [{ accountUid: "d" }, { accountUid: "c" }],
    });
  });

  // With no-session the call never left, so the note may say so. With membership-changed the
  // answer came back too late to trust, so the note makes no such claim and the chair is marked
  // uncertain.
  test("says that nothing was sent only when that is certain", () => {
    const after = (because: "no-session" | "membership-changed") =>
      applyAdmitAnswer(list, list.seats[0]!, "Ann", { outcome: "withheld", because, detail: "" });
    expect(after("no-session").note?.detail).toContain("Nothing was sent");
    expect(after("membership-changed").note?.detail).not.toContain("Nothing was sent");
    expect(after("membership-changed").seats[0]?.standing).toBe("uncertain");
  });
});

test("a player's note is cleaned and cut, and the game master is told", () => {
  // The joiner inside the emoji is invisible too, but removing it would split one picture into
  // two, so it stays. Tidying a line ending is not worth telling, hence the null note.
  expect(postboxNoteText("👩‍🚀 a\r\n\tb")).toEqual({ text: "👩‍🚀 a\n\tb", note: null });
  expect(postboxNoteText("\u202E\u200B").note).toBe("This note has nothing in it that Tavro can show.");
  // An invisible character in front and one emoji too many. The limit counts whole characters: an
  // emoji takes two units of a JavaScript string, so a cut by length would keep half as many.
  const { text, note } = postboxNoteText(`\u202E${"😀".repeat(POSTBOX_LIMIT + 1)}`);
  expect(text).toBe("😀".repeat(POSTBOX_LIMIT));
  // Both losses are told in one note, the cut as well as the removed character.
  expect(note).toMatch(/^Only the first 4000 .* Tavro removed some invisible/);
});

test("a link has one slash after the companion's address, and is a bare path without one", () => {
  // Blanks around the address and three slashes at its end still give a single slash before the
  // hash.
  expect(companionJoinLinks("s", " https://play.test/// ")[0].copyable).toBe(
    "https://play.test/#/play/scene?session=s",
  );
  expect(companionJoinLinks("s")[1].copyable).toBe("#/codm/stage?session=s");
});

test("going live closes the evening in person, and a table that returns is the same evening", () => {
  // The evening begun in person ends at the moment the hosted one appears, and the hosted one
  // becomes number 2 in the same list.
  const live = followHostedSession(startSession(newCampaign("c", ""), "local", at(0)), null, "hosted", at(1));
  expect(live.sessions).toMatchObject([{ endedAtIso: at(1) }, { sessionUid: "hosted", number: 2 }]);
  // Seeing the same session again has to return the same object, or every look at the table would
  // count as a change to the campaign.
  expect(followHostedSession(live, "hosted", "hosted", at(2))).toBe(live);
  const hidden = followHostedSession(live, "hosted", null, at(2));
  expect(hidden.sessions[1]?.endedAtIso).toBe(at(2));
  // The session comes back under the uid it had, so its end is taken back and no third evening is
  // added.
  expect(followHostedSession(hidden, null, "hosted", at(3)).sessions).toEqual(live.sessions);

  const week = 7 * 24 * 3600;
  const forgotten = addJournalLine(live, "hosted", { lineUid: "l", atIso: at(9), text: "They slept." });
  // Nobody saw this session close, and another appears a week later. Its end is set to the last
  // journal line, at 9 seconds, so the evening does not seem to have lasted a week.
  expect(followHostedSession(forgotten, null, "next", at(week)).sessions[1]?.endedAtIso).toBe(at(9));
});

test("a Co-DM's press is checked against this screen's own stage, the first failing rule first", () => {
  const manifest = buildControlManifest({
    itemUids: ["item"],
    stage: { shown: new Set(), spotlightItemUid: null, blackout: false },
  });
  const roster: SessionParticipant[] = [
    { accountUid: "a", role: "co-dm", playerUid: null, joinedAtIso: at(0) },
    { accountUid: "b", role: "player", playerUid: "ann", joinedAtIso: at(0) },
  ];
  // The posted controls run from revision 5 to 5, so a press made against 5 is current and one
  // against 4 is stale.
  const facts = {
    settled: new Set(["old"]),
    liveSceneUid: "scene",
    posted: { manifest, revision: 5, firstRevision: 5 },
    roster,
  };
  // Valid in every respect; each case below spoils it with one small change.
  const press: ControlIntent = {
    intentUid: "new",
    participantUid: "co-dm",
    verb: "show",
    itemUid: "item",
    controlRevision: 5,
    raisedAtIso: at(0),
  };
  // The second case breaks two rules, a settled press and a sender who has gone, and has to report
  // the settled one. Ann is seated, but as a player, so she gets not-permitted where a stranger
  // gets not-seated.
  const cases: [Partial<ControlIntent>, string | null][] = [
    [{}, null],
    [{ intentUid: "old", participantUid: "gone" }, "already-settled"],
    [{ controlRevision: 4 }, "stale-revision"],
    [{ participantUid: "gone" }, "not-seated"],
    [{ participantUid: "ann" }, "not-permitted"],
    [{ verb: "blackout" }, "unknown-handle"],
    [{ verb: "next-turn", itemUid: null }, "no-encounter"],
    [{ condition: { name: "Prone" } }, "no-condition"],
    [{ verb: "switch-scene" }, "unknown-handle"],
  ];
  // All reasons are compared as one list, so a failure shows every case that differs and not just
  // the first.
  expect(cases.map(([change]) => whyNotAdmitted({ ...press, ...change }, facts))).toEqual(
    cases.map(([, refusal]) => refusal),
  );
});

test("after a restart the Scene on the table is known by what was sent, blanks around a typed name aside", () => {
  // The blank after the name is deliberate: it must not make the scene read back differ from the
  // scene that was sent.
  const rung = { label: "", lines: [], includesEntryProse: false, shownName: "The carter " };
  const scene = newScene({
    title: "Toll",
    items: [newSceneItem({ kind: "entry", entryRef: "odo", ladder: { rungs: [rung] } })],
  });
  const campaign = { ...newCampaign("c", ""), sceneDeck: addScene(emptyDeck(), scene) };
  const live = { ...emptyLiveStage("s"), liveSceneUid: scene.scene_uid };
  const receipt = { publicationUid: "", stage: stageToKeep(campaign, { live, scene })! };
  // Reads the campaign from its serialised form, as after a restart. The scene still matches what
  // the receipt kept, so it is known again with its one item.
  expect(stageFrom(receipt, serialiseCampaign(campaign), "s")?.scene?.items).toHaveLength(1);
  const edited = changeScene(campaign.sceneDeck, scene.scene_uid, (now) => ({ ...now, items: [] }));
  // The scene was edited after it was sent, so what the players see can no longer be rebuilt from
  // it. The live state is kept, and the scene is given as null instead of passing off the edited
  // one.
  expect(stageFrom(receipt, { ...campaign, sceneDeck: edited }, "s")).toEqual({ live, scene: null });
});

describe("generations", () => {
  // The receipt names the publisher and the bytes stand for the content, so two publications can
  // share a number and still differ.
  const publication = (generation: number, bytes = "a") => ({
    generation,
    receipt: { publicationUid: "ours" },
    shares: [{ audienceKey: "party", bytes }],
  });
  // Has generations ready to be pointed at but sets no pointer; a test that needs one adds current
  // itself.
  const holding = (...numbers: number[]) => ({
    ...EMPTY_STORE,
    ready: new Map(numbers.map((number) => [number, publication(number)])),
  });

  test("are never replaced, and the pointer moves only forward", () => {
    // Generation 5 is already held with other bytes. A number stands for one content for good, so
    // the second is refused.
    expect(stageGeneration(holding(5), publication(5, "b"))).toMatchObject({
      because: "generation-replaced",
    });
    expect(advanceStoredPointer({ ...holding(5), current: 5 }, 5, [])).toMatchObject({
      because: "not-newer",
    });
    // Two generations are ready and no pointer is known, so it cannot be told which of them
    // players have now.
    expect(advanceStoredPointer(holding(2, 3), 3, [])).toMatchObject({ because: "pointer-unknown" });
    // The audience everyone is at the table, but generation 2 has a share for the party alone, so
    // the pointer may not move to it.
    expect(advanceStoredPointer(holding(2), 2, ["everyone"])).toMatchObject({
      because: "dependency-missing",
    });
  });

  // A lost answer leaves open whether the upload landed, while a stale one says that the table
  // already holds this number or a later one. Neither tells whose it is.
  const LOST = { outcome: "unreachable", reason: "" } as const;
  const STALE = { outcome: "refused", code: "stale-generation", reason: "" } as const;

  // Each row gives the upload answers, the pointer readings and the recovery expected. The
  // generation is 6 throughout, and the number alone settles nothing: in the first row the table
  // holds 6 under another publication uid. In the second, the resend is refused as stale because
  // the first upload had landed after all, which the uid confirms.
  test.each<[string, (typeof LOST | typeof STALE)[], TablePointerReading[], string]>([
    [
      "a lost answer the table holds somebody else's under the same number",
      [LOST],
      [{ kind: "current", generation: 6, receipt: { publicationUid: "theirs" } }],
      "moved-elsewhere",
    ],
    [
      "a lost answer the table holds ours, which landed just before the resend",
      [LOST, STALE],
      [{ kind: "nothing-current" }, { kind: "current", generation: 6, receipt: { publicationUid: "ours" } }],
      "resent",
    ],
    [
      "a press that the line delivered twice the table holds ours, whatever it answered to the second one",
      [STALE],
      [{ kind: "current", generation: 6, receipt: { publicationUid: "ours" } }],
      "recovered",
    ],
    [
      "a late press the table holds something newer",
      [STALE],
      [{ kind: "current", generation: 7, receipt: { publicationUid: "newer" } }],
      "moved-elsewhere",
    ],
  ])("after %s", async (_, answers, readings, expected) => {
    // Answers and readings are handed out in order, one per call, so a row also fixes how many
    // calls it expects. The pointer can never be advanced here, so these outcomes must come from
    // reading the table.
    const table = {
      upload: async () => answers.shift()!,
      advance: () => Promise.reject(),
      readPointer: async () => readings.shift()!,
    };
    const request = { publication: publication(6), store: EMPTY_STORE, audiencesAtTable: [] };
    // The pause resolves at once, so a resend costs the test no waiting.
    expect((await publishWithRecovery(request, table, { pause: async () => {} })).recovery).toBe(expected);
  });
});
