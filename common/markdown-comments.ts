/**
 * In code, the signs of a comment are what somebody shows. The last form is a link's definition that leads nowhere, which
 * some writers use for their notes: `[//]: # (mend this)`.
 */
const CODE_OR_COMMENT =
  /(^[ \t>]*(~{3,})[^]*?\2|(`{3,})[^]*?\3|`[^`\n]*`)|\\?<!--[^]*?-->|(?<!\\)<!--[^]*|^[ \t>]*\[[^\]\n]+\]:[ \t]*(?:#|<>)[ \t]+(?:"[^"\n]*"|'[^'\n]*'|\([^()\n]*\))[ \t]*$/gm;

/** In a planner's body, such a line says which beat the text below it belongs to. Its colons and the beat's id are kept. */
export const BEAT_LINE = /^<!-- beat(:+) ([\w-]+) -->[ \t]*$/gm;

/** The same for a body that stays an entry, in which a planner's texts have to find their beats again. */
export function withoutCommentsBetweenBeats(body: string): string {
  let open = "";
  let from = 0;
  for (const { 0: line, index } of body.matchAll(BEAT_LINE)) {
    open += withoutComments(body.slice(from, index)) + line;
    from = index + line.length;
  }
  return open + withoutComments(body.slice(from));
}

/**
 * A comment is the writer's note to themselves, and no reader of the text sees it, be it a person or a model. One that
 * never ends hides all that follows: what should have been hidden is worse shown than the rest is missed.
 */
export function withoutComments(markdown: string): string {
  return /<!--|\]:[ \t]*[#<]/.test(markdown) ? markdown.replace(CODE_OR_COMMENT, "$1") : markdown;
}
