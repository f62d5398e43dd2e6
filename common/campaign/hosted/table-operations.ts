/**
 * The operations of a hosted table that speak JSON: what each sends, and which answer counts as success. Every body is
 * built field by field, so nothing else that the caller's record holds reaches the service.
 */
import { isFilledText, isMapping } from "../../unknown-values.ts";
import {
  coDmBoardFrom,
  contributionsFrom,
  controlIntentsFrom,
  currentGenerationFrom,
  guestStateFrom,
  participantStateFrom,
  snapshotFrom,
} from "./answer-shapes.ts";
import type { WireAnswer } from "./table-calls.ts";
import { readRequest, type TableRequest, writeRequest } from "./table-routes.ts";
import type {
  AdmissionDto,
  ContributionDto,
  ControlManifestDto,
  ControlPress,
  PlaybackSetting,
  RuntimeBoardDto,
  ShareUploadDto,
  TokenDeclaration,
  TokenMove,
} from "./wire-types.ts";
import { everyRow, isDateText, isFlag, isWhole } from "./wire-values.ts";

/** Sends one request. `shape` is given the fields of a 2xx answer, and answers null for what it does not expect. */
export type Exchange = <Value>(
  request: TableRequest,
  shape: (answer: Record<string, unknown>) => Value | null,
) => Promise<WireAnswer<Value>>;

/** For a transport: an answer that is no record passes no check. */
export function shapeAnswer<Value>(
  body: unknown,
  shape: (answer: Record<string, unknown>) => Value | null,
): Value | null {
  // The null is the same one that `shape` gives for fields it does not expect, so the transport
  // has one case to handle.
  return isMapping(body) ? shape(body) : null;
}

/**
 * Derived from the function, so an operation added to a group below joins the type by itself.
 */
export type TableOperations = ReturnType<typeof tableOperations>;

/**
 * The four groups are spread into one flat object. Keep their method names distinct: of two that
 * are equal, the later group's would silently win. The methods reach `exchange` by closure and not
 * through `this`, so they can be passed around singly.
 */
export function tableOperations(exchange: Exchange) {
  return {
    ...lifeOperations(exchange),
    ...publishingOperations(exchange),
    ...boardOperations(exchange),
    ...playersOperations(exchange),
  };
}

/**
 * The caller's own clock, read when the answer is shaped. startSession and endSession report it,
 * so their times are when success was seen here and not a time taken from the service.
 */
const now = () => new Date().toISOString();

/**
 * The query of a read that can go on from a cursor. Spreading false adds no key, so null or an
 * empty cursor leaves `since` out: after("s", null) is { session: "s" }, while after("s", "c1")
 * has both keys.
 */
const after = (session: string, since: string | null) => ({ session, ...(isFilledText(since) && { since }) });

/**
 * A 2xx status alone is no success here: each shape also wants the field that confirms the act,
 * and answers null without it.
 */
function lifeOperations(exchange: Exchange) {
  return {
    /** Every call mints a new table, so one whose answer was lost must never be repeated. */
    openSession: () =>
      exchange(writeRequest("open", {}), ({ sessionUid, expiresAtIso }) =>
        isFilledText(sessionUid) && isDateText(expiresAtIso) ? { sessionUid, expiresAtIso } : null,
      ),
    // Only the state "playing" counts as started; any other state gives null, even in a 2xx
    // answer.
    startSession: (sessionUid: string) =>
      exchange(writeRequest("start", { sessionUid }), ({ state }) =>
        state === "playing" ? { startedAtIso: now() } : null,
      ),
    endSession: (sessionUid: string) =>
      exchange(writeRequest("end", { sessionUid }), ({ state }) =>
        state === "ended" ? { endedAtIso: now() } : null,
      ),
    // Sends the very request that guestState sends. Only the reader of the answer differs, so the
    // caller must pick the one that fits its seat.
    participantState: (session: string) => exchange(readRequest("read", { session }), participantStateFrom),
    guestState: (session: string) => exchange(readRequest("read", { session }), guestStateFrom),
    // A missing `playerUid` becomes null, because JSON drops a key whose value is undefined and
    // the service would then see no chair field at all.
    admitParticipant: (sessionUid: string, { accountUid, role, playerUid }: AdmissionDto) =>
      exchange(
        writeRequest("admit", { sessionUid, accountUid, role, playerUid: playerUid ?? null }),
        ({ admitted }) => (admitted === true ? ({ admitted } as const) : null),
      ),
    removeParticipant: (sessionUid: string, accountUid: string) =>
      exchange(writeRequest("remove", { sessionUid, accountUid }), ({ removed }) =>
        removed === true ? ({ removed } as const) : null,
      ),
    // No duration is sent. The new end is whatever the service answers, so a caller must take it
    // from the result.
    extendSession: (sessionUid: string) =>
      exchange(writeRequest("extend", { sessionUid }), ({ expiresAtIso }) =>
        isDateText(expiresAtIso) ? { expiresAtIso } : null,
      ),
    /** A player's or a Co-DM's request to the game master. */
    askKeepOpen: (sessionUid: string) =>
      exchange(writeRequest("keepOpen", { sessionUid }), ({ asked }) =>
        asked === true ? ({ asked } as const) : null,
      ),
    dismissKeepOpen: (sessionUid: string) =>
      exchange(writeRequest("keepOpenDismiss", { sessionUid }), ({ dismissed }) =>
        dismissed === true ? ({ dismissed } as const) : null,
      ),
  };
}

