/*
 * Asks for a new file name and shows what would change with it before anything is applied. Each
 * typed name goes through `useRename`, which answers with a check, then a preview or a failure;
 * the submit button stays disabled until there is a preview. `Consequences` turns that preview
 * into sentences and lists, and puts a placeholder where a name is hidden by the spoiler
 * threshold. A successful submit hands the name and the outcome to `onRenamed`, and the caller
 * closes the dialog.
 */
import { useId, useRef, useState, type FormEvent } from "react";

import { slugify } from "../../../common/new-ids.ts";
import { counted, inWords } from "../../../common/display-words.ts";
import { findEntryById, freeEntryId } from "../../store/entry-index.ts";
import type { LoadedEntry } from "../../store/loaded-entry.ts";
import { HIDDEN_ENTRY, isEntryHidden } from "../../store/rules/visible-entries.ts";
import { schemaOf } from "../../store/schemas-store.ts";
import { useSpoilerThreshold } from "../../store/use-visible-entries.ts";
import { useWorldStore } from "../../store/world-store.ts";
import { AppDialog, DialogText } from "../../widgets/app-dialog.tsx";
import { Button } from "../../widgets/button.tsx";
import { humanizeLabel } from "../../widgets/labels.ts";
import { useLinkTargets } from "../../widgets/link-targets.ts";
import { SeverityNotice } from "../../widgets/severity-notice.tsx";
import { Spinner } from "../../widgets/spinner.tsx";
import { TextField } from "../../widgets/text-field.tsx";
import type { EntryRenameOutcome, EntryRenamePreview } from "./entry-rename.ts";
import { LONGEST_NEW_NAME } from "./new-file-name.ts";
import { otherChanges } from "./rename-words.ts";
import { useRename } from "./use-rename.ts";

export interface RenameDialogProps {
  entry: LoadedEntry;
  /** As it stands in a sentence. */
  typeName: string;
  /**
   * Called only after a rename that worked; a failed one keeps the dialog open with the typed name
   * still in it.
   */
  onRenamed: (toId: string, outcome: Extract<EntryRenameOutcome, { ok: true }>) => void;
  onDismiss: () => void;
}

export function RenameDialog({ entry, typeName, onRenamed, onDismiss }: RenameDialogProps) {
  // The suggestion is worked out once, when the dialog mounts, so a later change in the world does
  // not overwrite what was typed.
  const [name, setName] = useState(() => suggestedName(entry));
  const { check, preview, failure, isApplying, apply } = useRename(entry, name, typeName);
  // The submit button sits among the dialog's actions, outside the form element, so this id is
  // what connects the two.
  const form = useId();
  const field = useRef<HTMLInputElement>(null);
  const submit = async () => {
    const outcome = await apply();
    // `name` is still the one that was applied, because this closure keeps the value from the
    // render in which the form was submitted.
    if (outcome) onRenamed(name, outcome);
    // The button that was pressed waits for a new preview, and lets go of the keyboard.
    else field.current?.focus();
  };
  return (
    <AppDialog
      title="Change the file name"
      onClose={isApplying ? undefined : onDismiss}
      data-testid="rename-dialog"
      actions={
        <>
          <Button look="quiet" disabled={isApplying} onClick={onDismiss}>
            Cancel
          </Button>
          <Button
            look="primary"
            type="submit"
            form={form}
            disabled={!preview}
            busy={isApplying}
            busyLabel="Changing…"
            data-testid="rename-apply"
          >
            Change file name
          </Button>
        </>
      }
    >
      <DialogText>
        {`Links find “${entry.entry.name || entry.entry.id}” by its file name. Tavro changes them with it.`}
      </DialogText>
      <form
        id={form}
        className="hvk-dialog__form"
        onSubmit={(event: FormEvent) => {
          // Without this the browser would submit the form itself and load the page anew.
          event.preventDefault();
          void submit();
        }}
      >
        <TextField
          ref={field}
          label="New file name"
          value={name}
          onChange={setName}
          voice={false}
          readOnly={isApplying}
          // Nobody is told off for the name that was there when the dialog opened.
          error={check.ok || check.problem === "same" ? undefined : check.message}
          hint={check.ok ? undefined : check.problem === "same" ? check.message : undefined}
          data-autofocus
          data-testid="rename-name"
        />
      </form>
      {check.ok && (
        <div className="editing-rename" aria-live="polite" data-testid="rename-preview">
          {failure && (
            <SeverityNotice severity="danger" data-testid="rename-failure">
              {failure}
            </SeverityNotice>
          )}
          {preview ? <Consequences preview={preview} /> : <Spinner>Looking for links…</Spinner>}
        </div>
      )}
    </AppDialog>
  );
}

/** What the entry would be called if it were made today. */
function suggestedName(renamed: LoadedEntry): string {
  // The entry is left out by identity, so its own id does not count as taken. That needs `renamed`
  // to be the very object the store holds, not a copy.
  const others = useWorldStore.getState().entries.filter((row) => row !== renamed);
  // A number must still fit in.
  const wanted = slugify(renamed.entry.name)
    .slice(0, LONGEST_NEW_NAME - 8)
    .replace(/-$/, "");
  // The slug was cut to 128 - 8 = 120 characters, and a hyphen left at the cut was dropped because
  // the format check refuses one at the end. A name that gives no slug at all falls back to the
  // current id.
  return wanted === "" ? renamed.entry.id : freeEntryId(others, wanted);
}

