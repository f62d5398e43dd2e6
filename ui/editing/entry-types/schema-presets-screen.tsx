/*
 * Shows the saved presets in a table and offers to save, import, export, rename, apply or remove
 * them. Rows come from the presets store, and the work is done by that store's actions. Saving,
 * renaming and applying each open a dialog, held in one `open` state; import, export and removal
 * run straight from a button or menu line through `sayProblem`, which turns a failure into an
 * alert. Saving and renaming share `PresetForm`, which keeps the typed texts until its `onSave`
 * succeeds.
 */
import { useState } from "react";

import { counted } from "../../../common/display-words.ts";
import type { PresetImported, SchemaPresetSummary } from "../../../common/schema-presets.ts";
import { messageOf } from "../../../common/unknown-values.ts";
import { alertDialog } from "../../services/dialogs.tsx";
import { useSchemaPresetsStore } from "../../store/schema-presets-store.ts";
import { useSchemasStore } from "../../store/schemas-store.ts";
import { useLoaded, useReadAnew } from "../../store/world-data.ts";
import { Button } from "../../widgets/button.tsx";
import { EmptyState } from "../../widgets/empty-state.tsx";
import { FormDialog } from "../../widgets/form-dialog.tsx";
import { Icon } from "../../widgets/icon.tsx";
import { IconButton } from "../../widgets/icon-button.tsx";
import { Menu } from "../../widgets/menu.tsx";
import { Page } from "../../widgets/page.tsx";
import { RetryButton } from "../../widgets/retry-button.tsx";
import { RouteHero } from "../../widgets/route-hero.tsx";
import { SavedFileNotice } from "../../widgets/saved-file-notice.tsx";
import { SeverityNotice } from "../../widgets/severity-notice.tsx";
import { Table } from "../../widgets/table.tsx";
import { TextAreaField } from "../../widgets/text-area-field.tsx";
import { TextField } from "../../widgets/text-field.tsx";
import { ApplyPresetDialog } from "./apply-preset-dialog.tsx";
import { TypeTicks } from "./type-ticks.tsx";

/**
 * One value for all dialogs, so no two can be open together. Renaming and applying need a preset,
 * and the type makes it impossible to open them without one.
 */
type Open = { kind: "save" } | { kind: "rename" | "apply"; preset: SchemaPresetSummary };

/** The presets of this computer. They belong to no world. */
export function SchemaPresetsScreen() {
  const { status, error, presets } = useSchemaPresetsStore();
  const [open, setOpen] = useState<Open | null>(null);
  const isRead = useReadAnew(useSchemaPresetsStore);

  const { importFile, exportFile, remove, refresh } = useSchemaPresetsStore.getState();
  const close = () => setOpen(null);
  // Path of the last successful export, shown in a notice above the table; null hides the notice.
  const [savedAs, setSavedAs] = useState<string | null>(null);
  // An export that does not succeed also clears the path of the one before, so the notice never
  // stands for an older file after a failed try. The outcome is handed on because `sayProblem`
  // still has to tell the problem.
  const exportPreset = async (id: string) => {
    const outcome = await exportFile(id);
    setSavedAs(outcome.ok ? outcome.path : null);
    return outcome;
  };
  const bringIn = () => sayProblem("Import a preset", importFile);
  return (
    <Page narrow className="entry-types">
      <RouteHero
        eyebrow="Entry types"
        title="Presets"
        subtitle="A preset carries entry types and their pick lists from one world to another, or to somebody else."
        actions={
          <>
            <Button onClick={() => void bringIn()}>Import…</Button>
            <Button look="primary" onClick={() => setOpen({ kind: "save" })} data-testid="presets-save">
              <Icon name="plus" size={15} />
              Save entry types
            </Button>
          </>
        }
      />
      {savedAs !== null && <SavedFileNotice path={savedAs} />}
      {status === "error" && (
        <SeverityNotice severity="danger" actions={<RetryButton onRetry={refresh} />}>
          The presets could not be read. {error}
        </SeverityNotice>
      )}
      {isRead && status !== "error" && presets.length === 0 && (
        <EmptyState
          icon="package-open"
          title="No presets yet"
          body="Save entry types of this world, and use them in the next one."
        />
      )}
      {presets.length > 0 && (
        <Table
          label="Presets"
          rows={presets}
          rowKey={({ id }) => id}
          columns={[
            {
              key: "name",
              head: "Name",
              cell: (preset) => (
                <>
                  {preset.name}
                  {preset.description && <span className="hvk-note hvk-line">{preset.description}</span>}
                </>
              ),
            },
            {
              key: "holds",
              head: "Holds",
              // The names of the types are only in the tooltip. Pick lists are mentioned only when
              // there is at least one.
              cell: ({ types, enumLists }) => (
                <span title={types.map(({ name }) => name).join(", ")}>
                  {counted(types.length, "entry type")}
                  {enumLists > 0 && `, ${counted(enumLists, "pick list")}`}
                </span>
              ),
            },
            { key: "created", head: "Saved", cell: ({ created }) => presetDate(created) },
            {
              key: "tools",
              head: <span className="hvk-hidden">Actions</span>,
              width: "150px",
              // Each action carries the whole preset into `open`, so the dialog needs no search
              // for it by id.
              cell: (preset) => (
                <span className="hvk-rows__tools">
                  <Button size="small" onClick={() => setOpen({ kind: "apply", preset })}>
                    Add here…
                  </Button>
                  <Menu
                    align="end"
                    trigger={<IconButton small icon="ellipsis" label={`More for ${preset.name}`} />}
                    lines={[
                      {
                        label: "Rename…",
                        icon: "pencil",
                        onSelect: () => setOpen({ kind: "rename", preset }),
                      },
                      {
                        label: "Export…",
                        icon: "upload",
                        onSelect: () => void sayProblem("Export a preset", () => exportPreset(preset.id)),
                      },
                      { kind: "rule" },
                      {
                        label: "Move to Bin",
                        icon: "trash-2",
                        danger: true,
                        onSelect: () =>
                          void sayProblem("Move a preset to the Bin", async () => {
                            // `remove` answers null for success and a sentence for a problem, so
                            // its answer is put into the shape that `sayProblem` reads.
                            const problem = await remove(preset.id);
                            return problem === null ? { ok: true } : { ok: false, problem };
                          }),
                      },
                    ]}
                  />
                </span>
              ),
            },
          ]}
        />
      )}
      {open?.kind === "save" && <SavePresetDialog onClose={close} />}
      {open?.kind === "rename" && <RenamePresetDialog preset={open.preset} onClose={close} />}
      {open?.kind === "apply" && <ApplyPresetDialog presetId={open.preset.id} onClose={close} />}
    </Page>
  );
}

