/**
 * Defines the rules for a new password as data, so the list a person sees and the check before
 * sending use the same tests. A password is acceptable only when each rule holds.
 */
export interface PasswordRequirement {
  id: string;
  label: string;
  isMet: (password: string) => boolean;
}

/** The service refuses more bytes than this. */
const MOST_BYTES = 72;

export const PASSWORD_REQUIREMENTS: readonly PasswordRequirement[] = [
  {
    id: "length",
    label: `Between 10 and ${MOST_BYTES} characters`,
    // The lower bound counts UTF-16 units, the upper one UTF-8 bytes. Ten plain letters pass both,
    // but 25 euro signs take 75 bytes and fail.
    isMet: (password) => password.length >= 10 && new TextEncoder().encode(password).length <= MOST_BYTES,
  },
  { id: "letter", label: "At least one letter", isMet: (password) => /\p{L}/u.test(password) },
  { id: "other", label: "A number, a space or a symbol", isMet: (password) => /\P{L}/u.test(password) },
];

export function isAcceptablePassword(password: string): boolean {
  return PASSWORD_REQUIREMENTS.every(({ isMet }) => isMet(password));
}
