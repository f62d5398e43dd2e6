import { useId, useState } from "react";

import type { SimPreset } from "../../../common/world-settings.ts";
import { confirmLeave, useWindowCloseGuard } from "../../services/close-guard.ts";
import { alertDialog, confirmDialog } from "../../services/dialogs.tsx";
import { useSimPresetsStore } from "../../store/sim-presets-store.ts";
import { messageOf, useLoaded } from "../../store/world-data.ts";
import { useDoverodizStore } from "../../store/world-store.ts";
import { Button } from "../../widgets/button.tsx";
import { Field, fieldAttributes } from "../../widgets/field.tsx";
import { Page } from "../../widgets/page.tsx";
import { RetryButton } from "../../widgets/retry-button.tsx";
import { RouteHero } from "../../widgets/route-hero.tsx";
import { SeverityNotice } from "../../widgets/severity-notice.tsx";
import { Skeleton } from "../../widgets/skeleton.tsx";
import { TextField } from "../../widgets/text-field.tsx";
import { NEW_PRESET, parsePresetPayload, presetDraftOf, type SimPresetDraft } from "./preset-draft.ts";

/** Named states of the world from which a simulation can start. */
export function SimPresets() {
  const world = useDoverodizStore((state) => state.path);
  const status = useLoaded(useSimPresetsStore);
  const error = useSimPresetsStore((state) => state.error);
  const hasList = useSimPresetsStore((state) => state.token !== null);
  // Reading the list again must not take the form away from under the person's hands.
  if (hasList) return <PresetList key={world} />;
  return (
    <Page narrow className="variables-page">
      <RouteHero eyebrow="Settings" title="Simulation presets" />
      {status === "error" ? (
        <SeverityNotice
          severity="danger"
          actions={<RetryButton onRetry={useSimPresetsStore.getState().refresh} />}
        >
          The presets could not be read. {error}
        </SeverityNotice>
      ) : (
        <Skeleton widths={[70, 70]} />
      )}
    </Page>
  );
}

function PresetList() {
  const presets = useSimPresetsStore((state) => state.presets);
  const [opened, setOpened] = useState<SimPresetDraft | null>(null);
  const open = async (draft: SimPresetDraft) => {
    if (opened === null || (await confirmLeave())) setOpened(draft);
  };
  const close = () => setOpened(null);
  return (
    <Page narrow className="variables-page">
      <RouteHero
        eyebrow="Settings"
        title="Simulation presets"
        subtitle="A preset says how the world stands when a simulation starts: values of its variables, and who thinks what of whom."
        actions={
          <Button
            look={opened ? "plain" : "primary"}
            icon="plus"
            disabled={opened?.id === ""}
            onClick={() => void open(NEW_PRESET)}
            data-testid="preset-add"
          >
            New preset
          </Button>
        }
      />
      {opened?.id === "" && <PresetEditor opened={opened} onClose={close} />}
      <ul className="variables-list">
        {presets.map((preset) => {
          const isOpen = opened?.id === preset.id;
          return (
            <li key={preset.id}>
              <PresetRow
                preset={preset}
                isOpen={isOpen}
                onEdit={() => void open(presetDraftOf(preset))}
                onDeleted={() => isOpen && close()}
              />
              {isOpen && <PresetEditor opened={opened} onClose={close} />}
            </li>
          );
        })}
      </ul>
    </Page>
  );
}

function PresetRow(props: { preset: SimPreset; isOpen: boolean; onEdit: () => void; onDeleted: () => void }) {
  const { preset, isOpen, onEdit, onDeleted } = props;
  const { id, name, description } = preset;
  const remove = async () => {
    const words = { title: "Delete preset", okLabel: "Delete it", cancelLabel: "Keep", danger: true };
    if (!(await confirmDialog(`Delete “${name}”? It does not go to the Bin.`, words))) return;
    try {
      await useSimPresetsStore.getState().remove(id);
      onDeleted();
    } catch (error) {
      await alertDialog(`Nothing was deleted: ${messageOf(error)}`, { title: "Still here" });
      await useSimPresetsStore.getState().refresh();
    }
  };
  return (
    <div className="variables-item">
      <div>
        <p>
          <b>{name}</b>
        </p>
        {description && <p className="hvk-note hvk-clip">{description}</p>}
      </div>
      <Button size="small" disabled={isOpen} onClick={onEdit} data-testid={`preset-edit-${id}`}>
        {isOpen ? "Editing…" : "Edit"}
      </Button>
      <Button size="small" look="danger" aria-label={`Delete ${name}`} onClick={() => void remove()}>
        Delete
      </Button>
    </div>
  );
}

function PresetEditor({ opened, onClose }: { opened: SimPresetDraft; onClose: () => void }) {
  const [draft, setDraft] = useState(opened);
  const [isBusy, setBusy] = useState(false);
  const [problems, setProblems] = useState<{ name?: string; payload?: string; refusal?: string }>({});
  const jsonId = useId();
  const change = (part: Partial<SimPresetDraft>) => setDraft((before) => ({ ...before, ...part }));

  const save = async (): Promise<boolean> => {
    if (isBusy) return false;
    const payload = parsePresetPayload(draft.payloadJson);
    if (!payload.ok || draft.name.trim() === "") {
      setProblems({
        ...(draft.name.trim() === "" && { name: "Give the preset a name." }),
        ...(!payload.ok && { payload: payload.error }),
      });
      return false;
    }
    setBusy(true);
    setProblems({});
    const { id, name, description } = draft;
    const { values, relationships } = payload;
    try {
      await useSimPresetsStore.getState().save({ id, name, description, values, relationships });
      onClose();
      return true;
    } catch (error) {
      setProblems({ refusal: messageOf(error) });
      return false;
    } finally {
      setBusy(false);
    }
  };
  useWindowCloseGuard(draft !== opened, { canSave: true, save, discard: onClose });
  /** Starting values can be an hour's work. */
  const cancel = async () => {
    if (await confirmLeave()) onClose();
  };

  const words = {
    label: "Starting values",
    hint: "Values by variable name: for the world, and for each character, faction and place by its id.",
    error: problems.payload,
  };
  return (
    <form
      className="variables-editor"
      aria-label={draft.id === "" ? "New preset" : `Preset ${opened.name}`}
      onSubmit={(event) => {
        event.preventDefault();
        void save();
      }}
    >
      <div className="hvk-fields">
        <TextField
          label="Name"
          placeholder="After the flood"
          autoFocus
          value={draft.name}
          error={problems.name}
          onChange={(name) => change({ name })}
          data-testid="preset-name"
        />
        <TextField
          optional
          label="Description"
          value={draft.description}
          onChange={(description) => change({ description })}
        />
        <Field {...words} wide htmlFor={jsonId}>
          <textarea
            {...fieldAttributes(jsonId, words)}
            className="hvk-input variables-json"
            spellCheck={false}
            rows={14}
            value={draft.payloadJson}
            onChange={(event) => change({ payloadJson: event.target.value })}
            data-testid="preset-payload"
          />
        </Field>
      </div>
      {problems.refusal && (
        <SeverityNotice
          severity="danger"
          live
          actions={
            <Button size="small" onClick={() => void useSimPresetsStore.getState().refresh()}>
              Read the list again
            </Button>
          }
        >
          Nothing was saved: {problems.refusal}
        </SeverityNotice>
      )}
      <div className="hvk-actions">
        <Button type="submit" look="primary" busy={isBusy} busyLabel="Saving…" data-testid="preset-save">
          Save
        </Button>
        <Button look="quiet" onClick={() => void cancel()}>
          Cancel
        </Button>
      </div>
    </form>
  );
}
