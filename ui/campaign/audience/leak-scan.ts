/** Looks through everything in a payload, keys too, for names that its audience must not receive. */

export interface NeedleSet {
  label: string;
  needles: readonly string[];
}

export interface ScanHit {
  label: string;
  needle: string;
  /**
   * Where the first match was seen. scanForNeedles tries path, then value, then json, and stops at
   * the first that matches.
   */
  foundIn: "path" | "value" | "json";
  excerpt: string;
}

export interface FlattenedPayload {
  /**
   * Dotted keys from the root down, so a field `b` in the first item of `a` is listed as `a.0.b`.
   * The root itself has no path.
   */
  paths: string[];
  values: string[];
  json: string;
}

function attempt(make: () => string, otherwise: string): string {
  try {
    return make();
  } catch {
    return otherwise;
  }
}

/**
 * Walks the payload depth first, collecting each key's path and each leaf as text, and adds the
 * serialised whole. A leaf that can't be read leaves a marker in its place, so one bad value
 * doesn't end the walk.
 */
export function flattenPayload(payload: unknown): FlattenedPayload {
  const paths: string[] = [];
  const values: string[] = [];
  // Holds only the objects on the way down to the current one, since each is taken out again once
  // its members are done. An object used twice side by side is therefore walked twice, and only
  // one that contains itself is cut short.
  const above = new Set<object>();
  function walk(value: unknown, path: string | null): void {
    if (typeof value !== "object" || value === null) {
      values.push(String(value));
    } else if ("toJSON" in value && typeof value.toJSON === "function") {
      // Such an object is recorded by its toJSON result and not walked, which is also the form
      // JSON.stringify gives it.
      values.push(attempt(() => String((value as { toJSON(): string }).toJSON()), "<<UNREADABLE>>"));
    } else if (above.has(value)) {
      values.push("<<CYCLE>>");
    } else {
      above.add(value);
      for (const [key, member] of Object.entries(value)) {
        const below = path === null ? key : `${path}.${key}`;
        paths.push(below);
        walk(member, below);
      }
      above.delete(value);
    }
  }
  walk(payload, null);
  // JSON.stringify throws on a cycle and returns undefined for a bare undefined or a function.
  // Both cases still end as a string here.
  return { paths, values, json: attempt(() => JSON.stringify(payload) ?? "undefined", "<<UNSERIALISABLE>>") };
}

/** A world has thousands of needles, so each text is passed once and asked at each place which of them begin there. */
interface NeedleIndex {
  needles: ReadonlySet<string>;
  lengthsByStart: ReadonlyMap<string, ReadonlySet<number>>;
}

/**
 * Groups needle lengths by first character: `mira`, `mole` and `moss` become `m` with the single
 * length 4. The first character must exist, so empty needles have to be gone before this.
 */
function indexNeedles(needles: ReadonlySet<string>): NeedleIndex {
  const lengthsByStart = new Map<string, Set<number>>();
  for (const needle of needles) {
    lengthsByStart.set(needle[0]!, (lengthsByStart.get(needle[0]!) ?? new Set<number>()).add(needle.length));
  }
  return { needles, lengthsByStart };
}

/** For each needle that is found, the position of the first text that contains it. */
function findFirstContaining(
  texts: readonly string[],
  { needles, lengthsByStart }: NeedleIndex,
): Map<string, number> {
  const found = new Map<string, number>();
  for (const [position, text] of texts.entries()) {
    // Stops reading as soon as every needle has been found, in this text and in the rest.
    for (let at = 0; at < text.length && found.size < needles.size; at += 1) {
      for (const length of lengthsByStart.get(text[at]!) ?? []) {
        if (at + length > text.length) continue;
        const stretch = text.slice(at, at + length);
        // Texts are read in order, so keeping the first position makes it the earliest text that
        // holds the needle.
        if (needles.has(stretch) && !found.has(stretch)) found.set(stretch, position);
      }
    }
  }
  return found;
}

const AROUND = 40;
const lower = (text: string) => text.toLowerCase();

export function scanForNeedles(payload: unknown, sets: readonly NeedleSet[]): ScanHit[] {
  const { paths, values, json } = flattenPayload(payload);
  // Needles and texts are both lowered, so case never hides a match. Empty needles are dropped
  // because they have no first character to index.
  const index = indexNeedles(new Set(sets.flatMap(({ needles }) => needles.filter(Boolean).map(lower))));
  const places = [
    { foundIn: "path", texts: paths },
    { foundIn: "value", texts: values },
    { foundIn: "json", texts: [json] },
  ] as const;
  const searched = places.map((place) => ({
    ...place,
    found: findFirstContaining(place.texts.map(lower), index),
  }));
  return sets.flatMap(({ label, needles }) =>
    needles.flatMap((needle) => {
      const place = searched.find(({ found }) => found.has(lower(needle)));
      if (!place) return [];
      const text = place.texts[place.found.get(lower(needle))!]!;
      const at = lower(text).indexOf(lower(needle));
      const excerpt =
        place.foundIn === "json" ? text.slice(Math.max(0, at - AROUND), at + needle.length + AROUND) : text;
      return [{ label, needle, foundIn: place.foundIn, excerpt }];
    }),
  );
}

/** For things that share a label: the shortest beginning of their uids that tells them apart. */
export function distinguishingTags(
  items: readonly { uid: string; label: string }[],
  minimumLength: number,
): Map<string, string> {
  const byLabel = new Map<string, string[]>();
  for (const { uid, label } of items) byLabel.set(label, [...(byLabel.get(label) ?? []), uid]);
  const tags = new Map<string, string>();
  for (const uids of byLabel.values()) {
    if (uids.length < 2) continue;
    const longest = Math.max(...uids.map((uid) => uid.length));
    // True once the beginnings of this length are all different.
    const differAt = (length: number) =>
      new Set(uids.map((uid) => uid.slice(0, length))).size === uids.length;
    let length = Math.max(1, minimumLength);
    // With `abcd1`, `abcd2` and a minimum of 4, both begin `abcd`, so the length grows to 5. It
    // stops at the longest uid even if two are identical.
    while (length < longest && !differAt(length)) length += 1;
    for (const uid of uids) tags.set(uid, uid.slice(0, length));
  }
  return tags;
}
