/** The whole source as one audience receives it, and why each of the rest stays here. */
import type { PublicationPayload, SharedEntry } from "../../../common/campaign/shared-payload.ts";
import { projectEntry, projectMedia, projectText } from "./entry-projection.ts";
import { kinOf } from "./kin-links.ts";
import { heldBackSentence, reachOf } from "./object-reach.ts";
import type { ProjectionRequest } from "./projection-registry.ts";
import type { Source } from "./share-source.ts";

export interface Omitted {
  kind: "entry" | "text" | "media";
  uid: string;
  label: string;
  because: string;
}

export const NOT_GRANTED = "Not granted to this audience.";

export function shareForAudience(
  source: Source,
  request: ProjectionRequest,
): { payload: Pick<PublicationPayload, "entries" | "texts" | "media">; omitted: Omitted[] } {
  const omitted: Omitted[] = [];
  const omit = (kind: Omitted["kind"], uid: string, label: string, because = NOT_GRANTED) => {
    omitted.push({ kind, uid, label, because });
    return [];
  };

  const shared = source.entries.flatMap((entry) => {
    const projected = projectEntry(entry, request, source);
    if (projected) return [{ entry, projected }];
    const isHeld = reachOf(entry, request) === "above-spoiler-threshold";
    return omit(
      "entry",
      entry.uid,
      entry.label || "an entry",
      isHeld ? heldBackSentence(request.threshold) : NOT_GRANTED,
    );
  });
  const projectionUids = new Map(shared.map(({ entry, projected }) => [entry.uid, projected.projectionUid]));
  const entries = shared.map(({ entry, projected }): SharedEntry => {
    const kin = kinOf(entry, source, request, projectionUids);
    return kin.length > 0 ? { ...projected, kin } : projected;
  });
  const texts = source.texts.flatMap(
    (item) => projectText(item, request, source) ?? omit("text", item.uid, item.label ?? "a text item"),
  );
  const media = source.media.flatMap(
    (item) => projectMedia(item, request, source) ?? omit("media", item.uid, item.label ?? "a media item"),
  );
  return { payload: { entries, texts, media }, omitted };
}
