/**
 * The explanation that an entry type gives for a field. Most people need it once, so it takes no room between the
 * fields: it appears under the field that is being filled in, and under the label the pointer rests on.
 */
export function fieldHint(text: string | undefined) {
  return text && <span className="editing-hint">{text}</span>;
}
