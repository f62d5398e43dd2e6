// @vitest-environment happy-dom
import { expect, test } from "vitest";
import { createStore } from "zustand";

import type { SessionRestoreOutcome } from "../../../common/account/account.ts";
import { useAccountStore } from "../../account/account-store.ts";
import { createMemoryDraftDatabase } from "../../store/draft-database.ts";
import { flushKeptDrafts, setDraftDatabase } from "../../store/kept-drafts.ts";
import { useFeedbackStore } from "./feedback-store.ts";
import { askForAccount, keepTypedTextWithAccount } from "./session-reset.ts";
import { useCommunitySupportStore } from "./support-store.ts";

/**
 * Identity is null for every session that is not authenticated, so that an earlier person's
 * identity cannot linger in the store.
 */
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
const loseTouchWith = (userId: string) =>
  arrive({ status: "backend-unavailable", hasStoredSession: true, userId });

test("what was typed while the service was away is hidden from the next person, and kept for its writer", () => {
  // Reads one field from each of two stores, since each store registers its own keeping and both
  // must hide and return their text.
  const typed = () => [
    useCommunitySupportStore.getState().newDraft.subject,
    useFeedbackStore.getState().draft.area,
  ];

  loseTouchWith("ada");
  useCommunitySupportStore.getState().editNew({ subject: "My bill" });
  useFeedbackStore.getState().edit({ area: "Timeline" });
  // Signing out changes the person from ada to nobody, which blanks both drafts and keeps them
  // under her id.
  arrive({ status: "signed-out" });
  expect(typed()).toEqual(["", ""]);
  signIn("bram");
  expect(typed()).toEqual(["", ""]);
  signIn("ada");
  expect(typed()).toEqual(["My bill", "Timeline"]);
});

test("an answer counts for whoever asked, also when the account service has gone away meanwhile, and for nobody else", async () => {
  const askWhile = (meanwhile: () => void) => askForAccount(async () => (meanwhile(), "sent"), "broken");
  signIn("ada");
  // Ada is known by her identity before and by the session's user id after, so no change is
  // noticed.
  expect(await askWhile(() => loseTouchWith("ada"))).toBe("sent");
  // The result is null and not "broken", because the question itself did not throw; its answer
  // merely belongs to somebody else.
  expect(await askWhile(() => signIn("bram"))).toBeNull();
});

test("what was typed is there again at the next start, for its writer alone", async () => {
  setDraftDatabase(createMemoryDraftDatabase());
  // Each call stands for a new start: a fresh box with the same name, and so the same key in the
  // draft database.
  async function start() {
    const box = createStore(() => ({ text: "" }));
    const [read, show] = [() => box.getState().text, (text: string) => box.setState({ text })];
    keepTypedTextWithAccount({ name: "test", blank: "", read, show, subscribe: box.subscribe });
    // Loading is asynchronous, and changes are followed only after it. Without this wait the text
    // set below could come before the subscription and never be kept.
    await new Promise((resolve) => setTimeout(resolve));
    return { box, read };
  }
  loseTouchWith("ada");
  const { box } = await start();
  box.setState({ text: "It froze." });
  await flushKeptDrafts();
  // Bram is signed in before the second start, so the loaded text has another writer than the
  // person present and must stay hidden.
  signIn("bram");
  const { read } = await start();
  expect(read()).toBe("");
  signIn("ada");
  expect(read()).toBe("It froze.");
});
