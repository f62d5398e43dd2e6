/*
 * Runs the edit functions for offices and their holders against one small faction: refusals with
 * their reasons, how a patch merges into a stored row, and what keeps an office from being
 * removed. The tests can share the faction because each edit answers a new organisation and leaves
 * the given one as it was. No store or screen is involved.
 */
import { expect, test } from "vitest";

import type { LoadedEntry } from "../../store/loaded-entry.ts";
import {
  addFactionRole,
  addFactionTenure,
  removeFactionRole,
  updateFactionRole,
  type FactionOrganisation,
} from "./organisation-edits.ts";

/**
 * Master stands above Clerk, and Ann holds Clerk. So Clerk is blocked by its tenure, Master by its
 * child, and putting Master under Clerk closes a loop.
 */
const organisation: FactionOrganisation = {
  roles: [
    { id: "role_aaaaaa", title: "Master", description: "Old" } as never,
    { id: "role_bbbbbb", title: "Clerk", parent_role_id: "role_aaaaaa" },
  ],
  tenures: [{ id: "tenure_aaaaaa", role_id: "role_bbbbbb", character: "[[ann]]" }],
};
const entries = [{ type: "character", entry: { id: "ann", name: "Ann" } }] as LoadedEntry[];

// The edits run while this table is built, before the first case starts. The exact comparison also
// shows that a refusal carries nothing but its reason.
test.each([
  ["blank-title", addFactionRole(organisation, { title: "  " })],
  ["non-finite-order", addFactionRole(organisation, { title: "Page", order: Infinity })],
  ["unknown-parent", addFactionRole(organisation, { title: "Page", parent_role_id: "role_cccccc" })],
  ["parent-cycle", updateFactionRole(organisation, "role_aaaaaa", { parent_role_id: "role_bbbbbb" })],
  ["role-not-found", updateFactionRole(organisation, "role_cccccc", {})],
  ["unknown-role", addFactionTenure(organisation, { roleId: "role_cccccc", characterId: "ann" }, entries)],
  [
    "unknown-character",
    addFactionTenure(organisation, { roleId: "role_aaaaaa", characterId: "bo" }, entries),
  ],
])("%s is refused", (reason, result) => expect(result).toEqual({ ok: false, reason }));

test("a patch keeps what it does not name, and null clears", () => {
  const renamed = updateFactionRole(organisation, "role_aaaaaa", { title: " Mistress " });
  expect(renamed).toMatchObject({ record: { id: "role_aaaaaa", title: "Mistress", description: "Old" } });
  const cleared = updateFactionRole(organisation, "role_aaaaaa", { description: null });
  expect(cleared).toMatchObject({ record: { title: "Master" } });
  // The match above would pass with a description left over, so its absence needs a check of its
  // own.
  expect(cleared.ok && cleared.record).not.toHaveProperty("description");
});

test("an office that is held or reported to is not removed", () => {
  expect(removeFactionRole(organisation, "role_bbbbbb")).toMatchObject({ tenureIds: ["tenure_aaaaaa"] });
  expect(removeFactionRole(organisation, "role_aaaaaa")).toMatchObject({ childRoleIds: ["role_bbbbbb"] });
});

test("of two offices that share an id, which files from elsewhere may hold, only the one shown goes", () => {
  const page = { id: "role_cccccc", title: "Page" };
  const twice = { roles: [page, { ...page, title: "Cook" }], tenures: [] };
  // Removing by id instead of by position would take Cook along with Page and leave no roles.
  expect(removeFactionRole(twice, page.id)).toMatchObject({ next: { roles: [{ title: "Cook" }] } });
});
