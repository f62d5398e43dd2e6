/*
 * Draws entries of one type as a tree of parents and children, and lets the user change who
 * belongs under whom. Three thin screens supply the type, the parent field and the wording;
 * HierarchyTreeScreen does the work for all of them. Shown entries go through visibleHierarchy,
 * which picks ids and edges, then through hierarchicalLayout, which gives positions, and end as
 * nodes and edges on TreeCanvas. A new parent, drawn on the canvas or picked in the inspector, is
 * saved through setParent, while moves, pins and the propagation switch belong to the stored
 * layout.
 */
import { Position, type Edge } from "@xyflow/react";
import { useCallback, useMemo, useRef, useState } from "react";

import { confirmDialog } from "../../services/dialogs.tsx";
import { useUiStore } from "../../services/frame-state.ts";
import type { LoadedEntry } from "../../store/loaded-entry.ts";
import { schemaOf, useSchemasStore } from "../../store/schemas-store.ts";
import { wikiLink, wikiLinkTarget } from "../../store/rules/wiki-links.ts";
import { useWorldStore } from "../../store/world-store.ts";
import { entryTypeIcon } from "../../widgets/entry-types.ts";
import { LinkPicker } from "../../widgets/link-picker.tsx";
import { SeverityNotice } from "../../widgets/severity-notice.tsx";
import { BranchEdge } from "./branch-edge.tsx";
import { Switch } from "../../widgets/tick.tsx";
import { DEFAULT_GENERATIONS, TreeCanvasBar, TreeEdgeLegend, TreeRange } from "./canvas-bar.tsx";
import { dividerNode, entryNode, EntryNode, UnconnectedDivider } from "./entry-node.tsx";
import { EntryInspector } from "./entry-inspector.tsx";
import { hierarchicalLayout, visibleHierarchy } from "./hierarchy.ts";
import { nudgeOutOfOverlap } from "./nudge.ts";
import { forgetSeenRows, InheritFields, PropagationOffer } from "./propagation-offer.tsx";
import { TreeCanvas, type TreeCanvasHandle } from "./tree-canvas.tsx";
import { useEntrySave, useTreeEntries } from "./tree-entries.ts";
import { useTreeRoute } from "./tree-route.ts";
import { TreeSwitcher, TreeTools } from "./tree-tools.tsx";
import { useLayoutFocus, useTreeLayout } from "./use-tree-layout.ts";
import { fieldVisible } from "../../store/rules/spoilers.ts";
import { HIDDEN_ENTRY, shownEntryName } from "../../store/rules/visible-entries.ts";
import {
  useEntriesOfChosenWorld,
  useShownEntries,
  useSpoilerThreshold,
} from "../../store/use-visible-entries.ts";
import { NothingYet } from "../nothing-yet.tsx";

interface HierarchyTree {
  type: "culture" | "species" | "place";
  path: string;
  title: string;
  /** The field that links to an entry's parent. */
  parentField: string;
  /**
   * Labels the picker in the inspector and, in lower case, completes the question “Change its
   * parent culture?”.
   */
  parentLabel: string;
  /**
   * Read from child to parent, as in “Descends from”, although the edges themselves run from
   * parent to child.
   */
  edgeLabel: string;
  nothingYet: string;
  nothingBody: string;
}

export function CultureTreeScreen() {
  return (
    <HierarchyTreeScreen
      type="culture"
      path="/culture-tree"
      title="Culture tree"
      parentField="parent_culture"
      parentLabel="Parent culture"
      edgeLabel="Descends from"
      nothingYet="No cultures yet"
      nothingBody="Here you will see which culture grew out of which."
    />
  );
}

export function SpeciesTreeScreen() {
  return (
    <HierarchyTreeScreen
      type="species"
      path="/species-tree"
      title="Species tree"
      parentField="parent_species"
      parentLabel="Parent species"
      edgeLabel="Belongs to"
      nothingYet="No species yet"
      nothingBody="Here you will see each species under its genus."
    />
  );
}

export function PlaceTreeScreen() {
  return (
    <HierarchyTreeScreen
      type="place"
      path="/place-tree"
      title="Place tree"
      parentField="parent_place"
      parentLabel="Containing place"
      edgeLabel="Lies in"
      nothingYet="No places yet"
      nothingBody="Here you will see each place inside the one that contains it."
    />
  );
}

/**
 * The keys besides unconnectedDivider are the entry types a tree can have. The object lives
 * outside the component because React Flow expects the same one on each render.
 */
const nodeTypes = {
  culture: EntryNode,
  species: EntryNode,
  place: EntryNode,
  unconnectedDivider: UnconnectedDivider,
};

/**
 * One shared empty list: a fresh [] on each render would count as a change and run the memo for
 * visible again.
 */
const NO_PINS: readonly string[] = [];
const edgeTypes = { branch: BranchEdge };

