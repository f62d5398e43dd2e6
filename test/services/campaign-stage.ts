/** The campaign service's generations, the pieces on its board and a Co-DM's controls. */
import { randomUUID } from "node:crypto";

import { controlManifestFrom } from "../../common/campaign/hosted/control-manifest.ts";
import {
  capabilitiesOf,
  CONTROL_VERBS,
  isControlVerb,
  pressedConditionFrom,
} from "../../common/campaign/hosted/control-verbs.ts";
import { TOKEN_CONTROLS_PATH } from "../../common/campaign/hosted/table-routes.ts";
import type { RuntimeBoardToken } from "../../common/campaign/hosted/wire-types.ts";
import {
  flagOf,
  type Generation,
  type HostedTable,
  listOf,
  malformed,
  recordOf,
  refuse,
  type TableCall,
  type TableRoutes,
  textOf,
  wholeOf,
} from "./campaign-tables.ts";

/** Until play starts, nobody but the owner is shown anything. */
function shownTo({ table, seat }: TableCall): Generation | undefined {
  // The game master may look while the table is still waiting. Others get undefined, which the
  // callers below turn into an empty answer or a refusal.
  const mayLook = table.state === "playing" || seat.role === "gm";
  return mayLook && table.current !== null ? table.generations.get(table.current) : undefined;
}

/**
 * Creates the generation on first mention, so shares and dependencies can be sent in either order.
 * An existing one is put back unchanged.
 */
function generationAt(table: HostedTable, number: number): Generation {
  const generation = table.generations.get(number) ?? {
    shares: new Map(),
    dependencies: new Set(),
    movers: new Map(),
  };
  table.generations.set(number, generation);
  return generation;
}

/**
 * Only a number above the current one can still be prepared, and gaps are allowed. With generation
 * 3 current, 3 is stale while 4 and 7 are both accepted; before the first advance, any number from
 * 1 will do.
 */
function comingNumber({ table, body }: TableCall): number {
  const number = wholeOf(body["generation"], 1);
  return number > (table.current ?? 0) ? number : refuse(409, "stale-generation");
}

export function addGenerationRoutes(routes: TableRoutes): void {
  routes.ownerWrites("stage", (call) => {
    const { audienceKey, payload, scenePayload, mapPayload, tileUids = [] } = call.body;
    // Staging again for the same audience replaces its whole share. A scene or map payload that
    // was not sent leaves no key behind, since spreading `false` adds nothing.
    generationAt(call.table, comingNumber(call)).shares.set(textOf(audienceKey), {
      payload: textOf(payload),
      ...(scenePayload !== undefined && { scenePayload: textOf(scenePayload) }),
      ...(mapPayload !== undefined && { mapPayload: textOf(mapPayload) }),
      tileUids: listOf(tileUids).map(textOf),
    });
    return { staged: true };
  });
  routes.ownerWrites("dependency", (call) => {
    generationAt(call.table, comingNumber(call)).dependencies.add(textOf(call.body["sessionMediaUid"]));
    return { declared: true };
  });
  routes.ownerWrites("advance", (call) => {
    const { table } = call;
    const number = comingNumber(call);
    const staged = table.generations.get(number);
    // A generation can exist without a share, for instance when only dependencies were declared
    // for it. There would be nothing to show, so it cannot become current.
    if (!staged?.shares.size) return refuse(409, "nothing-staged");
    // Tiles count as dependencies too. They are gathered from the shares of all audiences, so one
    // missing tile in one share holds back the advance for everybody.
    const needed = [
      ...staged.dependencies,
      ...[...staged.shares.values()].flatMap(({ tileUids }) => tileUids),
    ];
    if (needed.some((uid) => !table.media.has(uid))) refuse(409, "dependency-missing");
    // Generations below the new one are dropped, and later ones stay. If 2, 3 and 5 are held,
    // advancing to 3 removes 2 and keeps 5. Deleting from a Map while walking its keys is well
    // defined.
    for (const older of table.generations.keys()) if (older < number) table.generations.delete(older);
    return { current: (table.current = number) };
  });
  // An audience for whom nothing was staged still learns the current number and its own key, but
  // gets no payload.
  routes.seatReads("generation", (call) => {
    const shown = shownTo(call);
    if (!shown) return { generation: null };
    return {
      generation: call.table.current,
      audienceKey: call.audienceKey,
      ...shown.shares.get(call.audienceKey),
    };
  });
}

