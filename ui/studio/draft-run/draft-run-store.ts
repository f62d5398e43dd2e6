/** The one draft run of the window. It goes on while the owner works elsewhere, and saves each entry as it is ready. */
import { create } from "zustand";

import { counted } from "../../../common/display-words.ts";
import type { EntityProposal, ReviewQueueEntry, UsageRecord } from "../../../common/studio/drafting.ts";
import { entryFactsKey, type PackSummary } from "../../../common/studio/registry.ts";
import type { RunCost } from "../../../common/studio/writing.ts";
import { isFilledText, messageOf, textsOf } from "../../../common/unknown-values.ts";
import { nameKey } from "../../ai/extraction/name-keys.ts";
import { bridge } from "../../bridge/devadidov.ts";
import { freeStubId } from "../../store/entry-index.ts";
import { fileIdOf, packRefOf } from "../../store/loaded-entry.ts";
import { readPackContext } from "../../store/pack-entries.ts";
import { appendPackRunLog, matchPlannedEntry } from "../../store/pack-run.ts";
import { wikiLink } from "../../store/rules/wiki-links.ts";
import { resetWithWorld } from "../../store/world-reset.ts";
import {
  type DraftSelectionRow,
  type ListedEntity,
  type WorldMatcher,
  requestEntityListing,
  selectEntitiesToDraft,
  worldEntryMatcher,
} from "../drafting/entity-listing.ts";
import {
  type DraftBrief,
  draftEntry,
  type DraftSource,
  namingFlags,
  type PipelineTools,
} from "../drafting/entry-pipeline.ts";
import { composeFieldInstruction, groundingRules, sourcesInUse } from "../drafting/grounding.ts";
import {
  type BrokerDispatcher,
  buildPipelineRunContext,
  createAuthorBrokerDispatcher,
} from "../drafting/run-context.ts";
import { bookAnswer, NOTHING_SPENT, withAnswerPaid } from "../shared/ai-spend.ts";
import { entryNow, isWritten, listInPack, worldEntries } from "../shared/pack-saves.ts";
import { keysInUse, memberKeyOf, nameOfRow, plannedIdMaker, typesOfPack } from "../shared/studio-entries.ts";
import { tellOfRun } from "../shared/use-work.tsx";
import { saveDraft } from "./draft-saving.ts";

/**
 * An entry goes from waiting to drafting and then to one of the other four. Reused means an entry
 * of the world was taken as it is; flagged means a draft was made but its names need a look.
 */
export type RunStage = "waiting" | "drafting" | "written" | "reused" | "flagged" | "failed";

/**
 * The stages stand in the order of the briefs, one for each, so a place in one list is a place in
 * the other. The review rows are filled for the reviewing phase and emptied when the run ends.
 */
export interface DraftRunState {
  packId: string | null;
  phase: "listing" | "reviewing" | "drafting" | "done" | "failed" | null;
  /**
   * A request, not a state of rest: the run looks at it between steps and may go on for a while
   * after it is set.
   */
  stop: boolean;
  note: string;
  cost: RunCost;
  review: readonly DraftSelectionRow[];
  stages: readonly RunStage[];
}

/**
 * Also the base that conduct spreads when a run starts, so that no cost, stage or stop request of
 * the last run remains.
 */
const NO_RUN: DraftRunState = {
  packId: null,
  phase: null,
  stop: false,
  note: "",
  cost: NOTHING_SPENT,
  review: [],
  stages: [],
};

export const useDraftRun = create<DraftRunState>()(() => NO_RUN);

/**
 * Reviewing counts as running although nothing is being asked of the model, so no second run can
 * start while a list waits for the owner.
 */
export const isRunning = ({ phase }: Pick<DraftRunState, "phase">): boolean =>
  phase === "listing" || phase === "reviewing" || phase === "drafting";

export const ANOTHER_RUN = "A draft run is under way. Let it finish, or stop it, before you start another.";

