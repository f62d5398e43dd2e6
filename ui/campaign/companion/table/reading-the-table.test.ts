/*
 * Runs the table client, the reader and the host model against scripted HTTP answers and checks
 * what a companion page would then show. `after` makes one good reading first and then one for
 * each argument, handing the last publication back to `readTable`, so the cases test a change to a
 * table that is already on show. The last test feeds the publication readers directly, with JSON
 * that is at fault in a single key.
 */
import { expect, test } from "vitest";

import { BARE_MAP, BRAMS_CHAIR, sceneSaying, WHOLE_FRAME } from "../../../../test/scripted-table.ts";
import { browserTableClient } from "../client/browser-client.ts";
import { applyReadingToHost, companionView, NOTHING_READ } from "./host-model.ts";
import { parsePublicationPayload, parseSharedMap, parseSharedScene } from "./publication-readers.ts";
import { readTable } from "./table-reading.ts";

const EMPTY = { entries: [], texts: [], media: [] };
/**
 * The payloads are JSON text inside the answer, so each is parsed on its own and can be broken on
 * its own. `rest` is spread last, so a case can replace any part.
 */
const share = (rest: object = {}) => ({
  generation: 8,
  audienceKey: BRAMS_CHAIR,
  payload: JSON.stringify(EMPTY),
  scenePayload: JSON.stringify(sceneSaying("Fog")),
  mapPayload: JSON.stringify(BARE_MAP),
  ...rest,
});
/**
 * Puts the piece at column 4, row 4, which is the cell that the piece test below expects to
 * survive a poor reading.
 */
const snapshot = (generation: number) => ({
  generation,
  tokens: [{ tokenUid: "iven", col: 4, row: 4 }],
  playersMayMove: false,
  playback: [],
});
/**
 * The keys are the last path segments of the addresses that the client asks for; `after` picks an
 * answer by them.
 */
const GOOD = {
  session: { state: "playing", rosterEpoch: 2, role: "player", playerUid: "bram" },
  generation: share(),
  snapshot: snapshot(8),
};

type Answers = Partial<Record<keyof typeof GOOD, object>>;

/** A player who has read the table once, and then once for each of these. */
async function after(...readings: Answers[]) {
  let model = NOTHING_READ;
  // The leading empty entry is the good first reading.
  for (const answers of [{}, ...readings]) {
    const fetch = async (address: unknown) => {
      const route = (address as URL).pathname.split("/").at(-1) as keyof Answers;
      const answer = { ...GOOD, ...answers }[route];
      // A ready-made Response keeps its status and body; a plain object goes out as a JSON
      // success.
      return answer instanceof Response ? answer : Response.json(answer);
    };
    const target = {
      baseUrl: "https://table.test",
      sessionUid: "s",
      accessToken: async () => "token",
      fetch,
    };
    const client = browserTableClient(target, () => Promise.reject(new Error("no pings")));
    // The client is new in each round, so only the model carries anything over from one reading to
    // the next.
    model = applyReadingToHost(model, await readTable(client, model.publication));
  }
  return companionView(model);
}

/**
 * An `ending` left undefined is dropped from the JSON.
 */
const refused = (status: number, error: string, ending?: string) =>
  Response.json({ error, ending }, { status });

// The last two columns are the phase and whether the Scene is still shown. It goes only where the
// reading settles that nothing is there for this account. `session-not-live`, for example, leaves
// the seat unknown, so `publicationDecision` answers "unknown" and the Scene stays. The Scene cut
// off at "{" makes all of generation 9 unreadable, so generation 8 stays.
test.each<[string, Answers, string, "kept" | "gone"]>([
  [
    "a proxy's error page",
    { session: new Response("<h1>Forbidden</h1>", { status: 403 }) },
    "reconnecting",
    "kept",
  ],
  ["too many requests", { session: refused(429, "slow-down") }, "reconnecting", "kept"],
  ["a sign-in that ran out", { generation: refused(401, "unauthenticated") }, "reconnecting", "kept"],
  ["a success of the wrong shape", { generation: { hello: 1 } }, "reconnecting", "kept"],
  [
    "a Scene that is cut off",
    { generation: share({ generation: 9, scenePayload: "{" }) },
    "reconnecting",
    "kept",
  ],
  ["nothing put out", { generation: { generation: null } }, "waiting", "gone"],
  ["a stranger's answer", { session: refused(403, "not-authorised") }, "invited", "gone"],
  ["a removal", { session: refused(403, "participant-removed") }, "removed", "gone"],
  ["the end", { session: refused(409, "session-not-live") }, "ended", "kept"],
  ["a time-out", { session: refused(409, "session-not-live", "expired") }, "expired", "kept"],
  ["an unknown ruling", { session: refused(400, "new-rule") }, "refused", "kept"],
])("after %s", async (_what, answers, phase, scene) => {
  const view = await after(answers);
  expect([view.state.phase, view.scene ? "kept" : "gone"]).toEqual([phase, scene]);
});

