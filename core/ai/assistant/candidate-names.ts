/** What in a question may be the name of an entry. */

const WORD = "[A-ZÁÉÍÓÚÝÆØÞÐ][\\w'-]*";
/** One to three capitalised words, perhaps with "of" between them. It ends with a plain letter or a digit. */
const NAME_RUN = new RegExp(String.raw`(?<!\w)${WORD}(?:\s+(?:of\s+)?${WORD}){0,2}(?<=\w)`, "g");

const NAME_NOISE_TOKENS: ReadonlySet<string> = new Set(
  "AC BC A I WHO WHAT WHEN WHERE WHY HOW WHICH TELL SHOW LIST".split(" "),
);

/** The whole question comes last: it may be a name in small letters. */
export function extractCandidateNames(question: string): string[] {
  const runs = (question.match(NAME_RUN) ?? []).filter(
    (run) => run.length >= 3 && !NAME_NOISE_TOKENS.has(run.toUpperCase()),
  );
  return [...new Set([...runs, question])];
}
