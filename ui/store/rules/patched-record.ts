/** The record with these keys set, each in its old place; an absent value removes its key. */
export function patchedRecord(record: object, patch: object): Record<string, unknown> {
  return Object.fromEntries(
    Object.entries({ ...record, ...patch }).filter(([, value]) => value !== undefined),
  );
}
