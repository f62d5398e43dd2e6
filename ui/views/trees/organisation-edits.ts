/** Changes to a faction's offices and holders. Each answers the next organisation, or why there is none. */
import { mintRoleId, mintTenureId } from "../../../common/organisation-ids.ts";
import { findEntryById } from "../../store/entry-index.ts";
import type { LoadedEntry } from "../../store/loaded-entry.ts";
import { type FactionRole, type FactionTenure } from "../../store/rules/faction-timeline.ts";
import { wikiLink } from "../../store/rules/wiki-links.ts";

/**
 * Edits never write into these lists. A list that an edit does not touch is handed on as the same
 * array, and the saving side relies on that identity to leave its key in the front matter alone.
 */
export interface FactionOrganisation {
  roles: readonly FactionRole[];
  tenures: readonly FactionTenure[];
}

export type OrganisationRefusal =
  | "blank-title"
  | "non-finite-order"
  | "role-not-found"
  | "unknown-parent"
  | "parent-cycle"
  | "unknown-role"
  | "unknown-character"
  | "tenure-not-found";

/**
 * `record` is the row as written by an add or update, `roleId` the office that was removed. Only
 * "referenced" carries ids, so that a caller can tell which tenures and offices stand in the way.
 */
export type OrganisationEditResult =
  | { ok: true; next: FactionOrganisation; record?: FactionRole | FactionTenure; roleId?: string }
  | { ok: false; reason: OrganisationRefusal }
  | { ok: false; reason: "referenced"; tenureIds: string[]; childRoleIds: string[] };

/** A field that is left out keeps its value; null clears it. */
export interface RolePatch {
  title?: string;
  parent_role_id?: string | null;
  order?: number | null;
  description?: string | null;
  image_asset?: unknown;
  active_from?: unknown;
  active_to?: unknown;
}

/**
 * The two ids are translated before they are stored, as `role_id` and as a wiki link in
 * `character`. The other fields go into the row under their own names.
 */
export interface TenurePatch {
  roleId?: string;
  characterId?: string;
  start?: unknown;
  end?: unknown;
  notes?: string | null;
}

const refused = (reason: OrganisationRefusal): OrganisationEditResult => ({ ok: false, reason });

export function addFactionRole(
  organisation: FactionOrganisation,
  role: RolePatch & { title: string },
): OrganisationEditResult {
  const id = mintRoleId(organisation.roles.map((known) => known.id));
  // The empty title is a placeholder: the row joins the list first, so that adding and updating
  // share the checks and the replacement in `writeRole`. It cannot remain, since a title is
  // required here and a blank one is refused.
  const record = { id, title: "" };
  return writeRole({ ...organisation, roles: [...organisation.roles, record] }, record, role);
}

export function updateFactionRole(
  organisation: FactionOrganisation,
  roleId: string,
  patch: RolePatch,
): OrganisationEditResult {
  const role = organisation.roles.find(({ id }) => id === roleId);
  return role ? writeRole(organisation, role, patch) : refused("role-not-found");
}

/**
 * `role` must be the very object in `organisation.roles`, not a copy. It is placed by identity,
 * and for a copy `indexOf` gives -1, which `with` counts from the end, so the last office would be
 * overwritten.
 */
function writeRole(
  organisation: FactionOrganisation,
  role: FactionRole,
  patch: RolePatch,
): OrganisationEditResult {
  // Undefined means that the title is not being changed, while "  " trims to "" and is refused. "
  // Mistress " is stored as "Mistress".
  const title = patch.title?.trim();
  if (title === "") return refused("blank-title");
  if (typeof patch.order === "number" && !Number.isFinite(patch.order)) return refused("non-finite-order");
  // Null and "" both mean no office above, so there is nothing to look up.
  const problem = patch.parent_role_id && parentProblem(organisation, role.id, patch.parent_role_id);
  if (problem) return refused(problem);
  const record = patched(role, { ...patch, ...(title !== undefined && { title }) });
  // The first of an id is the one that counts everywhere.
  const roles = organisation.roles.with(organisation.roles.indexOf(role), record);
  return { ok: true, next: { ...organisation, roles }, record };
}