/**
 * In uploadShare an empty scene, map or tile list becomes undefined, which JSON leaves out. The
 * service therefore sees no difference between an empty one and one never given.
 */
function publishingOperations(exchange: Exchange) {
  return {
    /** Staging shows nothing. */
    uploadShare: (sessionUid: string, share: ShareUploadDto) =>
      exchange(
        writeRequest("stage", {
          sessionUid,
          generation: share.generation,
          audienceKey: share.audienceKey,
          payload: share.bytes,
          scenePayload: share.sceneBytes || undefined,
          mapPayload: share.mapBytes || undefined,
          tileUids: share.tileUids?.length ? [...share.tileUids] : undefined,
        }),
        ({ staged }) => (staged === true ? ({ stored: true } as const) : null),
      ),
    /** Moves the one pointer for every audience at once, and answers where the service left it. */
    advanceGeneration: (sessionUid: string, generation: number) =>
      exchange(writeRequest("advance", { sessionUid, generation }), ({ current }) =>
        isWhole(current, 1) ? { current } : null,
      ),
    currentGeneration: (session: string) =>
      exchange(readRequest("generation", { session }), currentGenerationFrom),
    // The result holds the playing flag and position that the service kept, which may differ from
    // those sent. Loop and volume are sent but not read back. A position of 0 passes, one of
    // 1500.5 gives null.
    setPlayback: (
      sessionUid: string,
      { sessionMediaUid, playing, positionMs, loop, volume }: PlaybackSetting,
    ) =>
      exchange(
        writeRequest("playback", { sessionUid, sessionMediaUid, playing, positionMs, loop, volume }),
        (kept) =>
          isFlag(kept["playing"]) && isWhole(kept["positionMs"], 0)
            ? { playing: kept["playing"], positionMs: kept["positionMs"] }
            : null,
      ),
    // Shares its route with setPlayback; `stop: true` in place of the settings tells the two
    // apart. A count of 0 is still a success, so stopping what is not playing need not fail here.
    stopPlayback: (sessionUid: string, sessionMediaUid: string) =>
      exchange(writeRequest("playback", { sessionUid, sessionMediaUid, stop: true }), ({ stopped }) =>
        isWhole(stopped, 0) ? { stopped } : null,
      ),
    snapshot: (session: string) => exchange(readRequest("snapshot", { session }), snapshotFrom),
  };
}

