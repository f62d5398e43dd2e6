/** Checks one file of questions. A pack brings such a file too, so nothing in it is taken on trust. */
import { hasText, isMapping, isOneOf, isText, messageOf, isTextList } from "../unknown-values.ts";
import { WORLD_GENRES, WORLD_TYPES } from "../world-settings.ts";
import { load } from "../yaml.ts";
import {
  ANSWER_TYPES,
  CATEGORIES,
  DEPTHS,
  type AnswerSpec,
  type QuestionCondition,
  type WorldBuilderQuestion,
} from "./question.ts";

export interface LibraryProblem {
  /**
   * The name given with the file, or the library's name for a broken reference between questions.
   */
  source: string;
  /** Its key, or `question <n>` when it has none. */
  question?: string;
  message: string;
}

export interface LibraryFile {
  library: string;
  version: number;
  questions: WorldBuilderQuestion[];
}

const LIBRARY_NAME = /^(?:core|pack:[a-z0-9][a-z0-9-]*)$/;
/**
 * `history.salt-road.founding` fits; `history` alone does not, nor do capitals, blanks or a hyphen
 * at the start of a part.
 */
const QUESTION_KEY = /^[a-z]+(?:\.[a-z0-9][a-z0-9-]*)+$/;
const QUESTION_SETTINGS = [
  "id",
  "text",
  "category",
  "depth",
  "hint",
  "answer",
  "applies",
  "when",
  "follow_ups",
  "effects",
];
/**
 * `conditionProblem` uses this list both to spot unknown settings and to count the tests of a
 * condition.
 */
const TESTS = ["is", "in", "answered", "yes"];

const isKey = (value: unknown): value is string => isText(value) && QUESTION_KEY.test(value);
const isBoolean = (value: unknown) => typeof value === "boolean";
/**
 * Gives the names joined for a message, or an empty text for none, which the callers use as false.
 */
const keysBeyond = (value: object, known: readonly string[]) =>
  Object.keys(value)
    .filter((key) => !known.includes(key))
    .join(", ");

/**
 * A file that cannot be read, or whose library, version or list of questions is wrong, gives
 * problems and no `file`. A faulty question costs only itself.
 */
export function parseQuestionLibraryFile(
  text: string,
  source: string,
): { file?: LibraryFile; problems: LibraryProblem[] } {
  const problems: LibraryProblem[] = [];
  const ended = (message: string) => ({ problems: [...problems, { source, message }] });
  let document: unknown;
  try {
    document = load(text);
  } catch (error) {
    return ended(`the file could not be read (${messageOf(error).split("\n")[0]})`);
  }
  if (!isMapping(document)) return ended("the file must start with library, version and questions");
  // Reported without ending the check, unlike in a question, where an unknown setting drops the
  // question.
  const unknown = keysBeyond(document, ["library", "version", "questions"]);
  if (unknown) problems.push({ source, message: `unknown setting: ${unknown}` });
  const { library, version, questions } = document;
  if (!isText(library) || !LIBRARY_NAME.test(library))
    return ended("library must be core or pack:<pack key>");
  if (typeof version !== "number" || !Number.isInteger(version) || version < 1)
    return ended("version must be a whole number, 1 or more");
  if (!Array.isArray(questions)) return ended("questions must be a list");

  const sound = questions.flatMap((raw: unknown, place) => {
    // A malformed key still names its question in the messages. Without any, the place counts from
    // 1, so the third item is `question 3`.
    const question = isMapping(raw) && hasText(raw["id"]) ? raw["id"] : `question ${place + 1}`;
    return (
      parseLibraryQuestion(raw, library, (message) => problems.push({ source, question, message })) ?? []
    );
  });
  return { file: { library, version, questions: sound }, problems };
}

