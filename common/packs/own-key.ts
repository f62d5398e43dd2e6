/** What a record itself holds under a key. A pack's keys are a stranger's, and may be names that every object has. */
export function own<Value>(
  record: Readonly<Record<string, Value>> | undefined,
  key: string,
): Value | undefined {
  return record && Object.hasOwn(record, key) ? record[key] : undefined;
}