/**
 * Builds a new token from checked fields. `recordOf` refuses unknown keys, while a missing one
 * comes through as undefined and is refused by `textOf`, `wholeOf` or `listOf`.
 */
function boardTokenOf(value: unknown): RuntimeBoardToken {
  const token = recordOf(value, "logicalUid", "ownerAudienceKey", "col", "row", "projections");
  return {
    logicalUid: textOf(token["logicalUid"]),
    ownerAudienceKey: textOf(token["ownerAudienceKey"]),
    col: wholeOf(token["col"]),
    row: wholeOf(token["row"]),
    projections: listOf(token["projections"]).map((each) => {
      const { tokenUid, audienceKey } = recordOf(each, "tokenUid", "audienceKey");
      return { tokenUid: textOf(tokenUid), audienceKey: textOf(audienceKey) };
    }),
  };
}

/** The piece that a caller means by this name, if they may move it. */
function movablePiece(call: TableCall, shown: Generation, name: string): string | undefined {
  const { seat, audienceKey } = call;
  // A piece answers to its logical uid and to the token uid of each of its projections, since an
  // audience may know it only by the latter.
  const piece = shown.board?.tokens.find(
    ({ logicalUid, projections }) =>
      logicalUid === name || projections.some(({ tokenUid }) => tokenUid === name),
  );
  // The board's owner comes first. The separately declared movers are asked only when no piece on
  // the board has this name.
  const owner = piece?.ownerAudienceKey ?? shown.movers.get(name);
  if (owner === undefined) return undefined;
  // The wider right of a Co-DM covers the game master's pieces only. A piece owned by another
  // player stays out of their reach.
  const isTheirs = owner === audienceKey || (owner === "dm" && capabilitiesOf(seat).mayMoveAnyToken);
  // The logical uid is returned because places are stored under it. If `t1` is a projection of
  // `p1`, a move of `t1` is recorded for `p1`, and the other audiences see it as well.
  return isTheirs || seat.role === "gm" ? (piece?.logicalUid ?? name) : undefined;
}

