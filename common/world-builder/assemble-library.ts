/** Puts checked files together: the built-in ones into one library, and the packs' behind it. */
import type { PackQuestionsRecord } from "../packs/installed.ts";
import { parseQuestionLibraryFile, type LibraryFile, type LibraryProblem } from "./parse-library-file.ts";
import { CATEGORIES, libraryOf, type QuestionLibrary, type WorldBuilderQuestion } from "./question.ts";
import { byCodeUnits } from "../text-order.ts";

/**
 * Problems are collected, not thrown. The steps need this order: parse, sort, settle double keys,
 * and check references last, when every key is known.
 */
export function assembleQuestionLibrary(sources: readonly { source: string; text: string }[]) {
  const problems: LibraryProblem[] = [];
  const versions: Record<string, number> = {};
  const files = sources.flatMap(({ source, text }) => {
    const { file, problems: found } = parseQuestionLibraryFile(text, source);
    problems.push(...found);
    if (!file) return [];
    // The first file given for a library sets its version. A file that differs is reported, yet
    // its questions stay in.
    const first = (versions[file.library] ??= file.version);
    if (first !== file.version) {
      problems.push({
        source,
        message: `every ${file.library} file must carry the same version (${first}, not ${file.version})`,
      });
    }
    return { ...file, source };
  });
  // A file stands where the category of its first sound question stands in `CATEGORIES`; a file
  // without one goes behind the others of its library.
  const place = ({ questions: [first] }: LibraryFile) =>
    first ? CATEGORIES.indexOf(first.category) : CATEGORIES.length;
  // By name, `core` comes before every pack.
  files.sort(
    (one, other) =>
      byCodeUnits(one.library, other.library) ||
      place(one) - place(other) ||
      byCodeUnits(one.source, other.source),
  );

  // The first question of a key stays and a later one is reported, so the sort above decides which
  // wins. The map's order becomes the library's.
  const kept = new Map<string, WorldBuilderQuestion>();
  for (const { source, questions } of files) {
    for (const question of questions) {
      if (!kept.has(question.id)) kept.set(question.id, question);
      else
        problems.push({
          source,
          question: question.id,
          message: "this key is already used by another question",
        });
    }
  }
  // A broken reference is reported under the library's name, as the question does not carry the
  // name of its file. The question itself stays in.
  for (const { id, library, follow_ups, when } of kept.values()) {
    const report = (message: string) => problems.push({ source: library, question: id, message });
    for (const key of follow_ups)
      if (!kept.has(key)) report(`follows on to ${key}, which is not in the library`);
    for (const { answer } of when)
      if (!kept.has(answer)) report(`depends on ${answer}, which is not in the library`);
  }
  return { library: libraryOf([...kept.values()], versions), problems };
}

/**
 * For category `history` and library `pack:salt-road` this is `history.salt-road.`. With `core`
 * the slice leaves nothing, and `history..` begins no valid key.
 */
const packKeyPrefix = ({ category, library }: WorldBuilderQuestion) =>
  `${category}.${library.slice("pack:".length)}.`;

/** For a pack's author: every reason for which a customer's World Builder would leave questions out. */
export function packQuestionProblems(text: string, source: string): LibraryProblem[] {
  const { library, problems } = assembleQuestionLibrary([{ source, text }]);
  const misnamed = library.questions.filter((one) => !one.id.startsWith(packKeyPrefix(one)));
  return [
    ...problems,
    ...misnamed.map((one) => ({
      source,
      question: one.id,
      message: `the key must start with “${packKeyPrefix(one)}”`,
    })),
  ];
}

export interface QuestionsLeftOut {
  pack_uid: string;
  title: string;
  count: number;
}

/**
 * Packs go by `pack_uid`, so the same one wins a contested library name or key whatever the order
 * of `records`. `base` itself stays unchanged.
 */
export function mergePackQuestions(base: QuestionLibrary, records: readonly PackQuestionsRecord[]) {
  let library = base;
  const leftOut: QuestionsLeftOut[] = [];
  for (const record of records.toSorted((one, other) => byCodeUnits(one.pack_uid, other.pack_uid))) {
    if (record.status !== "ready") continue;
    const { pack_uid, title, text } = record;
    // Each pack is assembled by itself, so a reference to a question outside it, even a core one,
    // counts as a problem and costs the pack that question.
    const { library: own, problems } = assembleQuestionLibrary([{ source: pack_uid, text }]);
    const [name] = Object.keys(own.versions);
    if (!name?.startsWith("pack:") || Object.hasOwn(library.versions, name)) {
      // Without a name the file did not parse: it has no questions to count, and the 1 keeps the
      // pack from being noted with none.
      leftOut.push({ pack_uid, title, count: Math.max(own.questions.length, 1) });
      continue;
    }
    // A problem of the whole file has no question, and counts as one too.
    const faulty = new Set(problems.map(({ question }) => question));
    // A key that the pack uses twice is already in `faulty`, so both questions go. In the set, a
    // question with three faults counts once.
    const added = own.questions.filter((question) => {
      const { id } = question;
      if (!id.startsWith(packKeyPrefix(question)) || library.byId.has(id)) faulty.add(id);
      return !faulty.has(id);
    });
    // `packs` is overwritten whatever the file said, which ties each question to the pack that
    // brought it. The version goes in even if no question did, so a later pack cannot take the
    // same library name.
    library = libraryOf(
      [
        ...library.questions,
        ...added.map((one) => ({ ...one, applies: { ...one.applies, packs: [pack_uid] } })),
      ],
      { ...library.versions, ...own.versions },
    );
    if (faulty.size > 0) leftOut.push({ pack_uid, title, count: faulty.size });
  }
  return { library, leftOut };
}

export function packQuestionNotes(
  records: readonly PackQuestionsRecord[],
  leftOut: readonly QuestionsLeftOut[],
): string[] {
  const away = records.filter(({ status }) => status === "not-here");
  // Packs without a title cannot be told apart in a note, so two or more share one sentence with
  // their number.
  const untitled = away.filter(({ title }) => title === "").length;
  const notHere = (title: string) =>
    `${title} is not on this computer, so World Builder cannot ask any questions it brings. Its entries are in your world as before. To see them, download it again on this computer from Marketplace → My Library.`;
  return [
    ...away.flatMap(({ title }) => (title ? notHere(title) : [])),
    ...(untitled === 1 ? [notHere("A pack in this world")] : []),
    ...(untitled > 1
      ? [
          `${untitled} packs in this world are not on this computer, so World Builder cannot ask any questions they bring. Their entries are in your world as before. To see them, download them again on this computer from Marketplace → My Library.`,
        ]
      : []),
    ...records
      .filter(({ status }) => status === "unreadable")
      .map(
        ({ title }) =>
          `${title}: its World Builder questions could not be read, so World Builder leaves them out. Its entries are in your world as before.`,
      ),
    ...leftOut.map(({ title, count }) =>
      count === 1
        ? `${title}: one of its questions could not be used, so World Builder leaves it out.`
        : `${title}: ${count} of its questions could not be used, so World Builder leaves them out.`,
    ),
  ];
}
