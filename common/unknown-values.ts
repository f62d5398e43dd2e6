/** Looks at values whose type nobody vouches for: what a file, a message or a failed call holds. */

/** A mapping of keys to values, as YAML and JSON know it. Lists, dates and bytes are none. */
export function isMapping(value: unknown): value is Record<string, unknown> {
  return (
    typeof value === "object" &&
    value !== null &&
    !Array.isArray(value) &&
    !(value instanceof Date) &&
    !ArrayBuffer.isView(value)
  );
}

export function isText(value: unknown): value is string {
  return typeof value === "string";
}

export function isFiniteNumber(value: unknown): value is number {
  return typeof value === "number" && Number.isFinite(value);
}

/** Text that is not empty. Blanks count: they may be part of an id. */
export function isFilledText(value: unknown): value is string {
  return typeof value === "string" && value !== "";
}

/** Text with something besides blanks in it. */
export function hasText(value: unknown): value is string {
  return typeof value === "string" && value.trim() !== "";
}

export function textOrEmpty(value: unknown): string {
  return isText(value) ? value : "";
}

/** Without the blanks around it; what is no text is an empty one. */
export function trimmedText(value: unknown): string {
  return textOrEmpty(value).trim();
}

export function listOrNone(value: unknown): readonly unknown[] {
  return Array.isArray(value) ? value : [];
}

/** What whoever adds to a list writes back: people also write a single item without a list around it. */
export function itemsOf(value: unknown): readonly unknown[] {
  if (value === undefined || value === null || value === "") return [];
  return Array.isArray(value) ? value : [value];
}

/** The mappings of a list; what else stands in it is left out. */
export function recordsIn(value: unknown): Record<string, unknown>[] {
  return listOrNone(value).filter(isMapping);
}

export function mappingOrEmpty(value: unknown): Record<string, unknown> {
  return isMapping(value) ? value : {};
}

/** These texts of a mapping. What is no text reads as an empty one. */
export function textsOf<Key extends string>(value: unknown, ...keys: Key[]): Record<Key, string> {
  const pairs = keys.map((key) => [key, textOrEmpty(mappingOrEmpty(value)[key])]);
  return Object.fromEntries(pairs) as Record<Key, string>;
}

/** Whether a value is one of the permitted ones. */
export function isOneOf<const Value>(permitted: readonly Value[], value: unknown): value is Value {
  return (permitted as readonly unknown[]).includes(value);
}

/** A value of any kind inside a sentence. */
export function shown(value: unknown): string {
  return typeof value === "string" ? value : (JSON.stringify(value) ?? "undefined");
}

/** What a failure says. Anything can be thrown. */
export function messageOf(error: unknown): string {
  return error instanceof Error ? error.message : String(error);
}

/** The system's word for a failure, such as ENOENT, or else what the failure says. */
export function codeOrMessage(error: unknown): string {
  return (error as { code?: string } | null)?.code ?? messageOf(error);
}

/** A mapping with a text under each of these keys. */
export function hasTexts(value: unknown, ...keys: string[]): value is Record<string, unknown> {
  return isMapping(value) && keys.every((key) => isText(value[key]));
}

export function isTextList(value: unknown): value is string[] {
  return Array.isArray(value) && value.every(isText);
}

/** What a record itself holds under a key. A key may be a stranger's, and a name that every object has. */
export function ownValue<Value>(
  record: Readonly<Record<string, Value>> | undefined,
  key: string,
): Value | undefined {
  return record && Object.hasOwn(record, key) ? record[key] : undefined;
}

/** The value with the function applied to every text in it, at any depth. */
export function mapStringsDeep(value: unknown, change: (text: string) => string): unknown {
  if (typeof value === "string") return change(value);
  if (Array.isArray(value)) return value.map((item) => mapStringsDeep(item, change));
  if (!isMapping(value)) return value;
  return Object.fromEntries(
    Object.entries(value).map(([key, inner]) => [key, mapStringsDeep(inner, change)]),
  );
}