/**
 * A failure may come without a `problem`, as when the person cancels; that case stays silent.
 */
type Outcome = { ok: true } | { ok: false; problem?: string; cancelled?: true };

/**
 * Runs an action and shows an alert only if there is something to tell. Callers use `void` on it,
 * so failures of the action have to end here.
 */
async function sayProblem(title: string, act: () => Promise<Outcome>): Promise<void> {
  // A rejected promise becomes an ordinary failed outcome, so thrown errors and answered problems
  // take the same path to the alert.
  const outcome = await act().catch((error: unknown): Outcome => ({ ok: false, problem: messageOf(error) }));
  if (!outcome.ok && outcome.problem) await alertDialog(outcome.problem, { title });
}

function SavePresetDialog({ onClose }: { onClose: () => void }) {
  useLoaded(useSchemasStore);
  // Worked out once, when the dialog mounts: custom types start ticked, all others unticked. The
  // function form keeps the store from being read again on every render.
  const [chosen, setChosen] = useState<readonly string[]>(() =>
    useSchemasStore.getState().schemas.flatMap(({ id, custom }) => (custom ? [id] : [])),
  );
  // With nothing ticked `canSave` is false, so a preset without entry types cannot be saved from
  // here.
  return (
    <PresetForm
      title="Save entry types as a preset"
      actLabel="Save preset"
      canSave={chosen.length > 0}
      onSave={(name, description) =>
        useSchemaPresetsStore.getState().saveFromWorld(name, description, chosen)
      }
      onClose={onClose}
    >
      <TypeTicks chosen={chosen} onChange={setChosen} />
    </PresetForm>
  );
}

/**
 * The preset itself serves as `first`, since it has a name and a description. Both texts go to
 * `rename`, also when only one was changed.
 */
function RenamePresetDialog({ preset, onClose }: { preset: SchemaPresetSummary; onClose: () => void }) {
  return (
    <PresetForm
      title="Rename the preset"
      actLabel="Rename"
      canSave
      first={preset}
      onSave={(name, description) => useSchemaPresetsStore.getState().rename(preset.id, name, description)}
      onClose={onClose}
    />
  );
}

function PresetForm(props: {
  title: string;
  actLabel: string;
  canSave: boolean;
  /**
   * Read only when the form mounts, as the starting value of both inputs; a later change of this
   * prop does not touch what was typed. Left out, both begin empty.
   */
  first?: { name: string; description: string };
  onSave: (name: string, description: string) => Promise<PresetImported>;
  onClose: () => void;
  children?: React.ReactNode;
}) {
  const { title, actLabel, canSave, first, onSave, onClose, children } = props;
  const [name, setName] = useState(first?.name ?? "");
  const [description, setDescription] = useState(first?.description ?? "");

  const save = async () => {
    const outcome = await onSave(name, description);
    // Thrown so that the failure reaches `FormDialog`, which runs this as its `onAct`. An outcome
    // that is neither ok nor has a problem does nothing, and the dialog stays open with its texts.
    if (!outcome.ok && "problem" in outcome) throw new Error(outcome.problem);
    if (outcome.ok) onClose();
  };
  return (
    <FormDialog
      title={title}
      actLabel={actLabel}
      busyLabel="Saving…"
      canAct={canSave && name.trim() !== ""}
      onAct={save}
      onDismiss={onClose}
      testId="preset"
    >
      <TextField label="Name" placeholder="Sea travel" value={name} onChange={setName} />
      <TextAreaField optional label="Description" rows={2} value={description} onChange={setDescription} />
      {children}
    </FormDialog>
  );
}

/**
 * In calendar order, because `presetDate` finds a name by the month's number less one: "12" reads
 * index 11, December.
 */
const MONTHS = "January February March April May June July August September October November December".split(
  " ",
);

/** "2026-12-05" as "5 December 2026"; nothing for any other text. */
function presetDate(created: string): string {
  // A text of another form gives no match, and the empty array leaves all three parts undefined.
  // `Number(undefined)` is NaN, which finds no month.
  const [, year, month, day] = /^(\d{4})-(\d{2})-(\d{2})$/.exec(created) ?? [];
  const monthName = MONTHS[Number(month) - 1];
  // Months "00" and "13" find no name either and give the empty text. `Number` drops the leading
  // zero of the day, so "05" becomes 5; the day is not checked against the month.
  return monthName ? `${Number(day)} ${monthName} ${year}` : "";
}
