/** The forms for an office and for one who holds it, in the tree and in the faction's editor. */
import { useState } from "react";

import { ImageAssetField } from "../../editing/assets/image-asset-field.tsx";
import { DateField } from "../../editing/dates/date-field.tsx";
import type { CalendarDefinition } from "../../../common/calendars.ts";
import { dateWords } from "../../editing/dates/date-text.ts";
import { useCalendarMath } from "../../editing/dates/use-calendar-math.ts";
import { OfferedEntries } from "../../editing/form/fields/link-fields.tsx";
import { StoredText } from "../../editing/form/fields/kept-value.tsx";
import { NumberField } from "../../editing/form/fields/number-field.tsx";
import { compareRoles, type FactionRole, type FactionTenure } from "../../store/rules/faction-timeline.ts";
import { wikiLinkTarget } from "../../store/rules/wiki-links.ts";
import { FormDialog } from "../../widgets/form-dialog.tsx";
import { LinkPicker } from "../../widgets/link-picker.tsx";
import { SelectField } from "../../widgets/select-field.tsx";
import { TextAreaField } from "../../widgets/text-area-field.tsx";
import { TextField } from "../../widgets/text-field.tsx";
import {
  addFactionRole,
  updateFactionRole,
  type FactionOrganisation,
  type RolePatch,
  type TenurePatch,
} from "./organisation-edits.ts";
import { addTenure, changeTenure, overShown, type ChangeOrganisation } from "./organisation-saves.ts";

/**
 * The organisation is what the form draws from. The save goes through change, which is given a
 * function to apply to the organisation of that moment and not a finished copy of this one.
 */
interface OrganisationDialogProps {
  organisation: FactionOrganisation;
  change: ChangeOrganisation;
  onClose: () => void;
}

/**
 * Blank titles count as missing: "  " gives "Untitled office", and " Captain " loses its outer
 * spaces.
 */
export const officeTitle = ({ title }: Pick<FactionRole, "title">): string =>
  title.trim() || "Untitled office";

/** The first office of each id, in the order in which they are listed everywhere. */
export function officeChoices(roles: readonly FactionRole[]): { value: string; label: string }[] {
  // find returns the first role with an id, so a later one with the same id is not that object and
  // drops out. This happens before sorting, so the stored order decides which one stays. Sorting
  // makes a new list and leaves the given roles alone.
  return roles
    .filter((role) => roles.find(({ id }) => id === role.id) === role)
    .toSorted(compareRoles)
    .map((role) => ({ value: role.id, label: officeTitle(role) }));
}

/** `office` is null for a new one, which may begin under another. */
export function OfficeDialog(
  props: OrganisationDialogProps & { office: FactionRole | null; under?: string },
) {
  const { organisation, office, change, onClose } = props;
  // An office cannot report to itself, so it is left out of its own choices. A new office has no
  // id and leaves out nothing.
  const above = officeChoices(organisation.roles).filter(({ value }) => value !== office?.id);
  const parent = office?.parent_role_id ?? props.under;
  // The parent is in the patch from the start, unlike the other fields. If it is no longer among
  // the choices it begins as null, so the form shows "Nobody" and saving writes just that, even
  // when nothing was touched.
  const [patch, setPatch] = useState<RolePatch>({
    parent_role_id: above.some(({ value }) => value === parent) ? (parent ?? null) : null,
  });
  // Bound to the organisation as it was when the form opened; later renders with a newer one do
  // not replace it. The arrow is needed because overShown returns a function, which useState would
  // otherwise call as its own initialiser.
  const [onceKnown] = useState(() => overShown(organisation));
  // The patch lies over the stored office, and a null in it hides the stored value, so a cleared
  // field looks empty before it is saved.
  const now = { ...office, ...patch };
  const title = now.title ?? "";
  // A missing key means untouched and null means cleared, so undefined from a field is turned into
  // null. Empty text passes through unchanged, which is why the description turns it into null
  // itself.
  const set = (key: keyof RolePatch) => (value: unknown) => setPatch({ ...patch, [key]: value ?? null });
  return (
    <FormDialog
      title={office ? "Edit office" : "New office"}
      actLabel={office ? "Change office" : "Add office"}
      busyLabel="Saving…"
      failure="Nothing was changed."
      onAct={async () => {
        // An existing office sends just its patch, so untouched fields are not written from this
        // form's older copy. A new one also gets its title, as the patch has none until something
        // is typed.
        await change(
          office
            ? onceKnown((current) => updateFactionRole(current, office.id, patch))
            : (current) => addFactionRole(current, { ...patch, title }),
        );
        // Reached when the change went through. If it rejects, the form stays open with what was
        // typed.
        onClose();
      }}
      onDismiss={onClose}
      wide
      testId="office"
    >
      <div className="hvk-fields">
        <TextField
          label="Title"
          value={title}
          onChange={set("title")}
          placeholder="Keeper of the Bell"
          wide
          autoFocus
        />
        <SelectField
          label="Reports to"
          optional
          value={now.parent_role_id}
          onChange={set("parent_role_id")}
          emptyLabel="Nobody"
          options={above}
        />
        <StoredText label="Place among its equals" value={now.order} onClear={() => set("order")(null)}>
          {(order) => (
            <NumberField
              label="Place among its equals"
              optional
              placeholder="1 comes first"
              field={{}}
              value={order}
              onChange={set("order")}
            />
          )}
        </StoredText>
        <DateField label="Exists from" optional value={now.active_from} onChange={set("active_from")} />
        <DateField label="Until" optional value={now.active_to} onChange={set("active_to")} />
        <StoredText label="What it does" value={now.description} onClear={() => set("description")(null)}>
          {(description) => (
            <TextAreaField
              label="What it does"
              optional
              rows={3}
              wide={false}
              value={description}
              onChange={(text) => set("description")(text || null)}
            />
          )}
        </StoredText>
        <StoredText label="Emblem" value={now.image_asset} onClear={() => set("image_asset")(null)}>
          {(emblem) => (
            <ImageAssetField label="Emblem" optional value={emblem} onChange={set("image_asset")} />
          )}
        </StoredText>
      </div>
    </FormDialog>
  );
}

