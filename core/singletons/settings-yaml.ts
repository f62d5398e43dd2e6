import { yamlCompat } from "../../common/yaml.ts";
import { preserveUnknownContent } from "../formats/preserve-unknown-content.ts";
import type { ArrayAnchor, AuthorisedDeletion } from "../formats/preserve-unknown-content.ts";

/** The document in the text of a settings file; null when there is none, as in a file without a single character. */
export const loadSettings = (text: string): unknown => yamlCompat.load(text) ?? null;

/**
 * The text that a save of a YAML settings file lands. `write` makes the family's own text of a model. Whatever the prior
 * file holds beyond its `known` model is carried along, or `refuse` says why it cannot be.
 */
export function mergedSettingsText<Model>(save: {
  prior: string | null;
  next: Model;
  write: (model: Model) => string;
  /** Null when the prior text is not one that this version may rewrite. */
  known: (prior: string) => Model | null;
  refuse: (problem: { kind: "unreadable" } | { kind: "unplaceable"; reason: string }) => Error;
  anchors?: readonly ArrayAnchor[];
  authorisedDeletions?: readonly AuthorisedDeletion[];
}): string {
  const { prior, next, write, known, refuse, anchors = [], authorisedDeletions = [] } = save;
  const candidate = write(next);
  // Comments and blank lines alone hold nothing to carry along.
  if (prior === null || holdsNoDocument(prior)) return candidate;
  const before = known(prior);
  if (before === null) throw refuse({ kind: "unreadable" });
  const merged = preserveUnknownContent(prior, candidate, write(before), anchors, authorisedDeletions);
  if (!merged.ok) throw refuse({ kind: "unplaceable", reason: merged.reason });
  return merged.bytes;
}

function holdsNoDocument(text: string): boolean {
  try {
    return loadSettings(text) === null;
  } catch {
    return false;
  }
}
