/*
 * Shows the web of a world's entries in one of two views, chosen by the address: all connections,
 * or relationships only. The screen holds a filter, which is remembered per view, and the selected
 * entry. From the filter it derives the layers, then chooses the nodes in steps, and hands both to
 * the web and to the filter panel. Changes in the panel or inspector come back through one
 * function and start that path again. Separate messages cover a web still being worked out, a
 * world without connections and a filter that matches nothing.
 */
import { useCallback, useMemo, useState } from "react";
import { useSearchParams } from "react-router";

import { useUiStore } from "../../services/frame-state.ts";
import { findEntryById } from "../../store/entry-index.ts";
import { useInSteps } from "../../store/use-in-steps.ts";
import { useLastKnown } from "../../store/use-last-known.ts";
import { recallView, rememberView } from "../../store/view-memory.ts";
import { Button } from "../../widgets/button.tsx";
import { Segments } from "../../widgets/segments.tsx";
import { Spinner } from "../../widgets/spinner.tsx";
import { NothingYet } from "../nothing-yet.tsx";
import { RelationshipsFilterPanel, type WebFilter } from "./filter-panel.tsx";
import { GRAPH_LAYERS, graphLayersOfTypes, type GraphLayerId } from "./graph-layers.ts";
import { LayeredRelationshipWeb, useGraphLayerContext } from "./layered-relationship-web.tsx";
import { WebInspector } from "./web-inspector.tsx";
import { chooseWebNodes } from "./web-nodes.ts";

/**
 * Both views share one screen and differ in these values alone. The layers count only until a
 * filter has been remembered for the view.
 */
interface WebView {
  /** Its place in the address, and the key under which it is remembered. */
  id: string;
  /** Switched on at first. */
  layers: readonly GraphLayerId[];
  empty: { title: string; body: string };
}

const CONNECTIONS: WebView = {
  id: "connections",
  layers: ["wiki-links"],
  empty: {
    title: "Nothing is connected yet",
    body: "Name one entry in the text of another with [[, and both take their place here.",
  },
};

const RELATIONSHIPS: WebView = {
  id: "relationships",
  layers: ["typed-edges", "kinship"],
  empty: {
    title: "No relationships yet",
    body: "Say on an entry’s page who its allies, rivals and family are, and they take their places here.",
  },
};

/** All that the entries of the world have to do with each other, or only who stands how to whom. */
export function ConnectionsScreen() {
  // Any other value of "show", or none, leads to all connections. The two views are different
  // components, so switching mounts WebScreen anew, and its state starts from the filter of the
  // view that is opened.
  const [address] = useSearchParams();
  return address.get("show") === RELATIONSHIPS.id ? <RelationshipsScreen /> : <WorldConnections />;
}

function WorldConnections() {
  return <WebScreen key={CONNECTIONS.id} view={CONNECTIONS} />;
}

function RelationshipsScreen() {
  return <WebScreen key={RELATIONSHIPS.id} view={RELATIONSHIPS} />;
}

/**
 * One set for all renders. A new one each time would give a new context, and with it start the
 * choice of nodes over and over.
 */
const NO_IDS: ReadonlySet<string> = new Set();
/**
 * isEmpty is false here so that the invitation to write does not flash up before the world has
 * been looked through.
 */
const NOT_CHOSEN_YET = { nodes: [], available: 0, isEmpty: false };
/**
 * The projection is left out on purpose of the type: applied as a change, this lifts every
 * restriction but leaves 3D or flat as it was.
 */
const SHOWS_ALL = {
  activeLayers: new Set(GRAPH_LAYERS.map(({ id }) => id)),
  hiddenTypes: NO_IDS,
  category: "",
  focusId: null,
} as const;

