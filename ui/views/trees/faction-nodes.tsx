/*
 * Builds and draws the two kinds of cards in a faction's tree: offices with their holders, and
 * members with a role and rank. The builders put the office or member into the node's data, and
 * the components read it back from there. What is folded does not travel in the nodes but through
 * a context, which the card and the separate button both read and toggle, so the two agree. Names
 * of characters are looked up in the world's entries at drawing time, under the spoiler threshold.
 */
import { Handle, Position, type NodeProps } from "@xyflow/react";
import { createContext, memo, useContext } from "react";

import type { TreePosition } from "../../../common/tree-layouts.ts";
import { TextAsWritten } from "../../entries/entry-body.tsx";
import { useEntryExcerpt } from "../../entries/entry-excerpt.ts";
import { findEntryById } from "../../store/entry-index.ts";
import type { LoadedEntry } from "../../store/loaded-entry.ts";
import { shownEntryName } from "../../store/rules/visible-entries.ts";
import { useSpoilerThreshold } from "../../store/use-visible-entries.ts";
import { useWorldStore } from "../../store/world-store.ts";
import { Button } from "../../widgets/button.tsx";
import { Icon } from "../../widgets/icon.tsx";
import { humanizeLabel } from "../../widgets/labels.ts";
import { handlesOf } from "./entry-node.tsx";
import type { FactionMember, ProjectedOffice } from "./faction-organisation.ts";
import { ENTRY_NODE } from "./nudge.ts";
import { OFFICE_CARD } from "./office-chart.ts";
import type { TreeNode } from "./tree-canvas.tsx";

/** The branches a person has folded, and how many offices each hides. */
export interface OfficeBranches {
  /**
   * An office that is missing here counts as having none below it, and gets nothing to fold.
   */
  childCounts: ReadonlyMap<string, number>;
  collapsedIds: ReadonlySet<string>;
  toggle: (id: string) => void;
}
/**
 * Without a provider no office has a count, so neither the card nor the button offers folding and
 * the empty toggle is not reached.
 */
export const OfficeBranchesContext = createContext<OfficeBranches>({
  childCounts: new Map(),
  collapsedIds: new Set(),
  toggle: () => undefined,
});

/**
 * Keeps the list within a card of fixed size; the rest are only counted.
 */
const HOLDERS_SHOWN = 4;

/**
 * Worked out once, because all offices have the same size; the nodes then share one list.
 */
const OFFICE_HANDLES = handlesOf(OFFICE_CARD);
const MEMBER_HANDLES = handlesOf(ENTRY_NODE);

export function officeNode(office: ProjectedOffice, position: TreePosition): TreeNode {
  return {
    id: office.id,
    type: "office",
    position,
    data: office as unknown as Record<string, unknown>,
    ...OFFICE_CARD,
    handles: OFFICE_HANDLES,
    ariaRole: "button",
  };
}

/**
 * Redrawn when its node's props change or when the context does, so a new context value reaches
 * every office card in spite of the memo.
 */
