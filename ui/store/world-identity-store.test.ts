/*
 * Checks how the store for the open world's identity follows its core, which is replaced by two
 * mocked calls. Before each test the world at /a is shown and resolves as a copy of /b; a test
 * then sets what the core answers next, runs an action and looks at the state. The store is shared
 * by the tests, so showing no world afterwards ends what one of them began.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";

import type { Devadidov } from "../../common/bridge/devadidov.ts";
import type { EntryIdentityPreflight } from "../../common/identity.ts";
import type { WorldIdentityChange, WorldIdentityResolution } from "../../common/world.ts";
import { manifestOf, manifestProblemOf, useWorldManifestStore } from "./world-identity-store.ts";

/**
 * Both resolutions below hold this very object, which lets a test compare it by identity.
 */
const manifest = {
  world_uid: "0b9f5f0e-1c2d-4e3f-8a4b-5c6d7e8f9a0b",
  manifest_version: 1,
  identity_migration: 0,
};
const identified: WorldIdentityResolution = { state: "identified", path: "/a", manifest };
const copied: WorldIdentityResolution = {
  state: "duplicate-location",
  path: "/a",
  otherPath: "/b",
  manifest,
};

const core = {
  worldIdentityResolve: vi.fn<Devadidov["worldIdentityResolve"]>(),
  worldIdentityCloneAsNew: vi.fn<Devadidov["worldIdentityCloneAsNew"]>(),
};
const store = useWorldManifestStore;

/** A clone whose answer the test gives when it wants to. */
function pendingClone(): (answer: WorldIdentityChange) => void {
  // The placeholder is replaced as soon as the promise is made, since its executor runs at once.
  // The function returned below looks the variable up only when called.
  let answer: (answer: WorldIdentityChange) => void = () => undefined;
  core.worldIdentityCloneAsNew.mockReturnValueOnce(new Promise((resolve) => (answer = resolve)));
  return (given) => answer(given);
}

beforeEach(async () => {
  // Has to come first: it removes answers and call counts, and so would also take away the answer
  // set below.
  vi.resetAllMocks();
  vi.stubGlobal("devadidov", core);
  core.worldIdentityResolve.mockResolvedValue(copied);
  await store.getState().showWorld({ generation: 1, path: "/a" });
});
afterEach(async () => {
  await store.getState().showWorld(null);
  vi.unstubAllGlobals();
});

test("an action shows what the world is afterwards, and hides a dry run made before it", async () => {
  // Put in by hand, so that null afterwards shows that the action cleared it.
  store.setState({ preflight: { planFingerprint: "plan" } as EntryIdentityPreflight });
  core.worldIdentityResolve.mockResolvedValue(identified);
  core.worldIdentityCloneAsNew.mockResolvedValue({ ok: true, status: identified });
  await store.getState().cloneAsNew();
  expect(store.getState()).toMatchObject({
    resolution: identified,
    busy: false,
    error: null,
    preflight: null,
  });
  expect(manifestOf(store.getState().resolution)).toBe(manifest);
});

test("a refusal is told once the world was looked at again", async () => {
  core.worldIdentityCloneAsNew.mockResolvedValueOnce({
    ok: false,
    refusal: "world-is-hosted",
    reason: "Hosted.",
  });
  await store.getState().cloneAsNew();
  expect(store.getState()).toMatchObject({ busy: false, error: "Hosted." });

  // A call that throws has to end like a refusal: its message becomes the error and busy is
  // released.
  core.worldIdentityCloneAsNew.mockRejectedValueOnce(new Error("no doverodiz folder is configured"));
  await store.getState().cloneAsNew();
  expect(store.getState()).toMatchObject({ busy: false, error: "no doverodiz folder is configured" });
  // The count runs from the reset in beforeEach, so a lookup made while the world was first shown
  // counts as well.
  expect(core.worldIdentityResolve).toHaveBeenCalledTimes(2);
});

test("an answer for the world before is dropped and leaves the store usable", async () => {
  const answer = pendingClone();
  const action = store.getState().cloneAsNew();
  // The first action still waits for its answer, so this one must return without asking the core
  // again; otherwise two clones would be under way.
  await store.getState().cloneAsNew();
  expect(core.worldIdentityCloneAsNew).toHaveBeenCalledOnce();

  // The path is the same and only the generation differs, so comparing paths would not be enough
  // to recognise the late answer.
  await store.getState().showWorld({ generation: 2, path: "/a" });
  // Forgets the calls made so far, so that the last check sees only what the late answer sets off.
  core.worldIdentityResolve.mockClear();
  answer({ ok: false, refusal: "write-failed", reason: "Late." });
  await action;
  expect(store.getState()).toMatchObject({ busy: false, error: null });
  expect(core.worldIdentityResolve).not.toHaveBeenCalled();
});

test("a manifest that cannot be used is explained", () => {
  const problem = { state: "unsupported-version", found: 2, supported: 1 } as const;
  expect(manifestProblemOf({ state: "manifest-problem", path: "/a", load: problem })).toBe(
    "World manifest version 2 is newer than this build supports (1). Update Tavro to open this world's identity.",
  );
  // A usable manifest has no problem to tell, which is null and not an empty text.
  expect(manifestProblemOf(identified)).toBeNull();
});
