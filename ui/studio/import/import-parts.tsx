/*
 * Takes a file or folder from the owner, shows what each record in it would become, and adds the
 * wanted ones to a pack. The dialog holds the one read result: the drop zone replaces it, and the
 * tick boxes of the preview hand back a copy with a changed list of left-out rows. The plan is
 * derived again from that result, the schemas and the default type, so the table, the count on the
 * button and what is landed come from the same rows.
 */
import { useMemo, useRef, useState } from "react";

import { counted } from "../../../common/display-words.ts";
import type { PackSummary } from "../../../common/studio/registry.ts";
import { schemaOf, useSchemasStore } from "../../store/schemas-store.ts";
import { Button } from "../../widgets/button.tsx";
import { Chip } from "../../widgets/chip.tsx";
import { FormDialog } from "../../widgets/form-dialog.tsx";
import { SelectField } from "../../widgets/select-field.tsx";
import { SeverityNotice } from "../../widgets/severity-notice.tsx";
import { TickBox } from "../../widgets/tick.tsx";
import { worldEntries } from "../shared/pack-saves.ts";
import { membersIn, typeNameOf, typesOfPack } from "../shared/studio-entries.ts";
import { PortionedTable, typeChoices } from "../shared/studio-parts.tsx";
import { buildImportPlan, type ImportPlanRow, landImportPlan } from "./import-plan.ts";
import { failedRead, type ImportRead, readImportFiles } from "./import-readers.ts";

export function ImportDropZone({ busy, onRead }: { busy: boolean; onRead: (read: ImportRead) => void }) {
  const [isReading, setReading] = useState(false);
  const file = useRef<HTMLInputElement>(null);
  const folder = useRef<HTMLInputElement>(null);
  const isOff = busy || isReading;
  async function read(files: File[]): Promise<void> {
    // Disabled buttons do not stop a drop, so a second read is refused here as well. A chooser
    // that yields no files also ends here and keeps the earlier result.
    if (!files[0] || isOff) return;
    const { name } = files[0];
    setReading(true);
    // A read that throws becomes a result with no records and one problem, so the preview has a
    // sentence to show and the dialog gets an answer either way.
    onRead(await readImportFiles(files).catch(() => failedRead(name, "This file could not be read.")));
    setReading(false);
  }
  function readChosen({ currentTarget: chooser }: { currentTarget: HTMLInputElement }): void {
    // The files are copied into an array before the chooser is cleared, because clearing it
    // empties its own list.
    void read([...(chooser.files ?? [])]);
    // Or the same file could not be chosen twice.
    chooser.value = "";
  }
  return (
    <div
      className="studio-drop"
      onDragOver={(event) => event.preventDefault()}
      onDrop={(event) => {
        event.preventDefault();
        event.stopPropagation();
        // A drop counts as one file, whatever else was dragged along; folders come in through the
        // second chooser.
        void read([...event.dataTransfer.files].slice(0, 1));
      }}
    >
      <div className="hvk-actions">
        {isReading ? "Reading…" : "Drop a file here, or"}
        <Button disabled={isOff} onClick={() => file.current?.click()}>
          Choose file…
        </Button>
        <Button disabled={isOff} onClick={() => folder.current?.click()}>
          Choose folder…
        </Button>
      </div>
      <p className="hvk-note">CSV, Excel or JSON, or a folder of Tavro markdown files.</p>
      <input
        ref={file}
        hidden
        type="file"
        accept=".csv,.xlsx,.json"
        aria-label="Choose a file to import"
        data-testid="cs-import-file"
        onChange={readChosen}
      />
      <input
        ref={folder}
        hidden
        type="file"
        {...{ webkitdirectory: "" }}
        aria-label="Choose a folder to import"
        data-testid="cs-import-folder"
        onChange={readChosen}
      />
    </div>
  );
}

