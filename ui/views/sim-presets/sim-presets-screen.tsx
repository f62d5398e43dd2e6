/*
 * Shows the list of presets and, within it, an editor for at most one of them. The outer component
 * waits until the store has been read, the list decides which draft is open, and the editor keeps
 * its own copy of that draft until it is saved or dropped. Saving and deleting go through the
 * store, whose presets then flow back into the list. The address of a draft links the list and the
 * kept form: both must build it with `addressOf`, or a closed form would not be let go.
 */
import { useId, useState } from "react";
import { useSearchParams } from "react-router";

import { withReason } from "../../../common/display-words.ts";
import { messageOf } from "../../../common/unknown-values.ts";
import type { SimPreset } from "../../../common/world-settings.ts";
import { confirmLeave } from "../../services/close-guard.ts";
import { confirmDialog } from "../../services/dialogs.tsx";
import { letGoOfForm, useKeptForm } from "../../store/kept-form.ts";
import { useSimPresetsStore } from "../../store/sim-presets-store.ts";
import { useReadAnew } from "../../store/world-data.ts";
import { useWorldStore } from "../../store/world-store.ts";
import { Button } from "../../widgets/button.tsx";
import { ChangedElsewhere } from "../../widgets/changed-elsewhere.tsx";
import { EmptyState } from "../../widgets/empty-state.tsx";
import { Field, fieldAttributes } from "../../widgets/field.tsx";
import { Page } from "../../widgets/page.tsx";
import { RetryButton } from "../../widgets/retry-button.tsx";
import { RouteHero } from "../../widgets/route-hero.tsx";
import { SeverityNotice } from "../../widgets/severity-notice.tsx";
import { Skeleton } from "../../widgets/skeleton.tsx";
import { TextField } from "../../widgets/text-field.tsx";
import { ReadOnlyNotice } from "../read-only-notice.tsx";
import { removeOrExplain } from "../remove-or-explain.ts";
import { NEW_PRESET, parsePresetPayload, presetDraftOf, type SimPresetDraft } from "./preset-draft.ts";

