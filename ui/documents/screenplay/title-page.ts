/** The `Key: value` lines at the top of a screenplay. */

export interface TitlePageField {
  key: string;
  value: string;
}

/** In the order in which they are written. */
export const TITLE_PAGE_KEYS = [
  "Title",
  "Credit",
  "Author",
  "Source",
  "Draft date",
  "Contact",
  "Copyright",
] as const;
export type TitlePageKey = (typeof TITLE_PAGE_KEYS)[number];

const KEY_LINE = /^(\p{L}[\p{L} ]*):(.*)$/su;

function sameKey(one: string, other: string): boolean {
  const plain = (key: string) => key.toLowerCase().replace(/^authors$/, "author");
  return plain(one) === plain(other);
}

function placeOf(key: string): number {
  const place = TITLE_PAGE_KEYS.findIndex((known) => sameKey(known, key));
  return place < 0 ? TITLE_PAGE_KEYS.length : place;
}

/** A key in capitals must be a known one, or "FADE IN:" would open a title page. */
export function beginsTitlePage(firstLine: string): boolean {
  const key = KEY_LINE.exec(firstLine)?.[1]?.trimEnd();
  return key !== undefined && (/\p{Ll}/u.test(key) || placeOf(key) < TITLE_PAGE_KEYS.length);
}

export function titlePageFields(titlePage: string | null): TitlePageField[] {
  const fields: TitlePageField[] = [];
  for (const line of titlePage?.split(/\r\n?|\n/) ?? []) {
    const [, key, rest] = KEY_LINE.exec(line) ?? [];
    const last = fields.at(-1);
    const more = line.trim();
    if (key !== undefined) fields.push({ key: key.trimEnd(), value: rest!.trim() });
    else if (last && more !== "") last.value = last.value === "" ? more : `${last.value}\n${more}`;
  }
  return fields;
}

/** The value of the first field with the key; empty when there is none. */
export function titleValue(fields: readonly TitlePageField[], key: TitlePageKey): string {
  return fields.find((field) => sameKey(field.key, key))?.value ?? "";
}

export function withTitleValues(
  fields: readonly TitlePageField[],
  values: ReadonlyMap<string, string>,
): TitlePageField[] {
  const changed = fields.map((field) => ({ ...field }));
  for (const [key, value] of values) {
    const field = changed.find((other) => sameKey(other.key, key));
    if (field) field.value = value;
    else changed.push({ key, value });
  }
  return changed.toSorted((one, other) => placeOf(one.key) - placeOf(other.key));
}

export function writeTitlePage(fields: readonly TitlePageField[]): string {
  return fields
    .map(({ key, value }) => {
      // An empty line would end the title page, and the rest would read as the first scene.
      const lines = value
        .split(/[\r\n]/)
        .map((line) => line.trim())
        .filter((line) => line !== "");
      return lines.length === 1 ? `${key}: ${lines[0]}` : [`${key}:`, ...lines].join("\n    ");
    })
    .join("\n");
}
