/*
 * What the person arranged in the tree views: one file for each kind of tree and entry in its middle, in this
 * computer's data folder. Losing one costs only an arrangement, so a damaged file never stops a view; it is kept aside
 * when the next change takes its place.
 */
import { mkdir, readFile } from "node:fs/promises";
import { join } from "node:path";

import {
  emptyTreeLayout,
  type TreeConnectionRoute,
  type TreeFilters,
  type TreeJunction,
  type TreeLayout,
  type TreePosition,
} from "../../common/tree-layouts.ts";
import { isMapping, isText } from "../../common/unknown-values.ts";
import { isNotFound } from "../base/file-presence.ts";
import { type HeldStateFile, withStateFile } from "../base/state-files.ts";

/**
 * Saved layouts are looked up under this name. Under another one they would read as empty without
 * a warning, since a missing file does not count as damage.
 */
export const LAYOUT_DIRNAME = "halvek-tree-layout";

export type TreeLayouts = ReturnType<typeof createTreeLayouts>;

/** Changes the layout in place; answers false when there is nothing to write. */
type Change = (layout: TreeLayout) => boolean | void;

/**
 * Only works out a path; the folder is made by the first write. The editing methods all go through
 * `change` and answer with the whole layout as it stands after the edit.
 */
export function createTreeLayouts(dataFolder: string) {
  const folder = join(dataFolder, LAYOUT_DIRNAME);

  // The kind holds letters only, so the first hyphen of a file name always ends it, even when the
  // focus id has hyphens of its own.
  function fileOf(treeType: string, focusId: string): string {
    // A renamed entry's layouts are found by this form, and nothing may lead out of the folder.
    if (!/^[a-z]+$/.test(treeType)) throw new Error(`Not a kind of tree: ${treeType}`);
    return join(folder, layoutFileName(treeType, focusId));
  }

  // Filters once more before writing, so a layout handed to `saveLayout` or a value set by an edit
  // obeys the same rules as one read from disk.
  async function write(file: HeldStateFile, layout: TreeLayout): Promise<void> {
    await mkdir(folder, { recursive: true });
    await file.write(JSON.stringify(sanitiseLayout(layout), null, 2));
  }

  /**
   * One change at a time for each file, in the order of the calls, so that none is built on a layout that misses
   * another. Nothing may be awaited before the queue.
   */
  async function change(treeType: string, focusId: string, edit: Change): Promise<TreeLayout> {
    // An async function runs without pause up to its first await, so calls made one after another
    // join the queue in that order. A bad kind of tree throws here, and the caller gets a rejected
    // promise.
    const path = fileOf(treeType, focusId);
    return withStateFile(path, async (file) => {
      // Read inside the queue, not before it: the layout then holds what the previous change to
      // this file wrote.
      const { layout, damaged } = await readLayout(path);
      // Only an explicit false skips the write; edits that return nothing are written. An edit
      // that throws leaves here too, before the file is touched.
      if (edit(layout) === false) return layout;
      // Has to come before the write, which would otherwise replace the one copy of the damaged
      // text.
      if (damaged) await file.keepUnreadableAside();
      await write(file, layout);
      return layout;
    });
  }

  // Answers with the junction object inside the layout, not a copy, so a caller that sets a field
  // on it has edited the layout.
  const junctionOf = (layout: TreeLayout, id: string) => layout.junctions.find((one) => one.id === id);

  return {
    async loadLayout(treeType: string, focusId: string): Promise<TreeLayout> {
      const path = fileOf(treeType, focusId);
      // A load takes its turn in the same queue as the changes to that file.
      return withStateFile(path, async () => (await readLayout(path)).layout);
    },
    async saveLayout(treeType: string, focusId: string, layout: TreeLayout): Promise<{ ok: true }> {
      const path = fileOf(treeType, focusId);
      // Replaces the layout as a whole: what the file held before is neither read nor merged.
      await withStateFile(path, (file) => write(file, layout));
      return { ok: true };
    },

    addJunction: (tree: string, focus: string, junction: TreeJunction) =>
      change(tree, focus, (layout) => {
        // Keeps ids unique within a layout, which `junctionOf` relies on when it takes the first
        // match.
        if (junctionOf(layout, junction.id)) throw new Error(`Junction id already exists: ${junction.id}`);
        layout.junctions.push(junction);
      }),
    removeJunction: (tree: string, focus: string, id: string) =>
      change(tree, focus, (layout) => {
        layout.junctions = layout.junctions.filter((junction) => junction.id !== id);
        // The routes would otherwise still name a junction that is gone. A route through j1 and j3
        // keeps j3; one that ran through j1 alone stays, with an empty list.
        for (const route of layout.connections) {
          route.viaJunctions = route.viaJunctions.filter((junctionId) => junctionId !== id);
        }
      }),
    updateJunctionPosition: (tree: string, focus: string, id: string, position: TreePosition) =>
      change(tree, focus, (layout) => {
        const junction = junctionOf(layout, id);
        if (!junction) throw new Error(`Junction not found: ${id}`);
        junction.position = position;
      }),

    updateNodePosition: (tree: string, focus: string, id: string, position: TreePosition) =>
      change(tree, focus, (layout) => {
        // A computed key in a literal always makes an own property, even for an id like
        // `__proto__`, where a plain assignment would set the prototype. An id that is already
        // there gets the new place.
        layout.nodePositions = { ...layout.nodePositions, [id]: position };
      }),
    clearNodePositions: (tree: string, focus: string) =>
      change(tree, focus, (layout) => {
        layout.nodePositions = {};
      }),
    clearNodePosition: (tree: string, focus: string, id: string) =>
      change(tree, focus, (layout) => {
        // Asks for an own key, so an id such as `toString` does not pass for a saved place.
        // Without a saved place the answer is false and the file is left as it is.
        if (!Object.hasOwn(layout.nodePositions, id)) return false;
        delete layout.nodePositions[id];
        return true;
      }),
    updateRolePosition: (tree: string, focus: string, id: string, position: TreePosition) =>
      change(tree, focus, (layout) => {
        // An empty id does not last: `positionsOf` drops it for roles when the layout is written.
        layout.rolePositions = { ...layout.rolePositions, [id]: position };
      }),
    clearRolePositions: (tree: string, focus: string) =>
      change(tree, focus, (layout) => {
        layout.rolePositions = {};
      }),

    setConnectionRoute: (tree: string, focus: string, source: string, target: string, via: string[]) =>
      change(tree, focus, (layout) => {
        // Removing the pair first, in either direction, keeps it to one route; the new one goes
        // last.
        layout.connections = [
          ...routesBesides(layout, source, target),
          { source, target, viaJunctions: via },
        ];
      }),
    removeConnectionRoute: (tree: string, focus: string, source: string, target: string) =>
      change(tree, focus, (layout) => {
        layout.connections = routesBesides(layout, source, target);
      }),

    addPinnedCharacter: (tree: string, focus: string, id: string) =>
      change(tree, focus, (layout) => {
        if (!layout.pinnedCharacters.includes(id)) layout.pinnedCharacters.push(id);
      }),
    removePinnedCharacter: (tree: string, focus: string, id: string) =>
      change(tree, focus, (layout) => {
        layout.pinnedCharacters = layout.pinnedCharacters.filter((pinned) => pinned !== id);
      }),
    setPropagationEnabled: (tree: string, focus: string, enabled: boolean) =>
      change(tree, focus, (layout) => {
        layout.propagation_enabled = enabled;
      }),
    setFilters: (tree: string, focus: string, filters: TreeFilters) =>
      change(tree, focus, (layout) => {
        // Sanitised already here so that the answer shows the filters as they will be stored. The
        // second pass in `write` then finds nothing to drop, and the warning appears once.
        layout.filters = sanitiseFilters(filters);
      }),
    setLeaderPromptDismissed: (tree: string, focus: string, dismissed: boolean) =>
      change(tree, focus, (layout) => {
        layout.leader_prompt_dismissed = dismissed;
      }),
  };
}

