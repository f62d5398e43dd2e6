/*
 * Leads the owner from sources and entry types to a list of entries and then to drafting them. The
 * step on screen is the saved one, so moving means writing the new state and then taking it into
 * view. The entry list is read once here and handed to the last two steps, and a change made in
 * one comes back through onList, so the other sees it. The steps write to different places: the
 * types go into the pack's manifest, the plans into the entry list.
 */
import { useState } from "react";

import {
  type BriefInput,
  type EntityListDraft,
  type EntityProposal,
  WIZARD_STEPS,
  type WizardStep,
} from "../../../common/studio/drafting.ts";
import type { PackSummary } from "../../../common/studio/registry.ts";
import { bridge } from "../../bridge/devadidov.ts";
import { confirmLeave } from "../../services/close-guard.ts";
import { useSchemasStore } from "../../store/schemas-store.ts";
import { Button } from "../../widgets/button.tsx";
import { Segments } from "../../widgets/segments.tsx";
import { TickBox } from "../../widgets/tick.tsx";
import { useDraftRunStep } from "../draft-run/draft-run-card.tsx";
import { isRunning, startListingRun, useDraftRun } from "../draft-run/draft-run-store.ts";
import { ResearchLibrary } from "../research/research-library.tsx";
import { changeManifest } from "../shared/pack-saves.ts";
import { StudioSection } from "../shared/studio-parts.tsx";
import { usePackAnswer } from "../shared/use-answer.ts";
import { ReadProblem, useWork, type Work, type WorkNote, WorkNotice } from "../shared/use-work.tsx";
import { BriefDialog, BriefTable, DraftButton, useUnwritten } from "./writing/brief-dialog.tsx";

/**
 * The Record type demands words for each step, so a new step without them does not compile. The
 * order on screen comes from WIZARD_STEPS, not from here.
 */
const STEPS: Record<WizardStep, { label: string; title: string; why: string }> = {
  library: {
    label: "Research library",
    title: "What should the pack draw on?",
    why: "Entries drafted from these texts cite them. Skip this to draft from general knowledge.",
  },
  "entry-types": {
    label: "Entry types",
    title: "Which kinds of entry does it hold?",
    why: "Tavro AI proposes only these, and the checks refuse any other.",
  },
  entities: {
    label: "Entry list",
    title: "Which entries should it have?",
    why: "Let Tavro AI propose a list, or plan each by hand. Nothing is drafted yet.",
  },
  run: {
    label: "Run",
    title: "Draft them",
    why: "Each entry is saved as an AI draft as soon as it is ready.",
  },
};

export function WizardTab({ pack }: { pack: PackSummary }) {
  const saved = usePackAnswer("wizardStateRead", pack.pack_id);
  const list = usePackAnswer("entityListRead", pack.pack_id, useDraftRunStep());
  const work = useWork();
  const state = saved.value;
  // Nothing is drawn until both answers are in, because moving spreads the saved state and the
  // steps need the list.
  if (!state || !list.value) return <ReadProblem of={[saved, list]} />;
  const step = state.current_step;
  const place = WIZARD_STEPS.indexOf(step);
  // At either end the index falls outside the array and gives undefined, which is what hides Back
  // on the first step and Next on the last.
  const [before, next] = [WIZARD_STEPS[place - 1], WIZARD_STEPS[place + 1]];
  // Names the flag that records a skip. It is null on steps that cannot be skipped, which hides
  // the Skip button and keeps a move from writing a flag.
  const skipKey =
    step === "library" ? "skipped_library" : step === "entry-types" ? "skipped_entry_types" : null;
  // Each change of step goes through here. Skip passes true and Next passes false; Back and the
  // step bar pass nothing, which leaves the stored flag as it was.
  const go = (current_step: WizardStep, skipped?: boolean) =>
    work.start(async () => {
      // Asked before anything is written, so staying leaves the saved state untouched.
      if (!(await confirmLeave())) return;
      // The flag belongs to the step being left, not the one entered: Skip on the library step
      // stores skipped_library as true together with the following step.
      const moved = {
        ...state,
        current_step,
        last_visited_at: new Date().toISOString(),
        ...(skipKey && skipped !== undefined && { [skipKey]: skipped }),
      };
      await bridge().wizardStateWrite(moved, pack.pack_id);
      // Comes after the write, so if that fails the page stays on the step that is really stored.
      saved.take(moved);
    });
  return (
    <>
      <div className="studio-row">
        <div>
          <Segments
            label="Steps"
            value={step}
            onChange={(chosen) => go(chosen)}
            options={WIZARD_STEPS.map((value) => ({ value, label: STEPS[value].label }))}
          />
        </div>
        <span className="hvk-note">
          {place + 1} of {WIZARD_STEPS.length}
        </span>
      </div>
      <WorkNotice work={work} />
      <StudioSection title={STEPS[step].title} about={STEPS[step].why}>
        {step === "library" && <ResearchLibrary />}
        {step === "entry-types" && <TypesStep pack={pack} work={work} />}
        {step === "entities" && <EntitiesStep pack={pack} work={work} list={list.value} onList={list.take} />}
        {step === "run" && <RunStep pack={pack} list={list.value} />}
      </StudioSection>
      <div className="hvk-actions">
        {before && (
          <Button look="quiet" onClick={() => go(before)}>
            Back
          </Button>
        )}
        {next && skipKey && <Button onClick={() => go(next, true)}>Skip</Button>}
        {next && <Button onClick={() => go(next, false)}>Next</Button>}
      </div>
    </>
  );
}

