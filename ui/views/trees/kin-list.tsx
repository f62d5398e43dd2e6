import { useState } from "react";

import { confirmDialog } from "../../services/dialogs.tsx";
import { listOrNone, messageOf } from "../../../common/unknown-values.ts";
import type { LoadedEntry } from "../../store/loaded-entry.ts";
import { OfferedEntries } from "../../editing/form/fields/link-fields.tsx";
import { wikiLink } from "../../store/rules/wiki-links.ts";
import { useWorldStore } from "../../store/world-store.ts";
import { AppDialog } from "../../widgets/app-dialog.tsx";
import { Button } from "../../widgets/button.tsx";
import { IconButton } from "../../widgets/icon-button.tsx";
import { LinkPicker } from "../../widgets/link-picker.tsx";
import { useLinkTargets } from "../../widgets/link-targets.ts";
import { SelectField } from "../../widgets/select-field.tsx";
import { SeverityNotice } from "../../widgets/severity-notice.tsx";
import { KIN_RELATION_OPTIONS, kinEdgeOf, withoutKin, type KinEdge } from "./kin.ts";
import { roleOfOther } from "./kin-words.ts";
import { useEntrySave } from "./tree-entries.ts";

/** The question names the other already. */
const ROLES = KIN_RELATION_OPTIONS.map(({ value, label }) => ({
  value,
  label: label.replace(" (of the other)", ""),
}));
const CHARACTERS = { source_mode: "types" as const, target_types: ["character"] };

/** Records on a character what another one is to it; the save adds the other side. */
function withKin(row: LoadedEntry, personId: string, type: string): LoadedEntry {
  const before = listOrNone(row.entry["relationships"]);
  const added = { person: wikiLink(personId), type };
  const edgeId = kinEdgeOf(row.entry.id, added)?.id;
  if (before.some((record) => kinEdgeOf(row.entry.id, record)?.id === edgeId)) return row;
  const relationships = [...before, added];
  return { ...row, entry: { ...row.entry, relationships } };
}

export interface KinListProps {
  row: LoadedEntry;
  edges: readonly KinEdge[];
  byId: ReadonlyMap<string, LoadedEntry>;
  onGoTo: (id: string) => void;
}

export function KinList({ row, edges, byId, onGoTo }: KinListProps) {
  const { id } = row.entry;
  const targets = useLinkTargets();
  const nameOf = (personId: string) => targets.get(personId)?.name ?? personId;
  const [personId, setPersonId] = useState<string | null>(null);
  const [type, setType] = useState<string | undefined>();
  const { edit, isBusy, problem } = useEntrySave();
  const [removal, setRemoval] = useState<string | null>(null);
  const own = edges.filter(({ source, target }) => source === id || target === id);

  const add = async () => {
    if (personId === null || type === undefined) return;
    if (await edit("character", id, (now) => withKin(now, personId, type))) {
      setPersonId(null);
      setType(undefined);
    }
  };
  const remove = async (edge: KinEdge, other: LoadedEntry | undefined) => {
    const question = `“${other ? nameOf(other.entry.id) : ""}” will no longer be recorded as ${roleOfOther(edge, id)} of “${row.entry.name}”, on either entry.`;
    const words = { title: "Remove this connection?", okLabel: "Remove", cancelLabel: "Keep", danger: true };
    if (!other || !(await confirmDialog(question, words))) return;
    setRemoval(null);
    await removeKin(edge, [row, other]).catch((error: unknown) =>
      setRemoval(`Nothing was saved: ${messageOf(error)}`),
    );
  };

  return (
    <>
      {own.length > 0 && (
        <ul className="tree-kin" aria-label="Connections">
          {own.map((edge) => {
            const otherId = edge.source === id ? edge.target : edge.source;
            return (
              <li key={edge.id}>
                <button type="button" className="hvk-button hvk-button--link" onClick={() => onGoTo(otherId)}>
                  {nameOf(otherId)}
                </button>
                <span className="hvk-note">{roleOfOther(edge, id)}</span>
                <IconButton
                  icon="x"
                  small
                  label={`Remove the connection to ${nameOf(otherId)}`}
                  onClick={() => void remove(edge, byId.get(otherId))}
                />
              </li>
            );
          })}
        </ul>
      )}
      <OfferedEntries field={CHARACTERS} allEntryTypes={CHARACTERS.target_types} onLink={setPersonId}>
        {(choose) => (
          <LinkPicker
            label="Add a connection"
            types={CHARACTERS.target_types}
            excludedIds={[id]}
            value={personId}
            onChange={(entry) => (entry ? choose(entry.id) : setPersonId(null))}
            data-testid="kin-person"
          />
        )}
      </OfferedEntries>
      {personId !== null && (
        <>
          <SelectField
            label={`What is ${nameOf(personId)} to ${nameOf(id)}?`}
            value={type}
            onChange={setType}
            options={ROLES}
            emptyLabel="Choose"
            data-testid="kin-type"
          />
          <div className="hvk-actions">
            <Button
              size="small"
              disabled={type === undefined}
              busy={isBusy}
              busyLabel="Saving…"
              onClick={() => void add()}
              data-testid="kin-add"
            >
              Add
            </Button>
          </div>
        </>
      )}
      {(problem ?? removal) && <SeverityNotice severity="danger">{problem ?? removal}</SeverityNotice>}
    </>
  );
}

/** Both characters record a connection, so both forget it, in one save. */
async function removeKin(edge: KinEdge, rows: readonly [LoadedEntry, LoadedEntry]): Promise<void> {
  await useWorldStore
    .getState()
    .bulkUpdateEntries(
      rows,
      (entry) => withoutKin(entry, edge),
      `Removed the connection of ${edge.source} and ${edge.target}`,
    );
}

/** Asks what two characters are to each other, once a line was drawn between them. */
export function NewKinDialog(props: {
  from: LoadedEntry | undefined;
  to: LoadedEntry | undefined;
  onClose: () => void;
}) {
  const { from, to, onClose } = props;
  const [type, setType] = useState<string>("parent");
  const { edit, isBusy, problem } = useEntrySave();
  if (!from || !to) return null;
  const connect = async () => {
    if (await edit("character", to.entry.id, (now) => withKin(now, from.entry.id, type))) onClose();
  };
  return (
    <AppDialog
      title={`${from.entry.name} and ${to.entry.name}`}
      onClose={onClose}
      actions={
        <>
          <Button look="quiet" onClick={onClose}>
            Not now
          </Button>
          <Button look="primary" busy={isBusy} busyLabel="Saving…" onClick={() => void connect()}>
            Connect
          </Button>
        </>
      }
    >
      <SelectField
        label={`What is ${from.entry.name} to ${to.entry.name}?`}
        value={type}
        onChange={(value) => setType(value ?? "parent")}
        options={ROLES}
        allowEmpty={false}
      />
      {problem && <SeverityNotice severity="danger">{problem}</SeverityNotice>}
    </AppDialog>
  );
}
