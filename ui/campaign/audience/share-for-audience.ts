/** The whole source as one audience receives it, and why each of the rest stays here. */
import { audienceKey } from "../../../common/campaign/audiences.ts";
import type { PublicationPayload, SharedEntry } from "../../../common/campaign/shared-payload.ts";
import { projectEntry, projectMedia, projectText } from "./entry-projection.ts";
import { kinOf } from "./kin-links.ts";
import { lastAnswer } from "./last-answer.ts";
import { heldBackSentence, isReached, reachOf } from "./object-reach.ts";
import type { ProjectionRequest } from "./projection-registry.ts";
import type { Source, SourceMedia, SourceText } from "./share-source.ts";

/**
 * Projects a source into the entries, texts and media that one audience receives, and separately
 * lists what stays behind with a reason for each. The first result is kept per source and
 * audience, and its work is done in two passes over the granted entries. The list of omissions is
 * worked out afresh on each call, by asking the same projections and the entries' reach.
 */
export interface Omitted {
  kind: "entry" | "text" | "media";
  uid: string;
  label: string;
  because: string;
}

export const NOT_GRANTED = "Not granted to this audience.";

type Share = Pick<PublicationPayload, "entries" | "texts" | "media">;

const keptShares = new WeakMap<Source, Map<string, ReturnType<typeof lastAnswer<Share>>>>();

export function shareForAudience(source: Source, request: ProjectionRequest): Share {
  const { audience, roster, threshold, registry } = request;
  const byAudience = keptShares.get(source) ?? new Map<string, ReturnType<typeof lastAnswer<Share>>>();
  const kept = byAudience.get(audienceKey(audience)) ?? lastAnswer<Share>();
  // Either the map or the kept answer may be new here, so both are stored back; `set` returns the
  // map itself.
  keptShares.set(source, byAudience.set(audienceKey(audience), kept));
  // Whatever else the projection comes to depend on must join this list, or an outdated share
  // would be handed out.
  return kept([roster.players, threshold, registry], () => projectSource(source, request));
}

function projectSource(source: Source, request: ProjectionRequest): Share {
  const shared = [...source.granted.values()].flatMap((entry) => {
    const projected = projectEntry(entry, request, source);
    return projected ? [{ entry, projected }] : [];
  });
  // Kin can point forwards as well as back, so this needs the finished first pass: of three
  // granted entries with one refused, it holds two uids.
  const projectionUids = new Map(shared.map(({ entry, projected }) => [entry.uid, projected.projectionUid]));
  const entries = shared.map(({ entry, projected }): SharedEntry => {
    const kin = kinOf(entry, source, request, projectionUids);
    return kin.length > 0 ? { ...projected, kin } : projected;
  });
  return {
    entries,
    texts: source.texts.flatMap((item) => projectText(item, request, source) ?? []),
    media: source.media.flatMap((item) => projectMedia(item, request, source) ?? []),
  };
}

export function omittedFor(source: Source, request: ProjectionRequest): Omitted[] {
  const entries = source.entries.flatMap((entry): Omitted[] => {
    const reach = reachOf(entry, request);
    if (isReached(reach)) return [];
    const because = reach === "not-granted" ? NOT_GRANTED : heldBackSentence(request.threshold);
    return [{ kind: "entry", uid: entry.uid, label: entry.label || "an entry", because }];
  });
  // The default label stands in only for an undefined one; an empty label stays empty, unlike with
  // entries above.
  const omit =
    (kind: "text" | "media") =>
    ({ uid, label = `a ${kind} item` }: SourceText | SourceMedia): Omitted => ({
      kind,
      uid,
      label,
      because: NOT_GRANTED,
    });
  return [
    ...entries,
    ...source.texts.filter((item) => !projectText(item, request, source)).map(omit("text")),
    ...source.media.filter((item) => !projectMedia(item, request, source)).map(omit("media")),
  ];
}
