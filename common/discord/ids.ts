/** The shapes of the identifiers that pass between Tavro and Discord. */

/** Discord's id of a user or a lobby. It is always text: a number could not hold its 64 bits. */
export function isSnowflake(value: unknown): value is string {
  return typeof value === "string" && /^[0-9]{1,20}$/.test(value);
}

/** In either case. */
export function isUuid(value: unknown): value is string {
  return typeof value === "string" && /^[0-9a-f]{8}(?:-[0-9a-f]{4}){3}-[0-9a-f]{12}$/i.test(value);
}
