import { expect, test } from "vitest";

import type { DeleteWorldResult, WorldDeletionPolicy } from "../../../common/world-removal.ts";
import { runDeleteWorld, type WorldDeletionDeps } from "./delete-world.ts";

const allowed: WorldDeletionPolicy = {
  status: "allowed",
  role: "local",
  vodezizEviz: false,
  acknowledgements: [],
  token: "t",
};
const deleted: DeleteWorldResult = {
  status: "deleted",
  folders: [],
  toOsTrash: true,
  closedCurrent: true,
  localCleanup: "complete",
};
const noTrash: DeleteWorldResult = {
  status: "failed",
  reason: "no-os-trash",
  message: "No bin.",
  stillExists: true,
  permanentAllowed: true,
  closedCurrent: true,
};

/** Runs the flow for an open world; answers the outcome with everything that happened, in order. */
async function run(given: Partial<WorldDeletionDeps>, results: DeleteWorldResult[] = [deleted]) {
  const steps: string[] = [];
  const deps: WorldDeletionDeps = {
    currentPath: () => "/w",
    hasUnsavedChanges: () => true,
    canSaveUnsaved: () => true,
    saveUnsaved: async () => true,
    discardUnsaved: async () => undefined,
    closeWorld: async () => undefined,
    deletionPolicy: async () => allowed,
    deleteWorld: async (_path, options) => {
      steps.push(JSON.stringify(options));
      return results.shift()!;
    },
    confirmDelete: async () => true,
    confirmAcknowledgements: async () => true,
    chooseUnsaved: async () => "save",
    confirmPermanent: async () => true,
    ...given,
  };
  for (const name of ["saveUnsaved", "discardUnsaved", "closeWorld", "confirmPermanent"] as const) {
    const original = deps[name];
    Object.assign(deps, { [name]: () => (steps.push(name), original()) });
  }
  return { outcome: await runDeleteWorld("/w", deps), steps };
}

const reviewed = JSON.stringify({ token: "t", acknowledged: [] });

test("saves, deletes with what was reviewed, and closes the world", async () => {
  expect(await run({})).toEqual({
    outcome: { ok: true, folders: [], closedCurrent: true },
    steps: ["saveUnsaved", reviewed, "closeWorld"],
  });
});

test.each<{ name: string; given: Partial<WorldDeletionDeps>; steps?: string[] }>([
  { name: "the first question is declined", given: { confirmDelete: async () => false } },
  {
    name: "a loss is not accepted",
    given: {
      deletionPolicy: async () => ({
        ...allowed,
        acknowledgements: [{ kind: "discard-undelivered-reports", count: 1 }],
      }),
      confirmAcknowledgements: async () => false,
    },
  },
  { name: "the person would rather go on writing", given: { chooseUnsaved: async () => "cancel" } },
  { name: "the changes cannot be saved", given: { saveUnsaved: async () => false }, steps: ["saveUnsaved"] },
  {
    name: "the core refuses",
    given: { deletionPolicy: async () => ({ status: "refused", reason: "shared-owner", message: "No." }) },
  },
])("nothing is deleted or closed when $name", async ({ given, steps = [] }) => {
  const { outcome, steps: taken } = await run(given);
  expect(outcome).toMatchObject({ ok: false, closedCurrent: false });
  expect(taken).toEqual(steps);
});

test("discarded changes go with their world, and stay when the world does", async () => {
  const given = { chooseUnsaved: async () => "discard" as const };
  expect((await run(given)).steps).toEqual([reviewed, "discardUnsaved", "closeWorld"]);
  const refusal = { status: "refused", reason: "deletion-state-changed", message: "No." } as const;
  expect((await run(given, [refusal])).steps).toEqual([reviewed]);
});

test("another world's unsaved changes are none of its business", async () => {
  const { steps } = await run({ currentPath: () => "/other" }, [{ ...deleted, closedCurrent: false }]);
  expect(steps).toEqual([reviewed]);
});

test("without a bin the world is erased only after a question of its own", async () => {
  const given = { hasUnsavedChanges: () => false };
  const declined = await run({ ...given, confirmPermanent: async () => false }, [noTrash]);
  expect(declined).toEqual({
    outcome: { ok: false, cancelled: true, closedCurrent: true },
    steps: [reviewed, "closeWorld", "confirmPermanent"],
  });
  const erased = await run(given, [noTrash, { ...deleted, toOsTrash: false, closedCurrent: false }]);
  expect(erased.outcome).toMatchObject({ ok: true, closedCurrent: true });
  expect(JSON.parse(erased.steps[3]!)).toEqual({ token: "t", acknowledged: [], permanent: true });

  const shared = await run(given, [{ ...noTrash, permanentAllowed: false }]);
  expect(shared.outcome).toEqual({ ok: false, message: "No bin.", closedCurrent: true, noOsTrash: true });
  expect(shared.steps).toEqual([reviewed, "closeWorld"]);
});
