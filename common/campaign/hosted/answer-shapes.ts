/**
 * Reads the service's structured answers, whole or not at all. No row is skipped and no field is given a default: a
 * capability or an epoch that is missing is neither false nor zero.
 */
import { isFilledText, isMapping, isOneOf, isText } from "../../unknown-values.ts";
import { controlManifestFrom } from "./control-manifest.ts";
import {
  type ByteRange,
  CAPABILITY_NAMES,
  type ControlBoardDto,
  type ControlIntentDto,
  type CurrentGenerationDto,
  type HeldContribution,
  type KeepOpenAsk,
  type ParticipantStateDto,
  type SeatCapabilities,
  type SessionParticipant,
  type SessionSnapshotDto,
} from "./wire-types.ts";
import { everyRow, isAbsent, isDateText, isFlag, isWhole } from "./wire-values.ts";

const SEAT_ROLES = ["player", "co-dm"] as const;

/**
 * Reads two shapes of answer. A `participants` array marks the owner's, and a fault in it gives
 * null without trying the seat's shape. Otherwise `role` and `playerUid` decide who is sitting
 * there.
 */
export function participantStateFrom(answer: unknown): ParticipantStateDto | null {
  if (!isMapping(answer) || !isOneOf(["waiting", "playing"], answer["state"])) return null;
  const { rosterEpoch, role, playerUid } = answer;
  if (!isWhole(rosterEpoch, 1)) return null;
  // The service's "waiting" becomes "joined" here; "playing" keeps its word.
  const standing = { state: answer["state"] === "playing" ? "playing" : "joined", rosterEpoch } as const;
  if (Array.isArray(answer["participants"])) {
    const owned = ownersView(answer);
    return owned && { ...owned, ...standing };
  }
  if (!isOneOf(SEAT_ROLES, role)) return null;
  // A co-DM who also has a player is keyed by that player: uid "p1" gives the audience key
  // "player:p1" for either role.
  if (isFilledText(playerUid))
    return { participantUid: playerUid, audienceKey: `player:${playerUid}`, ...standing };
  // A player without a `playerUid` is refused. A co-DM without one takes the role itself as uid,
  // and an empty audience key.
  return role === "co-dm" ? { participantUid: role, audienceKey: "", ...standing } : null;
}

/** For whoever sits at somebody else's table, and sees its last minutes counted down. */
export function guestStateFrom(answer: Record<string, unknown>): ParticipantStateDto | null {
  const { expiresAtIso, keptAtIso, keepOpenAsked } = answer;
  // Unlike the seat itself, these fields are read leniently: an unreadable date becomes null and
  // anything but true counts as not asked, so a fault in the countdown does not cost the guest
  // their seat.
  const closing = {
    expiresAtIso: isDateText(expiresAtIso) ? expiresAtIso : null,
    keptAtIso: isDateText(keptAtIso) ? keptAtIso : null,
    asked: keepOpenAsked === true,
  };
  const participant = participantStateFrom(answer);
  return participant && { ...participant, closing };
}

/**
 * The uid is taken from the roster's "gm" row, so a roster without one is refused.
 */
function ownersView({ participants, keepOpenAskedBy, seats, expiresAtIso }: Record<string, unknown>) {
  const roster = rosterFrom(participants);
  const owner = roster?.find(({ role }) => role === "gm");
  // Three outcomes: undefined when the field was not sent, null when it was sent but is malformed,
  // otherwise the list. Only null refuses the answer, and an empty list is still passed on.
  const asks = keepOpenAskedBy === undefined ? undefined : keepOpenAsksFrom(keepOpenAskedBy);
  if (!roster || !owner || asks === null) return null;
  // Compared with undefined, not tested for truth, so that an allowance of 0 survives here and in
  // the result below.
  if (seats !== undefined && !isWhole(seats, 0)) return null;
  return {
    participantUid: owner.accountUid,
    audienceKey: "dm",
    roster,
    ...(asks && { keepOpenAskedBy: asks }),
    ...(seats !== undefined && { seatAllowance: seats }),
    ...(isDateText(expiresAtIso) && { expiresAtIso }),
  };
}

