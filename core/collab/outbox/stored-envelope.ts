import { isFilledText, isMapping } from "../../../common/unknown-values.ts";

/** Kept as it was first sealed, unknown keys too, so that a later send is the very same proposal. */
export interface StoredEnvelope {
  changesetUid: string;
  intent: string;
  timestamp: string;
  objects: readonly unknown[];
}

export function isStoredEnvelope(value: unknown): value is StoredEnvelope {
  if (!isMapping(value)) return false;
  const { changesetUid, intent, timestamp, objects } = value;
  return (
    [changesetUid, intent, timestamp].every(isFilledText) && Array.isArray(objects) && objects.length > 0
  );
}