/** Named states of the world from which a simulation can start. */
export function SimPresets() {
  // Used as the key of the list, so switching worlds mounts it afresh and no open draft is carried
  // from one world into another.
  const world = useWorldStore((state) => state.path);
  const isRead = useReadAnew(useSimPresetsStore);
  const { status, error, token } = useSimPresetsStore();
  // `status` is looked at only below this line, so an error alone does not take away a list that
  // has been read, nor the editor open in it.
  if (isRead && token !== null) return <PresetList key={world} />;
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

/**
 * An id such as "a&b" becomes "a%26b" and stays one parameter. The empty id of a new preset gives
 * "?preset=", which reads back as "" and not as null.
 */
const addressOf = ({ id }: SimPresetDraft): string => `/sim-presets?preset=${encodeURIComponent(id)}`;

function PresetList() {
  const { presets, isReadOnly } = useSimPresetsStore();
  const named = useSearchParams()[0].get("preset");
  // Runs once, when the list mounts; a later change of the address does not replace the draft that
  // is open.
  const [opened, setOpened] = useState<SimPresetDraft | null>(() => {
    // An empty id is a preset that was never saved.
    if (named === "") return NEW_PRESET;
    // Without the parameter `named` is null, and an id that was removed matches nothing; in both
    // cases no editor opens.
    const preset = presets.find(({ id }) => id === named);
    return preset ? presetDraftOf(preset) : null;
  });
  // Asks before replacing an open draft, since its unsaved text would be lost; with nothing open
  // there is nothing to ask.
  const open = async (draft: SimPresetDraft) => {
    if (opened === null || (await confirmLeave())) setOpened(draft);
  };
  // Lets go of the kept form before forgetting which one it was, as its address comes from
  // `opened`.
  const close = () => {
    if (opened) void letGoOfForm(addressOf(opened));
    setOpened(null);
  };
  // One that was removed elsewhere keeps its place while somebody is writing in it.
  const isGone = opened !== null && opened.id !== "" && !presets.some(({ id }) => id === opened.id);
  // With presets a and b, and c open but removed elsewhere, this gives a, b, c. The key of c stays
  // the same, so its editor keeps what was typed.
  const ids = [...presets.map(({ id }) => id), ...(isGone ? [opened.id] : [])];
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
            disabled={opened?.id === "" || isReadOnly}
            onClick={() => void open(NEW_PRESET)}
            data-testid="preset-add"
          >
            New preset
          </Button>
        }
      />
      {isReadOnly && <ReadOnlyNotice what="simulation presets" file="_world/sim-presets.yaml" />}
      {opened?.id === "" && <PresetEditor opened={opened} onClose={close} />}
      {ids.length === 0 && opened === null && (
        <EmptyState
          icon="play"
          title="No presets yet"
          body="Write down once how the world stands, and every simulation can start from there."
        />
      )}
      <ul className="variables-list">
        {ids.map((id) => {
          // Undefined for the preset that was removed elsewhere, which then shows its editor
          // without a row.
          const preset = presets.find((one) => one.id === id);
          const isOpen = opened?.id === id;
          return (
            <li key={id}>
              {preset && (
                <PresetRow
                  preset={preset}
                  isOpen={isOpen}
                  onEdit={() => void open(presetDraftOf(preset))}
                  onDeleted={() => isOpen && close()}
                />
              )}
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
  // Nothing is removed before the person agrees. `onDeleted` runs only after a real removal, so a
  // refused or failed one leaves an open editor alone.
  const remove = async () => {
    const words = { title: "Delete preset", okLabel: "Delete it", cancelLabel: "Keep", danger: true };
    if (!(await confirmDialog(`Delete “${name}”? It does not go to the Bin.`, words))) return;
    const isGone = await removeOrExplain("deleted", () => useSimPresetsStore.getState().remove(preset));
    if (isGone) onDeleted();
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

/**
 * Holds three versions side by side: `start` is what editing began from, `draft` what is typed
 * now, and `saved` what the store has at this moment. `basis` is the saved version the person has
 * knowingly built on; it stays behind when `saved` moves on, which is how a save can notice a
 * change made elsewhere.
 */
function PresetEditor({ opened, onClose }: { opened: SimPresetDraft; onClose: () => void }) {
  // State rather than the prop itself, because bringing back a kept form or showing the saved
  // version sets a new starting point.
  const [start, setStart] = useState(opened);
  const [draft, setDraft] = useState(start);
  // Follows the store while the editor is open, and is undefined when no preset has the draft's
  // id, as with a new one.
  const saved = useSimPresetsStore(({ presets }) => presets.find(({ id }) => id === draft.id));
  /** The version that the next save may replace. */
  const [basis, setBasis] = useState(saved);
  const [isChangedElsewhere, setChangedElsewhere] = useState(false);
  const [isBusy, setBusy] = useState(false);
  const [problems, setProblems] = useState<{ name?: string; payload?: string; refusal?: string }>({});
  const jsonId = useId();
  // Builds on the latest draft, so two changes in quick succession do not undo each other. Each
  // call makes a new object, which is what marks the form as unsaved, even if the old text is
  // typed again.
  const change = (part: Partial<SimPresetDraft>) => setDraft((before) => ({ ...before, ...part }));

  // Answers true only when the preset was stored, for the form guard as well as for the button. A
  // second call during a running save answers false and sends nothing.
  const save = async (): Promise<boolean> => {
    if (isBusy) return false;
    const payload = parsePresetPayload(draft);
    if (!payload.ok || draft.name.trim() === "") {
      // Collects both problems before giving up, so a missing name and a broken text are shown
      // together.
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
      const preset = { id, name, description, values, relationships };
      // False means that the store did not take the draft over `basis`. The editor then stays open
      // with its text and offers the choice between the two versions.
      const isSaved = await useSimPresetsStore.getState().save(preset, basis);
      setChangedElsewhere(!isSaved);
      if (isSaved) onClose();
      return isSaved;
    } catch (error) {
      // A thrown error leaves the draft as it is, and its message appears above the buttons.
      setProblems({ refusal: messageOf(error) });
      return false;
    } finally {
      // Runs after success, refusal and error alike; otherwise the fields would stay inert and no
      // further save could start.
      setBusy(false);
    }
  };
  // The address comes from `opened`, not from the draft, so it matches the one that `close` lets
  // go. Unsaved is decided by identity: `draft` and `start` are the same object until the first
  // change.
  useKeptForm({
    address: addressOf(opened),
    unsaved: draft === start ? null : { start, draft, basis },
    // Brings back all three together. With a fresh `basis` instead of the kept one, a change made
    // elsewhere in the meantime would be overwritten unnoticed.
    bringBack(kept) {
      setStart(kept.start);
      setDraft(kept.draft);
      setBasis(kept.basis);
    },
    canSave: true,
    isSaving: isBusy,
    save,
    discard: onClose,
  });
  // Accepts the version now in the store as the one to replace, but saves nothing yet; the person
  // still has to press Save.
  const keepMine = () => {
    setBasis(saved);
    setChangedElsewhere(false);
  };
  // Gives `start` and `draft` the same object, so the form counts as unchanged, then moves `basis`
  // along so that the next save is not held up by the same change.
  const showSaved = (preset: SimPreset) => {
    const next = presetDraftOf(preset);
    setStart(next);
    setDraft(next);
    keepMine();
  };
  /** Starting values can be an hour's work. */
  const cancel = async () => {
    if (await confirmLeave()) onClose();
  };

  // Passed both to the field and to `fieldAttributes`, so the label, hint and error around the
  // text area and its attributes come from one source.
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
        // Without this the browser would submit the form itself and load the page anew.
        event.preventDefault();
        void save();
      }}
    >
      <div className="hvk-fields" inert={isBusy}>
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
      {isChangedElsewhere && (
        <ChangedElsewhere
          what="This preset"
          onShowSaved={saved && (() => showSaved(saved))}
          onKeepMine={keepMine}
        />
      )}
      {problems.refusal && (
        <SeverityNotice severity="danger" live>
          {withReason("Nothing was saved:", problems.refusal)}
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
