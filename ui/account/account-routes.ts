import { LIBRARY_ROUTE } from "../widgets/routes.ts";

export const ACCOUNT_ROUTES = {
  home: "/account",
  security: "/account?tab=security",
  data: "/account?tab=data",
  create: "/account/create",
  code: "/account/code",
  forgot: "/account/forgot",
  finishing: "/account/finishing",
  newPassword: "/account/new-password",
  signOut: "/account/sign-out",
  delete: "/account/delete",
} as const;

let lastOutside = LIBRARY_ROUTE;

/** These screens work before any world is open. */
export function isAccountAddress(pathname: string): boolean {
  return /^\/account(\/|$)/.test(pathname);
}

/** Told of every address that the window shows. */
export function noteAddress({ pathname, search }: { pathname: string; search: string }): void {
  if (!isAccountAddress(pathname)) lastOutside = pathname + search;
}

/** Where the person was before they came to the account screens. */
export function returnRoute(): string {
  return lastOutside;
}

/** The members of a hosted world, opened to find it a new owner before its owner's account is deleted. */
export function handOverRoute({ worldUid, label }: { worldUid: string; label: string }): string {
  return `/vodeziz-eviz?${new URLSearchParams({ tab: "members", transfer: worldUid, name: label }).toString()}`;
}
