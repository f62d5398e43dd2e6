/** Saves of objects that have a file each, in the words of their callers. Underneath, each is an intent like every other. */
import { join } from "node:path";

import type { OneFileMember } from "../../common/cross-family.ts";
import type {
  OneFileIntentMember,
  OneFileIntentOutcome,
  OneFileIntentRequest,
  OneFileObjectAddress,
} from "../../common/one-file.ts";
import { AT_NEXT_OPENING, type ByteToken, type PersistenceStatus, UNREAD } from "../../common/persistence.ts";
import { tokenOfText } from "../disk/byte-token.ts";
import { readPriorBytes } from "../disk/prior-bytes.ts";
import { oneFileObjectPath } from "../formats/one-file-address.ts";
import { NOTHING_REPLACED } from "../saving/landing-answer.ts";
import { causeOfRefusal } from "../saving/refusal-cause.ts";
import { persistBuiltCrossFamilyIntent, type SaveWords } from "./cross-family/cross-family-landing.ts";

/** Thrown to family writers whose callers expect a throw. */
export class OneFileIntentRefused extends Error {
  override name = "OneFileIntentRefused";
  readonly status: PersistenceStatus;

  constructor(status: PersistenceStatus, message: string) {
    super(message);
    this.status = status;
  }
}

const WORDS: SaveWords = {
  what: "files",
  notBegun: NOTHING_REPLACED,
  changed: (message) => `${message}. Nothing was written.`,
  taken: (relativePath) =>
    `${relativePath} was created by something else just before this save could publish it. Nothing was written.`,
  interrupted: (replaced) =>
    `${replaced}; Tavro recorded what this save was doing and will finish it ${AT_NEXT_OPENING}.`,
  recordLeft:
    "Every object was written and verified; only Tavro's own note about the save could not be removed.",
};

export async function persistOneFileIntent(
  root: string,
  request: OneFileIntentRequest,
): Promise<OneFileIntentOutcome> {
  const { intent, subsystem, members } = request;
  const build = async () => {
    const objects: OneFileMember[] = [];
    for (const member of members) {
      // An old save of a single object brings no token, and replaces what is there. Of several, the planning refuses that.
      const expected = member.expected ?? (members.length > 1 ? "" : await tokenOnDisk(root, member.address));
      objects.push({ family: "one-file", ...member, expected });
    }
    return { ok: true, intent: { intent, subsystem, members: objects } } as const;
  };
  const outcome = await persistBuiltCrossFamilyIntent(root, build, {}, WORDS);
  if (!outcome.ok) return outcome;
  const results = outcome.results.map(({ relativePath, token, created }, index) => {
    const { kind, scope, id } = members[index]!.address;
    return { kind, ...(scope !== undefined && { scope }), id, relativePath, token, created };
  });
  return { ...outcome, results };
}

/** One object as a person saved it. Without `expected` the save does not notice that the file changed since it was read. */
export async function saveOneFileObject(
  root: string,
  save: Pick<OneFileIntentRequest, "intent" | "subsystem"> &
    Pick<OneFileIntentMember, "writer" | "address" | "data"> & { expected: ByteToken | undefined },
): Promise<void> {
  const { intent, subsystem, expected, ...object } = save;
  const member = { ...object, ...(expected !== undefined && { expected }), derivation: "authored" } as const;
  const outcome = await persistOneFileIntent(root, { intent, subsystem, members: [member] });
  // The family's own error, where that is what refused the save.
  if (!outcome.ok) throw causeOfRefusal(outcome) ?? new OneFileIntentRefused(outcome.status, outcome.error);
}

/** Of a file that cannot be read, or an address that names none, the planning says so. */
async function tokenOnDisk(root: string, address: OneFileObjectAddress): Promise<ByteToken> {
  try {
    return tokenOfText(await readPriorBytes(join(root, oneFileObjectPath(address))));
  } catch {
    return UNREAD;
  }
}
