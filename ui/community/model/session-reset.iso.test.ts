// @vitest-environment happy-dom
import { expect, test } from "vitest";

import type { SessionRestoreOutcome } from "../../../common/account/account.ts";
import { useAccountStore } from "../../account/account-store.ts";
import { askForAccount, keepTypedTextWithAccount } from "./session-reset.ts";
import { useCommunitySupportStore } from "./support-store.ts";

/**
 * Session and identity are set in one call, so subscribers see a single change of person and no
 * state in between.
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
/**
 * The identity becomes null here, yet the session still carries the user id, so this counts as the
 * same person as a signed-in one with that id.
 */
const loseTouchWith = (userId: string) =>
  arrive({ status: "backend-unavailable", hasStoredSession: true, userId });

test("what was typed while the service was away is hidden from the next person, and kept for its writer", () => {
  const subject = () => useCommunitySupportStore.getState().newDraft.subject;

  loseTouchWith("ada");
  useCommunitySupportStore.getState().editNew({ subject: "My bill" });
  // Ada leaves: her subject is put aside under her id and the boxes are blanked.
  arrive({ status: "signed-out" });
  expect(subject()).toBe("");
  signIn("bram");
  expect(subject()).toBe("");
  // Bram typed nothing, so nothing is put aside for him, and the empty boxes let Ada's text come
  // back.
  signIn("ada");
  expect(subject()).toBe("My bill");
});

test("an answer counts for whoever asked, also when the account service has gone away meanwhile, and for nobody else", async () => {
  // The account changes inside the question itself, after the listening has begun and before the
  // answer is given.
  const askWhile = (meanwhile: () => void) => askForAccount(async () => (meanwhile(), "sent"), "broken");
  signIn("ada");
  expect(await askWhile(() => loseTouchWith("ada"))).toBe("sent");
  expect(await askWhile(() => signIn("bram"))).toBeNull();
});

test("what was typed is there again after the page was loaded anew, for its writer alone", () => {
  function load() {
    const box = { text: "" };
    const show = (text: string) => void (box.text = text);
    keepTypedTextWithAccount({ name: "test", blank: "", read: () => box.text, show });
    return box;
  }
  loseTouchWith("ada");
  load().text = "It froze.";
  window.dispatchEvent(new Event("pagehide"));
  signIn("bram");
  const box = load();
  expect(box.text).toBe("");
  signIn("ada");
  expect(box.text).toBe("It froze.");
});