/**
 * One object for each run. Its identity is compared with current after a wait, to find out whether
 * the run may still write.
 */
interface Run {
  pack: PackSummary;
  calls: UsageRecord[];
  isCostLost: boolean;
  /** Ends the wait for the owner's review; with nothing when the run is stopped. */
  endReview?: (rows: readonly DraftSelectionRow[]) => void;
}

/** A run that is no longer this one belongs to a world that was closed, and writes nothing more. */
let current: Run | null = null;

/**
 * The review is ended with no rows first, or a run waiting for it would hang for good. Its code
 * continues after this function has returned, finds that it is no longer current, and leaves the
 * cleared state alone.
 */
export function dismissDraftRun(): void {
  current?.endReview?.([]);
  current = null;
  useDraftRun.setState(NO_RUN);
}
resetWithWorld(dismissDraftRun);

/**
 * Does not cut off a call under way. The entry being drafted is finished, and draftAll stops
 * before the next one. A run waiting for review has no next step to look at the flag, so its wait
 * is ended here.
 */
export function stopDraftRun(): void {
  useDraftRun.setState({ stop: true });
  current?.endReview?.([]);
}

/**
 * A second click does no harm, since a promise can be resolved just once.
 */
export function confirmDraftReview(rows: readonly DraftSelectionRow[]): void {
  current?.endReview?.(rows);
}

/**
 * Drops the update when the run has been replaced or dismissed, so callers can show progress after
 * a wait without testing for it themselves.
 */
const show = (run: Run, part: Partial<DraftRunState>) => run === current && useDraftRun.setState(part);
/**
 * False both for a stopped run and for one that is no longer current. Where a stopped run still
 * has something to save, the code compares run with current instead.
 */
const goesOn = (run: Run) => run === current && !useDraftRun.getState().stop;
const countAt = (stage: RunStage) => useDraftRun.getState().stages.filter((one) => one === stage).length;

/**
 * Wraps the dispatcher so that each paid answer is added to the run's log, the cost on the card
 * and the total of the pack. With an id, the dispatcher is made for that one entry.
 */
function paidDispatcher(run: Run, entryId?: string): BrokerDispatcher {
  const dispatch = createAuthorBrokerDispatcher(entryId);
  return async (request) => {
    if (run !== current) return { ok: false, errorKind: "unknown", message: "The world was closed." };
    const answer = await dispatch(request);
    // A failed answer is not booked. One that arrives after the run has lost its place is returned
    // but booked nowhere, since the pack it was for may be gone.
    if (!answer.ok || run !== current) return answer;
    run.calls.push({ stage: request.stage, model: answer.model, usage: answer.usage });
    show(run, { cost: withAnswerPaid(useDraftRun.getState().cost, answer) });
    // The text has been paid for, so a failed booking does not fail the draft. It sets a mark, and
    // conduct adds a sentence about it to the closing note.
    await bookAnswer(answer, run.pack.pack_id).catch(() => (run.isCostLost = true));
    return answer;
  };
}

/**
 * The frame around each kind of run: it claims the window, runs the work, writes the log and tells
 * the owner. The work answers with its closing note or throws, and the message of the error
 * becomes the note.
 */
