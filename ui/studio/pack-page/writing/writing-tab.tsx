/*
 * Puts together a pack's writing page: its brief, its sources, its entries' briefs and its past
 * runs. WritingTab reads the writing state and the run log, and passes that state down with a
 * callback that replaces it. PackBrief and PackSources send their changes off and hand the whole
 * answer back up, so the sections keep showing the same state. Edits to the brief stay local until
 * they are saved, while each change to a source is saved at once.
 */
import { useMemo, useState } from "react";

import { counted } from "../../../../common/display-words.ts";
import type { RunLogRecord } from "../../../../common/studio/drafting.ts";
import type { PackSummary } from "../../../../common/studio/registry.ts";
import {
  MAX_WRITING_INSTRUCTIONS,
  type RunCost,
  SOURCE_LICENCES,
  WRITING_DETAIL_LEVELS,
  WRITING_STYLES,
  type WritingBrief,
  type WritingSource,
  type WritingState,
} from "../../../../common/studio/writing.ts";
import { hasText, isOneOf } from "../../../../common/unknown-values.ts";
import { bridge } from "../../../bridge/devadidov.ts";
import { useWorldStore } from "../../../store/world-store.ts";
import { Button } from "../../../widgets/button.tsx";
import { FormDialog } from "../../../widgets/form-dialog.tsx";
import { IconButton } from "../../../widgets/icon-button.tsx";
import { relativeTimeText } from "../../../widgets/relative-time.ts";
import { SelectField } from "../../../widgets/select-field.tsx";
import { Select } from "../../../widgets/select.tsx";
import { Table } from "../../../widgets/table.tsx";
import { TextAreaField } from "../../../widgets/text-area-field.tsx";
import { TextField } from "../../../widgets/text-field.tsx";
import { Switch } from "../../../widgets/tick.tsx";
import { useAttempt } from "../../../widgets/use-attempt.ts";
import { useDraftRunStep } from "../../draft-run/draft-run-card.tsx";
import { citationText } from "../../drafting/grounding.ts";
import { useCostText } from "../../shared/ai-spend.ts";
import { changeSources } from "../../shared/pack-saves.ts";
import { haveSameContent, memberKeyOf, nameOfRow } from "../../shared/studio-entries.ts";
import { PortionedTable, StudioSection } from "../../shared/studio-parts.tsx";
import { usePackAnswer } from "../../shared/use-answer.ts";
import { useSaveOnLeave } from "../../shared/use-save-on-leave.ts";
import { ReadProblem, useWork, type WorkNote, WorkNotice } from "../../shared/use-work.tsx";
import { useFillRunStep } from "../fill/fill-runs.tsx";
import { BriefsSection } from "./briefs-section.tsx";

/**
 * The state goes down and comes back whole. A section that saves passes on the full answer, never
 * just its own part, because its siblings render from the same object.
 */
interface WritingProps {
  packId: string;
  writing: WritingState;
  onWriting: (writing: WritingState) => void;
}

export function WritingTab({ pack }: { pack: PackSummary }) {
  // The sum serves only as a signal: when either kind of run moves on, the number changes and both
  // reads below are made again.
  const step = useDraftRunStep() + useFillRunStep();
  const writing = usePackAnswer("writingRead", pack.pack_id, step);
  const runs = usePackAnswer("runLogList", pack.pack_id, step);
  // Stays empty until the writing state has been read, which holds back the sections that need it.
  // BriefsSection reads its own list and so does not wait.
  const props = writing.value && { packId: pack.pack_id, writing: writing.value, onWriting: writing.take };
  return (
    <>
      <ReadProblem of={[writing, runs]} />
      {props && <PackBrief {...props} />}
      {props && <PackSources {...props} />}
      <BriefsSection pack={pack} />
      {props && <PastRuns runs={runs.value ?? []} spend={props.writing.spend} />}
    </>
  );
}

