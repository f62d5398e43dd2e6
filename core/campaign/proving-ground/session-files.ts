/** One YAML file a play-test. A read never changes a file, and never fails. */
import { readdir } from "node:fs/promises";

import {
  CURRENT_VERSION,
  type ProvingGroundSession,
  type ProvingGroundSessionMeta,
  salvageSession,
  SESSIONS_DIRNAME,
} from "../../../common/campaign/proving-ground/session.ts";
import { isFilledText, isMapping, textsOf } from "../../../common/unknown-values.ts";
import { yamlCompat } from "../../../common/yaml.ts";
import { readEntryFileStrictly, resolveInsideRoot } from "../../disk/world-file-access.ts";
import { WORLD_DIRNAME } from "../../formats/world-identity-file.ts";
import { inTurn, sideFileText, valueInWords, writeSideFile } from "./side-files.ts";

const FOLDER = `${WORLD_DIRNAME}/${SESSIONS_DIRNAME}`;
const EXTENSION = ".yaml";

const pathOf = (id: string) => `${FOLDER}/${id}${EXTENSION}`;
/**
 * The id becomes a file name, so it may hold no slash of either kind and may not be "." or "..".
 * Dots within a name are fine, as in "a..b".
 */
const isSessionId = (id: unknown): id is string => isFilledText(id) && !/[/\\]|^\.\.?$/.test(id);

export async function readSession(root: string, id: unknown): Promise<ProvingGroundSession | null> {
  if (!isSessionId(id)) return null;
  // Reads queue with the writes of the same file, so a read asked for after a write sees its
  // result. A failed read becomes null.
  const text = await inTurn(root, pathOf(id), () => readEntryFileStrictly(root, pathOf(id))).catch(
    () => null,
  );
  if (text === null) return null;
  let stored: unknown;
  try {
    stored = yamlCompat.load(text);
  } catch (error) {
    console.warn(`[proving-ground-sessions] "${id}": YAML parse failed, skipping`, error);
    return null;
  }
  if (!isMapping(stored)) return null;
  // The id comes from the file's name, so a session that stores none still gets one.
  if (stored["version"] === CURRENT_VERSION) return salvageSession(stored, id);
  console.warn(
    `[proving-ground-sessions] "${id}": version mismatch (got ${valueInWords(stored["version"])}), skipping`,
  );
  return null;
}

export async function listSessions(root: string): Promise<ProvingGroundSessionMeta[]> {
  let names: string[];
  try {
    // A folder that cannot be listed, for instance before the first session is written, gives an
    // empty list.
    names = await readdir(resolveInsideRoot(root, FOLDER));
  } catch {
    return [];
  }
  const found: ProvingGroundSessionMeta[] = [];
  for (const name of names) {
    // Both a foreign extension (false) and an unusable session (null) are skipped, so one bad file
    // does not spoil the list.
    const session = name.endsWith(EXTENSION) && (await readSession(root, name.slice(0, -EXTENSION.length)));
    if (session) found.push(session.metadata);
  }
  // Newest first. The stamps are compared as text, which works because ISO times in UTC sort by
  // time. If `other` is newer the result is 1 - 0 = 1, which puts it first; equal stamps give 0.
  return found.toSorted(
    (one, other) => Number(other.updated > one.updated) - Number(other.updated < one.updated),
  );
}

/** Stores what was sent, known or not; the next read salvages it. */
export async function writeSession(root: string, sent: unknown): Promise<ProvingGroundSession> {
  const session = isMapping(sent) ? sent : {};
  const { metadata, durableState, version } = session;
  // The trimmed id is used for the path and is also stored, so the two cannot differ.
  const id = textsOf(metadata, "id").id.trim();
  if (!isMapping(metadata) || id === "") throw new Error("writeSession: session metadata.id is required");
  if (!isSessionId(id)) throw new Error("writeSession: session metadata.id must name one file");
  if (version !== CURRENT_VERSION)
    throw new Error(`writeSession: unsupported version ${valueInWords(version)}`);

  // `??` passes over only null and undefined, so a turn number of 0 in durableState still wins
  // over the one in metadata.
  const turnNumber = (isMapping(durableState) ? durableState["turnNumber"] : null) ?? metadata["turnNumber"];
  // The stamps come after the spread, so they replace any id, time or turn number that was sent. A
  // turn number missing from both places is undefined, and skipInvalid leaves it out of the file.
  const stamped = {
    ...session,
    metadata: { ...metadata, id, updated: new Date().toISOString(), turnNumber },
  };
  await inTurn(root, pathOf(id), () => writeSideFile(root, pathOf(id), sideFileText(stamped)));
  // The cast checks nothing: the caller gets back what it sent plus the stamps, while a later
  // readSession returns the salvaged form.
  return stamped as ProvingGroundSession;
}
