/**
 * Builds the addresses of the community and help screens. The hub is the bare path, while
 * `communityRoute("votes")` gives `/community?tab=votes`, the value that the community screen
 * reads back.
 */
export const COMMUNITY_ROUTE = "/community";
export const HELP_ROUTE = "/help";

/** After the hub, on which the screen opens. */
export const COMMUNITY_TABS = {
  announcements: "Announcements",
  votes: "Votes",
  weekly: "This week",
  achievements: "Achievements",
  issues: "Known issues",
  feedback: "Feedback",
  support: "Support",
  profile: "Profile",
} as const;
export type CommunityTab = "hub" | keyof typeof COMMUNITY_TABS;

export const communityRoute = (tab: CommunityTab) =>
  tab === "hub" ? COMMUNITY_ROUTE : `${COMMUNITY_ROUTE}?tab=${tab}`;
export const guideRoute = (slug: string) => `${HELP_ROUTE}/${slug}`;
