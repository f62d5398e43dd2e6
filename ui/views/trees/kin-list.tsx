/*
 * Lists a character's connections and lets a person add or remove them; a dialog adds one between
 * two given characters. Both ways of adding ask what one is to the other and write the answer on
 * the character at the end of the question, through the entry save. In the list, a choice not yet
 * saved lives beside the form, if there is one around, or is kept per character. Removal goes
 * another way: after a confirmation it changes both characters itself.
 */
import { useEffect, useLayoutEffect, useRef, useState } from "react";

import { withReason } from "../../../common/display-words.ts";
import { confirmDialog } from "../../services/dialogs.tsx";
import { itemsOf } from "../../../common/unknown-values.ts";
import type { LoadedEntry } from "../../store/loaded-entry.ts";
import { TextAsWritten } from "../../entries/entry-body.tsx";
import type { ChoiceBeside } from "../../editing/form/edit-controller.ts";
import { useFormAround } from "../../editing/form/use-edit-controller.ts";
import { OfferedEntries } from "../../editing/form/fields/link-fields.tsx";
import { keptState } from "../../store/kept-state.ts";
import { CUSTOM_CONNECTION_TYPE } from "../../store/rules/connection-types.ts";
import { withHiddenUnnamed } from "../../store/rules/visible-entries.ts";
import { useTypedText } from "../../store/typed-text.ts";
import { useReader } from "../../store/use-visible-entries.ts";
import { wikiLink } from "../../store/rules/wiki-links.ts";
import { changeNewest } from "../../store/newest-rows.ts";
import { AppDialog } from "../../widgets/app-dialog.tsx";
import { Button } from "../../widgets/button.tsx";
import { IconButton } from "../../widgets/icon-button.tsx";
import { LinkPicker } from "../../widgets/link-picker.tsx";
import { useLinkTargets } from "../../widgets/link-targets.ts";
import { SelectField } from "../../widgets/select-field.tsx";
import { SeverityNotice } from "../../widgets/severity-notice.tsx";
import { TextField } from "../../widgets/text-field.tsx";
import { KIN_RELATION_OPTIONS, kinEdgeOf, withoutKin, type KinEdge } from "./kin.ts";
import { roleOfOther } from "./kin-words.ts";
import { useEntrySave } from "./tree-entries.ts";

/** The question names the other already. */
const ROLES = [
  ...KIN_RELATION_OPTIONS.map(({ value, label }) => ({ value, label: label.replace(" (of the other)", "") })),
  { value: CUSTOM_CONNECTION_TYPE.id, label: CUSTOM_CONNECTION_TYPE.label },
];

interface Kind {
  type: string;
  /** The person's own words for a custom one. */
  label: string;
}

const NOT_CHOSEN: Kind = { type: "", label: "" };

/** A custom one without words would say nothing. */
const isNamed = ({ type, label }: Kind): boolean =>
  type !== "" && (type !== CUSTOM_CONNECTION_TYPE.id || label.trim() !== "");

/**
 * Holds no state: each change hands a whole new kind to the caller. A new type keeps the words, so
 * they are still there when custom is chosen again.
 */
function KindFields(props: {
  question: string;
  kind: Kind;
  onChange: (kind: Kind) => void;
  allowEmpty?: boolean;
}) {
  const { question, kind, onChange, allowEmpty = true } = props;
  return (
    <>
      <SelectField
        label={question}
        value={kind.type}
        onChange={(type = "") => onChange({ ...kind, type })}
        options={ROLES}
        allowEmpty={allowEmpty}
        emptyLabel="Choose"
        data-testid="kin-type"
      />
      {kind.type === CUSTOM_CONNECTION_TYPE.id && (
        <TextField
          label="In your own words"
          placeholder="e.g. sworn sister"
          value={kind.label}
          onChange={(label) => onChange({ ...kind, label })}
          data-testid="kin-label"
        />
      )}
    </>
  );
}
const CHARACTERS = { source_mode: "types" as const, target_types: ["character"] };