function boardOperations(exchange: Exchange) {
  return {
    // The projection's uid travels under the name `tokenUid`, as it does in moveToken.
    declareToken: (
      sessionUid: string,
      { generation, tokenProjectionUid, ownerAudienceKey }: TokenDeclaration,
    ) =>
      exchange(
        writeRequest("token", { sessionUid, generation, tokenUid: tokenProjectionUid, ownerAudienceKey }),
        ({ declared }) => (declared === true ? ({ declared } as const) : null),
      ),
    // Any flag is a success, even one unlike `allowed`. The caller must read the returned value to
    // know whether players may move.
    setMovement: (sessionUid: string, allowed: boolean) =>
      exchange(writeRequest("movement", { sessionUid, playersMayMove: allowed }), ({ playersMayMove }) =>
        isFlag(playersMayMove) ? { playersMayMove } : null,
      ),
    // The starting cell goes whole or not at all. The test is against undefined because 0 is a
    // real column: fromCol 0 with fromRow 3 sends both, fromCol 0 alone sends neither. The time of
    // the move is only checked to be filled text, not a date.
    moveToken: (sessionUid: string, { tokenProjectionUid, toCol, toRow, fromCol, fromRow }: TokenMove) =>
      exchange(
        writeRequest("tokenMove", {
          sessionUid,
          tokenUid: tokenProjectionUid,
          toCol,
          toRow,
          ...(fromCol !== undefined && fromRow !== undefined && { fromCol, fromRow }),
        }),
        ({ appliedAtIso }) => (isFilledText(appliedAtIso) ? { appliedAtIso } : null),
      ),
    // Tokens and their projections are rebuilt at each level, since a type does not strip extra
    // fields from an object and a plain copy would send them along. A new field of
    // RuntimeBoardToken must be added here by hand, or it never leaves.
    declareRuntimeBoard: (sessionUid: string, { generation, cols, rows, tokens }: RuntimeBoardDto) =>
      exchange(
        writeRequest("runtimeBoard", {
          sessionUid,
          generation,
          board: {
            cols,
            rows,
            tokens: tokens.map(({ logicalUid, ownerAudienceKey, col, row, projections }) => ({
              logicalUid,
              ownerAudienceKey,
              col,
              row,
              projections: projections.map(({ tokenUid, audienceKey }) => ({ tokenUid, audienceKey })),
            })),
          },
        }),
        ({ declared }) => (isWhole(declared, 0) ? { declared } : null),
      ),
    /** Names no audience: the service takes it from the caller's seat. */
    listTiles: (session: string) =>
      exchange(readRequest("tiles", { session }), ({ tiles }) =>
        everyRow(tiles, (uid) => (isFilledText(uid) ? uid : null)),
      ),
    /** Whatever is not kept is revoked. */
    syncTiles: (sessionUid: string, audienceKey: string, keep: readonly string[]) =>
      exchange(writeRequest("tileSync", { sessionUid, audienceKey, keep }), ({ revoked }) =>
        isWhole(revoked, 0) ? { revoked } : null,
      ),
  };
}

function playersOperations(exchange: Exchange) {
  return {
    // `contributionUid` is sent as the operation's uid, so a retry must pass the same one. An
    // empty `participantUid` is left out. The uid in the result is the service's `heldUid`, not
    // the one sent.
    postContribution: (
      sessionUid: string,
      { contributionUid, participantUid, kind, body }: ContributionDto,
    ) =>
      exchange(
        writeRequest("contribution", {
          sessionUid,
          kind,
          body,
          clientOpUid: contributionUid,
          projectedUid: participantUid || undefined,
        }),
        ({ heldUid }) => (isFilledText(heldUid) ? { heldUid } : null),
      ),
    /** Consumes nothing. */
    pullContributions: (session: string, since: string | null) =>
      exchange(readRequest("postbox", after(session, since)), ({ contributions }) =>
        contributionsFrom(contributions),
      ),
    // Revisions count from 1, so an answer of 0 gives null. A press carries a revision of its own
    // in `controlRevision`.
    postControls: (sessionUid: string, manifest: ControlManifestDto) =>
      exchange(writeRequest("controlManifest", { sessionUid, manifest }), ({ controlRevision }) =>
        isWhole(controlRevision, 1) ? { controlRevision } : null,
      ),
    readControls: (session: string) => exchange(readRequest("controls", { session }), coDmBoardFrom),
    // Verbs such as "blackout" name no handle, so a missing `itemUid` is sent as null, while a
    // missing condition is left out of the JSON. A repeated press is a success as well:
    // `duplicate` may be true or false, but it must be there.
    invokeControl: (
      sessionUid: string,
      { verb, itemUid, controlRevision, clientOpUid, condition }: ControlPress,
    ) =>
      exchange(
        writeRequest("controlInvoke", {
          sessionUid,
          verb,
          itemUid: itemUid ?? null,
          controlRevision,
          clientOpUid,
          condition,
        }),
        ({ intentUid, duplicate }) =>
          isFilledText(intentUid) && isFlag(duplicate) ? { intentUid, duplicate } : null,
      ),
    // Takes the same cursor as pullContributions, but hands the whole answer to its reader, where
    // that one passes on a single field.
    pullControlIntents: (session: string, since: string | null) =>
      exchange(readRequest("controlIntents", after(session, since)), controlIntentsFrom),
  };
}