function PackBrief({ packId, writing, onWriting }: WritingProps) {
  // Null means untouched, so the stored brief shows through. After the first change the local copy
  // wins, and it is not cleared by a save.
  const [edited, setEdited] = useState<WritingBrief | null>(null);
  const { isBusy, problem, attempt } = useAttempt();
  const brief = edited ?? writing.brief;
  // Compares content, not identity. Typing a word and deleting it again leaves nothing to save,
  // and a save whose answer equals the local copy disables the button.
  const isDirty = !haveSameContent(brief, writing.brief);
  // Positive only when the text is over the limit. Text of exactly the maximum length gives 0 and
  // may be saved; twelve characters more give 12, the number named in the message.
  const excess = brief.instructions.length - MAX_WRITING_INSTRUCTIONS;
  const save = () =>
    attempt(async () => {
      // Thrown inside attempt and before the bridge is called, so text that is too long is
      // reported in the same place as a failed save, at the Instructions field.
      if (excess > 0) throw new Error(`Its instructions are ${counted(excess, "character")} too long.`);
      onWriting(await bridge().writingSaveBrief(brief, packId));
    }, "The brief was not saved.");
  // Uses the same save as the button, so leaving the page with unsaved changes meets the same
  // length check.
  useSaveOnLeave(isDirty, save);
  return (
    <StudioSection
      title="The pack’s brief"
      about="Sent with every draft and every suggestion."
      actions={
        <Button disabled={!isDirty} busy={isBusy} busyLabel="Saving…" onClick={() => void save()}>
          Save brief
        </Button>
      }
    >
      <div className="hvk-fields">
        <TextAreaField
          wide
          label="Instructions"
          optional
          rows={3}
          value={brief.instructions}
          error={problem}
          onChange={(instructions) => setEdited({ ...brief, instructions })}
        />
        <SelectField
          label="Style"
          allowEmpty={false}
          value={brief.style}
          options={WRITING_STYLES}
          onChange={(style) => isOneOf(WRITING_STYLES, style) && setEdited({ ...brief, style })}
        />
        <SelectField
          label="Detail"
          allowEmpty={false}
          value={brief.detail}
          options={WRITING_DETAIL_LEVELS}
          onChange={(detail) => isOneOf(WRITING_DETAIL_LEVELS, detail) && setEdited({ ...brief, detail })}
        />
      </div>
    </StudioSection>
  );
}

/**
 * SOURCE_LICENCES has no entry for the empty string, yet a new source starts with it, so the
 * select needs this extra choice to show that state.
 */
const LICENCE_CHOICES = [{ value: "", label: "No licence yet" }, ...SOURCE_LICENCES];

function PackSources({ packId, writing, onWriting }: WritingProps) {
  const work = useWork();
  const [isAdding, setAdding] = useState(false);
  const entries = useWorldStore((world) => world.entries);
  // Kept until the entries change, because citedBy runs twice for each source on every render and
  // looks up each citing entry here.
  const names = useMemo(() => new Map(entries.map((row) => [memberKeyOf(row), nameOfRow(row)])), [entries]);
  // Takes a function and not a finished list, so an edit applies to the sources that changeSources
  // supplies, not to those of an older render. The undo below depends on this, as it may run much
  // later.
  const change = async (edit: (sources: WritingSource[]) => WritingSource[]) =>
    onWriting(await changeSources(packId, edit));
  // Only the id is taken from the given row. The other fields come from the list being changed, so
  // an outdated row cannot put back old values.
  const edit = ({ id }: WritingSource, part: Partial<WritingSource>) =>
    work.start(() =>
      change((sources) => sources.map((source) => (source.id === id ? { ...source, ...part } : source))),
    );
  // The undo holds on to the whole source, id included, so existing citations match it again. It
  // is added at the end: with A, B and C, removing A and undoing gives B, C, A.
  async function remove(source: WritingSource): Promise<WorkNote> {
    await change((sources) => sources.filter(({ id }) => id !== source.id));
    const undo = () => work.start(() => change((sources) => [...sources, source]));
    return { severity: "ok", text: `${source.title} is off the list.`, undo };
  }
  // Joins two records of use: the citations kept by entry key, and the proposals that were
  // accepted. A proposal with any other status does not count.
  function citedBy({ id }: WritingSource): string[] {
    const drafted = Object.keys(writing.citations).filter((key) => writing.citations[key]?.includes(id));
    const accepted = writing.proposals.filter(
      ({ status, sources }) => status === "accepted" && sources.includes(id),
    );
    // The set merges an entry found in both records, so "character/salt-mother" cited in a draft
    // and in an accepted proposal is named once. A key without an entry in the world yields no
    // name and drops out.
    return [...new Set([...drafted, ...accepted.map((one) => `${one.entry_type}/${one.entry_id}`)])].flatMap(
      (key) => names.get(key) ?? [],
    );
  }
  return (
    <StudioSection
      title="Sources"
      about="A source that an entry cites needs a licence before the pack can ship."
      actions={<Button onClick={() => setAdding(true)}>Add source…</Button>}
    >
      <WorkNotice work={work} />
      {writing.sources.length === 0 ? (
        <p className="hvk-note">None yet.</p>
      ) : (
        <Table
          label="The pack’s sources"
          rows={writing.sources}
          rowKey={({ id }) => id}
          columns={[
            { key: "title", head: "Source", cell: (source) => citationText(source) },
            { key: "kind", head: "Kind", cell: ({ kind }) => kind },
            {
              key: "cited",
              head: "Cited by",
              width: "25%",
              cell: (source) => <span className="studio-excerpt">{citedBy(source).join(", ")}</span>,
            },
            {
              key: "licence",
              head: "Licence",
              // The select gives back a plain string. Whatever is not a listed licence, the empty
              // choice included, is stored as "", which means none yet.
              cell: (source) => (
                <Select
                  aria-label={`Licence of ${source.title}`}
                  disabled={work.isBusy}
                  value={source.licence}
                  options={LICENCE_CHOICES}
                  onChange={(chosen) =>
                    edit(source, { licence: isOneOf(SOURCE_LICENCES, chosen) ? chosen : "" })
                  }
                />
              ),
            },
            {
              key: "on",
              head: "In use",
              // Switching a source off changes this one field. It stays in the list with its
              // licence, and its citations are untouched.
              cell: (source) => (
                <Switch
                  aria-label={`Use ${source.title}`}
                  disabled={work.isBusy}
                  checked={source.on}
                  onChange={(on) => edit(source, { on })}
                />
              ),
            },
            {
              key: "remove",
              head: "",
              number: true,
              // A source can be removed only when no entry in the world cites it. Cited ones can
              // still be switched off.
              cell: (source) =>
                citedBy(source).length === 0 && (
                  <IconButton
                    small
                    icon="trash-2"
                    label={`Remove ${source.title}`}
                    disabled={work.isBusy}
                    onClick={() => work.start(() => remove(source))}
                  />
                ),
            },
          ]}
        />
      )}
      {isAdding && (
        <SourceDialog
          onAdd={(source) => change((sources) => [...sources, source])}
          onClose={() => setAdding(false)}
        />
      )}
    </StudioSection>
  );
}

