/** The live play-test tables of the campaign service. */
import { randomBytes, randomUUID } from "node:crypto";

import {
  LONGEST_ACTION,
  PROVING_GROUND_LIVE_PATHS as PATHS,
  sameSeatName,
} from "../../common/campaign/proving-ground/live-calls.ts";
import { isMapping } from "../../common/unknown-values.ts";
import { malformed, refuse, type TableRoutes, textOf, wholeOf } from "./campaign-tables.ts";

/**
 * One table, held in memory. The host is known by hostUid and takes no entry in seats.
 */
interface PlayTestTable {
  uid: string;
  title: string;
  inviteCode: string;
  hostUid: string;
  /** By account. */
  seats: Map<string, string>;
  /**
   * By account, and renewed by tableOf. Joining does not set it, so a new player shows as away
   * until their first call at the table.
   */
  lastSeen: Map<string, number>;
  /**
   * Counts the snapshots published, and is 0 before the first.
   */
  generation: number;
  snapshot: object | null;
  /**
   * Only ever appended to, so the action with seq n lies at index n - 1. pull relies on this, and
   * removing entries would break it.
   */
  actions: { seq: number; accountUid: string; seat: string; body: string; clientOp: string }[];
  /** The last action that the host has played or dismissed. */
  done: number;
  isClosed: boolean;
}

const MOST_PLAYERS = 8;
const MOST_WAITING = 5;
const LARGEST_SNAPSHOT = 1_000_000;
const AWAY_AFTER_MS = 20_000;

export function addPlayTestRoutes(routes: TableRoutes): void {
  const tables = new Map<string, PlayTestTable>();
  const post = (path: string, answer: (accountUid: string, body: Record<string, unknown>) => object) =>
    routes.signedIn("POST", path, (accountUid, { json }) => ({
      json: answer(accountUid, isMapping(json) ? json : malformed()),
    }));

  // Finds the table and checks the caller's role there. An unknown table and a stranger get the
  // same refusal, and only members learn that a table is closed. It also marks the caller as seen,
  // so every call that passes here keeps them online.
  function tableOf(accountUid: string, uid: unknown, who: "host" | "player" | "anybody"): PlayTestTable {
    const table = tables.get(textOf(uid));
    const role = table?.hostUid === accountUid ? "host" : table?.seats.has(accountUid) ? "player" : null;
    if (!table || !role || (who !== "anybody" && who !== role)) return refuse(403, "not-authorised");
    if (table.isClosed) refuse(409, "table-closed");
    table.lastSeen.set(accountUid, Date.now());
    return table;
  }

  post(PATHS.open, (hostUid, { title }) => {
    // Two random bytes make four hex digits, so a code looks like "3FA0-91BC".
    const half = () => randomBytes(2).toString("hex").toUpperCase();
    const [uid, inviteCode] = [randomUUID(), `${half()}-${half()}`];
    tables.set(uid, {
      uid,
      title: textOf(title),
      inviteCode,
      hostUid,
      seats: new Map(),
      lastSeen: new Map([[hostUid, Date.now()]]),
      generation: 0,
      snapshot: null,
      actions: [],
      done: 0,
      isClosed: false,
    });
    return { tableUid: uid, inviteCode };
  });

  post(PATHS.join, (accountUid, body) => {
    const seat = textOf(textOf(body["seat"]).trim());
    const table =
      [...tables.values()].find(({ inviteCode }) => inviteCode === body["inviteCode"]) ??
      refuse(404, "no-such-table");
    if (table.isClosed) refuse(409, "table-closed");
    if (table.hostUid === accountUid) refuse(409, "own-table");
    // The caller's own seat is left out, so a player can join again under a new name, even at a
    // full table.
    const taken = [...table.seats].filter(([holder]) => holder !== accountUid).map(([, name]) => name);
    if (taken.length >= MOST_PLAYERS) refuse(409, "table-full");
    // Added after the count, so that the host's name is reserved without using up a player's
    // place.
    if (table.snapshot && "host" in table.snapshot) taken.push(textOf(table.snapshot.host));
    if (taken.some((name) => sameSeatName(name, seat))) refuse(409, "seat-taken");
    table.seats.set(accountUid, seat);
    return { tableUid: table.uid };
  });

  post(PATHS.publish, (accountUid, { tableUid, snapshot }) => {
    const table = tableOf(accountUid, tableUid, "host");
    // JSON.stringify gives undefined for undefined, which has no length, hence the null.
    if (JSON.stringify(snapshot ?? null).length > LARGEST_SNAPSHOT) refuse(413, "too-large");
    table.snapshot = isMapping(snapshot) ? snapshot : malformed();
    return { generation: ++table.generation };
  });

  // The snapshot is sent only when it is newer than the caller's "since": at generation 4, a since
  // of 3 gets it and a since of 4 gets null. Without "since" the number is 0, so any published
  // snapshot is sent.
  routes.signedIn("GET", PATHS.read, (accountUid, { query }) => {
    const table = tableOf(accountUid, query.get("table"), "anybody");
    const isHost = table.hostUid === accountUid;
    const isOnline = (uid: string) => Date.now() - (table.lastSeen.get(uid) ?? 0) < AWAY_AFTER_MS;
    return {
      json: {
        role: isHost ? "host" : "player",
        generation: table.generation,
        title: table.title,
        seat: table.seats.get(accountUid) ?? null,
        inviteCode: isHost ? table.inviteCode : null,
        hostOnline: isOnline(table.hostUid),
        players: [...table.seats].map(([uid, seat]) => ({ seat, online: isOnline(uid) })),
        snapshot: table.generation > Number(query.get("since")) ? table.snapshot : null,
      },
    };
  });

  post(PATHS.act, (accountUid, sent) => {
    const { actions, done, seats } = tableOf(accountUid, sent["tableUid"], "player");
    const [body, clientOp] = [textOf(sent["body"]), textOf(sent["clientOp"])];
    const own = actions.filter((action) => action.accountUid === accountUid);
    // A repeated clientOp gets the seq of the first sending and adds nothing. This comes before
    // the limits, so a retry succeeds even when the player's queue is full.
    const repeated = own.find((action) => action.clientOp === clientOp);
    if (repeated) return { seq: repeated.seq };
    if (body.length > LONGEST_ACTION) malformed();
    // Counts only this player's actions past the host's mark: with done at 4, own actions 3, 5 and
    // 6 make two waiting.
    if (own.filter(({ seq }) => seq > done).length >= MOST_WAITING) refuse(429, "too-many-waiting");
    // push returns the new length, which equals the seq just given.
    return {
      seq: actions.push({
        seq: actions.length + 1,
        accountUid,
        seat: seats.get(accountUid)!,
        body,
        clientOp,
      }),
    };
  });

  post(PATHS.pull, (accountUid, { tableUid, done }) => {
    const table = tableOf(accountUid, tableUid, "host");
    // The mark never moves back, so a late call with a smaller number does not bring old actions
    // up again. With done at 2, actions 3 onwards are returned, and they come again with each pull
    // until the host confirms them.
    table.done = Math.max(table.done, wholeOf(done));
    return { actions: table.actions.slice(table.done).map(({ seq, seat, body }) => ({ seq, seat, body })) };
  });

  post(PATHS.leave, (accountUid, { tableUid }) => {
    const table = tableOf(accountUid, tableUid, "anybody");
    // When the host leaves, the table closes for everybody. When a player leaves, only the seat is
    // freed: actions already sent stay in the queue under the seat name stored with them.
    if (table.hostUid === accountUid) table.isClosed = true;
    table.seats.delete(accountUid);
    return { left: true };
  });
}
