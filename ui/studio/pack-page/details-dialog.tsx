/*
 * Shows a form for a pack's name, description, version, licence and status, and writes the result
 * in one go when the user saves. Edits live in local state until then, so dismissing drops them
 * and calls onClose without a summary. Saving goes first to the manifest and then, if it differs,
 * to the pack's status, because the two are stored by separate calls.
 */
import { useState } from "react";

import type { PackManifest } from "../../../common/packs/manifest.ts";
import { PACK_LICENSES } from "../../../common/packs/vocabulary.ts";
import { type PackSummary, RESTORABLE_STATUSES } from "../../../common/studio/registry.ts";
import { hasText, isOneOf } from "../../../common/unknown-values.ts";
import { usePackRegistryStore } from "../../store/pack-registry-store.ts";
import { FormDialog } from "../../widgets/form-dialog.tsx";
import { SelectField } from "../../widgets/select-field.tsx";
import { TextAreaField } from "../../widgets/text-area-field.tsx";
import { TextField } from "../../widgets/text-field.tsx";
import { changeManifest } from "../shared/pack-saves.ts";
import { PACK_STATUS_WORDS, versionProblem } from "../shared/pack-words.ts";

export function DetailsDialog({
  pack,
  manifest,
  onClose,
}: {
  pack: PackSummary;
  manifest: PackManifest;
  onClose: (summary?: string) => void;
}) {
  const { pack_title, pack_description, pack_version, pack_license } = manifest;
  // Taken from the manifest once, when the dialog mounts; a manifest that changes while the dialog
  // is open does not reach these fields.
  const [form, setForm] = useState({ pack_title, pack_description, pack_version, pack_license });
  const [status, setStatus] = useState(pack.status);
  const change = (part: Partial<typeof form>) => setForm({ ...form, ...part });
  async function save(): Promise<void> {
    // The four form fields are laid over the manifest handed to the callback, not over the prop,
    // so its other fields keep their current values. The version is trimmed last: " 1.2.0 " is
    // stored as "1.2.0".
    await changeManifest(pack.pack_id, (now) => ({
      ...now,
      ...form,
      pack_version: form.pack_version.trim(),
    }));
    // Reached only after the manifest save resolves; if that rejects, the status stays as it was
    // and the dialog is not closed from here. An archived pack gets no status field, so its status
    // cannot differ.
    if (status !== pack.status) await usePackRegistryStore.getState().setStatus(pack.pack_id, status);
    onClose("Details saved.");
  }
  return (
    <FormDialog
      title="Pack details"
      actLabel="Save"
      busyLabel="Saving…"
      canAct={
        hasText(form.pack_title) && hasText(form.pack_description) && !versionProblem(form.pack_version)
      }
      onAct={save}
      onDismiss={() => onClose()}
      testId="cs-details"
    >
      <TextField
        label="Pack name"
        value={form.pack_title}
        onChange={(text) => change({ pack_title: text })}
      />
      <TextAreaField
        label="Description"
        rows={3}
        value={form.pack_description}
        onChange={(text) => change({ pack_description: text })}
      />
      <TextField
        label="Version"
        value={form.pack_version}
        error={versionProblem(form.pack_version)}
        onChange={(text) => change({ pack_version: text })}
      />
      <SelectField
        label="Licence"
        allowEmpty={false}
        value={form.pack_license}
        options={PACK_LICENSES}
        onChange={(chosen) => isOneOf(PACK_LICENSES, chosen) && change({ pack_license: chosen })}
      />
      {pack.status !== "archived" && (
        <SelectField
          label="Status"
          allowEmpty={false}
          value={status}
          options={RESTORABLE_STATUSES.map((value) => ({ value, label: PACK_STATUS_WORDS[value] }))}
          onChange={(chosen) => isOneOf(RESTORABLE_STATUSES, chosen) && setStatus(chosen)}
        />
      )}
    </FormDialog>
  );
}