function SourceDialog({
  onAdd,
  onClose,
}: {
  /**
   * Adding closes the dialog only after this resolves; a rejection leaves it open with what was
   * typed.
   */
  onAdd: (source: WritingSource) => Promise<void>;
  onClose: () => void;
}) {
  // The initialiser is a function so that the id is made once, when the dialog opens. It then
  // stays the same through every edit of the form, and a later opening gets a new one.
  const [source, setSource] = useState<WritingSource>(() => ({
    id: crypto.randomUUID(),
    title: "",
    author: "",
    kind: "Book",
    licence: "",
    on: true,
  }));
  return (
    <FormDialog
      title="Add a source"
      actLabel="Add source"
      busyLabel="Adding…"
      canAct={hasText(source.title) && hasText(source.kind)}
      onAct={() => onAdd(source).then(onClose)}
      onDismiss={onClose}
      testId="cs-source"
    >
      <TextField
        label="Title"
        autoFocus
        maxLength={300}
        value={source.title}
        onChange={(title) => setSource({ ...source, title })}
      />
      <TextField
        label="Author"
        optional
        maxLength={300}
        value={source.author}
        onChange={(author) => setSource({ ...source, author })}
      />
      <TextField
        label="Kind of work"
        maxLength={300}
        value={source.kind}
        onChange={(kind) => setSource({ ...source, kind })}
      />
    </FormDialog>
  );
}

/**
 * Keyed by the status of a run; a further status would need its word here.
 */
const ENDINGS = { complete: "Finished", aborted: "Stopped", errored: "Failed" };

/**
 * The total comes from the writing state and is not added up from the rows. The table shows the
 * log backwards, using a reversed copy because the list passed in is read-only.
 */
function PastRuns({ runs, spend }: { runs: readonly RunLogRecord[]; spend: RunCost }) {
  const costText = useCostText();
  // Adds input and output over all stages: stages of 100 and 20, then 50 and 30, give 200. A run
  // without stages gives 0.
  const tokensOf = (run: RunLogRecord) =>
    run.per_stage_usage.reduce((sum, stage) => sum + stage.input_tokens + stage.output_tokens, 0);
  return (
    <StudioSection
      title="Past runs"
      about={`Drafts and suggestions for this pack have cost ${costText(spend)} in all.`}
    >
      {runs.length > 0 && (
        <PortionedTable
          label="Past runs"
          rows={runs.toReversed()}
          rowKey={({ timestamp }) => timestamp}
          columns={[
            { key: "when", head: "When", cell: ({ timestamp }) => relativeTimeText(timestamp) },
            { key: "end", head: "Ended", cell: ({ status }) => ENDINGS[status] },
            { key: "entries", head: "Entries", number: true, cell: (run) => run.entries_generated },
            {
              key: "cost",
              head: "Cost",
              number: true,
              // Builds the same pair of money and tokens that spend has, so single runs and the
              // total are worded by one function.
              cell: (run) => costText({ usd: run.total_cost, tokens: tokensOf(run) }),
            },
          ]}
        />
      )}
    </StudioSection>
  );
}
