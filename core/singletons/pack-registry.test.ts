/*
 * Plans actions over a dumped registry and loads the result back, so the comparison covers the
 * whole document: the keys `later` and `colour` and the stray pack have to survive a change. Null
 * stands for an action that changes nothing.
 */
import { expect, test } from "vitest";

import { yamlCompat } from "../../common/yaml.ts";
import { planPackRegistryAction } from "./pack-registry.ts";

const ref = (id: string) => ({ type: "place", id });
const registry = (entry_ids: unknown) => ({
  version: 1,
  later: true,
  packs: ["a stray", { pack_id: "a", colour: "red", entry_ids }],
});
const [mill, weir] = [{ ...ref("mill"), note: "kept" }, ref("weir")];

// `set-membership` stores bare refs, so the second weir, the `{}` and the note on the mill go. A
// plain rename keeps the note.
test.each([
  [{ kind: "add-member", pack_id: "a", ref: ref("ford") }, [mill, weir, "odd", ref("ford")]],
  [{ kind: "add-member", pack_id: "a", ref: weir }, null],
  [{ kind: "set-membership", pack_id: "a", entry_ids: [weir, mill, weir, {}] }, [weir, ref("mill")]],
  [{ kind: "remove-entries", refs: [weir, {}] }, [mill, "odd"]],
  [{ kind: "rename-entry", type: "place", from: "mill", to: "ford" }, [{ ...mill, id: "ford" }, weir, "odd"]],
  [{ kind: "rename-entry", type: "place", from: "mill", to: "weir" }, [weir, "odd"]],
  [{ kind: "rename-entry", type: "quest", from: "mill", to: "ford" }, null],
])("%j changes only what it names", (action, members) => {
  const planned = planPackRegistryAction(yamlCompat.dump(registry([mill, weir, "odd"])), action);
  expect(planned && yamlCompat.load(planned)).toEqual(members && registry(members));
});

// The last prior opens well and is refused only when its members are touched.
test.each([
  "packs: [",
  "- a list",
  "version: 2",
  "{version: 1, packs: none}",
  yamlCompat.dump(registry("none")),
])("%j is never written over", (prior) => {
  expect(() => planPackRegistryAction(prior, { kind: "add-member", pack_id: "a", ref: weir })).toThrow(
    /rewritten over|cannot rewrite/,
  );
});
