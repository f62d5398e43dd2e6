// @vitest-environment happy-dom
import { act, fireEvent, screen } from "@testing-library/react";
import { expect, test } from "vitest";

import { splitFrontMatter } from "../../../common/front-matter.ts";
import { dump, loadFrontMatter } from "../../../common/yaml.ts";
import { pageOnCore } from "../../../test/page-on-core.ts";
import { useUiStore } from "../../services/frame-state.ts";
import { useEntryModeStore } from "../../store/editing-stores.ts";
import { useWorldStore } from "../../store/world-store.ts";

/**
 * Every node lies at 0, 0, since no check here depends on places.
 */
const node = (id: string, type: string, data: object) => ({ id, type, position: { x: 0, y: 0 }, data });
const set = (variable: string) => ({ kind: "set-variable", variable, value: { literal: true } });
/**
 * Only "met" is declared, so of the three variables that "pay" sets, "silver" is unknown and the
 * last has no name at all.
 */
const variables = [{ name: "met", type: "boolean", scope: "per-character" }];

test("a broken graph opens, says what is wrong, and loses nothing at the next save", async () => {
  // Each node brings its own trouble: "round" points back at its own entry, "lost" at an entry
  // that does not exist, "odd" hides an unknown op inside a negation, "bare" has a word where its
  // list of options belongs, and "film" has a type that the editor only keeps.
  const nodes = [
    node("round", "subgraph-reference", { targetEntry: "toll" }),
    node("lost", "subgraph-reference", { targetEntry: "gone" }),
    node("odd", "condition", { condition: { op: "!", arg: { op: "xor" } } }),
    node("bare", "choice", { options: "none" }),
    node("pay", "consequence", { consequences: [set("silver"), set("met"), set("")] }),
    node("film", "cutscene", { reel: 2 }),
  ];
  // The edge ends at the node of the unknown type, so the save has to keep both.
  const edges = [{ id: "to-film", source: "round", target: "film" }];
  const file = `---\n${dump({ id: "toll", name: "Toll", graph: { nodes, edges } })}---\n`;
  await using tavro = await pageOnCore({
    files: { "quests/toll.md": file, "_world/variables.yaml": dump({ version: 1, variables }) },
    route: "/entries/toll",
  });
  act(() => useEntryModeStore.getState().setMode("edit"));

  // Findings on variables need the variables store to be ready, which may come after the graph is
  // drawn. Once this one shows, the rest can be read in one go.
  await screen.findByText(/Variable 'silver' is not declared/);
  const problems = (await screen.findByRole("region", { name: "Problems" })).textContent;
  expect(problems).toContain("Subgraph cycle: toll → toll");
  expect(problems).toContain("No quest or dialogue “gone” was found.");
  expect(problems).toContain('At the negated condition: unknown op "xor".');
  expect(problems).toMatch(/kept in the file: .*cutscene/);
  expect(problems).toContain("A consequence is not filled in yet");
  expect(problems).toContain("This choice has no options.");
  // A node is the very place for a character's variable.
  expect(problems).not.toContain("'met'");

  // Adding a node makes a real edit, so that the save has something to write.
  fireEvent.click(screen.getByRole("button", { name: "+ Add node" }));
  await act(async () => useUiStore.getState().saveHandler?.());
  // The lists must match in length and order, so a dropped or doubled node fails here. The added
  // node is compared by type alone, as its id and place are made by the editor.
  expect(loadFrontMatter(splitFrontMatter(await tavro.read("quests/toll.md")).block ?? "")).toMatchObject({
    graph: { nodes: [...nodes, { type: "dialogue-line" }], edges },
  });

  act(() => useEntryModeStore.getState().setMode("read"));
  expect((await screen.findByRole("region", { name: "Graph" })).textContent).toContain("(empty line)");
});

// Two entries share the id "toll", and only targetEntryType tells which of them a reference means.
test("a quest enters the dialogue that shares its id, and not itself", async () => {
  const graphTo = (targetEntryType: string) => ({
    nodes: [node("in", "subgraph-reference", { targetEntry: "[[toll]]", targetEntryType })],
  });
  const file = (graph: object) => `---\n${dump({ id: "toll", name: "Toll", graph })}---\n`;
  // The dialogue starts without nodes, so the way from the quest ends there and no cycle can be
  // found.
  await using tavro = await pageOnCore({
    files: { "quests/toll.md": file(graphTo("dialogue")), "dialogues/toll.md": file({ nodes: [] }) },
    route: "/entries/toll?type=quest",
  });
  act(() => useEntryModeStore.getState().setMode("edit"));
  const problems = async () => (await screen.findByRole("region", { name: "Problems" })).textContent;
  expect(await problems()).not.toMatch(/cycle|was found/);

  // Now the dialogue leads back to the quest, which closes the loop through both files.
  await tavro.write("dialogues/toll.md", file(graphTo("quest")));
  await act(() => useWorldStore.getState().reload());
  // The findings follow the reload in their own time, hence the poll. The quest being edited
  // appears by its bare id, the other entry with its type.
  await expect.poll(problems).toContain("Subgraph cycle: toll (dialogue) → toll → toll (dialogue)");
});
