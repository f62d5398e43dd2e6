/**
 * Whose proposals the page shows. Whoever signs in next neither sees nor sends what somebody else wrote. While nobody is
 * signed in, as after a session has run out, it is still the last one's.
 */
import { isText } from "../../../common/unknown-values.ts";
import { useAccountStore } from "../../account/account-store.ts";
import { readStored, store } from "../../services/window-storage.ts";

const WRITER_KEY = "halvek.collab.proposal-writer";

/** Empty before anybody has signed in. */
export function currentWriter(): string {
  const last = readStored(WRITER_KEY);
  const { userId: writer = isText(last) ? last : "" } = useAccountStore.getState().identity ?? {};
  if (writer !== "" && writer !== last) store(WRITER_KEY, writer);
  return writer;
}
