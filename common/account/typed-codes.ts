/** Codes as people type or paste them: in groups, with blanks or dashes between. Null when it cannot be one. */

/** The service's codes are six to ten digits long, as it is set. */
export function normaliseEmailCode(typed: unknown): string | null {
  return digitsOf(typed, /^\d{6,10}$/);
}

export function normaliseTotpCode(typed: unknown): string | null {
  return digitsOf(typed, /^\d{6}$/);
}

function digitsOf(typed: unknown, shape: RegExp): string | null {
  if (typeof typed !== "string") return null;
  const digits = typed.replace(/[\s-]/g, "");
  return shape.test(digits) ? digits : null;
}
