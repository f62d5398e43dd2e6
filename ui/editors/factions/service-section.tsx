/*
 * Lists the offices a character held, grouped by faction, and lets them be added, edited or
 * removed. Visible factions whose tenures may be shown are turned into groups by
 * factionServiceGroups, and a group with a lock reason gets a chip in place of its buttons. Adding
 * and editing share one dialog, while removing asks for confirmation first. All three save through
 * savingOrganisationOf on the faction, not through the character's own form.
 */
import { useMemo, useState } from "react";

import { displayWords } from "../../../common/display-words.ts";
import { isFilledText, messageOf } from "../../../common/unknown-values.ts";
import { AssetRoleThumbnail } from "../../editing/assets/asset-role-thumbnail.tsx";
import { useCalendarMath } from "../../editing/dates/use-calendar-math.ts";
import { GREGORIAN_DEFINITION } from "../../../common/built-in-calendars.ts";
import { useCalendarsStore } from "../../store/calendars-store.ts";
import { textOf } from "../../store/rules/stored-shapes.ts";
import { useEditController } from "../../editing/form/use-edit-controller.ts";
import { LinkToEntry } from "../../editing/read-view/field-value.tsx";
import { alertDialog, confirmDialog } from "../../services/dialogs.tsx";
import type { AnyEntry, LoadedEntry } from "../../store/loaded-entry.ts";
import type { FactionTenure } from "../../store/rules/faction-timeline.ts";
import { fieldVisible } from "../../store/rules/spoilers.ts";
import { useSpoilerThreshold, useVisibleEntriesOfType } from "../../store/use-visible-entries.ts";
import { useEntriesOfType } from "../../store/world-store.ts";
import {
  officeChoices,
  officeTitle,
  periodText,
  useTenurePeriod,
} from "../../views/trees/organisation-dialogs.tsx";
import {
  addTenure,
  changeTenure,
  organisationOf,
  overShown,
  removeTenure,
  savingOrganisationOf,
} from "../../views/trees/organisation-saves.ts";
import { Button } from "../../widgets/button.tsx";
import { Chip } from "../../widgets/chip.tsx";
import { FormDialog } from "../../widgets/form-dialog.tsx";
import { IconButton } from "../../widgets/icon-button.tsx";
import { SelectField } from "../../widgets/select-field.tsx";
import { CheckedPeriod } from "./checked-period.tsx";
import { firstDayIn } from "./role-tree.ts";
import {
  factionServiceGroups,
  selectableServiceFactions,
  type LockReason,
  type ServiceGroup,
  type ServiceRow,
} from "./service-records.ts";

/**
 * Worded to follow another text: "locked: has members, not offices" on a group's chip, or a
 * faction's name with "(has no offices yet)" in the dialog. The Record type demands a wording for
 * each new reason.
 */
const REASONS: Readonly<Record<LockReason | "no-roles", string>> = {
  mixed: "has both members and offices",
  "legacy-only": "has members, not offices",
  "no-roles": "has no offices yet",
};

export const roleLabel = ({ role }: ServiceRow): string =>
  role ? officeTitle(role) : "An office that no longer exists";

/** The service of a character, as far as these factions tell of it. */
export function useServiceGroups(characterId: string, factions: readonly AnyEntry[]): ServiceGroup[] {
  // These are taken without the spoiler filter. They serve only to work out the lock reason and
  // add no rows of their own.
  const characters = useEntriesOfType("character");
  const { calendar } = useCalendarMath();
  // firstDayIn returns a new function on each call, so it is called inside the memo with the
  // calendar as the dependency. With the function itself as a dependency, the groups would be
  // rebuilt on every render.
  return useMemo(
    () => factionServiceGroups(characterId, factions, characters, firstDayIn(calendar)),
    [characterId, factions, characters, calendar],
  );
}

/** Whole, to be edited: what the character itself hides is in its own form, too, but not what a faction does. */
function useOpenFactions(): readonly LoadedEntry[] {
  const factions = useVisibleEntriesOfType("faction");
  const threshold = useSpoilerThreshold();
  // A faction can be visible while its tenures are hidden at the current threshold. It is then
  // dropped as a whole, so not even its name appears as a group.
  return useMemo(
    () => factions.filter(({ entry }) => fieldVisible(entry, "tenures", threshold)),
    [factions, threshold],
  );
}

/**
 * The tenure is the record as it was listed, and saving uses it to say which one to change.
 */
interface Edited {
  factionId: string;
  tenure: FactionTenure;
}

/** Every office that the character held. A record is the faction's, and is saved there at once. */
export function ServiceSection() {
  const { id } = useEditController();
  const groups = useServiceGroups(id, useOpenFactions());
  // Null means closed, "add" opens an empty form, and an object opens the form for that record.
  const [form, setForm] = useState<"add" | Edited | null>(null);
  return (
    <>
      {groups.map((group) => (
        <div key={group.factionId} role="group" aria-label={group.factionName}>
          <div className="editors-line">
            <LinkToEntry id={group.factionId} types={["faction"]} />
            <span className="hvk-note">{displayWords(group.factionType)}</span>
            {group.lockReason && <Chip tone="warn">{`locked: ${REASONS[group.lockReason]}`}</Chip>}
          </div>
          <ul className="editors-lines faction-holders">
            {group.rows.map((row, position) => (
              <li key={position} className="editors-line">
                {isFilledText(row.role?.image_asset) && <AssetRoleThumbnail link={row.role.image_asset} />}
                <b>{roleLabel(row)}</b>
                <CheckedPeriod start={row.tenure.start} end={row.tenure.end} />
                <span className="hvk-note hvk-clip">{textOf(row.tenure.notes)}</span>
                {group.lockReason === null && (
                  <span className="editors-line__end">
                    <IconButton
                      small
                      icon="pencil"
                      label={`Edit the record as ${roleLabel(row)}`}
                      onClick={() => setForm({ factionId: group.factionId, tenure: row.tenure })}
                    />
                    <IconButton
                      small
                      icon="x"
                      label={`Remove the record as ${roleLabel(row)}`}
                      onClick={() => void removeServiceRecord(group, row)}
                    />
                  </span>
                )}
              </li>
            ))}
          </ul>
        </div>
      ))}
      <div className="editors-line">
        <Button size="small" icon="plus" onClick={() => setForm("add")}>
          Add a service record…
        </Button>
        <span className="hvk-note">A record is saved at once, on the faction.</span>
      </div>
      {form && (
        <ServiceRecordDialog
          characterId={id}
          edited={form === "add" ? null : form}
          onClose={() => setForm(null)}
        />
      )}
    </>
  );
}

