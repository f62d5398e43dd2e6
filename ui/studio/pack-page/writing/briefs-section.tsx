/*
 * Shows a pack's briefs and lets the user add, paste, edit, remove and draft them. Each save or
 * removal goes over the bridge and hands its answer to list.take, so the table, the dialogs and
 * the draft button work from one list. One dialog state decides what is open. PasteDialog parses
 * YAML as it is typed, then stores the good rows through the same save that the single dialog
 * uses.
 */
import { useCallback, useState } from "react";

import { counted, inWords } from "../../../../common/display-words.ts";
import type { BriefInput } from "../../../../common/studio/drafting.ts";
import type { PackSummary } from "../../../../common/studio/registry.ts";
import { hasText } from "../../../../common/unknown-values.ts";
import { bridge } from "../../../bridge/devadidov.ts";
import { useBinStore } from "../../../store/bin-store.ts";
import { Button } from "../../../widgets/button.tsx";
import { FormDialog } from "../../../widgets/form-dialog.tsx";
import { SeverityNotice } from "../../../widgets/severity-notice.tsx";
import { TextAreaField } from "../../../widgets/text-area-field.tsx";
import { StudioSection } from "../../shared/studio-parts.tsx";
import { useAnswer, usePackAnswer } from "../../shared/use-answer.ts";
import { ReadProblem, useWork, WorkNotice } from "../../shared/use-work.tsx";
import { BriefDialog, BriefTable, DraftButton, useUnwritten } from "./brief-dialog.tsx";

export function BriefsSection({ pack }: { pack: PackSummary }) {
  const packId = pack.pack_id;
  // What comes back from the Bin is in the list again.
  const inBin = useBinStore((bin) => bin.items);
  const list = usePackAnswer("briefsList", packId, inBin);
  // Also empty while there is no answer yet. The table then says "None yet." and the draft button
  // is disabled.
  const briefs = list.value ?? [];
  const work = useWork();
  // A brief means that it is being edited, "new" a blank form, "paste" the batch form and null
  // none. Sharing one state keeps two dialogs from being open together, and closing unmounts the
  // form, so the next opening starts fresh.
  const [dialog, setDialog] = useState<BriefInput | "new" | "paste" | null>(null);
  const close = () => setDialog(null);
  // A failure is left to reject, so that the dialog awaiting it stays open.
  const save = async (brief: BriefInput) => list.take(await bridge().briefsSave(brief, packId));
  // Has no dialog to report in, so it runs through work, which disables the row buttons meanwhile
  // and shows the returned sentence. The brief is named by entry_id alone, without its type.
  const remove = ({ entry_id, name }: BriefInput) =>
    work.start(async () => {
      list.take(await bridge().briefsDelete(entry_id, packId));
      return `The brief for ${name} is in the Bin.`;
    });
  return (
    <StudioSection
      title="Entries’ briefs"
      about="One instruction for each entry that Tavro AI is to draft."
      actions={
        <>
          <Button onClick={() => setDialog("paste")}>Paste YAML…</Button>
          <Button onClick={() => setDialog("new")}>Add brief…</Button>
          <DraftButton pack={pack} briefs={useUnwritten(pack, briefs)} />
        </>
      }
    >
      <ReadProblem of={[list]} />
      <WorkNotice work={work} />
      <BriefTable
        label="Briefs"
        briefs={briefs}
        disabled={work.isBusy}
        onEdit={setDialog}
        onRemove={remove}
      />
      {dialog === "paste" && <PasteDialog known={briefs} onSave={save} onClose={close} />}
      {dialog !== null && dialog !== "paste" && (
        <BriefDialog
          pack={pack}
          brief={dialog === "new" ? null : dialog}
          others={briefs}
          onSave={save}
          onClose={close}
        />
      )}
    </StudioSection>
  );
}

/**
 * Shown as a placeholder only. It is a list with one item, the shape that a pasted batch needs.
 */
const EXAMPLE =
  "- entry_id: salt-mother\n  entry_type: character\n  name: The Salt Mother\n  brief: Her cult, and why sailors fear her.\n  source_a_id: tide-lays\n  source_b_id: harbour-tales";

/**
 * Caps the notices on screen: 13 bad rows show ten of them and "And 3 more are left out."
 */
const MOST_PROBLEMS = 10;

function PasteDialog(props: {
  known: readonly BriefInput[];
  onSave: (brief: BriefInput) => Promise<void>;
  onClose: () => void;
}) {
  const [text, setText] = useState("");
  // The answer carries the text it was parsed from, so canAct can refuse to save rows that belong
  // to an earlier text. useCallback gives a new function only when the text changes; without it,
  // each render would hand useAnswer a different one.
  const { value: batch } = useAnswer(
    useCallback(async () => ({ text, ...(await bridge().briefsParseYamlBatch(text)) }), [text]),
  );
  const rows = batch?.rows ?? [];
  const sound = rows.flatMap((row) => (row.status === "ok" ? row.brief : []));
  // Rows are counted from 1, so a fault in the second row reads "Row 2". The number also keeps two
  // rows with the same reason distinct, as these sentences serve as React keys.
  const problems = rows.flatMap((row, place) =>
    row.status === "error" ? `Row ${place + 1} is left out: ${row.reason}` : [],
  );
  // Matches by entry_id alone, as removal does, so a pasted brief of another type still warns when
  // its id is known.
  const replaced = sound.filter(({ entry_id }) => props.known.some((one) => one.entry_id === entry_id));
  async function saveAll(): Promise<void> {
    // Saves run one after another because each answer replaces the shared list, and the last to
    // arrive must hold all of them. A failure stops the loop: earlier rows stay saved and the
    // dialog stays open.
    for (const brief of sound) await props.onSave(brief);
    props.onClose();
  }
  return (
    <FormDialog
      wide
      title="Paste briefs"
      actLabel={`Save ${counted(sound.length, "brief")}`}
      busyLabel="Saving…"
      canAct={sound.length > 0 && batch?.text === text}
      onAct={saveAll}
      onDismiss={props.onClose}
      testId="cs-paste-briefs"
    >
      <TextAreaField
        label="Briefs as YAML"
        autoFocus
        voice={false}
        rows={10}
        hint="Each brief names two sources of the research library. For one with fewer, use Add brief."
        placeholder={EXAMPLE}
        value={text}
        onChange={setText}
        error={hasText(text) && batch?.parseError}
      />
      {problems.slice(0, MOST_PROBLEMS).map((problem) => (
        <SeverityNotice key={problem} severity="warn">
          {problem}
        </SeverityNotice>
      ))}
      {problems.length > MOST_PROBLEMS && (
        <p className="hvk-note">And {problems.length - MOST_PROBLEMS} more are left out.</p>
      )}
      {replaced.length > 0 && (
        <SeverityNotice severity="warn">
          This replaces the brief for {inWords(replaced.map(({ name }) => name))}.
        </SeverityNotice>
      )}
    </FormDialog>
  );
}
