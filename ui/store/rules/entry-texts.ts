/**
 * The texts of an entry in which names are looked for, each with the path of the field that holds it. A path can be
 * walked through the front matter to change the text: a step into a list names the element with that id.
 */

import type { FrontMatter } from "../../../common/entries.ts";
import { isFilledText, isMapping, listOrNone } from "../../../common/unknown-values.ts";
import { salvageEntryGraph } from "./graphs/entry-graph.ts";
import type { EntryGraphNode } from "./graphs/entry-graph.ts";
import { salvageMapPins } from "./map-pins.ts";
import { readPlanner } from "./graphs/planner-graph.ts";

/** The part of a loaded entry that is read here. */
export interface ReadableEntry {
  type: string;
  entry: FrontMatter;
  body: string;
}

export interface TextField {
  field: string;
  text: string;
}

export function entryTextFields({ type, entry, body }: ReadableEntry): TextField[] {
  const bodyField = { field: "body", text: body };
  switch (type) {
    case "map":
      return [bodyField, ...pinTexts(entry["pins"])];
    case "narrative-planner":
      return plannerTexts(entry["graph"], body);
    case "quest":
    case "dialogue":
      return [bodyField, ...graphTexts(entry["graph"])];
    default:
      return [bodyField];
  }
}

function pinTexts(stored: unknown): TextField[] {
  return salvageMapPins(stored).pins.flatMap((pin) => textsUnder(`pins.${pin.id}`, pin, ["label", "notes"]));
}

/** A planner's body is its beats' texts; there is no path to it as a whole. */
function plannerTexts(storedGraph: unknown, storedBody: string): TextField[] {
  const { graph, body } = readPlanner(storedGraph, storedBody);
  return graph.nodes.flatMap(({ id }) => {
    const text = body.texts.get(id);
    return text ? [{ field: `nodes.${id}.body`, text }] : [];
  });
}

function graphTexts(stored: unknown): TextField[] {
  const { nodes, edges } = salvageEntryGraph(stored).graph;
  return [
    ...nodes.flatMap(nodeTexts),
    ...edges.flatMap((edge) => textsUnder(`graph.edges.${edge.id}`, edge, ["label"])),
  ];
}

function nodeTexts({ id, type, data }: EntryGraphNode): TextField[] {
  const path = `graph.nodes.${id}.data`;
  switch (type) {
    case "start":
      return textsUnder(path, data, ["label"]);
    case "end":
      return textsUnder(path, data, ["outcome"]);
    case "dialogue-line":
      return textsUnder(path, data, ["text", "speaker"]);
    case "choice":
      return listOrNone(data["options"]).flatMap((option) => {
        if (!isMapping(option) || !isFilledText(option["id"])) return [];
        return textsUnder(`${path}.options.${option["id"]}`, option, ["label"]);
      });
    case "quest-marker":
      return textsUnder(path, data, ["objective"]);
    case "condition":
    case "consequence":
    case "subgraph-reference":
      return [];
  }
}

function textsUnder(path: string, record: object, keys: readonly string[]): TextField[] {
  return keys.flatMap((key) => {
    const text = (record as Record<string, unknown>)[key];
    return isFilledText(text) ? [{ field: `${path}.${key}`, text }] : [];
  });
}