export function addBoardRoutes(routes: TableRoutes): void {
  // Unlike `comingNumber`, this accepts the current generation too, so boards and movers can be
  // changed while it is shown. It creates nothing: a number that was never staged or has been
  // dropped is refused.
  const declaredFor = ({ table, body }: TableCall) =>
    table.generations.get(wholeOf(body["generation"], 1)) ?? refuse(409, "stale-generation");

  routes.ownerWrites("token", (call) => {
    declaredFor(call).movers.set(textOf(call.body["tokenUid"]), textOf(call.body["ownerAudienceKey"]));
    return { declared: true };
  });
  routes.ownerWrites("runtimeBoard", (call) => {
    const board = recordOf(call.body["board"], "cols", "rows", "tokens");
    // The tokens are all read before anything is stored, so one malformed piece leaves both the
    // board and the places as they were.
    const tokens = listOf(board["tokens"]).map(boardTokenOf);
    declaredFor(call).board = { cols: wholeOf(board["cols"], 1), rows: wholeOf(board["rows"], 1), tokens };
    for (const { logicalUid, col, row } of tokens) {
      // A piece stays where a player put it, unless the game master has moved it since.
      const declared = call.table.places.get(logicalUid)?.declared;
      // Say a piece was declared at 2,3 and a player moved it to 5,3. Declaring 2,3 again leaves
      // it at 5,3, while declaring 4,3 moves it there. A piece seen for the first time has no
      // `declared` and is always placed.
      if (declared?.col !== col || declared.row !== row)
        call.table.places.set(logicalUid, { col, row, declared: { col, row } });
    }
    return { declared: tokens.length };
  });
  routes.ownerWrites("movement", ({ table, body }) => ({
    playersMayMove: (table.playersMayMove = flagOf(body["playersMayMove"])),
  }));

  routes.seatWrites("tokenMove", (call) => {
    const { table, seat, body } = call;
    const shown = shownTo(call);
    // No shown generation, an unknown name and a piece of somebody else all end in the same 403,
    // so the answer does not tell whether the piece exists.
    const piece =
      (shown && movablePiece(call, shown, textOf(body["tokenUid"]))) ?? refuse(403, "not-authorised");
    // The switch binds players only. A Co-DM and the game master can move pieces while it is off.
    if (seat.role === "player" && !table.playersMayMove) refuse(403, "movement-disabled");
    const to = { col: wholeOf(body["toCol"]), row: wholeOf(body["toRow"]) };
    // Cells count from 0, so a board of 20 columns takes 0 to 19. Without a board there is no
    // upper bound.
    if (shown?.board && (to.col >= shown.board.cols || to.row >= shown.board.rows)) malformed();
    const place = table.places.get(piece);
    // The starting cell is optional, and guards against two people moving from the same view. If
    // both start from 2,3 and the first goes to 4,3, the second is refused, because the piece is
    // no longer at 2,3.
    if (place && "fromCol" in body && (place.col !== body["fromCol"] || place.row !== body["fromRow"]))
      refuse(409, "stale-position");
    // Spreading the old place keeps `declared`. Without it the next `runtimeBoard` would take an
    // unchanged declaration for a new one and undo this move.
    table.places.set(piece, { ...place, ...to });
    return { appliedAtIso: new Date().toISOString() };
  });

  routes.seatReads("snapshot", (call) => {
    const { table, audienceKey } = call;
    const shown = shownTo(call);
    const isOwner = audienceKey === "dm";
    // The game master gets each piece under its logical uid and under every projection. Others get
    // only the projections addressed to them, so they do not learn the names used for other
    // audiences.
    const onBoard = (shown?.board?.tokens ?? []).flatMap(({ logicalUid, projections }) => [
      ...(isOwner ? [{ tokenUid: logicalUid, piece: logicalUid }] : []),
      ...projections
        .filter((projection) => isOwner || projection.audienceKey === audienceKey)
        .map(({ tokenUid }) => ({ tokenUid, piece: logicalUid })),
    ]);
    // These pieces have no board entry, so the declared name serves both as token uid and as the
    // key of the place.
    const declaredAlone = [...(shown?.movers ?? [])]
      .filter(([, owner]) => isOwner || owner === audienceKey)
      .map(([tokenUid]) => ({ tokenUid, piece: tokenUid }));
    return {
      generation: shown ? table.current : null,
      playersMayMove: table.playersMayMove,
      tokens: [...onBoard, ...declaredAlone].flatMap(({ tokenUid, piece }) => {
        // A piece declared only through `token` has no place until its first move, and is left out
        // until then.
        const place = table.places.get(piece);
        return place ? [{ tokenUid, col: place.col, row: place.row }] : [];
      }),
      playback: [...table.playback.values()].filter(
        ({ sessionMediaUid }) => isOwner || table.media.get(sessionMediaUid)?.audienceKey === audienceKey,
      ),
    };
  });

  // This path is a constant of its own and not a name in `CAMPAIGN_HTTP_PATHS`, so the route calls
  // `atTable` directly and wraps its answer in `json` itself.
  routes.atTable("GET", TOKEN_CONTROLS_PATH, "seated", (call) => {
    if (!capabilitiesOf(call.seat).mayMoveAnyToken) refuse(403, "not-authorised");
    const board = shownTo(call)?.board;
    const tokens = (board?.tokens ?? [])
      .filter(({ ownerAudienceKey }) => ownerAudienceKey === "dm")
      .map(({ logicalUid, ...declared }) => {
        const { col, row } = call.table.places.get(logicalUid) ?? declared;
        return { handle: logicalUid, col, row };
      });
    return { json: { board: board ? { cols: board.cols, rows: board.rows } : null, tokens } };
  });
}

