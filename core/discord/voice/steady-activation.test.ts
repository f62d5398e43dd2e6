import { afterEach, beforeEach, expect, test, vi } from "vitest";

import { createListeners } from "../../../common/listeners.ts";
import type { SessionActivation } from "../../collab/session/session-authority.ts";
import { createSteadyActivation } from "./steady-activation.ts";

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

const FIRST: SessionActivation = { worldUid: "w", accountId: "ada", role: "owner", generation: 1 };

/** The authority lets go at the notice, and a second later has `next`, or cannot reach its service. */
async function renewal(
  next: SessionActivation | null,
  because: "unreachable" | "signed-out" = "unreachable",
) {
  let held: SessionActivation | null = FIRST;
  const [notices, settled, roles, worlds] = [
    createListeners(),
    createListeners(),
    createListeners(),
    createListeners(),
  ];
  const steady = createSteadyActivation({
    currentActivation: () => held,
    async ensureActivation() {
      // Where nobody is signed in, there is nobody to ask about.
      if (because === "unreachable") await new Promise((done) => setTimeout(done, 1000));
      held = next;
      return next ? { outcome: "active", activation: next } : { outcome: "inactive", because };
    },
    onAuthDiscontinuity: notices.add,
    onAuthSettled: settled.add,
    onWorldChanged: worlds.add,
    onOwnRoleChanged: roles.add,
  });
  const started = Date.now();
  const toldAt: number[] = [];
  steady.onChange(() => toldAt.push(Date.now() - started));
  notices.tell();
  held = null;
  settled.tell();
  // A list of members that arrives just now names a role that the authority has let go.
  roles.tell();
  const meanwhile = steady.currentActivation();
  await vi.runAllTimersAsync();
  return { meanwhile, after: steady.currentActivation(), toldAt };
}

test("a renewed token changes nothing, not even the generation", async () => {
  expect(await renewal({ ...FIRST, generation: 2 })).toEqual({ meanwhile: FIRST, after: FIRST, toldAt: [] });
});

test("another account, a sign-out and a long silence are each told when they are known", async () => {
  const other = { ...FIRST, accountId: "bram", generation: 2 };
  expect(await renewal(other)).toMatchObject({ after: other, toldAt: [1000] });
  expect(await renewal(null, "signed-out")).toMatchObject({ after: null, toldAt: [0] });
  expect(await renewal(null)).toMatchObject({ after: null, toldAt: [12_000] });
});