/** Records on a character what another one is to it; the save adds the other side. */
function withKin(row: LoadedEntry, personId: string, { type, label }: Kind): LoadedEntry {
  const before = itemsOf(row.entry["relationships"]);
  const isCustom = type === CUSTOM_CONNECTION_TYPE.id;
  // The label goes in only for custom, so words left over from an earlier choice are not recorded.
  const added = { person: wikiLink(personId), type, ...(isCustom && { label: label.trim() }) };
  // Records are compared by the edge they mean, not by the word used. If Bo already names Ann as
  // mother, adding her as parent gives parent-child|ann|bo| both times, and the row comes back
  // unchanged. Custom words are part of the id, so a second custom connection with other words is
  // added.
  const edgeId = kinEdgeOf(row.entry.id, added)?.id;
  if (before.some((record) => kinEdgeOf(row.entry.id, record)?.id === edgeId)) return row;
  const relationships = [...before, added];
  return { ...row, entry: { ...row.entry, relationships } };
}

interface NewKin {
  personId: string | null;
  kind: Kind;
}
const NO_KIN: NewKin = { personId: null, kind: NOT_CHOSEN };

/**
 * Unsaved choices made in the tree, by character id, so each character has its own.
 */
const useBegun = keptState<ReadonlyMap<string, NewKin>>(new Map());

/** A form keeps or discards what was chosen beside it. In the tree, a press on another card only looks something up. */
function useNewKin(id: string) {
  // Whether there is a form around decides which of the two states is used. The hooks for both run
  // in either case, as React needs the same ones at each render.
  const form = useFormAround();
  const [inForm, setInForm] = useState(NO_KIN);
  const [inTree, setInTree] = useBegun();
  const [label, setLabel] = useTypedText(`new connection of ${id}`);
  const begun = inTree.get(id) ?? NO_KIN;
  // In the tree the words are read from the typed text, which replaces the copy in the map.
  const chosen = form ? inForm : { ...begun, kind: { ...begun.kind, label } };
  function change(part: Partial<NewKin>): void {
    if (form) return setInForm((before) => ({ ...before, ...part }));
    // The map is copied and not changed in place. NO_KIN fills in what a first choice leaves out,
    // so a person alone still comes with a kind.
    setInTree((before) => new Map(before).set(id, { ...NO_KIN, ...before.get(id), ...part }));
    // A change of the person alone must leave the typed words as they are.
    if (part.kind) setLabel(part.kind.label);
  }
  return [chosen, change] as const;
}

export interface KinListProps {
  row: LoadedEntry;
  /**
   * May hold connections of other characters, too; the list picks out its own.
   */
  edges: readonly KinEdge[];
  byId: ReadonlyMap<string, LoadedEntry>;
  onGoTo: (id: string) => void;
}

