import { useState, type FormEvent, type ReactNode } from "react";

import { confirmDialog } from "../../services/dialogs.tsx";
import type { LoadedEntry } from "../../store/loaded-entry.ts";
import {
  readFactionRoles,
  readFactionTenures,
  type FactionRole,
  type FactionTenure,
} from "../../store/rules/faction-timeline.ts";
import { isPlainRecord } from "../../store/rules/plain-record.ts";
import { isNonEmptyText, listOrNone } from "../../store/rules/stored-values.ts";
import { wikiLinkTarget } from "../../store/rules/wiki-links.ts";
import { useDoverodizStore } from "../../store/world-store.ts";
import { AppDialog } from "../../widgets/app-dialog.tsx";
import { Button } from "../../widgets/button.tsx";
import { IconButton } from "../../widgets/icon-button.tsx";
import { LinkPicker } from "../../widgets/link-picker.tsx";
import { SelectField } from "../../widgets/select-field.tsx";
import { SeverityNotice } from "../../widgets/severity-notice.tsx";
import { TextField } from "../../widgets/text-field.tsx";
import { shownDateValue } from "../../editing/dates/date-text.ts";
import { DateField } from "../../editing/dates/date-field.tsx";
import { HolderName } from "./faction-nodes.tsx";
import {
  addFactionRole,
  addFactionTenure,
  removeFactionRole,
  updateFactionRole,
  updateFactionTenure,
  type FactionOrganisation,
  type OrganisationEditResult,
} from "./organisation-edits.ts";
import { useEntrySave } from "./tree-entries.ts";

const organisationOf = ({ entry }: LoadedEntry): FactionOrganisation => ({
  roles: readFactionRoles(entry),
  tenures: readFactionTenures(entry),
});

const REFUSALS: Readonly<Record<string, string>> = {
  "blank-title": "An office needs a title.",
  "unknown-parent": "The office above it is no longer in this faction.",
  "parent-cycle": "An office cannot report to itself, or to one that reports to it.",
  "role-not-found": "The office is no longer in this faction.",
  "unknown-role": "The office is no longer in this faction.",
  "unknown-character": "The character is no longer in this world.",
  "tenure-not-found": "This record is no longer in this faction.",
};

/** Edits of one faction's offices, each on what the faction says by then. */
export function useOrganisationEdit(factionId: string) {
  const { edit, isBusy, problem } = useEntrySave();
  return {
    isBusy,
    problem,
    change: (next: (organisation: FactionOrganisation) => OrganisationEditResult) =>
      edit("faction", factionId, (row) => {
        const result = next(organisationOf(row));
        if (!result.ok)
          throw new Error(REFUSALS[result.reason] ?? "The offices could not be changed that way.");
        return { ...row, entry: { ...row.entry, ...organisationFields(row, result.next) } };
      }),
  };
}

/** A list that never was there is not written empty, and a row that cannot be read stays in the file. */
function organisationFields({ entry }: LoadedEntry, { roles, tenures }: FactionOrganisation) {
  const unread = listOrNone(entry["roles"]).filter(
    (row) => !isPlainRecord(row) || !isNonEmptyText(row["id"]),
  );
  return {
    ...((roles.length > 0 || "roles" in entry) && { roles: [...roles, ...unread] }),
    ...((tenures.length > 0 || "tenures" in entry) && {
      tenures: [...tenures, ...listOrNone(entry["tenures"]).filter((row) => !isPlainRecord(row))],
    }),
  };
}

export interface OfficeInspectorProps {
  faction: LoadedEntry;
  officeId: string;
  /** Offices of a mixed faction can be looked at, not changed. */
  isEditable: boolean;
  onClose: () => void;
}

export function OfficeInspector({ faction, officeId, isEditable, onClose }: OfficeInspectorProps) {
  const { roles, tenures } = organisationOf(faction);
  const [dialog, setDialog] = useState<"office" | "new-holder" | FactionTenure | null>(null);
  const { change, problem } = useOrganisationEdit(faction.entry.id);
  const office = roles.find(({ id }) => id === officeId);
  if (!office) return null;
  const holders = tenures.filter((tenure) => tenure.role_id === officeId);
  const children = roles.filter((role) => role.parent_role_id === officeId);
  const above = roles.find(({ id }) => id === office.parent_role_id);
  const isHeld = holders.length + children.length > 0;

  const removeHolder = async (tenure: FactionTenure) => {
    const words = { title: "Remove this holder?", okLabel: "Remove", cancelLabel: "Keep", danger: true };
    if (!(await confirmDialog("Its dates and notes go with it.", words))) return;
    await change((organisation) => ({
      ok: true,
      next: { ...organisation, tenures: organisation.tenures.filter(({ id }) => id !== tenure.id) },
    }));
  };
  return (
    <>
      <header className="canvas-inspector__head">
        <p className="hvk-eyebrow">Office</p>
        <IconButton icon="x" label="Close" small onClick={onClose} />
      </header>
      <h2 className="hvk-heading">{office.title || "Untitled office"}</h2>
      {above && <p className="hvk-note">Reports to {above.title}</p>}
      <ul className="tree-kin" aria-label="Holders">
        {holders.map((tenure) => (
          <li key={tenure.id}>
            {isEditable ? (
              <button
                type="button"
                className="hvk-button hvk-button--link"
                onClick={() => setDialog(tenure)}
                data-testid="office-holder"
              >
                <HolderName characterId={wikiLinkTarget(tenure.character)} />
              </button>
            ) : (
              <HolderName characterId={wikiLinkTarget(tenure.character)} />
            )}
            <span className="hvk-note">{yearsOf(tenure)}</span>
            {isEditable && (
              <IconButton
                icon="x"
                small
                label="Remove this holder"
                onClick={() => void removeHolder(tenure)}
              />
            )}
          </li>
        ))}
      </ul>
      {isEditable && (
        <div className="hvk-actions">
          <Button size="small" onClick={() => setDialog("new-holder")} data-testid="office-add-holder">
            Add a holder…
          </Button>
          <Button size="small" look="quiet" onClick={() => setDialog("office")}>
            Edit office…
          </Button>
        </div>
      )}
      {isEditable && !isHeld && (
        <Button
          size="small"
          look="danger"
          onClick={() =>
            void change((organisation) => removeFactionRole(organisation, officeId)).then(
              (ok) => ok && onClose(),
            )
          }
        >
          Remove office
        </Button>
      )}
      {problem && <SeverityNotice severity="danger">{problem}</SeverityNotice>}
      {dialog === "office" && (
        <OfficeDialog faction={faction} office={office} onClose={() => setDialog(null)} />
      )}
      {dialog !== null && dialog !== "office" && (
        <HolderDialog
          faction={faction}
          officeId={officeId}
          tenure={dialog === "new-holder" ? null : dialog}
          onClose={() => setDialog(null)}
        />
      )}
    </>
  );
}