test("a player comes back from a break, but not from the end", async () => {
  // The good reading after the failure must also reset the count, since the pause between readings
  // grows with it.
  expect((await after({ session: refused(503, "busy") }, {})).state).toMatchObject({
    phase: "playing",
    consecutiveFailures: 0,
  });
  expect((await after({ session: refused(409, "session-not-live") }, {})).state.phase).toBe("ended");
});

test("a piece stands where the table last had it, until the game master puts it elsewhere", async () => {
  // Generation 9 with the piece prepared at column `cx`, row 1. The cases expect 1 to count as the
  // cell it was prepared at before, and 2 as a new one.
  const next = (cx: number) => {
    const tokens = [{ ...BARE_MAP.tokens[0], cell: { cx, cy: 1 } }];
    return share({ generation: 9, mapPayload: JSON.stringify({ ...BARE_MAP, tokens }) });
  };
  // In the last case the snapshot is of generation 8 and the share of 9, so the 4, 4 it names is
  // ignored. The prepared cell has changed as well, so the old place is dropped and the piece
  // stands at 2, 1.
  const cases: [Answers, object][] = [
    [{ snapshot: refused(503, "busy") }, { cx: 4, cy: 4 }],
    // The table has moved on, and its game master has not named the pieces yet.
    [
      { generation: next(1), snapshot: { ...snapshot(9), tokens: [] } },
      { cx: 4, cy: 4 },
    ],
    [{ snapshot: { ...snapshot(9), tokens: [] } }, { cx: 4, cy: 4 }],
    [
      { generation: next(1), snapshot: refused(503, "busy") },
      { cx: 4, cy: 4 },
    ],
    [
      { generation: next(2), snapshot: refused(503, "busy") },
      { cx: 2, cy: 1 },
    ],
    [
      { generation: next(2), snapshot: snapshot(8) },
      { cx: 2, cy: 1 },
    ],
  ];
  for (const [answers, cell] of cases) expect((await after(answers)).map?.tokens[0]?.cell).toEqual(cell);
  // Pieces of another generation are ignored, but the permission to move is taken from whichever
  // snapshot came.
  expect((await after({ snapshot: snapshot(7) })).map?.permissions.playersMayMoveOwnTokens).toBe(false);
});

test("a foe that a Co-DM takes into the fog is gone from the map, and a player's own piece is not", async () => {
  const pieces = ["party", "npc"].map((side) => ({ ...BARE_MAP.tokens[0], id: side, side }));
  // The revealed area is four columns wide from 0, so it ends with column 3, and both pieces at
  // column 4 stand just outside it.
  const halfCovered = { ...BARE_MAP, tokens: pieces, revealed: [{ x: 0, y: 0, w: 4, h: 6 }] };
  const tokens = pieces.map(({ id }) => ({ tokenUid: id, col: 4, row: 1 }));
  const { map } = await after({
    generation: share({ mapPayload: JSON.stringify(halfCovered) }),
    snapshot: { ...snapshot(8), tokens },
  });
  // Matching against an array also checks its length, so a foe left on the map would fail here.
  expect(map?.tokens).toMatchObject([{ id: "party", cell: { cx: 4, cy: 1 } }]);
});

const fighting = (rest: object) => ({
  ...EMPTY,
  encounter: {
    round: 1,
    current: 0,
    order: [{ handle: "c1", shownName: "Wader", side: "foe", defeated: false, isYou: false, ...rest }],
  },
});
const withToken = (rest: object) => ({ ...BARE_MAP, tokens: [{ ...BARE_MAP.tokens[0], ...rest }] });
const film = { projectionUid: "f", kind: "video", assetProjectionUid: "a", placement: WHOLE_FRAME };

test.each<[string, (json: string) => unknown, (rest: object) => object, object]>([
  [
    "somebody else's hit points",
    parsePublicationPayload,
    fighting,
    { yourHp: { current: 1, max: 2, temp: 0 } },
  ],
  ["more than full health", parsePublicationPayload, fighting, { health: 1.01 }],
  ["a name without its entry", parseSharedMap, withToken, { name: "Eel" }],
  ["an owner without a chair", parseSharedMap, withToken, { ownerAudienceKey: "player:" }],
  ["the game master's walls", parseSharedMap, (rest) => ({ ...BARE_MAP, ...rest }), { walls: [] }],
  [
    "a loop that is a word",
    parseSharedScene,
    (rest) => sceneSaying("Fog", { ...film, ...rest }),
    { loop: "yes" },
  ],
  [
    "the game master's notes",
    parseSharedScene,
    (rest) => ({ ...sceneSaying("Fog"), ...rest }),
    { dmNotes: "" },
  ],
])("%s refuses the whole, where a key of a newer Tavro does not", (_what, parse, make, fault) => {
  // One bad key turns the whole result to null; nothing is repaired or left out.
  expect(parse(JSON.stringify(make(fault)))).toBeNull();
  // This also shows that the fixture is sound without the fault, so the null above comes from the
  // fault alone.
  expect(parse(JSON.stringify(make({ glows: true })))).not.toBeNull();
});