async function conduct(
  pack: PackSummary,
  opening: Partial<DraftRunState>,
  work: (run: Run) => Promise<string>,
): Promise<void> {
  // Returns without a word if a run is under way. Nothing is awaited between this test and the
  // claim below, so two starts cannot both pass.
  if (isRunning(useDraftRun.getState())) return;
  const run: Run = { pack, calls: [], isCostLost: false };
  current = run;
  show(run, { ...NO_RUN, packId: pack.pack_id, ...opening });
  // Success and failure both become a plain value, so the log and the closing note are written
  // either way.
  const end = await work(run).then(
    (note) => ({ phase: "done" as const, note }),
    (error: unknown) => ({ phase: "failed" as const, note: messageOf(error) }),
  );
  if (run !== current) return;
  // An error comes first, even after a stop. Work that ended normally is complete, or aborted if a
  // stop was asked for.
  const status = end.phase === "failed" ? "errored" : goesOn(run) ? "complete" : "aborted";
  // The first row holds the calls of the whole run, and one row for each entry follows: a run of
  // three entries logs four rows.
  const rows = [
    { stage: "run", usage_log: run.calls },
    ...useDraftRun.getState().stages.map((stage) => ({ stage })),
  ];
  await appendPackRunLog(rows, pack.pack_id, status);
  const lost = run.isCostLost ? " The run's cost could not be added to the pack's total." : "";
  show(run, { phase: end.phase, note: end.note + lost, review: [] });
  if (end.phase === "done") tellOfRun(pack, end.note + lost);
  else tellOfRun(pack, `Draft with AI stopped. ${end.note}${lost}`, "problem");
}

const LISTING = { phase: "listing", note: "Asking Tavro AI which entries this pack should hold…" } as const;

/**
 * Asks for new entries, naming those the pack has and those in excluded as not wanted. The
 * research library is left out when the pack's Wizard state says it was skipped. An empty list
 * counts as a failure, so callers can rely on at least one entity.
 */
async function listEntities(run: Run, excluded: readonly string[], count?: number): Promise<ListedEntity[]> {
  const context = await buildPipelineRunContext(run.pack);
  const request = {
    context,
    count,
    schemaTypes: typesOfPack(run.pack, context.schemas).map(({ id }) => id),
    excludeEntities: [...context.packEntries.map(nameOfRow), ...excluded],
    libraryDigest: (await bridge().wizardStateRead(run.pack.pack_id)).skipped_library
      ? []
      : await bridge().sourceLibraryList(),
  };
  const listing = await requestEntityListing(request, paidDispatcher(run));
  if (!listing.ok) throw new Error(listing.reason);
  if (listing.entities.length === 0) throw new Error("Tavro AI proposed no entries. Try a broader topic.");
  return listing.entities;
}

/**
 * The brief stays empty on purpose: keepPlanned takes an empty brief as the sign that nobody has
 * worked on the proposal yet.
 */
const plannedEntry = ({ entity, entryId }: DraftSelectionRow): EntityProposal => ({
  ...entity,
  entry_id: entryId,
  brief: "",
  origin: "ai",
});

/**
 * The type is part of the key, as entries of two types may share an id.
 */
const plannedKey = ({ entry_type, entry_id }: EntityProposal): string => `${entry_type}/${entry_id}`;

/** Of what the model lists, all that nobody has planned in the Wizard meanwhile. */
async function notYetPlanned(
  { pack }: Run,
  entities: readonly ListedEntity[],
  count: number,
  matcher: WorldMatcher,
): Promise<DraftSelectionRow[]> {
  const { proposals } = await bridge().entityListRead(pack.pack_id);
  const names = new Set(proposals.map(({ name }) => nameKey(name)));
  // New ids keep clear of the world's entries and also of planned ones, which have no entry yet.
  const newId = plannedIdMaker([...keysInUse(worldEntries()), ...proposals.map(plannedKey)]);
  return selectEntitiesToDraft(
    entities.filter(({ name }) => !names.has(nameKey(name))),
    count,
    newId,
    matcher,
  );
}

/**
 * The listing was paid for, so the Wizard can go on with it when the run is stopped or Tavro is closed. Of what was
 * `offered` for review the rest leaves the list again, unless somebody has written a brief for it.
 */