export function addControlRoutes(routes: TableRoutes): void {
  routes.ownerWrites("controlManifest", ({ table, body }) => {
    const manifest = controlManifestFrom(body["manifest"]) ?? malformed();
    // Called only for its refusal: a manifest with a key that is not in the parsed result is
    // malformed. The returned record is not needed.
    recordOf(body["manifest"], ...Object.keys(manifest));
    // The first manifest gets revision 1 and each later one the next number, even if its content
    // is the same.
    table.controls = { manifest, revision: (table.controls?.revision ?? 0) + 1 };
    return { controlRevision: table.controls.revision };
  });
  routes.seatReads("controls", ({ table, seat }) => {
    const capabilities = capabilitiesOf(seat);
    // Without sight of the game master's side, the manifest and its revision are null, just as
    // they are before any manifest was sent.
    const controls = capabilities.seesGmSide ? table.controls : null;
    return {
      capabilities,
      rosterEpoch: table.rosterEpoch,
      manifest: controls?.manifest ?? null,
      controlRevision: controls?.revision ?? null,
    };
  });
  routes.seatWrites("controlInvoke", ({ table, seat, body }) => {
    const { verb, itemUid, controlRevision } = body;
    if (!isControlVerb(verb)) return malformed();
    const { needs, names } = CONTROL_VERBS[verb];
    if (!capabilitiesOf(seat)[needs]) refuse(403, "not-authorised");
    const sending = `${seat.accountUid} ${textOf(body["clientOpUid"])}`;
    // Repeats are looked up before the revision is checked. A retry that arrives after the
    // manifest was replaced thus still gets the uid of its first intent, and not `stale-controls`.
    const earlier = table.intents.find((intent) => intent.sending === sending);
    if (earlier) return { intentUid: earlier.row.intentUid, duplicate: true };

    const { manifest, revision } = table.controls ?? refuse(409, "nothing-staged");
    if (controlRevision !== revision) refuse(409, "stale-controls");
    // A verb that names a list needs an item from that list in the current manifest. A verb that
    // names none needs an explicit null, so leaving `itemUid` out is malformed.
    if (names ? !manifest[names]?.includes(textOf(itemUid)) : itemUid !== null) malformed();
    // `in` binds tighter than `!==`, so this compares two booleans: a condition must be there for
    // `add-condition` and must be absent for every other verb.
    if ((verb === "add-condition") !== "condition" in body) malformed();
    const condition = "condition" in body ? (pressedConditionFrom(body["condition"]) ?? malformed()) : null;
    // Nothing at the table changes here. The intent is only recorded, for the game master to
    // collect through `controlIntents`.
    const row = {
      intentUid: randomUUID(),
      participantUid: seat.playerUid ?? seat.role,
      verb,
      itemUid,
      controlRevision,
      raisedAtIso: new Date().toISOString(),
      conditionName: condition?.name,
      conditionValue: condition?.value,
    };
    table.intents.push({ sending, row });
    return { intentUid: row.intentUid, duplicate: false };
  });
  // Only the rows go out, without the key for repeats. They stay in the list, so the caller moves
  // `since` forward to get just the newer ones.
  routes.ownerReads("controlIntents", ({ table, request }) => ({
    intents: table.intents
      .map(({ row }) => row)
      .filter(({ raisedAtIso }) => raisedAtIso > (request.query.get("since") ?? "")),
  }));
}
