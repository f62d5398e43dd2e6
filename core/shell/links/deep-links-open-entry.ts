/** `halvek://open/entry/<id>` asks the running application to show one entry of the open world, and can do no more. */
import { HALVEK_PROTOCOL } from "./deep-links.ts";
import { holdDeliveries } from "./deep-links-held.ts";

const MAX_URL_LENGTH = 512;
const MAX_PENDING = 4;
const OPEN_CALLBACK_HOST = "open";

/** The entry's id, or null for every other address. */
export function parseOpenEntryDeepLink(rawUrl: string): string | null {
  if (rawUrl.length > MAX_URL_LENGTH) return null;
  const url = URL.parse(rawUrl);
  if (!url || url.protocol !== `${HALVEK_PROTOCOL}:` || url.hostname.toLowerCase() !== OPEN_CALLBACK_HOST)
    return null;
  if (url.username || url.password || url.port || url.search || url.hash) return null;
  const [folder, id, ...more] = url.pathname.split("/").filter(Boolean);
  if (folder !== "entry" || id === undefined || more.length > 0) return null;
  try {
    const entryId = decodeURIComponent(id);
    return /^[a-z0-9][a-z0-9_-]{0,127}$/i.test(entryId) ? entryId : null;
  } catch {
    return null;
  }
}

/** For whoever points a person at an entry from outside the application. Null for an id that no link can carry. */
export function buildOpenEntryDeepLink(entryId: string): string | null {
  const link = `${HALVEK_PROTOCOL}://${OPEN_CALLBACK_HOST}/entry/${entryId}`;
  return parseOpenEntryDeepLink(link) === entryId ? link : null;
}

export interface OpenEntryLinks {
  /** Whether the link was accepted. A refused one leaves no trace. */
  readonly handleOpenEntryDeepLink: (rawUrl: string) => boolean;
  readonly setOpenEntrySink: (receiver: ((entryId: string) => void) | null) => void;
}

export function createOpenEntryLinks(): OpenEntryLinks {
  const ids = holdDeliveries<string>(MAX_PENDING);
  return {
    handleOpenEntryDeepLink(rawUrl) {
      const entryId = parseOpenEntryDeepLink(rawUrl);
      if (entryId !== null) ids.deliver(entryId);
      return entryId !== null;
    },
    setOpenEntrySink: ids.attach,
  };
}