export function layoutFileName(treeType: string, focusId: string): string {
  return `${treeType}-${safeFocusId(focusId)}.json`;
}

/** Two focus ids that differ only in what is replaced here share one file. */
export function safeFocusId(focusId: string): string {
  // Each replaced character becomes one underscore, so the cut counts the same before and after.
  // Dots and slashes go too: `../x` becomes `___x`.
  return focusId.replaceAll(/[^A-Za-z0-9_-]/g, "_").slice(0, 120);
}

/** The routes that do not join these two, whichever way they were drawn. */
function routesBesides({ connections }: TreeLayout, one: string, other: string): TreeConnectionRoute[] {
  // Both directions are compared, so a route stored as b to a is also left out when asked for a
  // and b. The others keep their order.
  return connections.filter(
    ({ source, target }) => !((source === one && target === other) || (source === other && target === one)),
  );
}

/**
 * Damaged means that the file is there but could not be read or parsed. Parts that
 * `sanitiseLayout` drops from valid JSON do not count as damage.
 */
async function readLayout(path: string): Promise<{ layout: TreeLayout; damaged: boolean }> {
  try {
    return { layout: sanitiseLayout(JSON.parse(await readFile(path, "utf8"))), damaged: false };
  } catch (error) {
    // A missing file is the normal state of a tree nobody has arranged, so it causes neither a
    // warning nor a copy kept aside.
    if (isNotFound(error)) return { layout: emptyTreeLayout(), damaged: false };
    console.warn("[devadidov] could not read tree layout:", error);
    return { layout: emptyTreeLayout(), damaged: true };
  }
}

