/** The console's map. `/owner/content` is the studio's and no part of it. */
import type { IconName } from "../widgets/icon.tsx";

/**
 * The shell feeds these patterns to matchPath and types its page table by their keys, so a route
 * added here does not compile until it has a page there.
 */
export const OWNER_ROUTES = {
  lookup: "/owner",
  account: "/owner/account/:userId",
  suspend: "/owner/account/:userId/suspend",
  reactivate: "/owner/account/:userId/reactivate",
  comms: "/owner/community/announcements",
  participation: "/owner/community/participation",
  weekly: "/owner/community/weekly",
  support: "/owner/community/support",
  dictation: "/owner/dictation",
  access: "/owner/access",
} as const;
export type OwnerPage = keyof typeof OWNER_ROUTES;

/**
 * Encoding keeps an id within one path segment: "a/b" with "suspend" gives
 * /owner/account/a%2Fb/suspend. It also turns "$" into %24, which replace would otherwise read as
 * a special pattern.
 */
export function accountRoute(userId: string, page: "account" | "suspend" | "reactivate" = "account"): string {
  return OWNER_ROUTES[page].replace(":userId", encodeURIComponent(userId));
}

export interface OwnerArea {
  label: string;
  icon: IconName;
  to: string;
  /** The beginning of its pages' paths. */
  under: string;
  /** An area of one page has none. */
  subs: readonly { label: string; to: string }[];
}

/**
 * Accounts has to stay first. Its prefix "/owner" begins the other areas' paths too, and areaOf
 * takes the last match.
 */
export const OWNER_AREAS: readonly OwnerArea[] = [
  { label: "Accounts", icon: "users-round", to: OWNER_ROUTES.lookup, under: "/owner", subs: [] },
  {
    label: "Community",
    icon: "megaphone",
    to: OWNER_ROUTES.comms,
    under: "/owner/community",
    subs: [
      { label: "Announcements", to: OWNER_ROUTES.comms },
      { label: "Participation", to: OWNER_ROUTES.participation },
      { label: "Weekly Programme", to: OWNER_ROUTES.weekly },
      { label: "Support", to: OWNER_ROUTES.support },
    ],
  },
  { label: "Dictation", icon: "mic", to: OWNER_ROUTES.dictation, under: OWNER_ROUTES.dictation, subs: [] },
  { label: "Access", icon: "key-round", to: OWNER_ROUTES.access, under: OWNER_ROUTES.access, subs: [] },
];

/**
 * "/owner/community/weekly" begins with both "/owner" and "/owner/community"; searching from the
 * end finds Community. "/owner/account/7" fits only Accounts.
 */
export function areaOf(pathname: string): OwnerArea | undefined {
  return OWNER_AREAS.findLast(({ under }) => pathname.startsWith(under));
}

export function roleLabel(platformRoles: readonly string[]): string {
  return platformRoles.includes("platform_owner") ? "Platform owner" : "No platform role";
}
