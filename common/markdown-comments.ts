/**
 * In code, the signs of a comment are what somebody shows. The last form is a link's definition that leads nowhere, which
 * some writers use for their notes: `[//]: # (mend this)`.
 */
const CODE_OR_COMMENT =
  /(^[ \t>]*(~{3,})[^]*?\2|(`{3,})[^]*?\3|`[^`\n]*`)|\\?<!--[^]*?-->|(?<!\\)<!--[^]*|^[ \t>]*\[[^\]\n]+\]:[ \t]*(?:#|<>)[ \t]+(?:"[^"\n]*"|'[^'\n]*'|\([^()\n]*\))[ \t]*$/gm;

/**
 * A comment is the writer's note to themselves, and no reader of the text sees it, be it a person or a model. One that
 * never ends hides all that follows: what should have been hidden is worse shown than the rest is missed.
 */
export function withoutComments(markdown: string): string {
  return /<!--|\]:[ \t]*[#<]/.test(markdown) ? markdown.replace(CODE_OR_COMMENT, "$1") : markdown;
}
