/*
 * Puts one refusal to one held role through a started session authority whose sources are stubs,
 * then looks at two effects: whether the activation is gone, and how often the listener for a
 * changed role was called.
 */
import { expect, onTestFinished, test, vi } from "vitest";

import type { WorldRole } from "../../../common/collab/roles.ts";
import { currentActivation, ensureActivation, startSessionAuthority } from "../session/authority-startup.ts";
import { noteRefusal, onOwnRoleChanged } from "./membership-events.ts";

test.each<[role: WorldRole, refusal: string, hasEnded: boolean]>([
  ["editor", "not-a-member", true],
  ["editor", "role-may-not-propose", true],
  // It was never allowed to, so this says nothing new, and asking again would go round for ever.
  ["viewer", "role-may-not-propose", false],
  ["editor", "too-large", false],
])("a held role of %s after the refusal %s: ended is %s", async (role, refusal, hasEnded) => {
  const wired = startSessionAuthority(
    { readRole: async () => ({ outcome: "member", role }) },
    {
      worldRoot: () => "tessmark",
      worldUidFor: async (root) => root,
      authActivation: async () => ({ accountId: "bram", accessToken: "token" }),
    },
  );
  onTestFinished(wired.dispose);
  const askAgain = vi.fn<() => void>();
  onTestFinished(onOwnRoleChanged(askAgain));
  // Without an activation to begin with, a null afterwards would not show that the refusal ended
  // it.
  await ensureActivation();
  noteRefusal(refusal);
  // The second, identical refusal must stay silent: rows that end the activation expect exactly
  // one call, not two.
  noteRefusal(refusal);
  expect(currentActivation() === null).toBe(hasEnded);
  expect(askAgain).toHaveBeenCalledTimes(hasEnded ? 1 : 0);
});