// ---- The stored form -----------------------------------------------------------------------------------------

/** What is malformed goes, each on its own; only what is known here reaches the disk. */
export function sanitiseLayout(value: unknown): TreeLayout {
  if (!isMapping(value)) return emptyTreeLayout();
  // A new object with a fixed order of keys, which is also their order in the file. The two
  // switches are on only for a literal true: a stored "yes" reads as false.
  return {
    junctions: itemsOf(value["junctions"], isJunction),
    nodePositions: positionsOf(value["nodePositions"]),
    connections: itemsOf(value["connections"], isRoute),
    propagation_enabled: value["propagation_enabled"] === true,
    pinnedCharacters: itemsOf(value["pinnedCharacters"], isText),
    leader_prompt_dismissed: value["leader_prompt_dismissed"] === true,
    filters: sanitiseFilters(value["filters"]),
    rolePositions: positionsOf(value["rolePositions"], (id) => id !== ""),
  };
}

function sanitiseFilters(value: unknown): TreeFilters {
  if (!isMapping(value)) return {};
  const categories = Object.entries(value);
  // One value that is not text condemns its whole category: `[1, "a"]` goes entirely. An empty
  // list is sound.
  const isSound = (category: [string, unknown]): category is [string, string[]] =>
    Array.isArray(category[1]) && category[1].every(isText);
  const dropped = categories.filter((category) => !isSound(category)).map(([id]) => id);
  if (dropped.length > 0) {
    const noun = dropped.length === 1 ? "category" : "categories";
    console.warn(
      `[devadidov] tree-layout: dropped ${dropped.length} malformed filter ${noun}: ${dropped.join(", ")}`,
    );
  }
  return Object.fromEntries(categories.filter(isSound));
}

/**
 * The second parameter lets a caller refuse ids as well; without it every id is accepted.
 */
function positionsOf(value: unknown, isKept: (id: string) => boolean = () => true) {
  const isSound = (entry: [string, unknown]): entry is [string, TreePosition] =>
    isKept(entry[0]) && isPosition(entry[1]);
  return isMapping(value) ? Object.fromEntries(Object.entries(value).filter(isSound)) : {};
}

/**
 * Anything but an array counts as no items. Items that pass are the same objects as in the input,
 * with whatever other fields they carry.
 */
function itemsOf<Item>(value: unknown, isItem: (item: unknown) => item is Item): Item[] {
  return Array.isArray(value) ? value.filter(isItem) : [];
}

function isPosition(value: unknown): value is TreePosition {
  // `Number.isFinite` converts nothing, so "0" fails, as do NaN and the infinities, which JSON
  // could only store as null.
  return isMapping(value) && Number.isFinite(value["x"]) && Number.isFinite(value["y"]);
}

function isJunction(value: unknown): value is TreeJunction {
  return isMapping(value) && isText(value["id"]) && isText(value["type"]) && isPosition(value["position"]);
}

/**
 * An empty `viaJunctions` is valid and means a route without junctions. Whether the ids in the
 * list belong to junctions of the layout is not looked at.
 */
function isRoute(value: unknown): value is TreeConnectionRoute {
  return (
    isMapping(value) &&
    isText(value["source"]) &&
    isText(value["target"]) &&
    Array.isArray(value["viaJunctions"]) &&
    value["viaJunctions"].every(isText)
  );
}