async function keepPlanned(
  run: Run,
  rows: readonly DraftSelectionRow[],
  offered: readonly DraftSelectionRow[] = [],
): Promise<void> {
  // A row with a match is an entry the world has already, so there is nothing to plan.
  const planned = rows.filter(({ match }) => !match).map(plannedEntry);
  const isIn = (list: readonly EntityProposal[], one: EntityProposal) =>
    list.some((other) => plannedKey(other) === plannedKey(one));
  const packId = run.pack.pack_id;
  const { proposals } = await bridge().entityListRead(packId);
  // The read may outlast the world. Writing afterwards could put the list into another one.
  if (run !== current) return;
  const refused = offered.map(plannedEntry).filter((one) => !isIn(planned, one));
  // Say A, B and C were offered, A has since been given a brief, and the owner chose C. Refused
  // are A and B; A stays for its brief, B leaves, and C is kept. As C is still in the list, it is
  // not added again.
  const kept = proposals.filter((one) => one.brief !== "" || !isIn(refused, one));
  const added = planned.filter((one) => !isIn(kept, one));
  await bridge().entityListWrite(
    { proposed_at: new Date().toISOString(), proposals: [...kept, ...added] },
    packId,
  );
}

/**
 * For a topic run the saved list is a safety copy, so a failure to keep it is logged and the run
 * goes on.
 */
const warnNotKept = (error: unknown) =>
  console.warn("[devadidov] the list of planned entries was not kept:", error);

/** Lists, lets the owner review, then drafts. */
export function startTopicRun(pack: PackSummary, count: number): Promise<void> {
  return conduct(pack, LISTING, async (run) => {
    const entities = await listEntities(run, [], count);
    // Compares with current and does not ask goesOn, so a stopped run still gets as far as keeping
    // its list.
    if (run !== current) return "";
    const review = await notYetPlanned(run, entities, count, worldEntryMatcher(worldEntries()));
    // Saved before the stop is looked at and before the review opens, so the proposals are there
    // however the run ends.
    await keepPlanned(run, review).catch(warnNotKept);
    if (!goesOn(run)) return summaryOf(run);
    show(run, { phase: "reviewing", review, note: "Check the list. Nothing is drafted until you say so." });
    tellOfRun(pack, "The list of entries to draft waits for you to check it.");
    // Waits without a time limit. Confirming gives the chosen rows; stopping or dismissing gives
    // none.
    const rows = await new Promise<readonly DraftSelectionRow[]>((resolve) => (run.endReview = resolve));
    // No rows means the review was stopped. Going on with an empty choice would count the whole
    // list as refused and remove it.
    if (rows.length > 0) await keepPlanned(run, rows, review).catch(warnNotKept);
    // The model's reason for an entry becomes its brief, and the tier is dropped. For a match, the
    // id and type of the world's entry replace the proposed ones, so draftOne finds that entry.
    const briefs = rows.map(({ entity: { rationale, tier: _tier, ...entity }, entryId, match }) => ({
      ...entity,
      brief: rationale,
      entry_id: match?.id ?? entryId,
      entry_type: match?.type ?? entity.entry_type,
    }));
    return draftAll(run, briefs);
  });
}

/** Only lists: the proposals go to the pack's entity list, where the owner works on them. */
export function startListingRun(pack: PackSummary): Promise<void> {
  return conduct(pack, LISTING, async (run) => {
    const listed = (await bridge().entityListRead(pack.pack_id)).proposals;
    const entities = await listEntities(
      run,
      listed.map(({ name }) => name),
    );
    if (run !== current) return "";
    // Infinity sets no limit, and the matcher that finds nothing leaves the proposals without a
    // match, so they can go to the list.
    const added = await notYetPlanned(run, entities, Infinity, () => undefined);
    // No catch here, unlike in startTopicRun: the list is the whole result, so a failed write has
    // to fail the run.
    await keepPlanned(run, added);
    return `${counted(added.length, "entry", "entries")} added to the entry list.`;
  });
}

export function startBriefsRun(pack: PackSummary, briefs: readonly DraftBrief[]): Promise<void> {
  // The stages are set at the opening, so the card can show the total while context and sources
  // are still being read.
  return conduct(pack, { phase: "drafting", stages: briefs.map(() => "waiting") }, (run) =>
    draftAll(run, briefs),
  );
}