function yearsOf({ start, end }: FactionTenure): string {
  const [from, to] = [start, end].map(shownDateValue);
  return from || to ? `${from} – ${to}` : "";
}

export interface OfficeDialogProps {
  faction: LoadedEntry;
  /** Null for a new one. */
  office: FactionRole | null;
  onClose: () => void;
}

export function OfficeDialog({ faction, office, onClose }: OfficeDialogProps) {
  const { roles } = organisationOf(faction);
  const [title, setTitle] = useState(office?.title ?? "");
  const [parent, setParent] = useState<string | undefined>(office?.parent_role_id);
  const [from, setFrom] = useState<unknown>(office?.active_from);
  const [to, setTo] = useState<unknown>(office?.active_to);
  const { change, isBusy, problem } = useOrganisationEdit(faction.entry.id);
  const patch = {
    title,
    parent_role_id: parent ?? null,
    active_from: from ?? null,
    active_to: to ?? null,
  };
  const save = (event: FormEvent) => {
    event.preventDefault();
    void change((organisation) =>
      office ? updateFactionRole(organisation, office.id, patch) : addFactionRole(organisation, patch),
    ).then((isSaved) => isSaved && onClose());
  };
  return (
    <FormDialog
      title={office ? "Edit office" : "New office"}
      saveLabel={office ? "Save" : "Add office"}
      {...{ isBusy, problem, onClose, save }}
    >
      <TextField
        label="Title"
        value={title}
        onChange={setTitle}
        placeholder="Keeper of the Bell"
        wide
        autoFocus
      />
      <SelectField
        label="Reports to"
        optional
        wide
        value={parent}
        onChange={setParent}
        emptyLabel="Nobody"
        options={roles
          .filter(({ id }) => id !== office?.id)
          .map((role) => ({ value: role.id, label: role.title || "Untitled office" }))}
      />
      <DateField label="Exists from" optional value={from} onChange={setFrom} />
      <DateField label="Until" optional value={to} onChange={setTo} />
    </FormDialog>
  );
}

function HolderDialog(props: {
  faction: LoadedEntry;
  officeId: string;
  tenure: FactionTenure | null;
  onClose: () => void;
}) {
  const { faction, officeId, tenure, onClose } = props;
  const [characterId, setCharacterId] = useState(tenure ? wikiLinkTarget(tenure.character) : null);
  const [start, setStart] = useState<unknown>(tenure?.start);
  const [end, setEnd] = useState<unknown>(tenure?.end);
  const { change, isBusy, problem } = useOrganisationEdit(faction.entry.id);
  const save = (event: FormEvent) => {
    event.preventDefault();
    if (characterId === null) return;
    const dates = { start: start ?? null, end: end ?? null };
    const { entries } = useDoverodizStore.getState();
    void change((organisation) =>
      tenure
        ? updateFactionTenure(organisation, tenure.id, { characterId, ...dates }, entries)
        : addFactionTenure(organisation, { roleId: officeId, characterId, ...dates }, entries),
    ).then((isSaved) => isSaved && onClose());
  };
  return (
    <FormDialog
      title={tenure ? "Edit holder" : "New holder"}
      saveLabel={tenure ? "Save" : "Add holder"}
      isIncomplete={characterId === null}
      {...{ isBusy, problem, onClose, save }}
    >
      <LinkPicker
        label="Character"
        wide
        types={["character"]}
        value={characterId}
        onChange={(entry) => setCharacterId(entry?.id ?? null)}
        data-testid="holder-character"
      />
      <DateField label="Since" optional value={start} onChange={setStart} />
      <DateField label="Until" optional value={end} onChange={setEnd} />
    </FormDialog>
  );
}

function FormDialog(props: {
  title: string;
  saveLabel: string;
  isIncomplete?: boolean;
  isBusy: boolean;
  problem: string | null;
  onClose: () => void;
  save: (event: FormEvent) => void;
  children: ReactNode;
}) {
  const { title, saveLabel, isIncomplete = false, isBusy, problem, onClose, save, children } = props;
  return (
    <AppDialog
      title={title}
      onClose={onClose}
      actions={
        <>
          <Button look="quiet" onClick={onClose}>
            Not now
          </Button>
          <Button
            look="primary"
            type="submit"
            form="organisation-form"
            disabled={isIncomplete}
            busy={isBusy}
            busyLabel="Saving…"
          >
            {saveLabel}
          </Button>
        </>
      }
    >
      <form id="organisation-form" className="hvk-fields" onSubmit={save}>
        {children}
      </form>
      {problem && <SeverityNotice severity="danger">{problem}</SeverityNotice>}
    </AppDialog>
  );
}
