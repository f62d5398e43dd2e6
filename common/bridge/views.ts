import { ask, request } from "./kinds.ts";

/** A tree view's layout is addressed by the kind of tree and what it is centred on. */
type Tree = [treeType: string, focusId: string];
type Position = { readonly x: number; readonly y: number };

export const viewMembers = {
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

  treeLayoutLoad: request<[...Tree], unknown>("tree-layout:load"),
  treeLayoutSave: request<[...Tree, layout: unknown], unknown>("tree-layout:save"),
  treeLayoutAddJunction: request<[...Tree, junction: unknown], unknown>("tree-layout:addJunction"),
  treeLayoutRemoveJunction: request<[...Tree, junctionId: string], unknown>("tree-layout:removeJunction"),
  treeLayoutUpdateJunctionPosition: request<[...Tree, junctionId: string, position: Position], unknown>(
    "tree-layout:updateJunctionPosition",
  ),
  treeLayoutUpdateNodePosition: request<[...Tree, nodeId: string, position: Position], unknown>(
    "tree-layout:updateNodePosition",
  ),
  treeLayoutClearNodePosition: request<[...Tree, nodeId: string], unknown>("tree-layout:clearNodePosition"),
  treeLayoutClearNodePositions: request<[...Tree], unknown>("tree-layout:clearNodePositions"),
  treeLayoutSetConnectionRoute: request<
    [...Tree, source: string, target: string, junctionIds: readonly string[]],
    unknown
  >("tree-layout:setConnectionRoute"),
  treeLayoutRemoveConnectionRoute: request<[...Tree, source: string, target: string], unknown>(
    "tree-layout:removeConnectionRoute",
  ),
  treeLayoutUpdateRolePosition: request<[...Tree, roleId: string, position: Position], unknown>(
    "tree-layout:updateRolePosition",
  ),
  treeLayoutClearRolePositions: request<[...Tree], unknown>("tree-layout:clearRolePositions"),
  treeLayoutSetLeaderPromptDismissed: request<[...Tree, dismissed: boolean], unknown>(
    "tree-layout:setLeaderPromptDismissed",
  ),
  treeLayoutSetPropagationEnabled: request<[...Tree, enabled: boolean], unknown>(
    "tree-layout:setPropagationEnabled",
  ),
  treeLayoutSetFilters: request<[...Tree, filters: unknown], unknown>("tree-layout:setFilters"),
  treeLayoutAddPinnedCharacter: request<[...Tree, characterId: string], unknown>(
    "tree-layout:addPinnedCharacter",
  ),
  treeLayoutRemovePinnedCharacter: request<[...Tree, characterId: string], unknown>(
    "tree-layout:removePinnedCharacter",
  ),

  worldBuilderListSessions: ask<unknown>("worldBuilder:listSessions"),
  worldBuilderSaveSession: request<[session: unknown], unknown>("worldBuilder:saveSession"),
};
