/** One look at the table: who this account is there, what is put out for it, and where the pieces stand. */
import { isSameCell } from "../../../../common/campaign/board/cells.ts";
import type { MapProjection } from "../../../../common/campaign/board/projected-map.ts";
import type {
  CurrentGenerationDto,
  SessionSnapshotDto,
} from "../../../../common/campaign/hosted/wire-types.ts";
import type { ProjectedScene } from "../../../../common/campaign/scenes/projected-scene.ts";
import type { PublicationPayload } from "../../../../common/campaign/shared-payload.ts";
import type { Seat, Standing, TableClient, TableOutcome } from "../client/table-client.ts";
import { parsePublicationPayload, parseSharedMap, parseSharedScene } from "./publication-readers.ts";

export type PlaybackTrack = SessionSnapshotDto["playback"][number];

type Share = Extract<CurrentGenerationDto, { bytes: string }>;

export interface Publication {
  generation: number;
  payload: PublicationPayload;
  scene: ProjectedScene | null;
  map: MapProjection | null;
  snapshot: Pick<SessionSnapshotDto, "tokens" | "playersMayMove"> | null;
  /** The texts that it was read from. */
  share: Share;
}

export interface TableReading {
  standing: TableOutcome<Standing>;
  generation?: TableOutcome<CurrentGenerationDto>;
  seat?: Seat;
  publication?: Publication;
  /** The service answered, and a part of its answer could not be read. Nothing of it is shown. */
  unreadable?: true;
  playback?: readonly PlaybackTrack[];
}

/** A part whose text is that of `shown` is not read again, so whatever draws it has nothing to do. */
export async function readTable(client: TableClient, shown: Publication | null): Promise<TableReading> {
  const standing = await client.standing();
  if (standing.outcome !== "ok" || standing.value.state !== "playing") return { standing };
  const { rosterEpoch, chairKey } = standing.value;
  const generation = await client.campaignSessionCurrentGeneration();
  const reading = { standing, generation, ...(chairKey !== null && { seat: { rosterEpoch, chairKey } }) };
  if (generation.outcome !== "ok") return reading;

  const share = generation.value;
  const content = share.generation === null || share.bytes === null ? undefined : contentOf(share, shown);
  if (content === null) return { ...reading, unreadable: true };
  const answer = await client.campaignSessionSnapshot();
  const snapshot = answer.outcome === "ok" ? answer.value : null;
  return {
    ...reading,
    ...(content && { publication: { ...content, snapshot: placed(snapshot, content, shown) } }),
    ...(snapshot && { playback: snapshot.playback }),
  };
}

/**
 * A snapshot of another generation never moves a piece, for it may speak of another map, and the table names the pieces
 * only a moment after it has moved on. Until then, and where no snapshot came through, each stays where it was, unless the
 * game master has put it elsewhere.
 */
function placed(
  snapshot: SessionSnapshotDto | null,
  { generation, map }: Pick<Publication, "generation" | "map">,
  shown: Publication | null,
): Publication["snapshot"] {
  const named = snapshot?.generation === generation ? snapshot.tokens : [];
  const preparedCell = (of: MapProjection | null | undefined, uid: string) =>
    of?.tokens.find(({ id }) => id === uid)?.cell ?? null;
  const unnamed = (shown?.snapshot?.tokens ?? []).filter(
    ({ tokenUid }) =>
      !named.some((token) => token.tokenUid === tokenUid) &&
      isSameCell(preparedCell(map, tokenUid), preparedCell(shown?.map, tokenUid)),
  );
  const last = snapshot ?? (shown?.generation === generation ? shown.snapshot : null);
  const playersMayMove = last?.playersMayMove ?? map?.permissions.playersMayMoveOwnTokens ?? false;
  return { tokens: [...named, ...unnamed], playersMayMove };
}

function contentOf(share: Share, shown: Publication | null): Omit<Publication, "snapshot"> | null {
  const { generation, bytes, sceneBytes, mapBytes } = share;
  const payload = shown?.share.bytes === bytes ? shown.payload : parsePublicationPayload(bytes);
  const scene =
    sceneBytes === undefined
      ? undefined
      : shown?.share.sceneBytes === sceneBytes
        ? shown.scene
        : parseSharedScene(sceneBytes);
  const map =
    mapBytes === undefined
      ? undefined
      : shown?.share.mapBytes === mapBytes
        ? shown.map
        : parseSharedMap(mapBytes);
  if (payload === null || scene === null || map === null) return null;
  return { generation, payload, scene: scene ?? null, map: map ?? null, share };
}

export function seatStanding({ standing, seat }: TableReading): "seated" | "unseated" | "unknown" {
  if (seat) return "seated";
  const holdsNoChair =
    standing.outcome === "ok"
      ? standing.value.state === "playing"
      : standing.outcome === "refused" && ["not-authorised", "participant-removed"].includes(standing.code);
  return holdsNoChair ? "unseated" : "unknown";
}

/** `unknown` never takes away what the player was already shown. */
export function publicationDecision(reading: TableReading): "current" | "absent" | "unknown" {
  const { publication, unreadable, generation } = reading;
  if (publication) return "current";
  const standing = seatStanding(reading);
  if (standing === "unseated") return "absent";
  if (standing === "unknown" || unreadable || !generation) return "unknown";
  const isSettled =
    generation.outcome === "ok" ||
    (generation.outcome === "refused" && generation.code !== "unauthenticated");
  return isSettled ? "absent" : "unknown";
}
