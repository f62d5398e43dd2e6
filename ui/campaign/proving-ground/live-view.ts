/** What the live table service answers, read at the door, and what it means for a session. */
import { isCursor, sameSeatName } from "../../../common/campaign/proving-ground/live-calls.ts";
import { type ProvingGroundSession, rowsOf } from "../../../common/campaign/proving-ground/session.ts";
import { unmaskedName } from "../../../common/display-text.ts";
import { hasText, isText, textsOf } from "../../../common/unknown-values.ts";
import { readTableInvite, seatedAt, type TableInvite } from "./table-invite.ts";

/**
 * One answer to a read, after checking. The caller sends `generation` back as `since` with its
 * next read, so that an unchanged table need not come again.
 */
export interface LiveTableView {
  role: "host" | "player";
  title: string;
  seat: string | null;
  inviteCode: string | null;
  hostOnline: boolean;
  players: { seat: string; online: boolean }[];
  generation: number;
  /** Null also when nothing newer was published. */
  table: TableInvite | null;
}

export interface WaitingAction {
  /**
   * Gives the order of play and marks progress: the host's `done` is the highest number dealt
   * with, and anything up to it is filtered out.
   */
  seq: number;
  seat: string;
  body: string;
}

/**
 * The id alone tells a live view from a table of one's own, so liveViewSession must write the same
 * prefix that isLiveView looks for.
 */
const LIVE_ID_PREFIX = "live-";

/** A player's view of somebody else's table, which is never saved. */
export const isLiveView = ({ metadata }: ProvingGroundSession): boolean =>
  metadata.id.startsWith(LIVE_ID_PREFIX);

/** Eight letters or digits, however they were typed, as the service writes them: `7KQ2-M9XD`. */
export function readLiveCode(typed: unknown): string | null {
  // Typed as "7kq2 m9xd", the code becomes "7KQ2M9XD" and then "7KQ2-M9XD". Seven or nine
  // characters, or a value that is no text, give null.
  const code = isText(typed) ? typed.replace(/[\s-]/g, "").toUpperCase() : "";
  return /^[A-Z\d]{8}$/.test(code) ? `${code.slice(0, 4)}-${code.slice(4)}` : null;
}

export function readLiveTableView(value: Record<string, unknown>): LiveTableView | null {
  const { role, generation, seat } = value;
  // Without a known role and a usable generation the whole answer is refused, and the caller
  // treats null as an outage.
  if ((role !== "host" && role !== "player") || !isCursor(generation)) return null;
  // A snapshot that cannot be read costs only the table: players and host status still come
  // through, and the table shown before stays.
  const snapshot = readTableInvite(value["snapshot"]);
  return {
    role,
    ...textsOf(value, "title"),
    seat: isText(seat) ? unmaskedName(seat) : null,
    inviteCode: readLiveCode(value["inviteCode"]),
    hostOnline: value["hostOnline"] === true,
    players: rowsOf(value["players"]).flatMap((row) =>
      isText(row["seat"]) ? [{ seat: unmaskedName(row["seat"]), online: row["online"] === true }] : [],
    ),
    generation,
    table: snapshot.ok ? snapshot.invite : null,
  };
}

/**
 * Rows that lack a usable number, seat or body are dropped one by one. The sorting matters:
 * dismissing the first action sets `done` to its number, so if 5 stood before 4, dismissing 5
 * would lose 4 as well.
 */
export function readWaitingActions(value: Record<string, unknown>): WaitingAction[] {
  return rowsOf(value["actions"])
    .flatMap(({ seq, seat, body }) =>
      isCursor(seq) && hasText(seat) && isText(body) ? [{ seq, seat: unmaskedName(seat), body }] : [],
    )
    .toSorted((one, other) => one.seq - other.seq);
}

/** Whoever joins again and again, each time under another name, gets no more. Eight can play. */
const MOST_SEATS = 50;

/** The same session when everybody has a seat already. */
export function addLiveSeats(session: ProvingGroundSession, names: readonly string[]): ProvingGroundSession {
  // The list is replaced and not changed in place, so that comparing it at the end shows whether
  // anything happened.
  let { seats } = session.durableState;
  for (const name of names.filter(hasText)) {
    // A newcomer gives place -1 and so no seat. With "Host" and an AI "Borin" seated, the names
    // "Borin" and "Cy" hand Borin's seat to a human and add Cy at the end. Place 0 is left as it
    // is, and once fifty seats are filled a new name changes nothing.
    const place = seats.findIndex((seat) => sameSeatName(seat.name, name));
    const seat = seats[place];
    if (!seat && seats.length < MOST_SEATS) seats = [...seats, { name: name.trim(), controller: "human" }];
    else if (place > 0 && seat?.controller === "ai")
      seats = seats.with(place, { ...seat, controller: "human" });
  }
  // keepTable compares by identity too: a fresh object here would make it change the session at
  // every poll.
  return seats === session.durableState.seats
    ? session
    : { ...session, durableState: { ...session.durableState, seats } };
}

export function liveViewSession(table: TableInvite, seat: string, tableUid: string): ProvingGroundSession {
  // Taken out of the others so that the player is not listed twice. When the host has not yet
  // published a seat for them, nothing is found and all the seats stay among the others.
  const own = table.seats.find(({ name }, place) => place > 0 && sameSeatName(name, seat));
  return seatedAt(table, {
    id: LIVE_ID_PREFIX + tableUid,
    created: "",
    seat,
    others: table.seats.filter((other) => other !== own),
    ruleIds: table.rules.map(({ id }) => id),
  });
}

const MALFORMED = "Tavro sent something the live table service could not read. Please try again.";
/**
 * The keys are the words in which a live call reports failure; "no-such-table", "table-closed" and
 * "not-authorised" also end a table that is being followed.
 */
const SENTENCES = new Map([
  ["no-such-table", "No live table has that code. Check it with the host, or ask them for a new one."],
  ["own-table", "This is your own table. Share the code with another player instead."],
  ["seat-taken", "Someone at that table already has that name. Choose another."],
  ["table-full", "That table is full. Eight players can join one table."],
  ["table-closed", "The host has closed this table."],
  ["not-authorised", "You are not at this table any more."],
  ["too-large", "This table is too big to share live. Try starting a fresh table."],
  ["too-many-waiting", "You have five actions waiting. Wait for the host to play them."],
  ["signed-out", "Sign in to Tavro to host or join a live table."],
  ["not-configured", "Live tables are not available in this build of Tavro."],
  ["offline", "Tavro cannot reach the live table service. Check your connection."],
  ["malformed", MALFORMED],
  ["malformed_request", MALFORMED],
]);

/**
 * A word without a sentence, such as the "unavailable" used when a call throws, gets the general
 * one, so there is text to show for any failure.
 */
export function liveErrorSentence(word: string): string {
  return SENTENCES.get(word) ?? "The live table service is not answering. Please try again in a moment.";
}