export function rosterFrom(rows: unknown): SessionParticipant[] | null {
  return everyRow(rows, (row) => {
    if (!isMapping(row)) return null;
    const { accountUid, role, joinedAtIso } = row;
    if (!isFilledText(accountUid) || !isFilledText(joinedAtIso)) return null;
    const playerUid = isFilledText(row["playerUid"]) ? row["playerUid"] : null;
    // A "gm" must have no player and a "player" must have one, while a co-DM may be either.
    // Anything but filled text in `playerUid` counts as none.
    const fitsChair = role === "co-dm" || role === (playerUid === null ? "gm" : "player");
    return fitsChair && isOneOf(["gm", ...SEAT_ROLES], role)
      ? { accountUid, role, playerUid, joinedAtIso }
      : null;
  });
}

export function keepOpenAsksFrom(rows: unknown): KeepOpenAsk[] | null {
  return everyRow(rows, (row) => {
    if (!isMapping(row)) return null;
    const { accountUid, role, playerUid, askedAtIso } = row;
    if (!isFilledText(accountUid) || !isOneOf(SEAT_ROLES, role) || !isDateText(askedAtIso)) return null;
    // Null has to be sent as such; a missing `playerUid` refuses the row.
    return playerUid === null || isFilledText(playerUid) ? { accountUid, role, playerUid, askedAtIso } : null;
  });
}

export function currentGenerationFrom(answer: unknown): CurrentGenerationDto | null {
  if (!isMapping(answer)) return null;
  const { generation, audienceKey, payload, scenePayload, mapPayload } = answer;
  // Null is a valid answer, meaning there is no generation, and needs no audience key. A missing
  // `generation` is not the same and falls to the check below.
  if (generation === null) return { generation };
  if (!isWhole(generation) || !isFilledText(audienceKey)) return null;
  // Without a main payload the scene and map payloads are dropped as well, even if they were sent.
  if (!isFilledText(payload)) return { generation, audienceKey, bytes: null };
  return {
    generation,
    audienceKey,
    bytes: payload,
    ...(isFilledText(scenePayload) && { sceneBytes: scenePayload }),
    ...(isFilledText(mapPayload) && { mapBytes: mapPayload }),
  };
}

export function snapshotFrom(answer: unknown): SessionSnapshotDto | null {
  if (!isMapping(answer)) return null;
  const { generation, playersMayMove } = answer;
  const tokens = everyRow(answer["tokens"], (row) => {
    if (!isMapping(row)) return null;
    const { tokenUid, col, row: line } = row;
    return isFilledText(tokenUid) && isWhole(col) && isWhole(line) ? { tokenUid, col, row: line } : null;
  });
  const playback = everyRow(answer["playback"], trackFrom);
  if (!tokens || !playback || !isFlag(playersMayMove)) return null;
  // Null passes as it does in `currentGenerationFrom`; the tokens, playback and switch must be
  // sound either way.
  return generation === null || isWhole(generation) ? { generation, tokens, playersMayMove, playback } : null;
}

function trackFrom(row: unknown): SessionSnapshotDto["playback"][number] | null {
  if (!isMapping(row)) return null;
  const { sessionMediaUid, playing, positionMs, loop, volume, atIso } = row;
  if (!isFilledText(sessionMediaUid) || !isFilledText(atIso) || !isFlag(playing) || !isFlag(loop))
    return null;
  // The volume test is written as a negated range so that NaN fails too: both comparisons are
  // false for it, and `volume < 0 || volume > 1` would let it through.
  if (!isWhole(positionMs, 0) || typeof volume !== "number" || !(volume >= 0 && volume <= 1)) return null;
  return { sessionMediaUid, playing, positionMs, loop, volume, atIso };
}

