/** The campaign service's sessions, their chairs and their postbox. */
import { randomUUID } from "node:crypto";

import { CAMPAIGN_HTTP_PATHS } from "../../common/campaign/hosted/table-routes.ts";
import { isHandle } from "../../common/campaign/hosted/wire-values.ts";
import { isText } from "../../common/unknown-values.ts";
import { type HostedTable, malformed, refuse, type TableRoutes, textOf } from "./campaign-tables.ts";

export interface TableLimits {
  lifetimeMs: number;
  /**
   * Counted without the game master, who holds a place in `participants` from the moment the table
   * opens.
   */
  seats: number;
  maxMediaBytes: number;
  chunkBytes: number;
}

const MAX_CONTRIBUTION_LENGTH = 16_000;

const now = () => new Date().toISOString();
/**
 * Derived from `expiresAt` on each call, so a reply given after an extension already carries the
 * new closing time.
 */
const closeOf = (table: HostedTable) => new Date(table.expiresAt).toISOString();

export function addSessionRoutes(
  routes: TableRoutes,
  tables: Map<string, HostedTable>,
  limits: TableLimits,
): void {
  // This route uses `signedIn` and not a table route, because there is no table yet on which the
  // caller could have a seat. Whoever opens one becomes its game master through `newTable`.
  routes.signedIn("POST", CAMPAIGN_HTTP_PATHS.open, (accountUid) => {
    const table = newTable(accountUid, Date.now() + limits.lifetimeMs);
    tables.set(table.uid, table);
    return { json: { sessionUid: table.uid, expiresAtIso: closeOf(table) } };
  });
  routes.ownerWrites("start", ({ table }) => ({ state: (table.state = "playing") }));
  // Once this is stored, `isLive` is false and `atTable` answers further calls for the table with
  // 409 `session-not-live`. An ended table therefore cannot be started or extended again.
  routes.ownerWrites("end", ({ table }) => ({ state: (table.state = "ended") }));

  routes.seatReads("read", ({ table, seat }) => {
    const { state, rosterEpoch, participants, keepOpenAsks, keptAtIso } = table;
    const shared = { state, rosterEpoch, expiresAtIso: closeOf(table), keptAtIso };
    // The roster and the full list of asks go to the game master alone. Others get their own role
    // and chair, and whether they themselves have asked.
    if (seat.role === "gm")
      return { ...shared, participants, keepOpenAskedBy: keepOpenAsks, seats: limits.seats };
    const keepOpenAsked = keepOpenAsks.some(({ accountUid }) => accountUid === seat.accountUid);
    return { ...shared, role: seat.role, playerUid: seat.playerUid, keepOpenAsked };
  });

  routes.seatWrites("keepOpen", ({ table, seat: { accountUid, role, playerUid } }) => {
    if (role === "gm") return malformed();
    // One ask is kept for each account. Asking again still answers `asked: true`, but the time of
    // the first ask stands.
    if (!table.keepOpenAsks.some((ask) => ask.accountUid === accountUid))
      table.keepOpenAsks.push({ accountUid, role, playerUid, askedAtIso: now() });
    return { asked: true };
  });
  routes.ownerWrites("extend", ({ table }) => {
    // The new lifetime counts from now and is not added to what was left. With a lifetime of 24
    // hours, a table extended at hour 20 closes at hour 44, not 48.
    table.expiresAt = Date.now() + limits.lifetimeMs;
    table.keptAtIso = now();
    table.keepOpenAsks = [];
    return { expiresAtIso: closeOf(table) };
  });
  routes.ownerWrites("keepOpenDismiss", ({ table }) => {
    // Only the asks go. The closing time stays as it was, and a seated person may ask again.
    table.keepOpenAsks = [];
    return { dismissed: true };
  });

  routes.ownerWrites("admit", ({ table, body: { accountUid, role, playerUid: chair } }) => {
    // `gm` is not among the roles that can be admitted, so the table keeps the one game master it
    // was opened with.
    if (!isHandle(accountUid) || (role !== "player" && role !== "co-dm")) return malformed();
    // A Co-DM may sit without a chair, but the request must say so with an explicit null: a
    // missing `playerUid` reaches `textOf` and is malformed. A player needs a chair in every case.
    const playerUid = role === "co-dm" && chair === null ? null : textOf(chair);
    const seated = table.participants;
    if (seated.some((seat) => seat.accountUid === accountUid)) refuse(409, "already-here");
    // Chairless Co-DMs are passed over here, so several of them can sit at once without clashing
    // over null.
    if (playerUid !== null && seated.some((seat) => seat.playerUid === playerUid)) refuse(409, "chair-taken");
    // The length includes the game master, which is why the test is `>` and not `>=`. With 8
    // seats, the eighth guest finds 8 people and gets in; the ninth finds 9 and is refused.
    if (seated.length > limits.seats) refuse(409, "table-full");
    seated.push({ accountUid, role, playerUid, joinedAtIso: now() });
    // The realtime policy in `campaign.ts` compares topics with the one for the present epoch, so
    // each change of the roster has to raise it.
    table.rosterEpoch += 1;
    return { admitted: true };
  });
  routes.ownerWrites("remove", ({ table, seat, body }) => {
    const leaving = textOf(body["accountUid"]);
    // The game master cannot leave their own table: `malformed` throws before the roster is
    // touched.
    if (leaving === seat.accountUid) malformed();
    table.participants = table.participants.filter(({ accountUid }) => accountUid !== leaving);
    // The ask goes with the person, or the game master would still see a request from somebody who
    // has no seat.
    table.keepOpenAsks = table.keepOpenAsks.filter(({ accountUid }) => accountUid !== leaving);
    table.rosterEpoch += 1;
    return { removed: true };
  });
}

