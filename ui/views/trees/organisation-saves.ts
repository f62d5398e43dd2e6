/** From an edit of a faction's offices to its front matter. */
import { dequal } from "dequal";

import { mintTenureId } from "../../../common/organisation-ids.ts";
import type { FrontMatter } from "../../../common/entries.ts";
import { isFilledText, isMapping, listOrNone } from "../../../common/unknown-values.ts";
import { isBlank } from "../../store/rules/stored-shapes.ts";
import {
  readFactionRoles,
  readFactionTenures,
  type FactionTenure,
} from "../../store/rules/faction-timeline.ts";
import { isSame, saveOnNewest } from "../../store/newest-rows.ts";
import { changedElsewhere } from "../../store/world-saves.ts";
import { useWorldStore } from "../../store/world-store.ts";
import {
  addFactionTenure,
  updateFactionTenure,
  type FactionOrganisation,
  type OrganisationEditResult,
  type OrganisationRefusal,
  type TenurePatch,
} from "./organisation-edits.ts";

export type OrganisationEdit = (organisation: FactionOrganisation) => OrganisationEditResult;
/** Saves an edit, or puts it into a draft. A refusal is thrown as a sentence. */
export type ChangeOrganisation = (edit: OrganisationEdit) => Promise<void> | void;

export const organisationOf = (faction: FrontMatter): FactionOrganisation => ({
  roles: readFactionRoles(faction),
  tenures: readFactionTenures(faction),
});

const REFUSALS: Readonly<Record<OrganisationRefusal | "referenced", string>> = {
  "blank-title": "An office needs a title.",
  "non-finite-order": "An office’s place in the order must be a number.",
  "unknown-parent": "The office above it is no longer in this faction.",
  "parent-cycle": "An office cannot report to itself, or to one that reports to it.",
  "role-not-found": "The office is no longer in this faction.",
  "unknown-role": "The office is no longer in this faction.",
  "unknown-character": "The character is no longer in this world.",
  "tenure-not-found": "This record is no longer in this faction.",
  referenced: "The office still has holders, or offices below it.",
};

/**
 * The `roles` and `tenures` after an edit, as far as it changed them. Rows that it did not touch, and rows that cannot
 * be read, stay as the file has them.
 */
export function editedOrganisation(faction: FrontMatter, edit: OrganisationEdit): FrontMatter {
  const before = organisationOf(faction);
  const result = edit(before);
  if (!result.ok) throw new Error(REFUSALS[result.reason]);
  const list = (key: keyof FactionOrganisation, isRead: (row: unknown) => boolean) => {
    const next = result.next[key];
    if (next === before[key]) return {};
    if (!isBlank(faction[key]) && !Array.isArray(faction[key])) {
      throw new Error(`The faction’s file holds “${key}” in a form that Tavro cannot add to.`);
    }
    const stored = listOrNone(faction[key]);
    const read = stored.filter(isRead);
    const storedOf = new Map<unknown, unknown>(before[key].map((row, position) => [row, read[position]]));
    return {
      [key]: [...next.map((row) => storedOf.get(row) ?? row), ...stored.filter((row) => !isRead(row))],
    };
  };
  return {
    ...list("roles", (row) => isMapping(row) && isFilledText(row["id"])),
    ...list("tenures", isMapping),
  };
}

/** Saves each edit at once, on what the faction says by then; not over offices or holders that were just changed elsewhere. */
export function savingOrganisationOf(factionId: string): (edit: OrganisationEdit) => Promise<void> {
  return (edit) => {
    let shown: FactionOrganisation | undefined;
    return saveOnNewest(async () => {
      const world = useWorldStore.getState();
      const row = world.getEntryById(factionId, "faction");
      if (!row) throw new Error("The faction is no longer in this world.");
      const newest = organisationOf(row.entry);
      shown ??= newest;
      const entry = { ...row.entry, ...editedOrganisation(row.entry, edit) };
      if (!isSame(newest, shown)) throw new Error(changedElsewhere("This organisation"));
      await world.updateEntry({ ...row, entry });
    });
  };
}

/** For a form that began with `organisation`: over what was changed elsewhere since, its edits land only when asked for again. */
export function overShown(organisation: FactionOrganisation): (edit: OrganisationEdit) => OrganisationEdit {
  let shown = organisation;
  return (edit) => (current) => {
    const isAsShown = isSame(current, shown);
    shown = current;
    if (!isAsShown) throw new Error(changedElsewhere("This organisation"));
    return edit(current);
  };
}

/** Records written by hand may have no id, or that of another; so one is found by all that it says first. */
function positionOf({ tenures }: FactionOrganisation, tenure: FactionTenure): number {
  const same = tenures.findIndex((other) => dequal(other, tenure));
  return same >= 0 || tenure.id === "" ? same : tenures.findIndex(({ id }) => id === tenure.id);
}

export function changeTenure(tenure: FactionTenure, patch: TenurePatch): OrganisationEdit {
  return (organisation) => {
    const position = positionOf(organisation, tenure);
    const found = organisation.tenures[position];
    if (!found) return { ok: false, reason: "tenure-not-found" };
    const ids = organisation.tenures.map(({ id }) => id);
    const id = found.id !== "" && ids.indexOf(found.id) === position ? found.id : mintTenureId(ids);
    const tenures = organisation.tenures.with(position, { ...found, id });
    return updateFactionTenure({ ...organisation, tenures }, id, patch, useWorldStore.getState().entries);
  };
}

export function addTenure(tenure: TenurePatch & { roleId: string; characterId: string }): OrganisationEdit {
  return (organisation) => addFactionTenure(organisation, tenure, useWorldStore.getState().entries);
}

export function removeTenure(tenure: FactionTenure): OrganisationEdit {
  return (organisation) => {
    const position = positionOf(organisation, tenure);
    if (position < 0) return { ok: false, reason: "tenure-not-found" };
    return { ok: true, next: { ...organisation, tenures: organisation.tenures.toSpliced(position, 1) } };
  };
}
