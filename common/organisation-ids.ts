// The ids of the offices of a faction and of their tenures. They mean nothing, so a renamed or reordered office keeps its own.

import { mintHexId } from "./new-ids.ts";

export function mintRoleId(idsInUse: Iterable<string>): string {
  return mintOrganisationId("role", idsInUse);
}

export function mintTenureId(idsInUse: Iterable<string>): string {
  return mintOrganisationId("tenure", idsInUse);
}

function mintOrganisationId(prefix: "role" | "tenure", idsInUse: Iterable<string>): string {
  const id = mintHexId(`${prefix}_`, new Set(idsInUse));
  if (id === null) throw new Error(`mintOrganisationId: exhausted candidates for "${prefix}"`);
  return id;
}

export function isWellFormedRoleId(value: unknown): value is string {
  return typeof value === "string" && /^role_[0-9a-f]{6,32}$/.test(value);
}

export function isWellFormedTenureId(value: unknown): value is string {
  return typeof value === "string" && /^tenure_[0-9a-f]{6,32}$/.test(value);
}
