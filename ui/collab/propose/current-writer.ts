/**
 * Whose proposals the page shows. Whoever signs in next neither sees nor sends what somebody else wrote. After a session has
 * run out it is still the last one's; after a sign-out nobody's.
 */
import { isText } from "../../../common/unknown-values.ts";
import { useAccountStore } from "../../account/account-store.ts";
import { readStored, store } from "../../services/window-storage.ts";

const WRITER_KEY = "halvek.collab.proposal-writer";

/** Empty while nobody is. */
export function currentWriter(): string {
  const { status, session, identity } = useAccountStore.getState();
  const last = readStored(WRITER_KEY);
  // Until the account is read, the session says so of everybody.
  const isSignedOut = status === "ready" && session.status === "signed-out";
  const writer = identity?.userId ?? (isText(last) && !isSignedOut ? last : "");
  if (writer !== (last ?? "")) store(WRITER_KEY, writer || null);
  return writer;
}
