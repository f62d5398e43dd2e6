// The error behind a refused save serves callers inside the core, who rethrow their family's own error. As a field of
// the answer it would travel to the page, so it is kept beside the answer.

/** History knows the file by another text than it holds, and could not take that in. */
export class ChangedOutside extends Error {
  override readonly name = "ChangedOutside";
  readonly path: string;

  constructor(path: string) {
    super(`${path} was changed outside Tavro`);
    this.path = path;
  }
}

const causes = new WeakMap<object, unknown>();

/** Answers the same refusal. */
export function withRefusalCause<Refusal extends object>(refusal: Refusal, cause: unknown): Refusal {
  if (cause !== undefined) causes.set(refusal, cause);
  return refusal;
}

export function causeOfRefusal(refusal: object): unknown {
  return causes.get(refusal);
}
