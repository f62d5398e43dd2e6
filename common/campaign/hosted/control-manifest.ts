/** The stage as a Co-DM is told it: built by the game master's screen, read strictly everywhere else. */
import { isMapping, isOneOf } from "../../unknown-values.ts";
import type { ControlManifestDto } from "./wire-types.ts";
import { everyRow, isAbsent, isFlag, isHandle, isWhole } from "./wire-values.ts";

/**
 * The stage, counts and scene may name uids outside the lists given here; the builder leaves those
 * out.
 */
export interface ManifestSource {
  itemUids: readonly string[];
  stage: { shown: ReadonlySet<string>; spotlightItemUid: string | null; blackout: boolean };
  movesWith?: Readonly<Record<string, number>>;
  sceneUids?: readonly string[];
  liveSceneUid?: string | null;
  /** Only while a fight runs. */
  combatantUids?: readonly string[] | undefined;
}

export function buildControlManifest({
  itemUids,
  stage,
  movesWith = {},
  sceneUids = [],
  liveSceneUid,
  combatantUids,
}: ManifestSource): ControlManifestDto {
  // Whatever `controlManifestFrom` would refuse as unlisted is filtered here. `shown` follows the
  // order of `itemUids`, not of the set. For items [A] and counts { A: 0, B: 2 }, `movesWith` ends
  // up empty: A moves nothing and B is not listed. Lists are copied, so later changes to the
  // source do not reach the manifest.
  return {
    itemUids: [...itemUids],
    shown: itemUids.filter((uid) => stage.shown.has(uid)),
    spotlightItemUid: isOneOf(itemUids, stage.spotlightItemUid) ? stage.spotlightItemUid : null,
    blackout: stage.blackout,
    movesWith: Object.fromEntries(
      Object.entries(movesWith).filter(([uid, count]) => itemUids.includes(uid) && isWhole(count, 1)),
    ),
    sceneUids: [...sceneUids],
    liveSceneUid: isOneOf(sceneUids, liveSceneUid) ? liveSceneUid : null,
    ...(combatantUids && { combatantUids: [...combatantUids] }),
  };
}

/** One bad handle fails the whole, so that a Co-DM is never shown fewer pieces than the game master has. */
export function controlManifestFrom(value: unknown): ControlManifestDto | null {
  if (!isMapping(value)) return null;
  const itemUids = distinctHandles(value["itemUids"]);
  const sceneUids = distinctHandles(value["sceneUids"] ?? []);
  // Undefined means no list was sent, null means a bad one. Keeping them apart lets the result
  // omit the field when no fight runs, yet keep an empty list.
  const combatantUids = isAbsent(value["combatantUids"])
    ? undefined
    : distinctHandles(value["combatantUids"]);
  if (!itemUids || !sceneUids || combatantUids === null) return null;

  const shown = everyRow(value["shown"], (uid) => (isOneOf(itemUids, uid) ? uid : null));
  const spotlightItemUid = value["spotlightItemUid"] ?? null;
  const liveSceneUid = value["liveSceneUid"] ?? null;
  const counts = value["movesWith"] ?? {};
  const { blackout } = value;
  if (!shown || !isFlag(blackout) || !isMapping(counts)) return null;
  // Null is added to the permitted values because having no spotlight or live scene is valid. A
  // uid from outside the lists is not.
  if (!isOneOf([null, ...itemUids], spotlightItemUid) || !isOneOf([null, ...sceneUids], liveSceneUid))
    return null;

  const movesWith: Record<string, number> = {};
  for (const [uid, count] of Object.entries(counts)) {
    // Counts start at 1, so an item that moves nothing must be left out, as the builder does; a 0
    // here refuses the manifest.
    if (!itemUids.includes(uid) || !isWhole(count, 1)) return null;
    movesWith[uid] = count;
  }
  return {
    itemUids,
    shown,
    spotlightItemUid,
    blackout,
    movesWith,
    sceneUids,
    liveSceneUid,
    ...(combatantUids && { combatantUids }),
  };
}

function distinctHandles(list: unknown): string[] | null {
  const handles = everyRow(list, (uid) => (isHandle(uid) ? uid : null));
  // A repeated handle shrinks the set: [A, A] has size 1 against length 2 and is refused. An empty
  // list passes.
  return handles && new Set(handles).size === handles.length ? handles : null;
}
