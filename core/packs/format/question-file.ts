/** The questions that a pack adds to the World Builder. They stay in the archive and never enter a world. Only their outline is judged here. */
import { PACK_FORMAT_WITH_WORLD_BUILDER } from "../../../common/packs/vocabulary.ts";
import { isMapping, isText } from "../../../common/unknown-values.ts";
import { entryByteHash, isContentToken } from "../../disk/byte-token.ts";
import { type PackZip, UntrustedPackError } from "./pack-zip.ts";
import { loadPackYaml } from "./yaml-growth.ts";

export const WORLD_BUILDER_DIRNAME = "_worldbuilder";
export const WORLD_BUILDER_QUESTIONS_PATH = `${WORLD_BUILDER_DIRNAME}/questions.yaml`;
/** Where an author writes them by hand. */
export const AUTHOR_PACK_QUESTIONS_RELPATH = "_world/world-builder/pack-questions.yaml";
export const MAX_PACK_QUESTIONS_BYTES = 256 * 1024;

const UNLISTED = "This pack carries World Builder questions its manifest does not list.";
const UNREADABLE = "This pack's World Builder questions cannot be read.";

/** Questions have no canonical form: their bytes are their content. */
export function packQuestionsFingerprint(text: string): string {
  return entryByteHash(text);
}

/** The text of the question file; null when the pack brings none. Throws `UntrustedPackError`. */
export async function readPackQuestions(
  zip: PackZip,
  supporting: unknown,
  format: number,
): Promise<string | null> {
  const carried = zip.names.filter((name) => name.startsWith(`${WORLD_BUILDER_DIRNAME}/`));
  const listed = isMapping(supporting) ? (supporting["world_builder"] ?? null) : null;
  if (listed === null) {
    if (carried.length > 0) throw new UntrustedPackError(UNLISTED);
    return null;
  }
  if (!isMapping(listed) || !isContentToken(listed["fingerprint"])) throw new UntrustedPackError(UNREADABLE);
  if (format < PACK_FORMAT_WITH_WORLD_BUILDER) {
    throw new UntrustedPackError("World Builder questions ride only in pack format 5 or later.");
  }
  if (carried.some((name) => name !== WORLD_BUILDER_QUESTIONS_PATH)) throw new UntrustedPackError(UNLISTED);
  if (carried.length === 0) throw new UntrustedPackError("This pack's World Builder questions are missing.");

  const text = await zip.text(WORLD_BUILDER_QUESTIONS_PATH);
  if (packQuestionsFingerprint(text) !== listed["fingerprint"]) {
    throw new UntrustedPackError("This pack's World Builder questions do not match their fingerprint.");
  }
  const problem = packQuestionsShapeProblem(text);
  if (problem !== null) throw new UntrustedPackError(problem);
  return text;
}

export function packQuestionsShapeProblem(text: string): string | null {
  if (Buffer.byteLength(text) > MAX_PACK_QUESTIONS_BYTES) {
    return "This pack's World Builder questions are too large.";
  }
  let document: unknown;
  try {
    document = loadPackYaml(text);
  } catch {
    return UNREADABLE;
  }
  if (!isMapping(document)) return UNREADABLE;
  const { library, questions } = document;
  const isSound = isText(library) && /^pack:[a-z0-9][a-z0-9-]*$/.test(library) && Array.isArray(questions);
  return isSound ? null : UNREADABLE;
}
