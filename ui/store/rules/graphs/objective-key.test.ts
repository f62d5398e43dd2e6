/*
 * Checks what withObjectiveKey returns for a quest whose objective changed its key from "old":
 * just the fields that differ, or an empty object when the change is ambiguous. Each quest comes
 * from questWith, which takes the keys after the renaming and the rewards still filed under the
 * earlier ones.
 */
import { expect, test } from "vitest";

import { withObjectiveKey } from "./objective-key.ts";

const completes = (objective: string, quest = "[[lamps]]") => ({
  kind: "quest-state",
  quest,
  state: "complete-objective",
  objective,
});
const renamedTo = (after: string) => ({ questId: "lamps", before: "old", after });
/**
 * The failure completes "old" of another quest, so it must stay as it is; that is why no expected
 * result holds `failures`.
 */
const questWith = (keys: string[], rewards: object) => ({
  name: "Lamps",
  objectives: keys.map((id) => ({ id })),
  rewards: { on_objective: rewards },
  failures: [completes("old", "elsewhere")],
  graph: { zoom: 1, nodes: [{ id: "a", data: { marker: "complete-objective", objective: "old" } }] },
});

test("rewards, markers and consequences follow an objective to its new key", () => {
  expect(
    withObjectiveKey(questWith(["new", "b"], { old: [completes("old")], b: [] }), renamedTo("new")),
  ).toEqual({
    rewards: { on_objective: { new: [completes("new")], b: [] } },
    graph: { zoom: 1, nodes: [{ id: "a", data: { marker: "complete-objective", objective: "new" } }] },
  });
});

test.each([
  ["the old key is still another's", questWith(["new", "old"], { old: [] }), "new"],
  ["the new key is another's too", questWith(["new", "new"], { old: [] }), "new"],
  ["the key was emptied", questWith([""], { old: [] }), ""],
])("nothing follows when %s", (_, quest, after) => {
  expect(withObjectiveKey(quest, renamedTo(after))).toEqual({});
});

// Only the rewards are held back, as moving [1] would replace [2]; the marker in the graph still
// follows.
test("a reward that waits under the new key is not written over", () => {
  expect(withObjectiveKey(questWith(["new"], { old: [1], new: [2] }), renamedTo("new"))).not.toHaveProperty(
    "rewards",
  );
});
