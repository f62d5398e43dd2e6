/** What the tree of a faction shows on a day, and how a person arranged it. */
import type { Edge } from "@xyflow/react";
import { useMemo, useState } from "react";
import { useCalendarMath } from "../../editing/dates/use-calendar-math.ts";
import type { LoadedEntry } from "../../store/loaded-entry.ts";
import { withDatesOf } from "../../store/rules/dated-items.ts";
import {
  buildOrganisationTimeline,
  organisationOnDay,
  organisationWindow,
} from "../../store/rules/faction-timeline.ts";
import { useSchemasStore } from "../../store/schemas-store.ts";
import { useShownEntries, useShownEntry } from "../../store/use-visible-entries.ts";
import { useEntriesOfType } from "../../store/world-store.ts";
import { toggled } from "../../widgets/toggled.ts";
import { useFactionCutover } from "./faction-cutover.ts";
import { memberNode, officeNode } from "./faction-nodes.tsx";
import {
  chooseChartDay,
  factionMembers,
  factionOrganisationState,
  factionOverview,
  factionSpan,
  filterOffices,
  keptOfficeFilter,
  officeFilterOf,
  projectOffices,
  projectStructure,
  type FactionMember,
  type OfficeFilter,
} from "./faction-organisation.ts";
import { ENTRY_NODE, nudgeOutOfOverlap } from "./nudge.ts";
import { officeChartLayout } from "./office-chart.ts";
import { periodText } from "./organisation-dialogs.tsx";
import { type TreeNode } from "./tree-canvas.tsx";
import { useTreeLayout } from "./use-tree-layout.ts";

/**
 * Draws one of two pictures: cards of members, or offices joined to their parents. The shown
 * faction gives a timeline, the timeline and a day give a projection, and the filter leaves the
 * offices that become nodes. Edges come last, because they depend on which nodes were drawn. The
 * pictures use only what may be shown, while `isEditable` is judged by the whole faction and all
 * characters.
 */