export function ImportPreview({
  read,
  plan,
  onChange,
}: {
  read: ImportRead;
  plan: readonly ImportPlanRow[];
  onChange: (read: ImportRead) => void;
}) {
  const schemas = useSchemasStore((state) => state.schemas);
  // Rows are known by their `row` text, which the plan compares with this list. Taking the row out
  // first keeps it in the list at most once, however often its box changes.
  function leaveOut(row: string, isLeftOut: boolean): void {
    const others = (read.leftOut ?? []).filter((one) => one !== row);
    onChange({ ...read, leftOut: isLeftOut ? [...others, row] : others });
  }
  return (
    <>
      {read.problems.slice(0, 10).map((problem) => (
        <SeverityNotice key={problem} severity="warn">
          {problem}
        </SeverityNotice>
      ))}
      {read.problems.length > 10 && (
        <p className="hvk-note">And {read.problems.length - 10} more were left out.</p>
      )}
      {plan.length > 0 && (
        <PortionedTable
          label={`What ${read.label} holds`}
          rows={plan}
          rowKey={({ row }) => row}
          columns={[
            {
              key: "name",
              head: "Name",
              // A box appears only where ticking has an effect: on a row that makes an entry, or
              // on one that the owner unticked and may want back. A row skipped for another reason
              // has neither an entry nor the left-out mark, so it is plain text.
              cell({ name, row, entry, isLeftOut }) {
                const shownName = name || `Row ${row}`;
                if (!entry && !isLeftOut) return shownName;
                return (
                  <TickBox checked={!isLeftOut} onChange={(on) => leaveOut(row, !on)}>
                    {shownName}
                  </TickBox>
                );
              },
            },
            {
              key: "type",
              head: "Becomes",
              cell: ({ entry }) =>
                entry ? typeNameOf(schemas, entry.type) : <Chip tone="warn">Skipped</Chip>,
            },
            {
              key: "notes",
              head: "Notes",
              // The notes are joined with a full stop and a space, so a note is written without a
              // closing one.
              cell: ({ notes }) => <span className="hvk-note">{notes.join(". ")}</span>,
            },
          ]}
        />
      )}
    </>
  );
}

export function ImportDialog({ pack, onClose }: { pack: PackSummary; onClose: (summary?: string) => void }) {
  const schemas = useSchemasStore((state) => state.schemas);
  const [read, setRead] = useState<ImportRead | null>(null);
  const [type, setType] = useState<string>();
  const types = useMemo(() => typesOfPack(pack, schemas), [pack, schemas]);
  // The owner's choice comes first, then the first type the pack's manifest allows, then the first
  // of the pack's types. With no types at all this is undefined, and the plan stays empty.
  const defaultType = schemaOf(types, type ?? pack.manifest?.entry_type_allowlist[0] ?? "") ?? types[0];
  const plan = useMemo(() => {
    const entries = worldEntries();
    return read && defaultType
      ? buildImportPlan(read, {
          schemas,
          types,
          defaultType,
          entries,
          members: membersIn(entries, pack.entry_ids),
        })
      : [];
  }, [read, schemas, types, defaultType, pack]);
  // Skipped rows stay in the plan without an entry. Of 12 rows with 3 skipped, the button says 9,
  // and at zero it cannot be pressed.
  const count = plan.filter(({ entry }) => entry).length;
  return (
    <FormDialog
      wide
      title="Import entries"
      actLabel={count > 0 ? `Import ${counted(count, "entry", "entries")}` : "Import"}
      busyLabel="Importing…"
      canAct={count > 0}
      failure="Nothing was imported."
      onAct={async () => onClose(await landImportPlan(plan, pack.pack_id, read?.label ?? ""))}
      onDismiss={() => onClose()}
      testId="cs-import"
    >
      {(isBusy) => (
        <>
          <ImportDropZone busy={isBusy} onRead={setRead} />
          <SelectField
            label="Rows that name no type become"
            value={defaultType?.id}
            onChange={setType}
            options={typeChoices(types)}
            allowEmpty={false}
          />
          {read && <ImportPreview read={read} plan={plan} onChange={setRead} />}
        </>
      )}
    </FormDialog>
  );
}