function TypesStep({ pack, work }: { pack: PackSummary; work: Work }) {
  const schemas = useSchemasStore((state) => state.schemas);
  // A pack without a manifest shows no type as ticked.
  const allowed = pack.manifest?.entry_type_allowlist ?? [];
  // Works on the manifest handed to the callback, not on the list shown. The type is taken out
  // first and then added if ticked, so it cannot be stored twice; ticking b in a list of a, b, c
  // gives a, c, b.
  const allow = (type: string, on: boolean) =>
    work.start(() =>
      changeManifest(pack.pack_id, (manifest) => ({
        ...manifest,
        entry_type_allowlist: [
          ...manifest.entry_type_allowlist.filter((one) => one !== type),
          ...(on ? [type] : []),
        ],
      })),
    );
  return (
    <div className="studio-ticks">
      {schemas.map(({ id, name }) => (
        <TickBox
          key={id}
          checked={allowed.includes(id)}
          disabled={work.isBusy}
          onChange={(on) => allow(id, on)}
        >
          {name}
        </TickBox>
      ))}
    </div>
  );
}

/** Until the owner writes a brief, the reason for listing the entry serves as one. */
const withBriefs = ({ proposals }: EntityListDraft): EntityProposal[] =>
  proposals.map((one) => ({ ...one, brief: one.brief || one.rationale }));

function EntitiesStep({
  pack,
  work,
  list,
  onList,
}: {
  pack: PackSummary;
  work: Work;
  list: EntityListDraft;
  /**
   * Gets the whole list after it has been written, to be shown in place of the old one.
   */
  onList: (list: EntityListDraft) => void;
}) {
  const hasRun = useDraftRun(isRunning);
  // Null means no dialog, "new" an empty one, and a proposal the one being changed.
  const [edited, setEdited] = useState<EntityProposal | "new" | null>(null);
  // The one way in which this step writes the list. An edit is a function, so that it can be
  // applied to the list just read and not to the one on screen.
  async function change(edit: (proposals: EntityProposal[]) => EntityProposal[]): Promise<void> {
    // A listing may have added to it meanwhile.
    const now = await bridge().entityListRead(pack.pack_id);
    // The spread keeps whatever else the list holds; only the proposals are replaced.
    const changed = { ...now, proposals: edit(now.proposals) };
    await bridge().entityListWrite(changed, pack.pack_id);
    onList(changed);
  }
  // The id alone is not enough, since entries of two types may share one.
  const isSame = (one: BriefInput, other: BriefInput) =>
    one.entry_id === other.entry_id && one.entry_type === other.entry_type;
  function save(brief: BriefInput): Promise<void> {
    // The defaults stand before the spread, so a tier, rationale or origin that the brief brings
    // with it wins over them.
    const proposal: EntityProposal = { tier: "supporting", rationale: "", origin: "manual", ...brief };
    // A changed plan keeps its place in the list. It is found by the id and type it had when the
    // dialog opened, because the saved brief may have new ones. A new plan goes to the end.
    return change((all) =>
      edited && edited !== "new"
        ? all.map((one) => (isSame(one, edited) ? proposal : one))
        : [...all, proposal],
    );
  }
  async function remove(gone: BriefInput): Promise<WorkNote> {
    // Keeps the full proposals for the undo, as the brief that comes from the table need not hold
    // all their fields.
    const removed = list.proposals.filter((one) => isSame(one, gone));
    await change((all) => all.filter((one) => !isSame(one, gone)));
    // Runs as work of its own and reads the list again, so changes made after the removal are
    // kept. What comes back is put at the end, not in its old place.
    const undo = () => work.start(() => change((all) => [...all, ...removed]));
    return { severity: "ok", text: `${gone.name} is off the list.`, undo };
  }
  return (
    <>
      <div className="hvk-actions">
        <Button icon="sparkles" disabled={hasRun} onClick={() => void startListingRun(pack)}>
          Propose with AI
        </Button>
        <Button icon="plus" onClick={() => setEdited("new")}>
          Plan an entry…
        </Button>
      </div>
      <BriefTable
        label="Entry list"
        briefs={withBriefs(list)}
        disabled={work.isBusy}
        onEdit={setEdited}
        onRemove={(gone) => work.start(() => remove(gone))}
      />
      {edited && (
        <BriefDialog
          pack={pack}
          brief={edited === "new" ? null : edited}
          others={list.proposals}
          onSave={save}
          onClose={() => setEdited(null)}
        />
      )}
    </>
  );
}

function RunStep({ pack, list }: { pack: PackSummary; list: EntityListDraft }) {
  const open = useUnwritten(pack, withBriefs(list));
  return (
    <div className="hvk-actions">
      <DraftButton pack={pack} briefs={open} />
      <span className="hvk-note">
        {list.proposals.length === 0
          ? "Nothing is on the entry list yet."
          : `${list.proposals.length - open.length} of ${list.proposals.length} on the entry list are written.`}
      </span>
    </div>
  );
}
