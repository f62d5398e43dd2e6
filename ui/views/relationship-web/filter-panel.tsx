/*
 * Offers the filters of the web and tells how many entries it shows. The filter itself belongs to
 * the parent: each control reports only the part it changes, and the parent merges that into the
 * rest. The chosen nodes come back in as props, which is where the layer counts and the closing
 * note get their numbers. The menu of entry types reads the chosen world directly, so it does not
 * depend on what is drawn.
 */
import { useMemo, type ReactNode } from "react";

import type { RelationshipCategory } from "../../../common/schemas.ts";
import { entryIndexOf } from "../../store/entry-index.ts";
import { useSchemasStore } from "../../store/schemas-store.ts";
import { useEntriesOfChosenWorld, useShownEntries } from "../../store/use-visible-entries.ts";
import { humanizeLabel } from "../../widgets/labels.ts";
import { LinkPicker } from "../../widgets/link-picker.tsx";
import { Button } from "../../widgets/button.tsx";
import { Menu } from "../../widgets/menu.tsx";
import { Segments } from "../../widgets/segments.tsx";
import { Select } from "../../widgets/select.tsx";
import { RELATIONSHIP_CATEGORY_ORDER } from "../../editing/relationships/relationship-words.ts";
import { toggled } from "../../widgets/toggled.ts";
import { GraphLayerToggles } from "./graph-layer-toggles.tsx";
import type { GraphLayer, GraphLayerId } from "./graph-layers.ts";
import type { WebProjection } from "./web-camera.ts";
import type { WebNode } from "./web-content.ts";

/**
 * The whole state of the controls. It is also what gets remembered for each view.
 */
export interface WebFilter {
  activeLayers: ReadonlySet<GraphLayerId>;
  /**
   * Holds what is hidden, not what is shown, so a type that is new to the world appears without
   * further ado.
   */
  hiddenTypes: ReadonlySet<string>;
  /** Of typed relationships; empty for all. */
  category: RelationshipCategory | "";
  /** The entry around which the web is drawn. */
  focusId: string | null;
  projection: WebProjection;
}

export interface RelationshipsFilterPanelProps {
  filter: WebFilter;
  onChange: (part: Partial<WebFilter>) => void;
  /**
   * Already narrowed to the chosen category, so that the counts beside the layers fit the web.
   */
  layers: readonly GraphLayer[];
  nodes: readonly WebNode[];
  /** How many entries there would be without the limit of what can be drawn. */
  available: number;
  /** Stands at its top. */
  children?: ReactNode;
}

/** What the web shows, at its left. */
export function RelationshipsFilterPanel(props: RelationshipsFilterPanelProps) {
  // The note depends on whether nodes were left out. With 600 nodes and 1,500 available it reads
  // "The 600 best connected of 1,500 entries."; with 600 of 600 it is "600 entries.", and a single
  // node gets "1 entry.".
  const { filter, onChange, layers, nodes, available, children } = props;
  // The category can be changed only while typed relationships are on. Switching that layer off
  // hides the choice but keeps its value for later.
  const { activeLayers, category, focusId, projection } = filter;
  // Kept until the nodes change, since the edges behind the layer counts are worked out anew for
  // each new set.
  const nodeIds = useMemo(() => new Set(nodes.map(({ id }) => id)), [nodes]);
  // A fixed locale, so 1234 reads "1,234" whatever the language of the browser, in keeping with
  // the English text around it.
  const number = (count: number) => count.toLocaleString("en-GB");
  return (
    <div className="hvk-canvas__panel web-panel" data-testid="web-panel">
      {children}
      <LinkPicker
        label="Around an entry"
        placeholder="The whole world"
        value={focusId}
        onChange={(entry) => onChange({ focusId: entry?.id ?? null })}
        data-testid="web-focus"
      />
      <GraphLayerToggles
        activeLayers={activeLayers}
        onChange={(next) => onChange({ activeLayers: next })}
        layers={layers}
        nodeIds={nodeIds}
      />
      {activeLayers.has("typed-edges") && (
        <Select
          aria-label="Kind of relationship"
          value={category}
          options={[
            { value: "", label: "All relationships" },
            ...RELATIONSHIP_CATEGORY_ORDER.map(({ id, label }) => ({ value: id, label })),
          ]}
          onChange={(value) => onChange({ category: value as RelationshipCategory | "" })}
        />
      )}
      <EntryTypesMenu
        hiddenTypes={filter.hiddenTypes}
        onChange={(hiddenTypes) => onChange({ hiddenTypes })}
      />
      <Segments
        label="View"
        value={projection}
        onChange={(next) => onChange({ projection: next })}
        options={[
          { value: "3d", label: "3D" },
          { value: "flat", label: "Flat" },
        ]}
      />
      <p className="hvk-note">
        {available > nodes.length
          ? `The ${number(nodes.length)} best connected of ${number(available)} entries.`
          : nodes.length === 1
            ? "1 entry."
            : `${number(nodes.length)} entries.`}
        {projection === "3d" && " Drag with Shift to turn them."}
      </p>
    </div>
  );
}

/**
 * Lists the entry types of the chosen world with a tick for each that is shown.
 */
function EntryTypesMenu(props: {
  hiddenTypes: ReadonlySet<string>;
  onChange: (hiddenTypes: ReadonlySet<string>) => void;
}) {
  const { hiddenTypes, onChange } = props;
  // Gives the plural name for a line. A type without a schema, or whose schema has no plural name,
  // is labelled from its id.
  const schemas = useSchemasStore((state) => state.schemas);
  const entries = useEntriesOfChosenWorld(useShownEntries());
  // Taken from all entries of the world and not from the nodes. Otherwise a type would leave the
  // menu once hidden, and could not be switched on again.
  const types = [...entryIndexOf(entries).byType.keys()];
  const toggle = (type: string) => onChange(toggled(hiddenTypes, type));
  // Counted over the types at hand, because the hidden ones may include some that this world does
  // not have. With five types here and two hidden, one of them absent, the button says "4 of 5
  // entry types".
  const shown = types.filter((type) => !hiddenTypes.has(type)).length;
  return (
    <Menu
      trigger={
        <Button icon="list-filter" size="small" data-testid="web-types">
          {shown === types.length ? "All entry types" : `${shown} of ${types.length} entry types`}
        </Button>
      }
      lines={types.map((type) => ({
        label: schemas.find(({ id }) => id === type)?.plural_name ?? humanizeLabel(type),
        entryType: type,
        checked: !hiddenTypes.has(type),
        onSelect: () => toggle(type),
      }))}
    />
  );
}
