import type { RelationshipEdge, RelationshipType } from "../../../common/relationships.ts";
import { isFilledText, isMapping, listOrNone } from "../../../common/unknown-values.ts";
import { findLinkedEntry } from "../../store/entry-index.ts";
import type { LoadedEntry } from "../../store/loaded-entry.ts";
import type { ShownEntry } from "../../store/rules/visible-entries.ts";
import { CONNECTED_TYPES, connectionLabel, connectionVisual } from "../../store/rules/connection-types.ts";
import { wikiLinkTarget } from "../../store/rules/wiki-links.ts";
import { groupEntryEdges } from "../form/edge-groups.ts";

export interface RelationshipRow {
  label: string;
  /** What the person called it themselves is not in it: "secret father" says enough without a name. */
  plainLabel: string;
  /** The way the relationship points; empty for family. */
  glyph: "→" | "←" | "⇄" | "";
  /** Empty when the file names nobody. */
  targetId: string;
  /** What the other one is, where that is known. A relationship that the world keeps does not tell. */
  targetTypes?: readonly string[];
  targetName: string;
}

export interface RelationshipSources {
  entries: readonly LoadedEntry[];
  edges: readonly RelationshipEdge[];
  types: readonly RelationshipType[];
}

/** Family as the character's own file has it, then the relationships that the world keeps. */
export function readRelationshipRows(row: ShownEntry, sources: RelationshipSources): RelationshipRow[] {
  const { entries, edges, types } = sources;
  const nameOf = (id: string, targetTypes?: readonly string[]): string => {
    const name = findLinkedEntry(entries, id, targetTypes)?.entry.name;
    return isFilledText(name) ? name : id;
  };
  const entryId = row.entry.id;
  const { outgoing, incoming, symmetric } = groupEntryEdges(edges, entryId);
  const edgeRow = (type: string, glyph: RelationshipRow["glyph"], targetId: string): RelationshipRow => {
    const label = types.find(({ id }) => id === type)?.label ?? type;
    return { label, plainLabel: label, glyph, targetId, targetName: nameOf(targetId) };
  };
  return [
    ...(row.type === "character" ? familyRows(row, nameOf) : []),
    ...outgoing.map((edge) => edgeRow(edge.type, "→", edge.to_entry_id)),
    ...incoming.map((edge) => edgeRow(edge.type, "←", edge.from_entry_id)),
    ...symmetric.map(({ edge }) => edgeRow(edge.type, "⇄", edge.to_entry_id)),
  ];
}

function familyRows(
  { entry }: ShownEntry,
  nameOf: (id: string, targetTypes: readonly string[]) => string,
): RelationshipRow[] {
  return listOrNone(entry["relationships"]).flatMap((item) => {
    if (!isMapping(item)) return [];
    const { type, label, person } = item;
    if (typeof type !== "string" || connectionVisual(type) !== "family") return [];
    const targetId = wikiLinkTarget(person) ?? "";
    return {
      label: connectionLabel(type, typeof label === "string" ? label : null),
      plainLabel: connectionLabel(type, null),
      glyph: "",
      targetId,
      targetTypes: CONNECTED_TYPES,
      targetName: targetId ? nameOf(targetId, CONNECTED_TYPES) : "unknown",
    };
  });
}