export function useFactionChart(faction: LoadedEntry) {
  const { id } = faction.entry;
  const characters = useEntriesOfType("character");
  const math = useCalendarMath();
  const arrangement = useTreeLayout("faction", id);
  const { layout, isReady, change, moveNode, resetNodes } = arrangement;
  const [collapsedIds, setCollapsed] = useState<ReadonlySet<string>>(new Set());
  /** Chosen by hand; otherwise the day that tells most. */
  const [ownDay, setOwnDay] = useState<number | null>(null);

  const shownFaction = useShownEntry(faction);
  const schemas = useSchemasStore((state) => state.schemas);
  /** What is drawn; the edits are made to the whole. */
  const shown = useMemo(() => {
    // One row goes in and one is expected back, which the `!` below relies on.
    const [row] = withDatesOf(math.calendar, [shownFaction], schemas);
    return row!.entry;
  }, [math.calendar, shownFaction, schemas]);
  const shownCharacters = useShownEntries("character");
  const overview = useMemo(() => factionOverview(shown, shownCharacters), [shown, shownCharacters]);
  const timeline = useMemo(() => buildOrganisationTimeline(shown, math.calendar), [shown, math.calendar]);
  const chosen = useMemo(
    () => chooseChartDay(shown, timeline, math.calendar),
    [shown, timeline, math.calendar],
  );
  // A day chosen by hand wins, even day 0, since `??` passes over null only. Setting it back to
  // null returns to the day that `chooseChartDay` found; if that found none either, the structure
  // is projected without a day.
  const day = ownDay ?? ("day" in chosen ? chosen.day : null);
  const projection = useMemo(
    () =>
      day === null ? projectStructure(timeline) : projectOffices(timeline, organisationOnDay(timeline, day)),
    [timeline, day],
  );

  const isOfMembers = overview.presentation === "legacy-only";
  const members = useMemo(
    () => (isOfMembers ? factionMembers(shown, shownCharacters) : []),
    [isOfMembers, shown, shownCharacters],
  );
  const filter = useMemo(
    () => officeFilterOf(layout.filters, projection.offices),
    [layout.filters, projection],
  );
  // The filter lives in the layout, from which `officeFilterOf` reads it back. `useTreeLayout`
  // does not count filters as arrangement, so undo leaves them alone.
  const keepFilter = (next: OfficeFilter) => {
    const filters = keptOfficeFilter(next);
    change(
      () => ({ filters }),
      (core, ...tree) => core.treeLayoutSetFilters(...tree, filters),
    );
  };
  const offices = useMemo(() => filterOffices(projection.offices, filter), [projection, filter]);
  const nodes = useMemo((): TreeNode[] => {
    // Until the layout has been read nothing is drawn, or cards would first appear in their
    // default places and then jump.
    if (!isReady) return [];
    if (isOfMembers) {
      // Every member gets a place here, so the `!` on `places.get` holds for those without a
      // position of their own. `Object.hasOwn` keeps an id such as "constructor" from finding
      // something inherited.
      const places = rankRows(members);
      return members.map((member) =>
        memberNode(
          member,
          Object.hasOwn(layout.nodePositions, member.characterId)
            ? layout.nodePositions[member.characterId]!
            : places.get(member.characterId)!,
        ),
      );
    }
    const places = officeChartLayout(offices, layout.rolePositions, collapsedIds);
    // An office without a place in the layout is left out, and its lines go with it.
    return offices.flatMap((office) => {
      const place = places.get(office.id);
      return place ? [officeNode(office, place)] : [];
    });
  }, [isReady, isOfMembers, members, offices, layout, collapsedIds]);

  const edges = useMemo((): Edge[] => {
    // A line needs both its ends on the canvas. An office whose parent was filtered out stays, but
    // without a line above it.
    const drawn = new Set(nodes.map((node) => node.id));
    const lines = isOfMembers
      ? layout.connections
      : offices.flatMap(({ id: target, parentId }) =>
          parentId === null ? [] : [{ source: parentId, target }],
        );
    return lines
      .filter(({ source, target }) => drawn.has(source) && drawn.has(target))
      .map(({ source, target }) => ({
        id: `${source}>${target}`,
        source,
        target,
        type: "branch",
        sourceHandle: "bottom",
        targetHandle: "top",
        className: "tree-edge",
      }));
  }, [nodes, isOfMembers, layout.connections, offices]);

  const branches = useMemo(() => {
    // Counted from the filtered offices and not from the nodes, so the count of a collapsed office
    // does not depend on whether its children are drawn.
    const childCounts = new Map<string, number>();
    for (const { parentId } of offices) {
      if (parentId !== null) childCounts.set(parentId, (childCounts.get(parentId) ?? 0) + 1);
    }
    const toggle = (office: string) => setCollapsed((now) => toggled(now, office));
    return { childCounts, collapsedIds, toggle };
  }, [offices, collapsedIds]);

  // A member's card is nudged off the others before it is saved; an office is saved exactly where
  // it was dropped, under `rolePositions`.
  const move = (node: TreeNode, position: { x: number; y: number }, all: readonly TreeNode[]) => {
    if (isOfMembers) return moveNode(node.id, nudgeOutOfOverlap({ ...node, position }, all));
    change(
      ({ rolePositions }) => ({ rolePositions: { ...rolePositions, [node.id]: position } }),
      (core, ...tree) => core.treeLayoutUpdateRolePosition(...tree, node.id, position),
    );
  };
  const connect = (source: string, target: string) =>
    change(
      ({ connections }) => ({ connections: [...connections, { source, target, viaJunctions: [] }] }),
      (core, ...tree) => core.treeLayoutSetConnectionRoute(...tree, source, target, []),
    );
  // Only the line in this direction goes from the shown layout: removing A to B keeps B to A.
  const disconnect = (source: string, target: string) =>
    change(
      ({ connections }) => ({
        connections: connections.filter((one) => one.source !== source || one.target !== target),
      }),
      (core, ...tree) => core.treeLayoutRemoveConnectionRoute(...tree, source, target),
    );
  // Clears the places of offices alone; filters and connections stay.
  const resetOffices = () =>
    change(
      () => ({ rolePositions: {} }),
      (core, ...tree) => core.treeLayoutClearRolePositions(...tree),
    );
  const hasMovedOffices = Object.keys(layout.rolePositions).length > 0;

  const { state, editable: isEditable } = useMemo(
    () => factionOrganisationState(faction.entry, characters),
    [faction, characters],
  );
  const cutover = useFactionCutover(!isEditable);
  const takesMembers = cutover === "pre-cutover" && (state === "legacy-only" || state === "empty");
  const { startDay, endDay } = factionSpan(shown, timeline);
  const given = organisationWindow(shown["founded"], shown["dissolved"], math.calendar);
  /** Of a date that gives only the year, nobody knows the day. */
  const wordsOf = (day: number | null, givenDay: number | null, written: unknown) => {
    // A day equal to that of the written date is given as it was written, so a bare year stays a
    // bare year. Any other day is formatted from the calendar, and no day gives no words.
    if (day === null) return undefined;
    return day === givenDay ? written : math.format(math.dateOfDay(day));
  };

  return {
    arrangement,
    overview,
    timeline,
    projection,
    isOfMembers,
    members,
    isEditable,
    cutover,
    takesMembers,
    span: periodText(
      wordsOf(startDay, given.startDay, shown["founded"]),
      wordsOf(endDay, given.endDay, shown["dissolved"]),
      math.calendar,
    ),
    nodes,
    edges,
    branches,
    move,
    connect,
    disconnect,
    reset: isOfMembers ? resetNodes : hasMovedOffices ? resetOffices : undefined,
    days: { chosen, boundaries: timeline.changeBoundaryDays, math, value: ownDay, onChange: setOwnDay },
    filter,
    keepFilter,
  };
}

/** The members of one rank stand in one row. */
function rankRows(members: readonly FactionMember[]): Map<string, { x: number; y: number }> {
  // Members must come grouped by rank, as each is compared only with the one before. Ten of rank 1
  // and then one of rank 2 fill three rows: eight, two and one.
  const places = new Map<string, { x: number; y: number }>();
  // One before the first row: `rank` is still undefined, so the first member opens row 0 even if
  // its rank is null.
  let row = -1;
  let column = 0;
  let rank: number | null | undefined;
  for (const member of members) {
    // A long row goes on below.
    if (member.rank !== rank || column === 8) {
      row += 1;
      column = 0;
      rank = member.rank;
    }
    places.set(member.characterId, {
      x: column * (ENTRY_NODE.width + 28),
      y: row * (ENTRY_NODE.height + 48),
    });
    column += 1;
  }
  return places;
}