function parseLibraryQuestion(
  raw: unknown,
  library: string,
  report: (message: string) => void,
): WorldBuilderQuestion | undefined {
  if (!isMapping(raw)) {
    report("each question is a set of settings");
    return undefined;
  }
  // The defaults stand in for a missing setting only. An explicit null is kept and fails its check
  // below.
  const {
    id,
    text,
    category,
    depth,
    hint,
    answer,
    applies = {},
    when = [],
    follow_ups = [],
    effects = {},
  } = raw;
  const unknown = keysBeyond(raw, QUESTION_SETTINGS);
  const areKeys = Array.isArray(follow_ups) && follow_ups.every(isKey);
  // Every check runs, so one pass can report several faults. A check that passes gives false,
  // undefined or an empty text, which the filter removes. The key is compared with the category
  // only if both are valid, so that one mistake does not bring a second message. Of `when`, the
  // first faulty condition alone is reported.
  const faults = [
    unknown && `unknown setting: ${unknown}`,
    !isKey(id) && "the key must look like category.topic (lowercase, hyphens between words)",
    !hasText(text) && "the question needs its words (text)",
    isOneOf(CATEGORIES, category)
      ? isKey(id) && !id.startsWith(`${category}.`) && "the key must start with its category"
      : `category must be one of: ${CATEGORIES.join(", ")}`,
    !isOneOf(DEPTHS, depth) && `depth must be one of: ${DEPTHS.join(", ")}`,
    hint !== undefined && !hasText(hint) && "a hint is one line of words",
    answerProblem(answer),
    appliesProblem(applies),
    Array.isArray(when) ? when.map(conditionProblem).find(Boolean) : "when is a list of conditions",
    effectsProblem(effects),
    areKeys
      ? isKey(id) && follow_ups.includes(id) && "a question cannot follow itself"
      : "follow_ups is a list of question keys",
  ].filter(hasText);
  faults.forEach((fault) => report(fault));
  if (faults.length > 0) return undefined;
  // The casts rest on the checks above and hold only while each of these settings is checked
  // there. A missing hint stays undefined.
  return {
    ...({ id, category, depth, applies, effects, follow_ups } as WorldBuilderQuestion),
    text: (text as string).trim(),
    hint: (hint as string | undefined)?.trim(),
    answer: answer as AnswerSpec,
    when: when as QuestionCondition[],
    library,
  };
}

/**
 * Gives the first fault alone. The type is settled early, because whether `options` and
 * `entry_types` may be there depends on it.
 */
function answerProblem(answer: unknown): string | undefined {
  if (!isMapping(answer)) return "answer says what kind of answer it takes (type)";
  const unknown = keysBeyond(answer, ["type", "options", "custom", "entry_types"]);
  if (unknown) return `unknown answer setting: ${unknown}`;
  const { type, options, custom, entry_types: entryTypes } = answer;
  if (!isOneOf(ANSWER_TYPES, type)) return `answer type must be one of: ${ANSWER_TYPES.join(", ")}`;
  const isChoice = type === "single-choice" || type === "multi-choice";
  if (options !== undefined) {
    if (!isTextList(options) || options.length === 0) return "options is a list of answers";
    // For `red`, `blue`, `red` the set has 2 members and the list 3.
    if (new Set(options).size < options.length) return "an option is listed twice";
    if (!isChoice) return "only a choice question has options";
  } else if (isChoice) return "a choice question lists its options";
  if (custom !== undefined && !isBoolean(custom)) return "custom is true or false";
  if (entryTypes === undefined) return undefined;
  if (type !== "entry" && type !== "entries") return "only an entry question names entry types";
  return isTextList(entryTypes) ? undefined : "entry_types is a list of entry types";
}

/**
 * Subjects and packs are only checked to be lists of texts; world types and genres must also come
 * from the known lists.
 */
function appliesProblem(applies: unknown): string | undefined {
  if (
    !isMapping(applies) ||
    keysBeyond(applies, ["subjects", "world_types", "genres", "packs"]) ||
    !Object.values(applies).every(isTextList)
  ) {
    return "applies holds lists: subjects, world_types, genres or packs";
  }
  // This must follow the test above: on a value that is no list, `every` could not be called.
  const { world_types: types = [], genres = [] } = applies as WorldBuilderQuestion["applies"];
  if (!types.every((type) => isOneOf(WORLD_TYPES, type)))
    return `world_types are of: ${WORLD_TYPES.join(", ")}`;
  return genres.every((genre) => isOneOf(WORLD_GENRES, genre))
    ? undefined
    : `genres are of: ${WORLD_GENRES.join(", ")}`;
}

/**
 * Looks at the condition's form alone. Whether the question it names exists is checked in
 * `assembleQuestionLibrary`, when all files are in.
 */
function conditionProblem(condition: unknown): string | undefined {
  if (!isMapping(condition) || keysBeyond(condition, ["answer", ...TESTS]) || !isKey(condition["answer"])) {
    return "each condition names an earlier question (answer) and one test: is, in, answered or yes";
  }
  // With both `is` and `in` given, `second` is `in` and the condition is refused. A test with a
  // null value counts as present, and fails on its value below.
  const [test, second] = TESTS.filter((name) => Object.hasOwn(condition, name));
  if (!test || second)
    return `a condition on ${condition["answer"]} has exactly one test: is, in, answered or yes`;
  if (test === "is") return isText(condition[test]) ? undefined : "is takes one answer";
  if (test === "in") return isTextList(condition[test]) ? undefined : "in takes a list of answers";
  return isBoolean(condition[test]) ? undefined : `${test} is true or false`;
}

/**
 * An empty mapping passes, as a question without effects gets one by default.
 */
function effectsProblem(effects: unknown): string | undefined {
  const isSound =
    isMapping(effects) &&
    !keysBeyond(effects, ["field", "relationship"]) &&
    Object.values(effects).every(hasText);
  return isSound ? undefined : "effects names a field or a relationship";
}
