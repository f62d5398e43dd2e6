// A settings file is saved whole, from a model that an earlier read produced. The reader that feeds the screens is
// lenient: it shows a damaged file as far as it can, or as an empty list. No save may rest on such a fallback, so
// each family has a second, strict reader, and that one alone decides here whether the bytes on disk may be rewritten.

import { settingsRefusalText } from "../../common/one-file.ts";
import type { ExpectedPrior } from "../../common/one-file.ts";
import type { PersistenceStatus } from "../../common/persistence.ts";
import { messageOf } from "../../common/unknown-values.ts";
import { canonicalContentHash, SETTINGS_CANONICAL_DOMAIN } from "./canonical-hash.ts";
import { readPriorBytes } from "../disk/prior-bytes.ts";

export type WritablePrior<Value> = { kind: "absent" } | { kind: "understood"; bytes: string; value: Value };

/** The family's value, or null when this version cannot safely rewrite the text. It may throw. */
export type StrictReader<Value> = (bytes: string) => Value | null | undefined;

export function isUnderstood(bytes: string, understand: StrictReader<unknown>): boolean {
  try {
    return Boolean(understand(bytes));
  } catch {
    return false;
  }
}

/** A save of a fixed-role file was refused; the file is as it was. */
export class SingletonWriteRefused extends Error {
  readonly family: string;
  readonly location: string;
  readonly why: string;
  /** Set where the save boundary refused. */
  readonly status: PersistenceStatus | undefined;

  constructor(family: string, location: string, why: string, status?: PersistenceStatus) {
    super(settingsRefusalText(family, location, why));
    this.name = "SingletonWriteRefused";
    this.family = family;
    this.location = location;
    this.why = why;
    this.status = status;
  }
}

export async function requireWritablePriorState<Value>(
  target: string,
  family: string,
  understand: StrictReader<Value>,
): Promise<WritablePrior<Value>> {
  return writablePriorFromBytes(await readPriorBytes(target), target, family, understand);
}

/** The same gate over text already read, so that the verdict and the bytes being rewritten are the same bytes. */
export function writablePriorFromBytes<Value>(
  bytes: string | null,
  target: string,
  family: string,
  understand: StrictReader<Value>,
): WritablePrior<Value> {
  if (bytes === null) return { kind: "absent" };
  let value: Value | null | undefined;
  try {
    value = understand(bytes);
  } catch (error) {
    const message = messageOf(error);
    throw new SingletonWriteRefused(family, target, `the existing file could not be read (${message})`);
  }
  if (value === null || value === undefined) {
    throw new SingletonWriteRefused(
      family,
      target,
      "the existing file is not in a form this version of Tavro can safely rewrite",
    );
  }
  return { kind: "understood", bytes, value };
}

export function expectedPriorFrom(prior: WritablePrior<unknown>): ExpectedPrior {
  return prior.kind === "absent" ? { kind: "absent" } : { kind: "bytes", bytes: prior.bytes };
}

export function expectedPriorFromBytes(bytes: string | null): ExpectedPrior {
  return bytes === null ? { kind: "absent" } : { kind: "bytes", bytes };
}

export function staleClause(save: { expectedAbsent: boolean; isGone: boolean }): string {
  if (save.expectedAbsent) {
    return "the file was created by something else after this save was prepared, so saving now would overwrite it";
  }
  return save.isGone
    ? "the file was deleted by something else after this save was prepared"
    : "the file changed on disk after this save was prepared, so saving now would overwrite that change";
}

/**
 * For a family whose reader salvages what it can: the model, or null when the salvage lost or changed meaning.
 * Canonical hashes do not see key order or quoting, so a file edited by hand stays writable.
 */
export function refuseIfLossy<Model>(rawParsed: unknown, model: Model): Model | null {
  try {
    const hashOf = (value: unknown): string =>
      canonicalContentHash(value as Record<string, unknown>, "", SETTINGS_CANONICAL_DOMAIN);
    return hashOf(rawParsed) === hashOf(model) ? model : null;
  } catch {
    return null;
  }
}
