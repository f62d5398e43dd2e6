/** One audience as the reader of a Scene or a map: what it holds of the world, and what it may read of a text. */
import { meets, proseForAudience } from "../audience/entry-projection.ts";
import type { ProjectionRequest } from "../audience/projection-registry.ts";
import type { ShareSource } from "../audience/share-source.ts";

export interface StageReader {
  request: ProjectionRequest;
  /** The same that the audience's entries are built from, so that a piece never points at one it was not sent. */
  source: ShareSource["source"];
}

/** The uid under which the audience holds this entry, or null when it does not. */
export function heldEntryUid({ request, source }: StageReader, entryRef: string): string | null {
  const entry = source.granted.get(entryRef);
  return entry && meets(entry, request)
    ? request.registry.uidFor("entry", entry.uid, request.audience)
    : null;
}

export const wordsFor = ({ request, source }: StageReader, text: string): string =>
  proseForAudience(text, source, request);

export const assetUidFor = ({ request }: StageReader, path: string): string =>
  request.registry.uidFor("asset", path, request.audience);
