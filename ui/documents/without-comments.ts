/** A comment is the writer's note to themselves. In code it is text like any other. */
export function withoutComments(markdown: string): string {
  return markdown.replace(/(```[^]*?```|`[^`\n]*`)|<!--[^]*?-->/g, "$1");
}
