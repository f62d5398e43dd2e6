import { withoutComments } from "../../../common/markdown-comments.ts";
import type { AnyEntry } from "../../store/loaded-entry.ts";
import { readPlanner } from "../../store/rules/graphs/planner-graph.ts";

/** The running text of an entry's page. A planner's is its beats, one after the other. */
export function readingText({ type, entry, body }: AnyEntry): string {
  if (type !== "narrative-planner") return body;
  const { graph, body: written } = readPlanner(entry["graph"], body);
  const beats = graph.nodes.map(({ id, data }) => {
    const title = data.title.replace(/\s+/g, " ").trim();
    // A comment that never ends hides no other beat.
    return [title && `## ${title}`, withoutComments(written.texts.get(id) ?? "")];
  });
  return [withoutComments(written.opening), ...beats.flat()].filter(Boolean).join("\n\n");
}