/**
 * Reads each source once, however many briefs name it. One that is missing ends the run before the
 * first entry is drafted.
 */
async function loadSources(briefs: readonly DraftBrief[]): Promise<Map<string, DraftSource>> {
  const sources = new Map<string, DraftSource>();
  for (const id of new Set(
    briefs.flatMap((brief) => [brief.source_a_id, brief.source_b_id]).filter(isFilledText),
  )) {
    const source = await bridge().sourceLibraryLoadContent(id);
    if (!source)
      throw new Error(
        `The briefs name “${id}”, which the research library does not have or cannot read. Nothing was drafted.`,
      );
    sources.set(id, source);
  }
  return sources;
}

/**
 * The briefs of this run come first in the list that is cut. With 150 briefs and 100 entries in
 * the pack, all briefs stay and the last 50 entries are left out.
 */
const MOST_LINK_TARGETS = 200;

/**
 * Reads what the entries share once, then drafts one brief after another. A single failed entry
 * does not end the loop.
 */
async function draftAll(run: Run, briefs: readonly DraftBrief[]): Promise<string> {
  if (!goesOn(run)) return summaryOf(run);
  let stages = briefs.map((): RunStage => "waiting");
  show(run, { phase: "drafting", stages });
  const context = await buildPipelineRunContext(run.pack);
  const sources = await loadSources(briefs);
  const writing = await bridge().writingRead(run.pack.pack_id);
  const links = [
    ...briefs.map((one) => wikiLink(one.entry_id, one.name)),
    ...context.packEntries.map((row) => wikiLink(row.entry.id, nameOfRow(row))),
  ];
  const packNotes = composeFieldInstruction(
    `Entries you may link to: ${links.slice(0, MOST_LINK_TARGETS).join(", ")}`,
    writing.brief,
    groundingRules(sourcesInUse(writing.sources)),
  );
  for (const [place, brief] of briefs.entries()) {
    if (!goesOn(run)) break;
    // Makes a new array with one place changed, so the store sees a new value. The local copy
    // belongs to this run, whatever the store holds by then.
    const reach = (stage: RunStage) => show(run, { stages: (stages = stages.with(place, stage)) });
    reach("drafting");
    const end = await draftOne(run, brief, {
      context,
      sources,
      packNotes,
      dispatch: paidDispatcher(run, brief.entry_id),
    });
    reach(end.stage);
    // A problem that would meet the next entries as well ends the run. The stage was shown just
    // before, so the summary in the message counts this entry too.
    if (end.lastingProblem) throw new Error(`${end.lastingProblem} ${summaryOf(run)}`);
  }
  return summaryOf(run);
}

/** The queue has one row for an id, and an entry of another type may wait there under the same. */
async function placeInQueue({ entry_id, entry_type }: DraftBrief, packId: string) {
  const rows = await bridge().reviewQueueList(packId);
  // An earlier attempt at the same entry is found by its type and planned id, because its row may
  // be filed under another id.
  const earlier = rows.find((row) => row.entry_type === entry_type && plannedIdOf(row) === entry_id);
  // An earlier row is used again. Otherwise a free id is sought, so that the row of another entry
  // is not overwritten.
  const id = earlier?.entry_id ?? freeStubId(entry_id, (one) => rows.some((row) => row.entry_id === one));
  return { id, earlier };
}

/** The row may have another id than its entry. */
export const plannedIdOf = ({ entry_id, brief }: ReviewQueueEntry): string =>
  textsOf(brief, "entry_id").entry_id || entry_id;