export const OfficeNode = memo(function OfficeNode({ data }: NodeProps) {
  const { id, office, occupants, vacant, parentInactive } = data as unknown as ProjectedOffice;
  const { childCounts, collapsedIds, toggle } = useContext(OfficeBranchesContext);
  const children = childCounts.get(id) ?? 0;
  const isCollapsed = collapsedIds.has(id);
  // Zero or less when all holders fit, and then no line is added. Six holders give 2: four names
  // and "and 2 more".
  const more = occupants.length - HOLDERS_SHOWN;
  // There is room to say who somebody is who holds an office alone.
  const holderId = occupants.length === 1 ? occupants[0]!.characterId : null;
  // With no holder or with several, holderId is null and the search is skipped. The id may also be
  // null for a sole holder who is not named, and then there are no words about them either.
  const holder = useWorldStore(({ entries }) => holderId && findEntryById(entries, holderId, "character"));
  return (
    <div className="hvk-node tree-node office-node" data-entry-type="faction">
      <Handle type="target" id="top" position={Position.Top} isConnectable={false} />
      <b className="tree-node__name">
        <TextAsWritten text={office.title || "Untitled office"} />
      </b>
      {parentInactive && <span className="hvk-note">The office above it is not active on this day.</span>}
      <ul className="office-node__holders">
        {occupants.slice(0, HOLDERS_SHOWN).map(({ tenure, characterId }) => (
          <li key={tenure.id} className="hvk-clip">
            <Icon name="user-round" size={13} />
            <HolderName characterId={characterId} />
          </li>
        ))}
        {more > 0 && <li className="hvk-note">and {more} more</li>}
        {vacant && <li className="hvk-note">No known holder</li>}
      </ul>
      {holder && <HolderWords row={holder} />}
      {children > 0 && (
        // For the pointer. The card is a button itself and can hold no other; the keys use the inspector's.
        <span
          className="office-node__fold nodrag"
          aria-hidden
          onClick={(event) => {
            // The span lies inside the card, so without this the click would go on to the card and
            // count as choosing the office.
            event.stopPropagation();
            toggle(id);
          }}
        >
          <Icon name={isCollapsed ? "chevron-right" : "chevron-down"} size={14} />
          {isCollapsed ? `Show ${children} below` : "Fold"}
        </span>
      )}
      <Handle type="source" id="bottom" position={Position.Bottom} isConnectable={false} />
    </div>
  );
});

/**
 * A component of its own because the excerpt comes from a hook, which may not be called only when
 * a holder was found.
 */
function HolderWords({ row }: { row: LoadedEntry }) {
  return <span className="tree-node__text">{useEntryExcerpt(row, { prefer: "summary" })}</span>;
}

export function HolderName({ characterId }: { characterId: string | null }) {
  const threshold = useSpoilerThreshold();
  // The hook has to run on every drawing, so an unnamed holder is looked up under an empty id, and
  // the result is set aside by the check for null that follows.
  const name = useWorldStore(({ entries }) =>
    shownEntryName(entries, characterId ?? "", threshold, "character"),
  );
  if (characterId === null) return "A holder";
  // When the lookup gives no name, the id made readable stands in, so the line is not left blank.
  return name ?? humanizeLabel(characterId);
}

/** Folds the offices below one away, or shows them again. Nothing for an office with none below it. */
export function FoldButton({ officeId }: { officeId: string }) {
  const { childCounts, collapsedIds, toggle } = useContext(OfficeBranchesContext);
  const children = childCounts.get(officeId) ?? 0;
  const isCollapsed = collapsedIds.has(officeId);
  // Must stay below useContext, since hooks have to run in the same order on every drawing.
  if (children === 0) return null;
  return (
    <Button
      size="small"
      look="quiet"
      icon={isCollapsed ? "chevron-right" : "chevron-down"}
      aria-expanded={!isCollapsed}
      onClick={() => toggle(officeId)}
    >
      {isCollapsed ? `Show ${children} below` : "Fold"}
    </Button>
  );
}

/**
 * The node takes the character's id, and ids must be unique on a canvas, so a character can stand
 * there once only.
 */
export function memberNode(member: FactionMember, position: TreePosition): TreeNode {
  return {
    id: member.characterId,
    type: "member",
    position,
    data: member as unknown as Record<string, unknown>,
    ...ENTRY_NODE,
    handles: MEMBER_HANDLES,
    ariaRole: "button",
  };
}

export const MemberNode = memo(function MemberNode({ data }: NodeProps) {
  // Only null reads as "No rank"; a rank of 0 is a real one and shows as "Rank 0".
  const { characterId, role, rank } = data as unknown as FactionMember;
  return (
    <div className="hvk-node tree-node" data-entry-type="character">
      <Handle type="target" id="top" position={Position.Top} isConnectable={false} />
      <span className="tree-node__kind">{rank === null ? "No rank" : `Rank ${rank}`}</span>
      <b className="tree-node__name">
        <HolderName characterId={characterId} />
      </b>
      <span className="tree-node__text">
        <TextAsWritten text={role} />
      </span>
      <Handle type="source" id="bottom" position={Position.Bottom} isConnectable={false} />
    </div>
  );
});
