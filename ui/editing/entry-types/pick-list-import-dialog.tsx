/*
 * Lets the person choose a file, see which values it yields, and add them to a pick list. The
 * chosen file is decoded and parsed at once; its text is kept beside the result, because another
 * column or header choice parses that text again. Confirming passes the values of the latest parse
 * to `importValues`, which does the writing. The act button stays disabled while there are no
 * values.
 */
import { useRef, useState } from "react";

import { decodedText } from "../../../common/decoded-text.ts";
import { counted } from "../../../common/display-words.ts";
import type { EnumList } from "../../../common/one-file.ts";
import { messageOf } from "../../../common/unknown-values.ts";
import { useNewestQuestion } from "../../services/newest-question.ts";
import { Button } from "../../widgets/button.tsx";
import { FormDialog } from "../../widgets/form-dialog.tsx";
import { SelectField } from "../../widgets/select-field.tsx";
import { SeverityNotice } from "../../widgets/severity-notice.tsx";
import { TextField } from "../../widgets/text-field.tsx";
import { TickBox } from "../../widgets/tick.tsx";
import { readPickListCsv, readPickListFile, type PickListFileRead } from "./pick-list-files.ts";
import { importValues } from "./pick-list-import.ts";

/**
 * Limits the preview only; the import takes all values.
 */
const VALUES_SHOWN = 12;

export interface PickListImportDialogProps {
  lists: readonly EnumList[];
  /** The list that is open; it is proposed. */
  listId: string | null;
  onClose: () => void;
  /**
   * Gets the id of the list that received the values, which for a new list is known only after the
   * write.
   */
  onImported: (id: string) => void;
}

/** Takes the values of a JSON or CSV file into a new pick list or one that exists. */
export function PickListImportDialog({ lists, listId, onClose, onImported }: PickListImportDialogProps) {
  // The file input is hidden, and the visible button clicks it through this ref.
  const chooser = useRef<HTMLInputElement>(null);
  const [file, setFile] = useState<{ name: string; text: string } | null>(null);
  const [read, setRead] = useState<PickListFileRead | null>(null);
  // Undefined stands for a new list, which is also what the empty choice of the select field
  // means.
  const [targetId, setTargetId] = useState<string | undefined>(listId ?? undefined);
  const [newName, setNewName] = useState("");
  const [unreadable, setUnreadable] = useState<string | null>(null);

  const ask = useNewestQuestion();
  // Reading a file takes time, and a second one may be chosen meanwhile. Each call asks for its
  // own check, and an answer that is no longer wanted changes neither the values nor the error.
  const take = async (chosen: File | undefined) => {
    // Without a chosen file, what was read before stays.
    if (!chosen) return;
    const isWanted = ask();
    setUnreadable(null);
    try {
      const text = decodedText(new Uint8Array(await chosen.arrayBuffer()));
      if (!isWanted()) return;
      // Set together with the parsed result, so that a later column choice never parses the text
      // of another file.
      setFile({ name: chosen.name, text });
      setRead(readPickListFile(chosen.name, text));
    } catch (error) {
      if (isWanted()) setUnreadable(`The file could not be read. ${messageOf(error)}`);
    }
  };
  // Failures are thrown for `FormDialog` to deal with, and `onImported` is reached only after a
  // write.
  const add = async () => {
    if (!file || !read) return;
    // A blank new name is passed on as it is; `importValues` then takes the file's name without
    // its ending, so "birds.csv" gives "birds".
    const target = targetId === undefined ? { newName, fileName: file.name } : { listId: targetId };
    const id = await importValues(read.values, target);
    // Null means that no value was new to the list. It becomes an error so that this does not pass
    // for a successful import.
    if (id === null) throw new Error("The list has all of these already. Nothing was written.");
    onImported(id);
  };

  return (
    <FormDialog
      title="Values from a file"
      actLabel="Add the values"
      busyLabel="Adding…"
      canAct={read !== null && read.values.length > 0}
      onAct={add}
      onDismiss={onClose}
      testId="pick-list-import"
    >
      <input
        ref={chooser}
        hidden
        type="file"
        accept=".csv,.json,.txt,.tsv"
        onChange={(event) => void take(event.target.files?.[0])}
        data-testid="pick-list-file"
      />
      <div className="hvk-actions">
        <Button data-autofocus onClick={() => chooser.current?.click()}>
          {file ? "Choose another file…" : "Choose a file…"}
        </Button>
        <span className="hvk-note">{file?.name ?? "CSV, JSON, or a text with one value a line"}</span>
      </div>
      {unreadable && (
        <SeverityNotice severity="danger" live>
          {unreadable}
        </SeverityNotice>
      )}
      {read && file && <ReadFile read={read} text={file.text} onChange={setRead} />}
      <SelectField
        label="Add them to"
        value={targetId}
        onChange={setTargetId}
        emptyLabel="A new pick list"
        options={lists.map(({ id, name }) => ({ value: id, label: name }))}
      />
      {targetId === undefined && (
        <TextField
          optional
          label="Name of the new list"
          placeholder={file?.name.replace(/\.[A-Za-z0-9]+$/, "") ?? "Biomes"}
          value={newName}
          onChange={setNewName}
        />
      )}
    </FormDialog>
  );
}

/**
 * Holds no state: each choice parses the full text and hands the result up. For "Name,Weight" over
 * "Ash,2", the first column gives Ash; with the header unticked it gives Name and Ash.
 */
function ReadFile(props: {
  read: PickListFileRead;
  text: string;
  onChange: (read: PickListFileRead) => void;
}) {
  const { read, text, onChange } = props;
  // JSON and plain text have no columns, so the defaults keep both CSV controls out of sight.
  const { columns = [], selectedColumn = 0, hasHeader = false, values } = read;
  // 15 values give 3 more. With 12 or fewer this is zero or below, and nothing is added to the
  // line.
  const more = values.length - VALUES_SHOWN;
  return (
    <>
      {columns.length > 1 && (
        <SelectField
          label="Column"
          allowEmpty={false}
          value={String(selectedColumn)}
          onChange={(column) => onChange(readPickListCsv(text, Number(column), hasHeader))}
          options={columns.map(({ index, label, sample }) => ({
            value: String(index),
            label: sample ? `${label} (${sample})` : label,
          }))}
        />
      )}
      {read.format === "csv" && columns.length > 0 && (
        <TickBox
          checked={hasHeader}
          onChange={(header) => onChange(readPickListCsv(text, selectedColumn, header))}
        >
          The first row is a header
        </TickBox>
      )}
      <p className="hvk-note">
        {counted(values.length, "value")}, {read.note}
      </p>
      <p className="hvk-text">
        {values.slice(0, VALUES_SHOWN).join(", ")}
        {more > 0 && ` and ${more} more`}
      </p>
    </>
  );
}