export function addPostboxRoutes(routes: TableRoutes): void {
  // The sender is the caller's chair, whatever the request claims.
  routes.seatWrites("contribution", ({ table, seat, body: { kind, body, clientOpUid } }) => {
    if (!isText(body)) return malformed();
    if (body.length > MAX_CONTRIBUTION_LENGTH) refuse(413, "payload_too_large");
    // The account is part of the key, so two people may use the same `clientOpUid`. A repeated
    // send by one person gets the uid of the first contribution, and nothing is added.
    const sending = `${seat.accountUid} ${textOf(clientOpUid)}`;
    const earlier = table.postbox.find((held) => held.sending === sending);
    if (earlier) return { heldUid: earlier.contributionUid };
    const contributionUid = randomUUID();
    // Somebody without a chair is named by their role, so a chairless Co-DM appears as `co-dm`.
    const participantUid = seat.playerUid ?? seat.role;
    table.postbox.push({
      contributionUid,
      participantUid,
      kind: textOf(kind),
      body,
      writtenAtIso: now(),
      sending,
    });
    return { heldUid: contributionUid };
  });
  // Collecting removes nothing from the postbox. ISO times in UTC sort as text in order of time,
  // so a plain comparison finds what was written strictly after `since`. Setting `sending` to
  // undefined keeps the key for repeats out of the JSON.
  routes.ownerReads("postbox", ({ table, request }) => ({
    contributions: table.postbox
      .filter(({ writtenAtIso }) => writtenAtIso > (request.query.get("since") ?? ""))
      .map((held) => ({ ...held, sending: undefined })),
  }));
}

function newTable(owner: string, expiresAt: number): HostedTable {
  return {
    uid: randomUUID(),
    state: "waiting",
    expiresAt,
    keptAtIso: null,
    rosterEpoch: 1,
    participants: [{ accountUid: owner, role: "gm", playerUid: null, joinedAtIso: now() }],
    keepOpenAsks: [],
    generations: new Map(),
    current: null,
    media: new Map(),
    tiles: new Map(),
    playback: new Map(),
    playersMayMove: false,
    places: new Map(),
    postbox: [],
    controls: null,
    intents: [],
  };
}
