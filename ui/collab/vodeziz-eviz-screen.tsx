/*
 * Shows the collaboration room as a row of tabs with one panel below. The address decides which
 * tab is open, the collaboration view gives the role, and the two together settle which tabs are
 * offered. The status is refreshed while the screen is open, so a changed role can alter the row
 * under the reader's eyes. The propose tab looks at the role once more to choose its own content.
 */
import { type ComponentType, useEffect } from "react";
import { useSearchParams } from "react-router";

import { isWorldRole } from "../../common/collab/roles.ts";
import { useAccountStore } from "../account/account-store.ts";
import { WorldActivity } from "../history/world-activity.tsx";
import { useEachMinute } from "../services/each-minute.ts";
import { VoicePage } from "../services/voice-section.tsx";
import { useWorldStore } from "../store/world-store.ts";
import { Page } from "../widgets/page.tsx";
import { RouteHero } from "../widgets/route-hero.tsx";
import { Tabs } from "../widgets/tabs.tsx";
import { refreshCollaborationStatus, useCollaborationView } from "./collaboration-store.ts";
import { roleInRoom } from "./collaboration-view.ts";
import { MembersPanel } from "./hosting/members-panel.tsx";
import { OutsideRoom } from "./hosting/outside-room.tsx";
import { RoomPanel } from "./hosting/room-panel.tsx";
import { ChangeInbox } from "./inbox/change-inbox.tsx";
import { useDesk } from "./propose/draft-store.ts";
import { OutboxTab } from "./propose/outbox-tab.tsx";
import { isBegun } from "./propose/proposal-draft.ts";
import { ProposeTab } from "./propose/propose-tab.tsx";
import { SentChangesTab } from "./propose/sent-changes-tab.tsx";
import type { VodezizEvizRole } from "./role-text.ts";
import { VodezizEvizLegend } from "./vodeziz-eviz-card.tsx";
import { VODEZIZ_EVIZ_TABS, type VodezizEvizTab } from "./vodeziz-eviz-route.ts";

/**
 * `Object.keys` is typed as plain strings, hence the cast.
 */
const TABS = Object.keys(VODEZIZ_EVIZ_TABS) as VodezizEvizTab[];

const PANELS: Record<VodezizEvizTab, ComponentType> = {
  room: RoomPanel,
  members: MembersPanel,
  inbox: ChangeInbox,
  propose: ProposeInRole,
  outbox: OutboxTab,
  sent: SentChangesTab,
  voice: VoiceTab,
  activity: WorldActivity,
};

/** Where the role is not known, everything is offered: work written offline must stay within reach. */
const NOT_OFFERED: Partial<Record<VodezizEvizRole, readonly VodezizEvizTab[]>> = {
  owner: ["propose", "outbox", "sent"],
  collaborator: ["inbox"],
  loading: ["inbox", "propose", "outbox", "sent"],
};

export function VodezizEvizScreen() {
  const [address, setAddress] = useSearchParams();
  // A missing or unrecognised `tab` value falls back to the room.
  const tab = TABS.find((known) => known === address.get("tab")) ?? "room";
  const role = roleInRoom(useCollaborationView());
  const world = useWorldStore((store) => store.path);
  const { draft } = useDesk(world ?? "");
  useFreshStatus(world, tab);

  // An owner is not offered "propose" until a draft is begun. A role without an entry in
  // `NOT_OFFERED`, such as "not-hosting", has nothing hidden, since the lookup gives undefined.
  const isOffered = (one: VodezizEvizTab) =>
    // Whoever was handed the world may have begun a proposal before.
    (one === "propose" && isBegun(draft)) || !NOT_OFFERED[role]?.includes(one);
  // The open tab stays in the row even where the role would hide it. A collaborator who follows a
  // link to `?tab=inbox`, or whose role changes meanwhile, still sees which tab is selected.
  const tabs = TABS.filter((one) => one === tab || isOffered(one));
  const Panel = PANELS[tab];
  // The panel's key joins tab and world, so a change of either mounts it afresh and drops its
  // local state. The inbox and voice panels are placed without the `Page` frame that the others
  // get.
  return (
    <>
      <div className="wr-head" data-testid="vodeziz-eviz" data-role={role}>
        <Tabs
          label="Vodeziz’ Eviz"
          value={tab}
          onChange={(chosen) => setAddress({ tab: chosen })}
          tabs={tabs.map((value) => ({ value, label: VODEZIZ_EVIZ_TABS[value] }))}
        />
        {role === "owner" && <VodezizEvizLegend />}
      </div>
      <div key={`${tab} ${world}`} className="wr-panel" role="tabpanel" aria-label={VODEZIZ_EVIZ_TABS[tab]}>
        {tab === "inbox" || tab === "voice" ? (
          <Panel />
        ) : (
          <Page narrow={tab === "room" || tab === "members"}>
            <Panel />
          </Page>
        )}
      </div>
    </>
  );
}

function VoiceTab() {
  return <VoicePage product="vodeziz-eviz" />;
}

function ProposeInRole() {
  const view = useCollaborationView();
  const { draft } = useDesk(useWorldStore((store) => store.path) ?? "");
  // What was begun before stays within reach.
  if (roleInRoom(view) === "not-hosting" && !isBegun(draft)) {
    return (
      <>
        <RouteHero title="Propose a change" />
        <OutsideRoom />
      </>
    );
  }
  // Without an active view and a recognised world role, `ProposeTab` is given no status at all.
  if (view.state !== "active" || !isWorldRole(view.role)) return <ProposeTab />;
  return <ProposeTab status={{ state: "active", role: view.role, reportsPending: null }} />;
}

function useFreshStatus(world: string | null, tab: VodezizEvizTab): void {
  // Nobody is told of a new role, and this screen may stay open all evening.
  useEachMinute(() => void refreshCollaborationStatus());
  // Without an identity the session status takes its place, so signing in or out also reruns the
  // effect below. Selecting a string keeps other changes in the store from doing so.
  const account = useAccountStore(({ identity, session }) => identity?.userId ?? session.status);
  useEffect(() => {
    const refresh = () => void refreshCollaborationStatus();
    refresh();
    // Somebody may have said in a chat that the role is another now.
    const moments = ["online", "focus"];
    for (const moment of moments) window.addEventListener(moment, refresh);
    // Removal matches by reference, so it needs the very `refresh` that was added in this run of
    // the effect.
    return () => {
      for (const moment of moments) window.removeEventListener(moment, refresh);
    };
  }, [world, tab, account]);
}
