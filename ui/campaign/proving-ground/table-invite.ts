/** A table as it is shared: the content of an invite code, and the snapshot of a live table. It comes from strangers. */
import type { AiMessage } from "../../../common/ai/ai-call.ts";
import {
  CURRENT_VERSION,
  finiteOrZero,
  piecesOf,
  type ProvingGroundBoard,
  type ProvingGroundSeat,
  type ProvingGroundSession,
  rowsOf,
  salvageBoard,
  salvageCards,
  salvageSeats,
  salvageTranscript,
  type TablePieces,
} from "../../../common/campaign/proving-ground/session.ts";
import { unmaskedName } from "../../../common/display-text.ts";
import { isMapping, textsOf } from "../../../common/unknown-values.ts";
import { bytesOfBase64 } from "../../store/rules/base64.ts";

export interface TableInvite extends TablePieces {
  v: 1;
  title: string;
  host: string;
  seats: ProvingGroundSeat[];
  rules: { id: string; name: string }[];
  standingNotes: string;
  turnNumber: number;
  transcript: AiMessage[];
  summary: string;
}

/**
 * Callers must check ok first: the invite exists on success alone, the reason for the user on
 * failure alone.
 */
export type InviteReading = { ok: true; invite: TableInvite } | { ok: false; reason: string };

const PREFIX = "HALVEK-TABLE-1:";
/**
 * Counted in characters after white space is removed, with the prefix included.
 */
export const LONGEST_CODE = 1_500_000;
const UNNAMED_RULE = "A rule from the host’s world";
const UNNAMED_HOST = "The host";

const refused = (reason: string): InviteReading => ({ ok: false, reason });

/**
 * The host is named after the first seat played by a person. A rule whose id is missing from
 * ruleNames still goes along, under a general name.
 */
export function buildTableInvite(
  session: ProvingGroundSession,
  ruleNames: ReadonlyMap<string, string>,
): TableInvite {
  const { seats, activeRuleIds, standingNotes, turnNumber } = session.durableState;
  return {
    v: 1,
    title: session.metadata.title,
    host: seats.find(({ controller }) => controller === "human")?.name ?? UNNAMED_HOST,
    seats,
    rules: activeRuleIds.map((id) => ({ id, name: ruleNames.get(id) ?? UNNAMED_RULE })),
    standingNotes,
    turnNumber,
    transcript: session.transcript,
    summary: session.summary,
    ...piecesOf(session.board, session.cards),
  };
}

export function inviteCodeOf(invite: TableInvite): string {
  // btoa takes characters up to 255, so the JSON becomes UTF-8 bytes first, with one character for
  // each. "ë" becomes two bytes and thus two characters.
  const bytes = Array.from(new TextEncoder().encode(JSON.stringify(invite)), (byte) =>
    String.fromCharCode(byte),
  );
  // The URL-safe alphabet without padding; decode has to reverse these replacements.
  return PREFIX + btoa(bytes.join("")).replaceAll("+", "-").replaceAll("/", "_").replaceAll("=", "");
}

export function parseInviteCode(pasted: string): InviteReading {
  // White space has no meaning in a code, so breaks added on the way are removed before anything
  // is measured or compared.
  const code = pasted.replace(/\s+/g, "");
  if (code === "") return refused("Paste the invite code the host sent you.");
  // Comes before the decoding, so that an oversized paste costs no further work.
  if (code.length > LONGEST_CODE) return refused("This invite code is too long to be a Tavro table.");
  if (!code.startsWith(PREFIX))
    return refused("This is not a Tavro table invite. It should start with HALVEK-TABLE-1.");
  const decoded = decode(code.slice(PREFIX.length));
  // A failed decoding gives undefined, and valid JSON such as 5 is no mapping either; both are
  // reported as damage.
  return isMapping(decoded)
    ? readTableInvite(decoded)
    : refused("This invite code is damaged. Ask the host to copy it again, in full.");
}

function decode(base64url: string): unknown {
  try {
    // The padding is not put back, so bytesOfBase64 has to accept text without it.
    const bytes = bytesOfBase64(base64url.replaceAll("-", "+").replaceAll("_", "/"));
    // With fatal set, broken UTF-8 throws and is reported as damage, instead of passing with
    // replacement characters in the text.
    return JSON.parse(new TextDecoder("utf-8", { fatal: true }).decode(bytes));
  } catch {
    return undefined;
  }
}

/**
 * Takes any value and builds a new invite field by field, so unknown keys do not get through.
 * Wrong version or no usable seat refuses the whole; other bad parts are dropped or replaced.
 */
