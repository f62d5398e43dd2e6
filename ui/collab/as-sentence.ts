/** The core's reasons are mostly written to stand inside a sentence. */
export function asSentence(reason: string): string {
  const text = reason.charAt(0).toUpperCase() + reason.slice(1);
  return text === "" || /[.!?]$/.test(text) ? text : `${text}.`;
}
