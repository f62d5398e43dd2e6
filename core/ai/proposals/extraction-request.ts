/** Whether what a page sent is a passage that can be read. */
import { hasTexts, isMapping, isText } from "../../../common/unknown-values.ts";

/** Why it is none; undefined for an `ExtractionRequest`. */
export function passageProblem(request: unknown): string | undefined {
  // Has to come first, as the next line reads properties. The checks then stop at the first
  // problem, so only one is reported.
  if (!isMapping(request)) return "Request must be an object.";
  const { text, candidateTypes, chunkPosition, knownNames } = request;
  if (!isText(text)) return "A passage request needs text.";
  // An empty list passes, and the prompt and the stub each handle having no types.
  if (!isListOf(candidateTypes, isCandidateType)) return "A passage request needs candidate types.";
  if (knownNames !== undefined && !Array.isArray(knownNames)) return "The known names must be a list.";
  const isPosition =
    isMapping(chunkPosition) &&
    Number.isInteger(chunkPosition["index"]) &&
    Number.isInteger(chunkPosition["total"]);
  // A missing position is fine, but null is not: it is neither undefined nor a mapping.
  return chunkPosition === undefined || isPosition
    ? undefined
    : "A passage's position needs two whole numbers.";
}

/**
 * A missing or null description or options list passes. The options themselves aren't checked, so
 * resolveOptionValue tests each one for text.
 */
export function isCandidateType(type: unknown): boolean {
  return (
    hasTexts(type, "id", "name") &&
    isText(type["description"] ?? "") &&
    isListOf(
      type["fields"],
      (field) => hasTexts(field, "id", "name", "type") && Array.isArray(field["options"] ?? []),
    )
  );
}

/**
 * True for an empty list too, so a caller that needs at least one item has to check that itself.
 */
export const isListOf = (list: unknown, fits: (item: unknown) => boolean): boolean =>
  Array.isArray(list) && list.every(fits);