/**
 * Walks upwards from the proposed parent until the chain ends or meets an office already passed.
 * With Clerk under Master, putting Master under Clerk passes Master, then Clerk, then reaches
 * Master again: a cycle. A loop that already exists further up is answered the same way, which
 * also keeps the walk finite.
 */
function parentProblem(
  { roles }: FactionOrganisation,
  roleId: string,
  parentId: string,
): OrganisationRefusal | null {
  const passed = new Set([roleId]);
  for (let above: string | undefined = parentId; above !== undefined && above !== "";) {
    if (passed.has(above)) return "parent-cycle";
    passed.add(above);
    const role = roles.find(({ id }) => id === above);
    // Only the chosen parent has to exist. A broken link higher up merely ends the walk.
    if (!role && above === parentId) return "unknown-parent";
    above = role?.parent_role_id;
  }
  return null;
}

export function removeFactionRole(organisation: FactionOrganisation, roleId: string): OrganisationEditResult {
  const { roles, tenures } = organisation;
  const place = roles.findIndex(({ id }) => id === roleId);
  if (place < 0) return refused("role-not-found");
  // References are matched by id alone, so one tenure blocks removal of each office that shares
  // its id.
  const tenureIds = tenures.filter((tenure) => tenure.role_id === roleId).map(({ id }) => id);
  const childRoleIds = roles.filter((role) => role.parent_role_id === roleId).map(({ id }) => id);
  if (tenureIds.length + childRoleIds.length > 0) {
    return { ok: false, reason: "referenced", tenureIds, childRoleIds };
  }
  return { ok: true, next: { tenures, roles: roles.toSpliced(place, 1) }, roleId };
}

export function addFactionTenure(
  organisation: FactionOrganisation,
  tenure: TenurePatch & { roleId: string; characterId: string },
  entries: readonly LoadedEntry[],
): OrganisationEditResult {
  const id = mintTenureId(organisation.tenures.map((known) => known.id));
  // Both blanks are overwritten in `writeTenure`, because the parameter type demands a role and a
  // character.
  const record = { id, role_id: "", character: "" };
  return writeTenure(
    { ...organisation, tenures: [...organisation.tenures, record] },
    record,
    tenure,
    entries,
  );
}

export function updateFactionTenure(
  organisation: FactionOrganisation,
  tenureId: string,
  patch: TenurePatch,
  entries: readonly LoadedEntry[],
): OrganisationEditResult {
  const tenure = organisation.tenures.find(({ id }) => id === tenureId);
  return tenure ? writeTenure(organisation, tenure, patch, entries) : refused("tenure-not-found");
}

function writeTenure(
  organisation: FactionOrganisation,
  tenure: FactionTenure,
  { roleId, characterId, ...patch }: TenurePatch,
  entries: readonly LoadedEntry[],
): OrganisationEditResult {
  if (roleId !== undefined && !organisation.roles.some(({ id }) => id === roleId))
    return refused("unknown-role");
  if (characterId !== undefined && !findEntryById(entries, characterId, "character")) {
    return refused("unknown-character");
  }
  const record = patched(tenure, {
    ...(roleId !== undefined && { role_id: roleId }),
    ...(characterId !== undefined && { character: wikiLink(characterId) }),
    ...patch,
  });
  // Found by identity, as in `writeRole`, so the row passed in has to come from this list.
  const tenures = organisation.tenures.with(organisation.tenures.indexOf(tenure), record);
  return { ok: true, next: { ...organisation, tenures }, record };
}

/**
 * One order serves offices and tenures alike; names that a row does not have drop out in
 * `patched`.
 */
const FIELD_ORDER =
  "id title parent_role_id order description image_asset active_from active_to role_id character start end notes".split(
    " ",
  );

/** In the usual order; what another program wrote beside our own fields stays, behind them. */
function patched<Row extends object>(row: Row, patch: object): Row {
  // A key present in the patch with the value undefined also overwrites, and is then dropped like
  // null. To keep a value, leave its key out.
  const merged = { ...row, ...patch } as Record<string, unknown>;
  const keys = new Set([...FIELD_ORDER, ...Object.keys(merged)]);
  // Tests for null and undefined rather than for falsy values, so an order of 0 and an empty text
  // survive.
  const kept = [...keys].filter((key) => merged[key] !== undefined && merged[key] !== null);
  return Object.fromEntries(kept.map((key) => [key, merged[key]])) as Row;
}
