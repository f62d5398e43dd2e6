/** One publication of the stage, in order: the check, tiles, art and sound, the shares, the pointer, the pieces. */
import { unreachable } from "../../../../common/campaign/hosted/outcome-rule.ts";
import { markWorld } from "../../../services/newest-question.ts";
import { audienceChoices } from "../../audience/audience-choices.ts";
import { reportUnlike } from "../../audience/shown-previews.ts";
import { buildRuntimeBoard } from "../../scenes/live-board.ts";
import { previewsForChairs } from "../../scenes/scene-projection.ts";
import { deliverStageMedia } from "../../scenes/stage-media.ts";
import { mintUid } from "../../store/uids.ts";
import type { TableNote } from "../table-messages.ts";
import { EMPTY_STORE, type GenerationStore, type Publication } from "./generation-store.ts";
import { leaksIn, unlikePreviews } from "./publication-check.ts";
import { type BuiltStage, forgetPayloads, type StageInput } from "./publication.ts";
import { publishWithRecovery } from "./publish-generation.ts";
import { notShown, publishFailureNote } from "./publish-notes.ts";
import { stageToKeep } from "./stage-receipt.ts";
import { movementClient, tableClients, type TablePointerReading } from "./table-clients.ts";

/** What one screen knows of its table's generations. */
export interface Generations {
  store: GenerationStore;
  /** The highest number that was ever tried. One that failed is not used again: part of it may be staged. */
  last: number;
}

export const NO_GENERATIONS: Generations = { store: EMPTY_STORE, last: 0 };

/** What the service says itself is the record to go on from. */
export function storeAt(told: Exclude<TablePointerReading, { kind: "unknown" }>): GenerationStore {
  const current = told.kind === "current" ? told.generation : null;
  return { ...EMPTY_STORE, current, pointerIsOfRecord: true };
}

export type LivePublishReport = { generations: Generations } & (
  | { outcome: "published" | "pending"; publication: Publication; isDeclared: boolean }
  /** Unsent: it failed before the table was told anything of the stage. */
  | { outcome: "not-shown"; note: TableNote; mayHeal: boolean; isUnsent?: true }
  /** Nothing was shown: while the map was on its way, the campaign was changed, or something came that goes first. */
  | { outcome: "outdated" }
);

export async function publishLiveStage(
  input: StageInput,
  built: BuiltStage,
  known: Generations,
  {
    isDarkForNow = false,
    isSameWorld = markWorld(),
    /** Then it must not be shown any more. `isSent`: its pictures are all at the table. */
    isOutdated = (_isSent: boolean): boolean => false,
    /** Then it has to wait, if its pictures are still on their way. */
    isOvertaken = (): boolean => false,
  } = {},
): Promise<LivePublishReport> {
  const { campaign, scene, registry, live } = input;
  const withhold = (because: string, detail: string) => {
    const note = publishFailureNote({ outcome: "withheld", because, detail });
    return { outcome: "not-shown", note, generations: known, mayHeal: false } as const;
  };
  const unlike = unlikePreviews(built.shares, input);
  reportUnlike(unlike.map(({ audienceKey }) => audienceKey));
  if (unlike[0]) {
    forgetPayloads();
    return withhold("preview-mismatch", unlike[0].part);
  }
  const leaks = leaksIn(built.shares, input);
  if (leaks.length > 0) return withhold("leak-detected", leaks.slice(0, 3).join(", "));

  const choices = audienceChoices(campaign);
  const table = tableClients((audienceKey) => choices.find(({ key }) => key === audienceKey)?.label ?? "you");
  let { store } = known;
  if (!store.pointerIsOfRecord) {
    const told = await table.readPointer();
    if (told.kind === "unknown") {
      const note = publishFailureNote({ outcome: "unreachable", reason: told.reason });
      return { outcome: "not-shown", note, generations: known, mayHeal: true };
    }
    store = storeAt(told);
  }

  // The map's picture outlasts the dark at the table, or bringing the stage back would wait for all of it again.
  const media =
    scene !== null &&
    !isDarkForNow &&
    (await deliverStageMedia(
      {
        sessionUid: live.sessionUid,
        scene,
        map: built.map,
        previews: previewsForChairs(built.previews),
        registry,
        isSameWorld,
      },
      isOvertaken,
    ));
  if (media === null || (media && isOutdated(media.ok)))
    return { outcome: "outdated", generations: { ...known, store } };
  if (media && !media.ok)
    return {
      outcome: "not-shown",
      note: notShown(media.sentence),
      generations: { ...known, store },
      mayHeal: true,
      isUnsent: true,
    };

  const generation = Math.max(store.current ?? 0, known.last) + 1;
  const shares = built.shares.map((share) => {
    const tileUids = (media ? media.tiles.get(share.audienceKey) : null) ?? [];
    return tileUids.length > 0 ? { ...share, tileUids } : share;
  });
  const stage = stageToKeep(campaign, input);
  const receipt = { publicationUid: mintUid(), ...(stage && { stage }) };
  const publication = { generation, receipt, shares };
  const audiencesAtTable = choices.map(({ key }) => key);
  let wasAskedToShow = false;
  let isDeclared = false;
  // A player may move a piece the moment they see it, so the table hears first whose it is.
  const advance = async (number: number) => {
    isDeclared ||= (await declarePieces(live.sessionUid, number, built)) === null;
    if (media && !(await media.showTiles()))
      return unreachable("The table was not told which tiles to show.");
    wasAskedToShow = true;
    return table.advance(number);
  };
  const { attempt, recovery } = await publishWithRecovery(
    { publication, store, audiencesAtTable },
    { ...table, advance },
  );
  if (attempt.outcome === "published")
    return {
      outcome: "published",
      publication,
      isDeclared,
      generations: { store: attempt.store, last: generation },
    };

  // Wherever the table stands now, the next press asks it first.
  const generations = { store: { ...store, pointerIsOfRecord: false }, last: generation };
  if (recovery === "undetermined" && wasAskedToShow)
    return { outcome: "pending", publication, isDeclared, generations };
  return {
    outcome: "not-shown",
    note: publishFailureNote(attempt),
    generations,
    mayHeal: attempt.outcome === "unreachable",
  };
}

/** Says who may move what in this generation. Answers a caveat when it did not land: the Scene is shown all the same. */
export async function declarePieces(
  sessionUid: string,
  generation: number,
  { map, previews }: BuiltStage,
): Promise<string | null> {
  const board = buildRuntimeBoard({ map, previews, sessionUid });
  if (!map || !board) return null;
  const owned = board.tokens.flatMap(({ ownerAudienceKey, projections }) =>
    projections
      .filter(({ audienceKey }) => audienceKey === ownerAudienceKey)
      .map(({ tokenUid }) => ({ generation, tokenProjectionUid: tokenUid, ownerAudienceKey })),
  );
  const answers = await Promise.all([
    movementClient.setMovement(map.permissions.playersMayMoveOwnTokens),
    movementClient.declareRuntimeBoard({ generation, ...board }),
    ...owned.map(movementClient.declareToken),
  ]);
  for (const answer of answers) if (answer.outcome !== "ok") return answer.reason;
  return null;
}
