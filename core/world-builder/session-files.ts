/** The World Builder's sessions, one file each. The page owns what is in them; here only their outline is checked. */
import { readdir, stat } from "node:fs/promises";
import { join } from "node:path";

import { ABSENT } from "../../common/persistence.ts";
import { isMapping, messageOf } from "../../common/unknown-values.ts";
import {
  SESSION_ID_RE,
  WORLD_BUILDER_SESSIONS_DIR,
  type SessionListing,
  type SessionSaveAnswer,
} from "../../common/world-builder/session-files.ts";
import { load } from "../../common/yaml.ts";
import { isNotFound } from "../base/file-presence.ts";
import { writeFileAtomically } from "../base/state-files.ts";
import { readPlainText } from "../base/plain-files.ts";
import { entryByteHash, isContentToken } from "../disk/byte-token.ts";
import { prepareFileInWorld, resolveInsideRoot } from "../disk/world-file-access.ts";

/**
 * The limit counts bytes and applies both ways: listing compares the size on disk, saving the
 * encoded length of the text. Both tests use `>`, so a session of exactly 1,048,576 bytes is still
 * listed and saved.
 */
export const MAX_SESSION_BYTES = 1024 * 1024;

/**
 * One bad file never fails the listing. Whatever goes wrong with a single file becomes an entry in
 * `problems` beside the sessions that could be read; only a folder that exists but cannot be
 * listed makes the call reject.
 */
export async function listWorldBuilderSessions(root: string): Promise<SessionListing> {
  const listing: SessionListing = { sessions: [], problems: [] };
  const folder = resolveInsideRoot(root, WORLD_BUILDER_SESSIONS_DIR);
  // A world without the folder simply has no sessions yet, so a missing folder counts as an empty
  // one.
  const found = await readdir(folder, { withFileTypes: true }).catch((error: unknown) => {
    if (isNotFound(error)) return [];
    throw error;
  });
  const files = found.filter((one) => one.isFile() && one.name.endsWith(".yaml")).map(({ name }) => name);
  // `readdir` promises no order, so sorting by name keeps the listing steady between calls.
  for (const file of files.toSorted()) {
    const id = file.slice(0, -".yaml".length);
    const leaveAlone = (message: string) => listing.problems.push({ file, message });
    try {
      // The checks run from cheap to costly: the name first, then the size from `stat`, so that an
      // oversized file is refused before its contents are loaded.
      if (!SESSION_ID_RE.test(id)) leaveAlone("not named like a World Builder session, so it was left alone");
      else if ((await stat(join(folder, file))).size > MAX_SESSION_BYTES) {
        leaveAlone("too large to be a session, so it was left alone");
      } else {
        const text = await readPlainText(join(folder, file));
        // The token is taken from the very text that is handed out, so a later save that presents
        // it as `expected` proves which contents it replaces.
        listing.sessions.push({ id, text, token: entryByteHash(text) });
      }
    } catch (error) {
      leaveAlone(`could not be read (${messageOf(error)})`);
    }
  }
  return listing;
}

/**
 * Size is measured in bytes, not characters: 600,000 characters of two bytes each make 1,200,000
 * bytes and are refused, although the string's length lies below the limit.
 */
function outlineProblem(id: string, text: string): string | undefined {
  if (Buffer.byteLength(text) > MAX_SESSION_BYTES) return "the session is too large to save";
  let document: unknown;
  try {
    document = load(text);
  } catch {
    // Refused below, like any other text that is no mapping.
  }
  if (!isMapping(document)) return "the session could not be read back";
  if (document["world_builder_session"] !== 1) return "this is not a World Builder session Tavro can save";
  // The listing takes a session's id from its file name, so an id inside the text that differs
  // would leave two names for one session.
  return document["id"] === id ? undefined : "the session names a different key from the file it is saved to";
}

/** The caller holds the world's lock. */
export async function saveWorldBuilderSession(root: string, request: unknown): Promise<SessionSaveAnswer> {
  const invalid = (error: string) => ({ ok: false, status: "invalid", error }) as const;
  const failed = (error: string) => ({ ok: false, status: "write-failed", error }) as const;
  if (!isMapping(request)) return invalid("the request was not understood");
  const { id, text, expected } = request;
  if (typeof id !== "string" || !SESSION_ID_RE.test(id))
    return invalid("that is not a World Builder session key");
  if (typeof text !== "string") return invalid("the session has no contents");
  // `ABSENT` states that no such file is expected; any other value must have the form of a content
  // token.
  if (expected !== ABSENT && !isContentToken(expected))
    return invalid("the save did not say which version it replaces");
  const problem = outlineProblem(id, text);
  if (problem) return invalid(problem);

  const path = `${WORLD_BUILDER_SESSIONS_DIR}/${id}.yaml`;
  // This stays `ABSENT` when the file is not found, so a first save and a replacement go through
  // the same comparison below.
  let current: string = ABSENT;
  try {
    current = entryByteHash(await readPlainText(resolveInsideRoot(root, path)));
  } catch (error) {
    if (!isNotFound(error)) return failed(`the session could not be read (${messageOf(error)})`);
  }
  // The comparison stops both directions: a file that appeared although none was expected, and one
  // that was changed or deleted after its token was given out.
  if (current !== expected) {
    return {
      ok: false,
      status: "stale",
      error:
        "this session was changed somewhere else since it was opened. Nothing was saved; open it again to carry on.",
    };
  }
  try {
    // Nothing is prepared on disk until the version is proven. The temporary name ends in `.tmp`,
    // so the listing's `.yaml` filter passes over one that is left behind.
    const target = await prepareFileInWorld(root, path);
    await writeFileAtomically(target, text, { temporary: `${target}.${process.pid}.${Date.now()}.tmp` });
  } catch (error) {
    return failed(`the session could not be saved (${messageOf(error)})`);
  }
  // The caller gets the token of what was just written and can present it as `expected` for the
  // next save.
  return { ok: true, token: entryByteHash(text) };
}
