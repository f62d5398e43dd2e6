/**
 * On this computer the log may say which file was at fault. What leaves it may not: a world's files are named after
 * what is in them. What stands in quotes the log has already dropped, so these rules are for names that stand bare.
 */

// In any case, letter by letter: the rule for capitalised words must tell capitals from small letters.
const ENDINGS = "md|ya?ml|json|csv|txt|docx|xlsx|pdf|png|jpe?g|webp|gif|svg|halvekpack".replaceAll(
  /[a-z]/g,
  (letter) => `[${letter}${letter.toUpperCase()}]`,
);
const FILE_ENDING = String.raw`\.(?:${ENDINGS})\b`;

/** The words of our own warnings after which an entry's, a word's or a preset's name follows. */
const BEFORE_A_NAME = [
  "failed for issue:",
  "failed for",
  "read directory",
  "batch-pronunciation:",
  "undo of",
  "the word",
  "personal default of",
  "schema preset",
  String.raw`\] skipping`,
  "scan stub could not read",
  "outside the doverodiz:",
].join("|");

const RULES: readonly (readonly [RegExp, string])[] = [
  [new RegExp(String.raw`\([^()]*(?:<path>|${FILE_ENDING})[^()]*\)`, "g"), "(<file>)"],
  // A name may hold brackets itself: "characters/Mira (old).md".
  [
    new RegExp(
      String.raw`(?<=^|[\s(])(?![a-z]+://)(?:<path>|[^\s/\\()":<]+[/\\])[^:;"]*?${FILE_ENDING}`,
      "g",
    ),
    "<file>",
  ],
  [
    new RegExp(
      String.raw`(?<![^\s()"])(?:\p{Lu}[^\s()":;]*\s+)+\([^()":;]*\)[^\s()":;]*${FILE_ENDING}`,
      "gu",
    ),
    "<file>",
  ],
  // The log takes a path to end at its first blank, which leaves the rest of "My Worlds/Saltmarsh".
  [/<path>[^:;()"]*/g, "<path>"],
  // A path inside the world. Blanks and all, it runs to the end of its clause: an attachment may have any ending.
  [/(?<=^|[\s(])(?![a-z]+:\/\/)[^\s/\\()":<]+[/\\][^:;()"]*/gi, "<file>"],
  // With the capitalised words before it: "The Regicide.png". Only whole words are tried, or a long one would take ages.
  [new RegExp(String.raw`(?<![^\s()"])(?:\p{Lu}[^\s()":;]*\s+)*[^\s()"]+(?:${FILE_ENDING})`, "gu"), "<file>"],
  [
    new RegExp(
      String.raw`(?<=(?:${BEFORE_A_NAME}) )(?![<"]|issue:)\S.*?(?=:(?:\s|$)| (?:could|failed|was) | \w*Error: |$)`,
      "g",
    ),
    "<name>",
  ],
  // An entry type that cannot be read, and its fields.
  [/\bschema \[[^\]]*\] at [^:]*/g, "schema <name>"],
  // A list of what was dropped names each of them.
  [/(?<=\bmalformed\b[^:]*: ).+/g, "<names>"],
];

export function withoutNames(line: string): string {
  return RULES.reduce((text, [pattern, replacement]) => text.replace(pattern, replacement), line);
}
