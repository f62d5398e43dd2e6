// Which changes of a set follow from which. A change may name its one cause; the way back is always derived, so that
// nobody can assert what depends on what.

export type Coupling =
  | { ok: true; dependantsOf: Map<string, string[]> }
  /** One cause that is not there fails the whole set: its knock-on change would look safe to take alone. */
  | { ok: false; unresolved: string[] };

/** One level only: a chain resolves here, and is refused when it is to be written. */
export function deriveCoupling(
  objects: readonly { objectUid: string; causedByObjectUid?: string }[],
): Coupling {
  const present = new Set(objects.map(({ objectUid }) => objectUid));
  const dependantsOf = new Map<string, string[]>();
  const unresolved: string[] = [];
  for (const { objectUid, causedByObjectUid: cause } of objects) {
    if (cause === undefined) continue;
    if (cause === objectUid || !present.has(cause)) unresolved.push(objectUid);
    else dependantsOf.set(cause, [...(dependantsOf.get(cause) ?? []), objectUid]);
  }
  return unresolved.length > 0 ? { ok: false, unresolved } : { ok: true, dependantsOf };
}

export const UNRESOLVED_COUPLING =
  "Tavro cannot tell how the changes in this set depend on each other, so it will not apply any of them";