async function draftOne(
  run: Run,
  planned: DraftBrief,
  tools: PipelineTools,
): Promise<{ stage: RunStage; lastingProblem?: string }> {
  const packId = run.pack.pack_id;
  const match = matchPlannedEntry(planned, worldEntries());
  const existing = match ? entryNow(match.type, match.id) : undefined;
  const isMember =
    existing &&
    (await readPackContext(packId)).members.some((ref) => entryFactsKey(ref) === memberKeyOf(existing));
  // Text that exists is not written over, and an empty entry from outside the pack is listed as it
  // stands. What remains to be drafted is an entry that does not exist yet, or one of this pack
  // without text.
  if (existing && (isWritten(existing) || !isMember)) {
    await listInPack(packId, [packRefOf(existing)]);
    return { stage: "reused" };
  }
  // With an existing entry the draft takes over its id, so that it fills that entry and does not
  // make a second one.
  const brief = { ...planned, entry_id: existing ? fileIdOf(existing) : planned.entry_id };
  // Marks where this entry's calls begin. With 4 calls in the log and 3 made here, slice(4) gives
  // just those 3 for the queue.
  const firstCall = run.calls.length;
  const outcome = await draftEntry(brief, tools);
  if (run !== current) return { stage: "failed" };

  async function queue(stage: "failed" | "flagged", message: string) {
    const { id, earlier } = await placeInQueue(brief, packId);
    // A copy of the world has a pack of the same id.
    if (run !== current) return { stage };
    // A new attempt that produced no draft keeps the one from the earlier attempt, as the row is
    // about to be replaced.
    const draft = outcome.draft ?? earlier?.draft;
    await bridge().reviewQueueSave(
      {
        entry_id: id,
        entry_type: brief.entry_type,
        brief: { ...brief },
        stage,
        stage_updated_at: new Date().toISOString(),
        ...(draft && { draft }),
        ...(outcome.ok && {
          final_confidence: outcome.confidence,
          verification_status: outcome.verified ? "completed" : "skipped",
        }),
        last_error: { message },
        usage_log: [...(earlier?.usage_log ?? []), ...run.calls.slice(firstCall)],
      },
      packId,
    );
    return { stage };
  }

  // The entry is queued in either case; lastingProblem is added to tell draftAll to stop.
  if (!outcome.ok)
    return {
      ...(await queue("failed", outcome.message)),
      ...(outcome.isLasting && { lastingProblem: outcome.message }),
    };
  // The entry being filled is left out of the comparison, or its own name could be flagged against
  // itself.
  const flags = namingFlags(
    outcome.draft,
    worldEntries().filter((row) => row !== existing),
  );
  // The draft is not saved to the pack but waits in its queue row, with at most five of the flags
  // as the message.
  if (flags.length > 0) return queue("flagged", flags.slice(0, 5).join(" "));
  try {
    await saveDraft(run.pack, brief, outcome.draft);
  } catch (error) {
    // A failed save puts the draft in the queue, so the paid text can still be used. If the world
    // was closed, nothing is queued.
    return run === current ? queue("failed", messageOf(error)) : { stage: "failed" };
  }
  // The row of an earlier attempt is removed after the save has succeeded, so a failure in between
  // cannot lose both.
  const { earlier } = await placeInQueue(brief, packId);
  if (earlier && run === current) await bridge().reviewQueueRemove(earlier.entry_id, packId);
  return { stage: "written" };
}

/**
 * Counts the stages in the store, so it can be called halfway too. Two written, one reused and one
 * flagged give: “2 entries drafted and saved. 1 taken from your world as it is. 1 waits in the
 * review queue.” Parts that do not apply are false and filtered out.
 */
function summaryOf(run: Run): string {
  const [reused, queued] = [countAt("reused"), countAt("failed") + countAt("flagged")];
  return [
    !goesOn(run) && "Stopped.",
    `${counted(countAt("written"), "entry", "entries")} drafted and saved.`,
    reused > 0 && `${reused} taken from your world as ${reused === 1 ? "it is" : "they are"}.`,
    queued > 0 && `${counted(queued, "waits", "wait")} in the review queue.`,
  ]
    .filter(Boolean)
    .join(" ");
}
