import { useCallback, useEffect, useRef, useState } from "react";

import { withReason } from "../../../common/display-words.ts";
import { emptyTreeLayout, type TreeLayout, type TreePosition } from "../../../common/tree-layouts.ts";
import { bridge, type ScreenBridge } from "../../bridge/devadidov.ts";
import { useEditHistory } from "../../services/edit-history.ts";
import { useNotificationStore } from "../../services/notifications.ts";
import { useUndoKeys } from "../../services/undo-keys.ts";
import { manifestOf, useWorldManifestStore } from "../../store/world-identity-store.ts";
import { useWorldStore } from "../../store/world-store.ts";

const TREE_TYPES = ["family", "faction", "culture", "species", "place"] as const;
export type TreeType = (typeof TREE_TYPES)[number];

export interface ShownTreeLayout {
  layout: TreeLayout;
  /** False until the file has been read. */
  isReady: boolean;
  /** Shows the change at once and saves it. */
  change: (
    shown: (layout: TreeLayout) => Partial<TreeLayout>,
    save: (core: ScreenBridge, treeType: TreeType, focusId: string) => Promise<TreeLayout>,
  ) => void;
  moveNode: (id: string, position: TreePosition) => void;
  /** Puts every card back where the tree itself has it; undefined while none was moved. */
  resetNodes: (() => void) | undefined;
}

interface Shown {
  of: string;
  layout: TreeLayout;
}

/** What lies where. The rest of a layout are choices, which their own buttons take back. */
const ARRANGED = ["nodePositions", "rolePositions", "junctions", "connections"] as const;

function arrangementOf(shown: Shown | null) {
  const { nodePositions, rolePositions, junctions, connections } = shown?.layout ?? NOTHING;
  return { of: shown?.of, nodePositions, rolePositions, junctions, connections };
}

/** What the person arranged in one view, kept in step with its file. */
export function useTreeLayout(treeType: TreeType, focusId: string): ShownTreeLayout {
  const key = `${treeType}:${focusId}`;
  const [shown, setShown] = useState<Shown | null>(null);
  /** Also between two drawings, when more than one card is moved. */
  const latest = useRef(shown);
  const show = useCallback((next: Shown) => setShown((latest.current = next)), []);
  /** How many changes of the view have no answer yet; an earlier answer does not know of the later ones. */
  const pending = useRef(new Map<string, number>());

  useEffect(() => {
    let isCurrent = true;
    const take = (layout: TreeLayout) => isCurrent && show({ of: key, layout });
    loadLayout(treeType, focusId).then(take, (error: unknown) => {
      console.warn("[devadidov] the tree's layout could not be read:", error);
      take(emptyTreeLayout());
    });
    return () => void (isCurrent = false);
  }, [key, treeType, focusId, show]);

  const apply = useCallback<ShownTreeLayout["change"]>(
    (next, save) => {
      const update = (edit: (layout: TreeLayout) => TreeLayout) => {
        const now = latest.current;
        if (now?.of === key) show({ of: key, layout: edit(now.layout) });
      };
      const count = (by: number) => {
        const left = (pending.current.get(key) ?? 0) + by;
        pending.current.set(key, left);
        return left;
      };
      update((layout) => ({ ...layout, ...next(layout) }));
      count(1);
      save(bridge(), treeType, focusId).then(
        (answer) => {
          if (count(-1) === 0) update(() => answer);
        },
        (error: unknown) => {
          count(-1);
          const message = withReason("The tree's arrangement was not saved.", error);
          useNotificationStore.getState().push({ kind: "problem", message, dedupeKey: message });
        },
      );
    },
    [key, treeType, focusId, show],
  );

  const { record, ...history } = useEditHistory(arrangementOf(shown), ({ of: _view, ...arranged }) =>
    apply(
      () => arranged,
      async (core, ...tree) => {
        const layout = { ...(latest.current?.layout ?? NOTHING), ...arranged };
        await core.treeLayoutSave(...tree, layout);
        return layout;
      },
    ),
  );
  useUndoKeys(history);
  const change = useCallback<ShownTreeLayout["change"]>(
    (next, save) => {
      const before = arrangementOf(latest.current);
      apply(next, save);
      const after = arrangementOf(latest.current);
      if (ARRANGED.some((part) => before[part] !== after[part])) record(before, after);
    },
    [apply, record],
  );

  const moveNode = useCallback(
    (id: string, position: TreePosition) =>
      change(
        ({ nodePositions }) => ({ nodePositions: { ...nodePositions, [id]: position } }),
        (core, ...tree) => core.treeLayoutUpdateNodePosition(...tree, id, position),
      ),
    [change],
  );

  const resetNodes = () =>
    change(
      () => ({ nodePositions: {} }),
      (core, ...tree) => core.treeLayoutClearNodePositions(...tree),
    );

  const isReady = shown?.of === key;
  const layout = isReady ? shown.layout : NOTHING;
  const hasMoved = Object.keys(layout.nodePositions).length > 0;
  return { layout, isReady, change, moveNode, resetNodes: hasMoved ? resetNodes : undefined };
}

const NOTHING = emptyTreeLayout();

/**
 * The layouts of all worlds lie in one folder. One entry in the middle names its own; the view of everything is named
 * by the world.
 */
export function useLayoutFocus(focusedId: string | null): string {
  const path = useWorldStore((world) => world.path);
  const uid = useWorldManifestStore((state) => manifestOf(state.resolution)?.world_uid);
  return focusedId ?? wholeWorldFocus(uid ?? path);
}

function wholeWorldFocus(uidOrPath: string | null | undefined): string {
  // A file name takes a part of a path only, and its end tells more.
  return `all_${uidOrPath?.slice(-100) ?? ""}`;
}

/** A world without identity is named by its path. Once it has one, what was arranged until then moves to its new name. */
async function loadLayout(treeType: TreeType, focusId: string): Promise<TreeLayout> {
  const { resolution, resolvedPath } = useWorldManifestStore.getState();
  const uid = manifestOf(resolution)?.world_uid;
  const layout = await bridge().treeLayoutLoad(treeType, focusId);
  if (uid === undefined || focusId !== wholeWorldFocus(uid) || !isUnarranged(layout)) return layout;

  const formerId = wholeWorldFocus(resolvedPath);
  const former = await bridge().treeLayoutLoad(treeType, formerId);
  if (isUnarranged(former)) return layout;
  await bridge().treeLayoutSave(treeType, focusId, former);
  // Or it would come back after every Reset.
  await bridge().treeLayoutSave(treeType, formerId, NOTHING);
  return former;
}

/** Takes the views of everything to the identity that a copied world has got. The original keeps its own. */
export async function copyWorldLayouts(from: string, to: string): Promise<void> {
  for (const treeType of TREE_TYPES) {
    const layout = await bridge().treeLayoutLoad(treeType, wholeWorldFocus(from));
    if (!isUnarranged(layout)) await bridge().treeLayoutSave(treeType, wholeWorldFocus(to), layout);
  }
}

function isUnarranged(layout: TreeLayout): boolean {
  return JSON.stringify({ ...NOTHING, ...layout }) === JSON.stringify(NOTHING);
}
