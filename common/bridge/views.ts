/*
 * Builds the table of calls that store map drawings and pictures, change the layout of tree views,
 * and list or save world-building sessions. Every layout call starts with the same two values that
 * say which tree is meant, so no call relies on a tree chosen earlier. Most layout calls send one
 * small change and answer a whole layout, which lets the caller replace its copy instead of
 * working out the change itself.
 */
import type { TreeFilters, TreeJunction, TreeLayout, TreePosition } from "../tree-layouts.ts";
import { ask, request } from "./kinds.ts";
import type {
  SessionListing,
  SessionSaveAnswer,
  SessionSaveRequest,
} from "../world-builder/session-files.ts";

/** A tree view's layout is addressed by the kind of tree and what it is centred on. */
type Tree = [treeType: string, focusId: string];

/**
 * A drawing is sent as text, a render or an exported picture as bytes. An export that did not save
 * may come without a reason, so a caller must not count on one. Spreading `Tree` makes flat
 * arguments: moving a node takes `treeType`, `focusId`, `nodeId` and `position`, four in all.
 * Several of these are strings side by side, and the compiler does not catch a swap of `source`
 * and `target`. Saving a layout answers only `ok`, unlike the other layout calls, which answer a
 * `TreeLayout`.
 */
export const viewCalls = {
  writeMapDrawing: request<
    [relativePath: string, content: string],
    { ok: true } | { ok: false; reason: string }
  >("doverodiz:writeMapDrawing"),
  writeMapRender: request<
    [relativePath: string, bytes: Uint8Array],
    { ok: true } | { ok: false; reason: string }
  >("doverodiz:writeMapRender"),
  exportMapPicture: request<
    [defaultName: string, bytes: Uint8Array],
    { saved: true; path: string } | { saved: false; reason?: string }
  >("doverodiz:exportMapPicture"),

  treeLayoutLoad: request<[...Tree], TreeLayout>("tree-layout:load"),
  treeLayoutSave: request<[...Tree, layout: TreeLayout], { ok: true }>("tree-layout:save"),
  treeLayoutAddJunction: request<[...Tree, junction: TreeJunction], TreeLayout>("tree-layout:addJunction"),
  treeLayoutRemoveJunction: request<[...Tree, junctionId: string], TreeLayout>("tree-layout:removeJunction"),
  treeLayoutUpdateJunctionPosition: request<
    [...Tree, junctionId: string, position: TreePosition],
    TreeLayout
  >("tree-layout:updateJunctionPosition"),
  treeLayoutUpdateNodePosition: request<[...Tree, nodeId: string, position: TreePosition], TreeLayout>(
    "tree-layout:updateNodePosition",
  ),
  treeLayoutClearNodePosition: request<[...Tree, nodeId: string], TreeLayout>(
    "tree-layout:clearNodePosition",
  ),
  treeLayoutClearNodePositions: request<[...Tree], TreeLayout>("tree-layout:clearNodePositions"),
  treeLayoutSetConnectionRoute: request<
    [...Tree, source: string, target: string, junctionIds: readonly string[]],
    TreeLayout
  >("tree-layout:setConnectionRoute"),
  treeLayoutRemoveConnectionRoute: request<[...Tree, source: string, target: string], TreeLayout>(
    "tree-layout:removeConnectionRoute",
  ),
  treeLayoutUpdateRolePosition: request<[...Tree, roleId: string, position: TreePosition], TreeLayout>(
    "tree-layout:updateRolePosition",
  ),
  treeLayoutClearRolePositions: request<[...Tree], TreeLayout>("tree-layout:clearRolePositions"),
  treeLayoutSetLeaderPromptDismissed: request<[...Tree, dismissed: boolean], TreeLayout>(
    "tree-layout:setLeaderPromptDismissed",
  ),
  treeLayoutSetPropagationEnabled: request<[...Tree, enabled: boolean], TreeLayout>(
    "tree-layout:setPropagationEnabled",
  ),
  treeLayoutSetFilters: request<[...Tree, filters: TreeFilters], TreeLayout>("tree-layout:setFilters"),
  treeLayoutAddPinnedCharacter: request<[...Tree, characterId: string], TreeLayout>(
    "tree-layout:addPinnedCharacter",
  ),
  treeLayoutRemovePinnedCharacter: request<[...Tree, characterId: string], TreeLayout>(
    "tree-layout:removePinnedCharacter",
  ),

  worldBuilderListSessions: ask<SessionListing>("worldBuilder:listSessions"),
  worldBuilderSaveSession: request<[session: SessionSaveRequest], SessionSaveAnswer>(
    "worldBuilder:saveSession",
  ),
};