/** Beyond these, a number says more than names do. */
const MOST_NAMES = 6;

/**
 * The schemas come from the preview, so the words fit the state the plan was made from. A type
 * without a schema gets a label made from its id.
 */
const typeNameOf = ({ schemas }: EntryRenamePreview, { type }: LoadedEntry): string =>
  (schemaOf(schemas, type)?.name ?? humanizeLabel(type)).toLowerCase();

function Consequences({ preview }: { preview: EntryRenamePreview }) {
  const { plan, worldFilesLeftAlone } = preview;
  const { edits } = plan;
  const threshold = useSpoilerThreshold();
  // The plan carries real names, so they are masked here before they reach a sentence. The type is
  // part of the lookup because several entries share the old id; where no row is found, the plan's
  // name stands.
  const clashes = plan.clashes.map(({ type, name }) => {
    const row = findEntryById(preview.entries, plan.fromId, type);
    return { type, name: row && isEntryHidden(row, threshold) ? HIDDEN_ENTRY : name };
  });
  const targets = useLinkTargets();
  // Only items that are entries are looked up among the link targets; the other kinds keep the
  // name the plan gave them.
  const leftAlone = plan.leftAlone.map((item) =>
    item.kind === "entry" && targets.get(item.id, [item.type])?.isHidden
      ? { ...item, name: HIDDEN_ENTRY }
      : item,
  );
  const links = edits.reduce((sum, edit) => sum + edit.links, 0);
  const others = otherChanges(preview);
  // The sum starts at the world files, which have a number but no names. Items with 3 and 1 links
  // and 2 world files give 6, while the list below shows two names.
  const left = leftAlone.reduce((sum, item) => sum + item.links, worldFilesLeftAlone);
  // The two are equal when a file gets back the name its entry still gives itself. Looking up
  // `toId` could then find the entry itself and warn of a namesake that is not there.
  const isKnownByIt = plan.toId === plan.fromId;
  // Looked up without a type, since an entry of any other type with this id makes links ambiguous.
  const namesake = isKnownByIt ? undefined : findEntryById(preview.entries, plan.toId);
  return (
    <>
      {namesake && (
        <SeverityNotice severity="warn">
          {`The ${typeNameOf(preview, namesake)} “${isEntryHidden(namesake, threshold) ? HIDDEN_ENTRY : namesake.entry.name || namesake.entry.id}” has this file name too. Links cannot tell the two apart, so some would lead to the wrong one, and changing the name back would not mend them.`}
        </SeverityNotice>
      )}
      {edits.length === 0 && others === "" && left === 0 && (
        <p className="hvk-note">
          {isKnownByIt ? "Links know the entry by this name already." : "No link leads to it yet."}
        </p>
      )}
      {edits.length > 0 && (
        <>
          <p className="hvk-text">
            {`${counted(links, "link follows", "links follow")} in ${counted(edits.length, "entry", "entries")}:`}
          </p>
          <Names
            names={edits.map(({ before }) => ({
              type: before.type,
              name: isEntryHidden(before, threshold) ? HIDDEN_ENTRY : before.entry.name || before.entry.id,
            }))}
          />
        </>
      )}
      {others !== "" && (
        <p className="hvk-note">{`${edits.length > 0 ? "Also" : "It changes"} ${others}.`}</p>
      )}
      {left > 0 && (
        <SeverityNotice severity="warn">
          <p>{`${counted(left, "reference stays", "references stay")} as ${left === 1 ? "it is" : "they are"}. ${whyLeftAlone(clashes)}`}</p>
          <Names names={leftAlone} />
        </SeverityNotice>
      )}
    </>
  );
}

/**
 * Without a clash `isSure` holds for each field, so doubt about the meaning cannot be why
 * something stayed.
 */
function whyLeftAlone(clashes: EntryRenamePreview["plan"]["clashes"]): string {
  if (clashes.length === 0) return "The files cannot be read:";
  const others = inWords(clashes.map(({ type, name }) => `the ${type} “${name}”`));
  return `Another entry has the old file name too (${others}), and it could be meant:`;
}

function Names({ names }: { names: readonly { type: string; name: string }[] }) {
  // One name too many is simply shown, as a line saying "and 1 more" would take the same room.
  // Seven names are all listed; eight become six and "and 2 more".
  const more = names.length - MOST_NAMES;
  return (
    <ul className="editing-rename__names">
      {names.slice(0, more > 1 ? MOST_NAMES : undefined).map(({ type, name }, index) => (
        <li key={index}>
          <span className="hvk-dot" data-entry-type={type} /> {name}
        </li>
      ))}
      {more > 1 && <li className="hvk-note">{`and ${more.toLocaleString("en-GB")} more`}</li>}
    </ul>
  );
}