export function KinList({ row, edges, byId, onGoTo }: KinListProps) {
  const { id } = row.entry;
  const targets = useLinkTargets();
  const reader = useReader();
  // The id stands in for a character that is not among the link targets.
  const nameOf = (personId: string) => targets.get(personId, CHARACTERS.target_types)?.name ?? personId;
  const [{ personId, kind }, change] = useNewKin(id);
  const setPersonId = (chosen: string | null) => change({ personId: chosen });
  const { edit, isBusy, problem } = useEntrySave();
  const [removal, setRemoval] = useState<string | null>(null);
  const own = edges.filter(({ source, target }) => source === id || target === id);

  const clear = () => change(NO_KIN);
  // Tells whether all is done, so an incomplete choice, with nothing to save, counts as done. The
  // choice is cleared only after a successful save; after a failed one it stays for another try.
  const add = async () => {
    if (personId === null || !isNamed(kind)) return true;
    const isAdded = await edit("character", id, (now) => withKin(now, personId, kind));
    if (isAdded) clear();
    return isAdded;
  };
  useChoiceBeside(personId !== null && isNamed(kind), { save: add, discard: clear });
  const remove = async (edge: KinEdge, other: LoadedEntry | undefined) => {
    // For an edge from Ann, the parent, to Bo, seen from Bo, this names Ann as parent of Bo.
    const question = `“${other ? nameOf(other.entry.id) : ""}” will no longer be recorded as ${withHiddenUnnamed(roleOfOther(edge, id), reader)} of “${row.entry.name}”, on either entry.`;
    const words = { title: "Remove this connection?", okLabel: "Remove", cancelLabel: "Keep", danger: true };
    // Both rows are needed to change both sides, so without the other one nothing is asked or
    // removed.
    if (!other || !(await confirmDialog(question, words))) return;
    setRemoval(null);
    await removeKin(edge, [row, other]).catch((error: unknown) =>
      setRemoval(withReason("Nothing was saved:", error)),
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
                <span className="hvk-note">
                  <TextAsWritten text={roleOfOther(edge, id)} />
                </span>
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
          <KindFields
            question={`What is ${nameOf(personId)} to ${nameOf(id)}?`}
            kind={kind}
            onChange={(chosen) => change({ kind: chosen })}
          />
          <div className="hvk-actions">
            <Button
              size="small"
              disabled={!isNamed(kind)}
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

/** Whoever has chosen both and then saves the whole form means this, too. */
function useChoiceBeside(isChosen: boolean, choice: ChoiceBeside): void {
  const form = useFormAround();
  // The form may hold the callbacks for longer than one render. They go through this ref, so they
  // act on the latest choice and need no new registration when the person or the words change.
  const latest = useRef(choice);
  // Without a dependency list this runs after each render that is committed, so the ref does not
  // lag behind.
  useLayoutEffect(() => void (latest.current = choice));
  useEffect(() => {
    // Nothing is held until the choice is complete. What holdChoice returns serves as the cleanup,
    // which React runs when the choice becomes incomplete or the list goes away.
    if (!isChosen) return;
    return form?.holdChoice({
      save: () => latest.current.save(),
      discard: () => latest.current.discard(),
    });
  }, [form, isChosen]);
}

/** Both characters record a connection, so both forget it, in one save. */
async function removeKin(edge: KinEdge, rows: readonly [LoadedEntry, LoadedEntry]): Promise<void> {
  const intent = `Removed the connection of ${edge.source} and ${edge.target}`;
  // Notes on it that were written elsewhere meanwhile do not go unread.
  const field = { fieldId: "relationships", fieldLabel: "The list of relationships" };
  // Each side is matched by the id of the edge, so Ann as mother on Bo and Bo as child on Ann are
  // both found as parent-child|ann|bo|. withoutKin answers null for a character that records none
  // like it.
  await changeNewest(rows, (entry) => withoutKin(entry, edge), intent, field);
}

/** Asks what two characters are to each other, once a line was drawn between them. */
export function NewKinDialog(props: {
  from: LoadedEntry | undefined;
  to: LoadedEntry | undefined;
  onClose: () => void;
}) {
  const { from, to, onClose } = props;
  // Starts with a real type, as this dialog offers no empty one, so Connect can be pressed at
  // once.
  const [kind, setKind] = useState<Kind>({ type: "parent", label: "" });
  const { edit, isBusy, problem } = useEntrySave();
  // Stands below the hooks, which must run in the same order at each render even when a character
  // is missing.
  if (!from || !to) return null;
  // The record goes on the second character and names the first: Ann as parent of Bo is written on
  // Bo. A failed save leaves the dialog open.
  const connect = async () => {
    if (await edit("character", to.entry.id, (now) => withKin(now, from.entry.id, kind))) onClose();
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
          <Button
            look="primary"
            disabled={!isNamed(kind)}
            busy={isBusy}
            busyLabel="Saving…"
            onClick={() => void connect()}
          >
            Connect
          </Button>
        </>
      }
    >
      <KindFields
        question={`What is ${from.entry.name} to ${to.entry.name}?`}
        kind={kind}
        onChange={setKind}
        allowEmpty={false}
      />
      {problem && <SeverityNotice severity="danger">{problem}</SeverityNotice>}
    </AppDialog>
  );
}
