/** What the tree views ask about their arrangement. It belongs to this computer, so no world needs to be open. */
import { viewCalls as calls } from "../../common/bridge/views.ts";
import { isMapping } from "../../common/unknown-values.ts";
import type { TreeFilters, TreeJunction, TreeLayout, TreePosition } from "../../common/tree-layouts.ts";
import type { TreeLayouts } from "../world/tree-layouts.ts";
import { textItems } from "./argument-checks.ts";
import type { BridgeRegistry } from "./registry.ts";

/**
 * Arguments come from the page unchecked. Names and ids pass through `text` and shapes through
 * `record` before the store is called, so an incomplete request throws and changes nothing. `tree`
 * and `focus` lead every call and together say which arrangement is meant.
 */
export function registerTreeLayoutChannels(registry: BridgeRegistry, layouts: TreeLayouts): void {
  registry.handle(calls.treeLayoutLoad, (tree, focus) => layouts.loadLayout(text(tree), text(focus)));
  registry.handle(calls.treeLayoutSave, (tree, focus, layout) =>
    // The store keeps of a layout only what is sound.
    layouts.saveLayout(text(tree), text(focus), record<TreeLayout>(layout)),
  );

  registry.handle(calls.treeLayoutAddJunction, (tree, focus, junction) =>
    layouts.addJunction(text(tree), text(focus), record<TreeJunction>(junction)),
  );
  registry.handle(calls.treeLayoutUpdateJunctionPosition, (tree, focus, id, position) =>
    layouts.updateJunctionPosition(text(tree), text(focus), text(id), record<TreePosition>(position)),
  );
  registry.handle(calls.treeLayoutUpdateNodePosition, (tree, focus, id, position) =>
    layouts.updateNodePosition(text(tree), text(focus), text(id), record<TreePosition>(position)),
  );
  registry.handle(calls.treeLayoutUpdateRolePosition, (tree, focus, id, position) =>
    layouts.updateRolePosition(text(tree), text(focus), text(id), record<TreePosition>(position)),
  );
  registry.handle(calls.treeLayoutClearNodePositions, (tree, focus) =>
    layouts.clearNodePositions(text(tree), text(focus)),
  );
  registry.handle(calls.treeLayoutClearRolePositions, (tree, focus) =>
    layouts.clearRolePositions(text(tree), text(focus)),
  );

  // These four take the same three texts, so one loop registers them. The methods are read off the
  // store and later called on their own, so they must work without `this`.
  const ofOneId = [
    [calls.treeLayoutRemoveJunction, layouts.removeJunction],
    [calls.treeLayoutClearNodePosition, layouts.clearNodePosition],
    [calls.treeLayoutAddPinnedCharacter, layouts.addPinnedCharacter],
    [calls.treeLayoutRemovePinnedCharacter, layouts.removePinnedCharacter],
  ] as const;
  for (const [member, change] of ofOneId) {
    registry.handle(member, (tree, focus, id) => change(text(tree), text(focus), text(id)));
  }

  registry.handle(calls.treeLayoutSetConnectionRoute, (tree, focus, source, target, junctionIds) =>
    layouts.setConnectionRoute(text(tree), text(focus), text(source), text(target), textItems(junctionIds)),
  );
  registry.handle(calls.treeLayoutRemoveConnectionRoute, (tree, focus, source, target) =>
    layouts.removeConnectionRoute(text(tree), text(focus), text(source), text(target)),
  );

  // Only a real `true` switches this on. A missing value or the text `"true"` counts as off and
  // does not throw, unlike a missing tree or focus.
  registry.handle(calls.treeLayoutSetPropagationEnabled, (tree, focus, enabled) =>
    layouts.setPropagationEnabled(text(tree), text(focus), enabled === true),
  );
  registry.handle(calls.treeLayoutSetLeaderPromptDismissed, (tree, focus, dismissed) =>
    layouts.setLeaderPromptDismissed(text(tree), text(focus), dismissed === true),
  );
  registry.handle(calls.treeLayoutSetFilters, (tree, focus, filters) =>
    layouts.setFilters(text(tree), text(focus), record<TreeFilters>(filters)),
  );
}

const NOT_SAVED = "The arrangement of this tree was not changed: the request was not complete.";

/**
 * Refuses instead of converting, since a missing focus would otherwise turn into the text
 * `undefined`. Empty text passes.
 */
function text(value: unknown): string {
  if (typeof value !== "string") throw new Error(NOT_SAVED);
  return value;
}

/**
 * Looks only at whether the value is a mapping; `Shape` is the caller's word for it. `{ x: "a" }`
 * would pass as a `TreePosition`, so judging the fields is left to the store.
 */
function record<Shape>(value: unknown): Shape {
  if (!isMapping(value)) throw new Error(NOT_SAVED);
  return value as Shape;
}