function HierarchyTreeScreen(tree: HierarchyTree) {
  const { type, parentField } = tree;
  const rows = useTreeEntries(type);
  const route = useTreeRoute();
  // Null stands for the whole tree from here on; pins and the range of generations matter only
  // with a focused entry.
  const focusId = route.mode === "focused" ? route.focusedId : null;
  const [generations, setGenerations] = useState(DEFAULT_GENERATIONS);
  const arrangement = useTreeLayout(type, useLayoutFocus(focusId));
  const { layout, isReady, change, moveNode, resetNodes } = arrangement;
  const [selectedId, setSelectedId] = useState<string | null>(null);
  const canvas = useRef<TreeCanvasHandle>(null);

  // Built from rows and not from shownRows, so an entry outside the visible part can still be
  // looked up, for example as a parent.
  const byId = useMemo(() => new Map(rows.map((row) => [row.entry.id, row])), [rows]);
  // Pins mean nothing where everything is shown; a new list of them must not lay the whole tree out again.
  const pins = focusId === null ? NO_PINS : layout.pinnedCharacters;
  const threshold = useSpoilerThreshold();
  const shownRows = useEntriesOfChosenWorld(useShownEntries(type));
  const visible = useMemo(() => {
    const entries = shownRows.map(({ entry }) => ({
      id: entry.id,
      parentId: wikiLinkTarget(entry[parentField]),
    }));
    // Takes the focused generation itself out of the count and halves the rest: a range of 5
    // becomes 2.
    return visibleHierarchy(entries, focusId, pins, (generations - 1) / 2);
  }, [shownRows, parentField, focusId, pins, generations]);
  const placed = useMemo(() => {
    // An empty name falls back to the id as well, which ?? would not do.
    const nameOf = (id: string) => byId.get(id)?.entry.name || id;
    return hierarchicalLayout(visible.ids, visible.edges, layout.nodePositions, nameOf);
  }, [visible, layout.nodePositions, byId]);

  const nodes = useMemo(() => {
    if (!isReady) return [];
    // An id without a row or without a position is skipped, so a card is never built from half of
    // its data.
    const cards = visible.ids.flatMap((id) => {
      const row = byId.get(id);
      const position = placed.positions.get(id);
      return row && position ? [entryNode(row, position, id === focusId)] : [];
    });
    const { unconnected } = placed;
    // The divider sets entries without a tie apart from the tree, so it is left out when there is
    // not a single edge.
    return unconnected && visible.edges.length > 0
      ? [...cards, dividerNode(unconnected, unconnected.count, unconnected.width)]
      : cards;
  }, [isReady, visible, placed, byId, focusId]);
  const edges = useMemo(
    () =>
      visible.edges.map(({ source, target }): Edge => {
        // A stacked child takes its line at the left side, the others at the top. The edge id
        // joins both ends, as in “a>b”, and stays the same across renders.
        const isStacked = placed.stacked.has(target);
        return {
          id: `${source}>${target}`,
          source,
          target,
          type: "branch",
          sourceHandle: "bottom",
          targetHandle: isStacked ? Position.Left : Position.Top,
          className: "tree-edge",
        };
      }),
    [visible, placed],
  );

  const { edit, problem } = useEntrySave();
  // A parentId of null clears the link. The save is not awaited; the inspector shows problem when
  // there is one.
  const setParent = (id: string, parentId: string | null) =>
    void edit(type, id, (row) => withParent(row, parentField, parentId));
  const connect = async (parentId: string, childId: string) => {
    const [parent, child] = [byId.get(parentId), byId.get(childId)];
    // Refuses a parent from the child's own branch, which would close a loop. If b lies under a,
    // drawing from b to a asks for b as a's parent, and b is among a's descendants. The set holds
    // the child too, so a link to itself is refused as well.
    if (!parent || !child || descendantsOf(childId, rows, parentField).has(parentId)) return;
    const before = wikiLinkTarget(child.entry[parentField]);
    // The link is already there: neither ask nor save.
    if (before === parentId) return;
    // Only a move from one parent to another is asked about; a first parent is set at once.
    if (before !== null) {
      const all = useWorldStore.getState().entries;
      // The question names the old parent, so it must keep to the spoiler threshold. A hidden
      // field gives HIDDEN_ENTRY, and a visible one whose name cannot be had falls back to the
      // link target.
      const from = fieldVisible(child.entry, parentField, threshold)
        ? (shownEntryName(all, before, threshold, type) ?? before)
        : HIDDEN_ENTRY;
      const question = `“${child.entry.name}” moves from “${from}” to “${parent.entry.name}”.`;
      const words = {
        title: `Change its ${tree.parentLabel.toLowerCase()}?`,
        okLabel: "Change",
        cancelLabel: "Keep",
      };
      if (!(await confirmDialog(question, words))) return;
    }
    setParent(childId, parentId);
  };

  const find = useCallback(
    (id: string) => {
      // An entry on the canvas is only scrolled to. One outside the visible part is selected and
      // made the focus, which brings its surroundings into view.
      if (visible.ids.includes(id)) canvas.current?.goTo(id);
      else {
        setSelectedId(id);
        route.setFocusLink(wikiLink(id));
      }
    },
    [visible, route],
  );
  // Undefined also when the selected entry is no longer among the rows, and then the inspector
  // goes away.
  const selected = selectedId === null ? undefined : byId.get(selectedId);
  const isParentShown = selected !== undefined && fieldVisible(selected.entry, parentField, threshold);
  // False when the field is hidden, undefined when there is no such parent; in both cases
  // InheritFields is left out.
  const parent = isParentShown && byId.get(wikiLinkTarget(selected.entry[parentField]) ?? "");
  const togglePropagation = (isOn: boolean) => {
    // Switching off drops the remembered rows of this type first; switching on leaves them alone.
    if (!isOn) forgetSeenRows(type);
    change(
      () => ({ propagation_enabled: isOn }),
      (core, ...at) => core.treeLayoutSetPropagationEnabled(...at, isOn),
    );
  };
  // Until the world is ready an empty list proves nothing, so the screen shows only its bar and
  // not the invitation to create a first entry.
  const isWorldReady = useWorldStore((world) => world.status === "ready");
  const schema = useSchemasStore((state) => schemaOf(state.schemas, type));

  // This return has to stay below the hooks, since React needs the same hooks in the same order on
  // each render.
  if (rows.length === 0) {
    return (
      <div className="canvas-screen hvk-canvas tree-nothing">
        <TreeCanvasBar start={<TreeSwitcher type={type} />} />
        {isWorldReady && (
          <NothingYet
            icon={entryTypeIcon(type)}
            title={tree.nothingYet}
            body={tree.nothingBody}
            action={{
              label: `New ${(schema?.name ?? type).toLowerCase()}`,
              onClick: () => useUiStore.getState().startNewEntry({ type }),
            }}
          />
        )}
      </div>
    );
  }
  // In the whole tree, context holds 0 in place of the range, as in “place:all:0”, so a changed
  // range leaves it alone there. Pinning is also off then.
  const isEverythingShown = focusId === null;
  return (
    <TreeCanvas
      ref={canvas}
      label={tree.title}
      nodes={nodes}
      edges={edges}
      nodeTypes={nodeTypes}
      edgeTypes={edgeTypes}
      selectedId={selectedId}
      onSelect={setSelectedId}
      onMove={(node, position, all) => moveNode(node.id, nudgeOutOfOverlap({ ...node, position }, all))}
      onConnect={(from, to) => void connect(from, to)}
      context={`${type}:${focusId ?? "all"}:${isEverythingShown ? 0 : generations}`}
      focusId={focusId}
      bar={
        <TreeCanvasBar
          start={<TreeSwitcher type={type} />}
          end={<TreeTools entryType={type} selectedId={selectedId} onFind={find} onReset={resetNodes} />}
        >
          <TreeRange {...{ route, generations, isEverythingShown }} onGenerations={setGenerations} />
          {layout.propagation_enabled && (
            <PropagationOffer entryType={type} rows={rows} parentField={parentField} />
          )}
        </TreeCanvasBar>
      }
      legend={
        visible.edges.length > 0 && (
          <TreeEdgeLegend rows={[{ label: tree.edgeLabel, stroke: "var(--fg-3)" }]} />
        )
      }
      inspector={
        selected && (
          <EntryInspector
            row={selected}
            treePath={tree.path}
            isFocus={selectedId === focusId}
            canPin={!isEverythingShown}
            arrangement={arrangement}
            onClose={() => setSelectedId(null)}
          >
            {isParentShown && (
              <LinkPicker
                label={tree.parentLabel}
                optional
                types={[type]}
                excludedIds={[...descendantsOf(selected.entry.id, rows, parentField)]}
                value={wikiLinkTarget(selected.entry[parentField])}
                onChange={(entry) => setParent(selected.entry.id, entry?.id ?? null)}
                data-testid="tree-parent"
              />
            )}
            {parent && <InheritFields child={selected} parent={parent} />}
            <Switch checked={layout.propagation_enabled} onChange={togglePropagation}>
              Offer to pass on what changes
            </Switch>
            {problem && <SeverityNotice severity="danger">{problem}</SeverityNotice>}
          </EntryInspector>
        )
      }
    />
  );
}

function withParent(row: LoadedEntry, field: string, parentId: string | null): LoadedEntry {
  // A copy, because the row passed in must keep its old value; only the top level of the entry is
  // changed.
  const entry = { ...row.entry };
  // The key is removed and not set to null, so an entry without a parent has no such field.
  if (parentId === null) delete entry[field];
  else entry[field] = wikiLink(parentId);
  return { ...row, entry };
}

/** The entry itself and all below it: none of them can become its parent. */
function descendantsOf(id: string, rows: readonly LoadedEntry[], parentField: string): Set<string> {
  // Passes over the rows are repeated until one adds nothing, because a child may be listed before
  // its parent. With c under b, b under a and the rows in the order c, b, a search from a finds b
  // in the first pass, c in the second and stops after the third. A loop in the data ends too, as
  // a set takes each id once.
  const found = new Set([id]);
  let size = 0;
  while (found.size > size) {
    size = found.size;
    for (const { entry } of rows) {
      const parent = wikiLinkTarget(entry[parentField]);
      if (parent !== null && found.has(parent)) found.add(entry.id);
    }
  }
  return found;
}
