// @vitest-environment happy-dom
import { expect, test } from "vitest";

import type { SessionRestoreOutcome } from "../../../common/account/account.ts";
import { useAccountStore } from "../../account/account-store.ts";
import { useCommunitySupportStore } from "./support-store.ts";

test("what was typed while the service was away is hidden from the next person, and kept for its writer", () => {
  const arrive = (session: SessionRestoreOutcome) =>
    useAccountStore.setState({
      session,
      identity: session.status === "authenticated" ? session.identity : null,
    });
  const signIn = (userId: string) =>
    arrive({
      status: "authenticated",
      refreshed: false,
      identity: { userId, email: null, emailVerified: true },
    });
  const subject = () => useCommunitySupportStore.getState().newDraft.subject;

  arrive({ status: "backend-unavailable", hasStoredSession: true, userId: "ada" });
  useCommunitySupportStore.getState().editNew({ subject: "My bill" });
  arrive({ status: "signed-out" });
  expect(subject()).toBe("");
  signIn("bram");
  expect(subject()).toBe("");
  signIn("ada");
  expect(subject()).toBe("My bill");
});
