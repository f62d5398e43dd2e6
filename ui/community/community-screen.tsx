/*
 * Shows the community as a title, a row of tabs and the panel of the open tab. The choice lives in
 * the address alone: picking a tab navigates, and the new address then selects the panel. The
 * panel is bound to the account as well, so what it holds in local state does not pass to the next
 * person.
 */
import type { ComponentType } from "react";
import { useNavigate, useSearchParams } from "react-router";

import { Page } from "../widgets/page.tsx";
import { RouteHero } from "../widgets/route-hero.tsx";
import { Tabs } from "../widgets/tabs.tsx";
import { COMMUNITY_TABS, type CommunityTab, communityRoute } from "./community-routes.ts";
import { useAccountId } from "./model/session-reset.ts";
import { AchievementsPanel } from "./panels/achievements-panel.tsx";
import { AnnouncementsPanel } from "./panels/announcements-panel.tsx";
import { FeedbackPanel } from "./panels/feedback-panel.tsx";
import { HubPanel } from "./panels/hub-panel.tsx";
import { KnownIssuesPanel } from "./panels/known-issues-panel.tsx";
import { ProfilePanel } from "./panels/profile-panel.tsx";
import { SupportPanel } from "./panels/support-panel.tsx";
import { VotePanel } from "./panels/vote-panel.tsx";
import { WeeklyPanel } from "./panels/weekly-panel.tsx";

const PANELS: Record<CommunityTab, ComponentType> = {
  hub: HubPanel,
  announcements: AnnouncementsPanel,
  votes: VotePanel,
  weekly: WeeklyPanel,
  achievements: AchievementsPanel,
  issues: KnownIssuesPanel,
  feedback: FeedbackPanel,
  support: SupportPanel,
  profile: ProfilePanel,
};

/**
 * The hub is added in front because `COMMUNITY_TABS` leaves it out. `Object.entries` types keys as
 * strings, hence the cast.
 */
const TABS = Object.entries({ hub: "Hub", ...COMMUNITY_TABS }).map(([value, label]) => ({
  value: value as CommunityTab,
  label,
}));

export function CommunityScreen() {
  const navigate = useNavigate();
  const [search] = useSearchParams();
  // No `tab`, or one that is not in the list, opens the hub.
  const tab = TABS.find(({ value }) => value === search.get("tab"))?.value ?? "hub";
  const Panel = PANELS[tab];
  const accountId = useAccountId();
  // `replace` keeps tab changes from piling up in the history, so Back leaves the community
  // instead of walking through its tabs. A changed `accountId` as key mounts the panel anew.
  return (
    <Page className="community-page" data-testid="community">
      <RouteHero
        title="Community"
        subtitle="News from the workshop, a say in what comes next, and somebody to ask."
      />
      <Tabs
        label="Community"
        tabs={TABS}
        value={tab}
        onChange={(chosen) => void navigate(communityRoute(chosen), { replace: true })}
      >
        <div className="community-stack community-tab">
          <Panel key={accountId} />
        </div>
      </Tabs>
    </Page>
  );
}