/**
 * The first values are read from `edited` only on mounting. The section unmounts the dialog on
 * closing, so the next record does not inherit the choices made for the last one.
 */
function ServiceRecordDialog(props: { characterId: string; edited: Edited | null; onClose: () => void }) {
  const { characterId, edited, onClose } = props;
  const factions = useVisibleEntriesOfType("faction");
  const characters = useEntriesOfType("character");
  const choices = useMemo(() => selectableServiceFactions(factions, characters), [factions, characters]);
  const [factionId, setFactionId] = useState(edited?.factionId);
  // This is what was last picked, not yet checked against the chosen faction; `roleId` below is
  // the checked value.
  const [wantedRoleId, setRoleId] = useState(edited?.tenure.role_id);
  const { period, fields } = useTenurePeriod(edited?.tenure ?? null);
  const faction = factions.find(({ entry }) => entry.id === factionId);
  // Before a faction is chosen, an empty object takes its place, so the hook below still runs on
  // every render, as React requires.
  const organisation = organisationOf(faction?.entry ?? {});
  // The initialiser runs once, so this keeps the organisation as it was when the dialog opened,
  // even if the faction changes meanwhile. Only an edit uses it, and there the faction field is
  // disabled, so it belongs to the right faction.
  const [onceKnown] = useState(() => overShown(organisation));
  const offices = officeChoices(organisation.roles);
  // Undefined when the chosen faction lacks the office. After picking "clerk" and switching to a
  // faction without that id, the field is back at "Choose" and saving is refused. If the new
  // faction also has a "clerk", the choice stays.
  const roleId = offices.find(({ value }) => value === wantedRoleId)?.value;

  async function saveServiceRecord(): Promise<void> {
    // Throwing here, or a failed save below, skips `onClose`, so this function does not close the
    // form and the input is not lost through it.
    if (factionId === undefined) throw new Error("Choose the faction this service was given to.");
    // This also stops an edit of a record whose office no longer exists until another office is
    // picked.
    if (roleId === undefined) throw new Error("Choose the role this character held.");
    // The office is part of the change only if it differs. Editing just the dates of a "clerk"
    // record spreads `false`, which adds nothing, and so leaves only the period fields in the
    // change.
    await savingOrganisationOf(factionId)(
      edited
        ? onceKnown(
            changeTenure(edited.tenure, { ...(roleId !== edited.tenure.role_id && { roleId }), ...period }),
          )
        : addTenure({ roleId, characterId, ...period }),
    );
    onClose();
  }
  return (
    <FormDialog
      title={edited ? "Edit service record" : "New service record"}
      actLabel={edited ? "Save record" : "Add record"}
      busyLabel="Saving…"
      onAct={saveServiceRecord}
      onDismiss={onClose}
      testId="service-record"
    >
      <div className="hvk-fields">
        <SelectField
          label="Faction"
          value={factionId}
          disabled={edited !== null}
          emptyLabel="Choose"
          options={choices.map(({ factionId: value, factionName, reason }) => ({
            value,
            label: reason ? `${factionName} (${REASONS[reason]})` : factionName,
            disabled: reason !== null,
          }))}
          onChange={setFactionId}
        />
        <SelectField label="Role" value={roleId} emptyLabel="Choose" options={offices} onChange={setRoleId} />
        {fields}
      </div>
    </FormDialog>
  );
}

/**
 * Takes the group for the faction's id and name, and the row for the exact tenure to take out.
 */
async function removeServiceRecord({ factionId, factionName }: ServiceGroup, row: ServiceRow): Promise<void> {
  // This runs from a click and not during rendering, so it reads the store directly instead of
  // through a hook. Without an active calendar, the period is written in the Gregorian one.
  const calendar = useCalendarsStore.getState().activeCalendar() ?? GREGORIAN_DEFINITION;
  // An empty period text would leave a blank after "Period:" in the question, so it becomes "no
  // dates".
  const period = periodText(row.tenure.start, row.tenure.end, calendar) || "no dates";
  const isSure = await confirmDialog(
    `Remove this service record?\n\nFaction: ${factionName}\nRole: ${roleLabel(row)}\nPeriod: ${period}\n\nOnly this record is removed. The character entry, the faction and the office are untouched.`,
    { title: "Remove faction service", okLabel: "Remove", cancelLabel: "Keep", danger: true },
  );
  // Up to this point nothing has been saved, so declining leaves the faction as it was.
  if (!isSure) return;
  // The click handler discards the promise, so a failed save has to be caught and shown here;
  // nobody further up would report it.
  try {
    await savingOrganisationOf(factionId)(removeTenure(row.tenure));
  } catch (error) {
    await alertDialog(messageOf(error), { title: "Could not remove record", okLabel: "Close" });
  }
}