/**
 * Kept outside the component, so the picker and the offered entries get the same object on each
 * render.
 */
const HOLDERS = { source_mode: "types" as const, target_types: ["character"] };

/** `tenure` is null for a new one. */
export function HolderDialog(
  props: OrganisationDialogProps & { officeId: string; tenure: FactionTenure | null },
) {
  const { organisation, tenure, change, onClose } = props;
  const offices = officeChoices(organisation.roles);
  // Undefined when the office is no longer among the choices. The form then cannot be sent until
  // another one is chosen.
  const [roleId, setRoleId] = useState(offices.find(({ value }) => value === props.officeId)?.value);
  // Null for a new holder. It is kept beside the state so that the save can tell a newly picked
  // character from the stored one.
  const heldBy = tenure && wikiLinkTarget(tenure.character);
  const [characterId, setCharacterId] = useState(heldBy);
  const { period, fields } = useTenurePeriod(tenure);
  const [onceKnown] = useState(() => overShown(organisation));
  return (
    <FormDialog
      title={tenure ? "Edit holder" : "New holder"}
      actLabel={tenure ? "Change holder" : "Add holder"}
      busyLabel="Saving…"
      failure="Nothing was changed."
      canAct={characterId !== null && roleId !== undefined}
      onAct={async () => {
        // The button is already off in these cases; the check also narrows both types for the
        // calls below.
        if (characterId === null || roleId === undefined) return;
        // The office and the character go along just when they differ from the stored ones, since
        // spreading false adds nothing. Changing the end alone sends a patch with end as its
        // single key, and the link to the character stays as it was written.
        await change(
          tenure
            ? // The dates of a holder whose entry has gone can still be mended.
              onceKnown(
                changeTenure(tenure, {
                  ...(roleId !== tenure.role_id && { roleId }),
                  ...(characterId !== heldBy && { characterId }),
                  ...period,
                }),
              )
            : addTenure({ roleId, characterId, ...period }),
        );
        onClose();
      }}
      onDismiss={onClose}
      testId="holder"
    >
      <div className="hvk-fields">
        <OfferedEntries field={HOLDERS} allEntryTypes={HOLDERS.target_types} onLink={setCharacterId}>
          {(choose) => (
            <LinkPicker
              label="Character"
              types={HOLDERS.target_types}
              value={characterId}
              onChange={(entry) => (entry ? choose(entry.id) : setCharacterId(null))}
              data-testid="holder-character"
            />
          )}
        </OfferedEntries>
        <SelectField
          label="Office"
          value={roleId}
          onChange={setRoleId}
          emptyLabel="Choose"
          options={offices}
        />
        {fields}
      </div>
    </FormDialog>
  );
}

type TenurePeriod = Pick<TenurePatch, "start" | "end" | "notes">;

/** The dates and notes of a tenure: their fields, and what was changed in them. An emptied one clears its key. */
export function useTenurePeriod(tenure: FactionTenure | null) {
  // Starts empty and collects just the touched keys, so it can be spread into a patch as it is.
  // The stored values are used for display.
  const [period, setPeriod] = useState<TenurePeriod>({});
  const now = { ...tenure, ...period };
  // Both undefined and empty text become null. A note typed and then emptied leaves notes as null
  // in the patch, which differs from a key that was not touched.
  const set = (key: keyof TenurePeriod) => (text: string | undefined) =>
    setPeriod({ ...period, [key]: text || null });
  // Handed back as an element and not as a component of its own, so the state lives in the form
  // that calls the hook and can be read there on saving.
  const fields = (
    <>
      <DateField label="Since" optional value={now.start} onChange={set("start")} />
      <DateField label="Until" optional value={now.end} onChange={set("end")} />
      <StoredText label="Notes" value={now.notes} onClear={() => set("notes")("")}>
        {(notes) => <TextField label="Notes" optional wide value={notes} onChange={set("notes")} />}
      </StoredText>
    </>
  );
  return { period, fields };
}

/** When an office existed, or was held; empty without dates. */
export function periodText(start: unknown, end: unknown, calendar: CalendarDefinition): string {
  // Both values may be of any kind, as they come straight from the entry. The words decide the
  // form: two give a range, one gives "since" or "until", and none gives empty text.
  const [from, to] = [start, end].map((date) => dateWords(date, calendar));
  if (from && to) return `${from} – ${to}`;
  return from ? `since ${from}` : to ? `until ${to}` : "";
}

/**
 * A component because the calendar comes from a hook, which lets a list show a period in each of
 * its rows.
 */
export function Period({ start, end }: { start: unknown; end: unknown }) {
  return periodText(start, end, useCalendarMath().calendar);
}