export function readTableInvite(sent: unknown): InviteReading {
  if (!isMapping(sent)) return refused("This table could not be read.");
  if (sent["v"] !== 1)
    return refused(
      "This invite was made by a different version of Tavro. Ask the host to update and invite you again.",
    );
  // Names are cleaned before the empty ones are filtered out, because a name of spaces becomes
  // empty only then.
  const seats = salvageSeats(sent["seats"])
    .map(({ name, controller }) => ({ name: unmaskedName(name), controller }))
    .filter(({ name }) => name !== "");
  if (seats.length === 0)
    return refused("This invite has no seats at its table, so there is nowhere to sit.");
  const { title, host, standingNotes, summary } = textsOf(sent, "title", "host", "standingNotes", "summary");
  // A rule without an id is dropped, since it could not be matched to the joiner's world; one
  // without a name gets a general one. The turn number ends as a whole number from 0 up: 2.7 gives
  // 2 and -3 gives 0.
  const invite: TableInvite = {
    v: 1,
    title: unmaskedName(title) || "A shared table",
    host: unmaskedName(host) || UNNAMED_HOST,
    seats,
    rules: rowsOf(sent["rules"])
      .map((row) => textsOf(row, "id", "name"))
      .flatMap(({ id, name }) => (id === "" ? [] : [{ id, name: name || UNNAMED_RULE }])),
    standingNotes,
    turnNumber: Math.max(0, Math.floor(finiteOrZero(sent["turnNumber"]))),
    transcript: salvageTranscript(sent["transcript"]),
    summary,
    ...piecesOf(readInviteBoard(sent["board"]), salvageCards(sent["cards"])),
  };
  return { ok: true, invite };
}

/** The picture must lie inside the joiner's world: no root, share, drive, scheme or way up. */
function readInviteBoard(sent: unknown): ProvingGroundBoard | undefined {
  const board = salvageBoard(sent);
  // The pattern catches a start such as "/", "\" or "C:", even after spaces. The split compares
  // whole segments, so "maps/../gate.png" leads out but "gate..png" does not.
  const leadsOut =
    board &&
    (/^\s*(?:[/\\]|[a-z][a-z\d+.-]*:)/i.test(board.imageRef) || board.imageRef.split(/[/\\]/).includes(".."));
  // The whole board goes, tokens included, not just its picture.
  return leadsOut ? undefined : board;
}

export interface JoinChoice {
  name: string;
  /** The place of the invitation's seat that the joiner takes over. */
  seatIndex: number | null;
  worldRuleIds: ReadonlySet<string>;
  id: string;
  now: string;
}

export function sessionFromInvite(
  invite: TableInvite,
  { name, seatIndex, worldRuleIds, id, now }: JoinChoice,
) {
  // A place outside the list gives undefined and is treated like no choice.
  const chosen = seatIndex === null ? undefined : invite.seats[seatIndex];
  // A person's seat cannot be taken over; choosing one adds a new seat instead.
  const takenOver = chosen?.controller === "ai" ? chosen : undefined;
  const kept = invite.rules.filter((rule) => worldRuleIds.has(rule.id));
  // A typed name wins over that of the seat taken over, and Guest is the last resort. The seat is
  // removed from the others by identity, so another seat of the same name stays. The Set drops ids
  // the invite repeats.
  return {
    session: seatedAt(invite, {
      id,
      created: now,
      seat: name.trim() || (takenOver?.name ?? "Guest"),
      others: invite.seats.filter((seat) => seat !== takenOver),
      ruleIds: [...new Set(kept.map((rule) => rule.id))],
    }),
    keptRules: kept.map((rule) => rule.name),
    missingRules: invite.rules.filter((rule) => !worldRuleIds.has(rule.id)).map((rule) => rule.name),
  };
}

interface Seating {
  id: string;
  created: string;
  /** The person at this computer, who always sits first. */
  seat: string;
  others: ProvingGroundSeat[];
  ruleIds: string[];
}

/**
 * Builds the joiner's own session under the given id, which goes into both the metadata and the
 * durable state. The turn number is likewise written to both, so play goes on from the host's
 * count.
 */
export function seatedAt(
  invite: TableInvite,
  { id, created, seat, others, ruleIds }: Seating,
): ProvingGroundSession {
  const { title, standingNotes, turnNumber, transcript, summary, board, cards } = invite;
  return {
    version: CURRENT_VERSION,
    metadata: { id, title, world: "", created, updated: "", turnNumber },
    durableState: {
      session_id: id,
      seats: [{ name: seat, controller: "human" }, ...others],
      activeRuleIds: ruleIds,
      standingNotes,
      turnNumber,
    },
    // It tells nothing of this computer's world.
    transcript: transcript.map((message) => ({ ...message, spoilerThreshold: "public" })),
    summary,
    summaryThreshold: "public",
    ...piecesOf(board, cards),
  };
}
