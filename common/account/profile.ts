/** An account's public face. The database repeats every check made here, and has the last word. */

export interface AccountProfile {
  readonly displayName: string | null;
  readonly handle: string | null;
  /** When the account was made, as ISO text. */
  readonly memberSince: string | null;
  /** False for an account that never saved one, which is no fault. */
  readonly hasProfile: boolean;
}

export type ProfileRefusal =
  | "signed-out"
  | "not-configured"
  | "display-name-too-long"
  | "display-name-invalid"
  | "handle-invalid"
  | "handle-reserved"
  | "handle-taken"
  | "session-invalid"
  | "account-not-active"
  | "unreachable";

export type ProfileAnswer =
  | { readonly kind: "ok"; readonly profile: AccountProfile }
  | { readonly kind: "signed-out" | "not-configured" | "session-invalid" | "unreachable" };

export type ProfileSaveAnswer =
  | { readonly kind: "ok"; readonly profile: AccountProfile }
  | { readonly kind: "refused"; readonly refusal: ProfileRefusal };

export const DISPLAY_NAME_MAX = 60;
export const HANDLE_MIN = 3;
export const HANDLE_MAX = 24;

export function canonicaliseHandle(typed: string): string {
  return typed.trim().replace(/^@+/, "").toLowerCase();
}

export function isValidHandle(handle: string): boolean {
  return (
    handle.length >= HANDLE_MIN && handle.length <= HANDLE_MAX && /^[a-z0-9][a-z0-9_-]*[a-z0-9]$/.test(handle)
  );
}

/** Never made from the e-mail address: others see these. */
export function profileInitials(profile: Pick<AccountProfile, "displayName" | "handle"> | null): string {
  const pieces = (profile?.displayName ?? profile?.handle ?? "").split(/[\s_-]+/).filter(Boolean);
  if (pieces.length === 0) return "·";
  const outer = pieces.filter((_piece, place) => place === 0 || place === pieces.length - 1);
  return outer.map(([first = ""]) => first.toUpperCase()).join("");
}

export function formatMemberSince(isoTime: string | null): string | null {
  const time = Date.parse(isoTime ?? "");
  if (Number.isNaN(time)) return null;
  return new Date(time).toLocaleDateString("en-GB", { month: "long", year: "numeric" });
}