export function coDmBoardFrom(answer: unknown): ControlBoardDto | null {
  if (!isMapping(answer)) return null;
  const { capabilities: granted, rosterEpoch, controlRevision } = answer;
  // Every known capability must be there as a flag. The cast below relies on this check, and
  // copying by name leaves out whatever else the service sent.
  if (!isMapping(granted) || !CAPABILITY_NAMES.every((name) => isFlag(granted[name]))) return null;
  if (!isWhole(rosterEpoch, 1)) return null;
  const capabilities = Object.fromEntries(
    CAPABILITY_NAMES.map((name) => [name, granted[name]]),
  ) as SeatCapabilities;
  // Manifest and revision come together or not at all. With neither, the board still carries its
  // capabilities and epoch; a revision alone is refused, as is a manifest without one.
  if (isAbsent(answer["manifest"]))
    return isAbsent(controlRevision)
      ? { capabilities, rosterEpoch, manifest: null, controlRevision: null }
      : null;
  const manifest = controlManifestFrom(answer["manifest"]);
  return manifest && isWhole(controlRevision, 1)
    ? { capabilities, rosterEpoch, manifest, controlRevision }
    : null;
}

export function controlIntentsFrom(answer: unknown): ControlIntentDto[] | null {
  return isMapping(answer) ? everyRow(answer["intents"], intentFrom) : null;
}

function intentFrom(row: unknown): ControlIntentDto | null {
  if (!isMapping(row)) return null;
  const { intentUid, participantUid, verb, raisedAtIso, conditionName: name, conditionValue: value } = row;
  // Accepts either name for the revision; `controlRevision` wins when both are present.
  const controlRevision = row["controlRevision"] ?? row["revision"];
  const itemUid = row["itemUid"] ?? null;
  if (!isFilledText(intentUid) || !isFilledText(participantUid) || !isFilledText(verb)) return null;
  if (!isFilledText(raisedAtIso) || !isWhole(controlRevision, 1)) return null;
  if (itemUid !== null && !isFilledText(itemUid)) return null;
  const intent = { intentUid, participantUid, verb, itemUid, controlRevision, raisedAtIso };
  // A condition may have a name without a value, but not a value without a name. So name "x" alone
  // gives `{ name: "x" }`, and a lone value of 2 refuses the row, and with it the whole list.
  if (isAbsent(name)) return isAbsent(value) ? intent : null;
  if (!isFilledText(name)) return null;
  if (isAbsent(value)) return { ...intent, condition: { name } };
  return isWhole(value) ? { ...intent, condition: { name, value } } : null;
}

export function contributionsFrom(rows: unknown): HeldContribution[] | null {
  return everyRow(rows, (row) => {
    if (!isMapping(row)) return null;
    const { contributionUid, participantUid, kind, body, writtenAtIso } = row;
    if (!isFilledText(contributionUid) || !isFilledText(participantUid) || !isFilledText(kind)) return null;
    // The body may be empty text, unlike the other fields.
    return isText(body) && isFilledText(writtenAtIso)
      ? { contributionUid, participantUid, kind, body, writtenAtIso }
      : null;
  });
}

/** Any doubt rejects the header, so that bytes are never passed on with offsets that might be wrong. */
export function contentRangeOf(header: string | null): (ByteRange & { totalBytes: number }) | null {
  // Without a match there are no digits, so all three numbers below are undefined and the header
  // is refused. "bytes 0-3/10" gives 0, 3 and 10; the end is inclusive, so it must stay below the
  // total.
  const [, ...digits] = /^bytes (\d+)-(\d+)\/(\d+)$/.exec(header?.trim() ?? "") ?? [];
  const [start, end, totalBytes] = digits.map(Number);
  if (!isWhole(start) || !isWhole(end) || !isWhole(totalBytes)) return null;
  return start <= end && end < totalBytes ? { start, end, totalBytes } : null;
}