function WebScreen({ view }: { view: WebView }) {
  const filterKey = `${view.id} filter`;
  // A remembered filter is taken as it is. Without one, the view's own layers are on and nothing
  // is hidden. The function form reads the memory at mounting, not on each render.
  const [filter, setFilter] = useState<WebFilter>(
    () =>
      recallView<WebFilter>(filterKey) ?? {
        ...SHOWS_ALL,
        activeLayers: new Set(view.layers),
        projection: "3d",
      },
  );
  // Every change goes through here, so that what is remembered and what is shown stay the same.
  // The parts not named keep their values.
  const change = (part: Partial<WebFilter>) => {
    const next = { ...filter, ...part };
    rememberView(filterKey, next);
    setFilter(next);
  };
  const { activeLayers, hiddenTypes, category, focusId, projection } = filter;

  // No node ids are given, because which nodes there are is only decided below from this context.
  // The web and the layer counts make their own contexts with the chosen ids.
  const world = useGraphLayerContext(NO_IDS);
  const { relationshipTypes } = world;
  // A category narrows the typed relationships alone; family and links stay whole. Edges whose
  // type is not among the known ones drop out as soon as a category is chosen. Without one, the
  // constant list keeps its identity and nothing is worked out again.
  const layers = useMemo(() => {
    if (!category) return GRAPH_LAYERS;
    const wanted = new Set(relationshipTypes.flatMap((type) => (type.category === category ? type.id : [])));
    return graphLayersOfTypes(wanted);
  }, [category, relationshipTypes]);
  // A generator, so that the work on a large world can be done in pieces. The callback keeps its
  // identity until one of its inputs changes.
  const choose = useCallback(
    function* () {
      const shown = layers.filter(({ id }) => activeLayers.has(id));
      const chosen = yield* chooseWebNodes(world, { layers: shown, hiddenTypes, focusId });
      // Only if the filter finds nothing is the world asked again with every layer, type and
      // category and without a focus. That second pass tells a filter that is too narrow from a
      // world where nothing is connected.
      const isEmpty =
        chosen.available === 0 &&
        (yield* chooseWebNodes(world, { layers: GRAPH_LAYERS, hiddenTypes: NO_IDS, focusId: null }))
          .available === 0;
      return { ...chosen, isEmpty };
    },
    [world, layers, activeLayers, hiddenTypes, focusId],
  );
  // There is no value before the first result, and that is what shows the spinner.
  const chosen = useLastKnown(useInSteps(choose));
  const { nodes, available, isEmpty } = chosen ?? NOT_CHOSEN_YET;

  const [selectedId, select] = useState<string | null>(null);
  // Looked up anew on each render, so the inspector closes and the web loses its selection once
  // the entry is no longer among those shown.
  const selected = selectedId === null ? undefined : findEntryById(world.entries, selectedId);
  const [, setAddress] = useSearchParams();
  const startNewEntry = useUiStore((state) => state.startNewEntry);

  // Made once because it stands in one of two panels: a bare one when the world has no
  // connections, else the one with the filters.
  const views = (
    <Segments
      label="What is shown"
      value={view.id}
      onChange={(id) => setAddress(id === CONNECTIONS.id ? {} : { show: id })}
      options={[
        { value: CONNECTIONS.id, label: "Connections" },
        { value: RELATIONSHIPS.id, label: "Relationships" },
      ]}
    />
  );

  return (
    <div className="hvk-canvas canvas-screen">
      <h1 className="hvk-hidden">Connections</h1>
      <LayeredRelationshipWeb
        nodes={nodes}
        activeLayers={activeLayers}
        layers={layers}
        projection={projection}
        selectedId={selected ? selectedId : null}
        onSelect={select}
        memoryKey={view.id}
      />
      {isEmpty && (
        <div className="canvas-empty">
          <NothingYet
            icon="waypoints"
            {...view.empty}
            action={{ label: "New entry", onClick: () => startNewEntry() }}
          />
        </div>
      )}
      {!chosen && (
        <div className="canvas-empty hvk-arrive" style={{ animationDelay: "200ms" }}>
          <Spinner>Looking for connections…</Spinner>
        </div>
      )}
      {chosen && nodes.length === 0 && !isEmpty && (
        <div className="canvas-empty">
          <div className="hvk-empty">
            <h2 className="hvk-heading">No entries are connected like this</h2>
            <div className="hvk-actions">
              <Button onClick={() => change(SHOWS_ALL)}>Show all connections</Button>
            </div>
          </div>
        </div>
      )}
      {isEmpty ? (
        <div className="hvk-canvas__panel web-panel">{views}</div>
      ) : (
        <RelationshipsFilterPanel
          filter={filter}
          onChange={change}
          layers={layers}
          nodes={nodes}
          available={available}
        >
          {views}
        </RelationshipsFilterPanel>
      )}
      {selected && (
        <WebInspector
          row={selected}
          isFocus={selectedId === focusId}
          onFocus={() => change({ focusId: selectedId })}
          onSelect={select}
          onClose={() => select(null)}
        />
      )}
    </div>
  );
}
