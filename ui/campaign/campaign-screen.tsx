/*
 * Chooses between the list of campaigns and the open one, by whether a campaign uid is held. For
 * an open campaign it lays the header, the tab strip and the session controls above the view of
 * the current tab. The tab comes from the address and the left pane from a shared store, while the
 * GM screen's open state is held here.
 */
import { type ComponentType, useState } from "react";

import { VoicePage } from "../services/voice-section.tsx";
import { Button } from "../widgets/button.tsx";
import { IconButton } from "../widgets/icon-button.tsx";
import { Tabs } from "../widgets/tabs.tsx";
import { useFocusAfterLeaving } from "../widgets/use-focus-after-leaving.ts";
import { CampaignHeader } from "./campaign-header.tsx";
import { ClosingStrip, MapsTab, SceneTab, SessionControls, TableKeeper } from "./campaign-panels.tsx";
import { CAMPAIGN_TABS, type CampaignTab, TAB_ORDER, useCampaignTab, useLeftPane } from "./campaign-tabs.ts";
import { EncountersTab } from "./fights/encounters-tab.tsx";
import { CampaignChooser } from "./files/campaign-chooser.tsx";
import "./files/save-trouble.tsx";
import { FollowWorld } from "./follow-world.tsx";
import { useCampaign, useHeldCampaign } from "./held-campaign.ts";
import { useUnseenLetters } from "./hosted/postbox.ts";
import { useLiveSession } from "./hosted/use-closing.ts";
import { SessionsTab } from "./journal/sessions-tab.tsx";
import { PlayersTab } from "./players/players-tab.tsx";
import { WhoSeesWhatTab } from "./players/who-sees-what.tsx";
import { QuestsTab } from "./quests/quests-tab.tsx";
import { GmScreen } from "./tools/gm-screen.tsx";

/**
 * The Record type asks for a component for each key of CAMPAIGN_TABS, so a new tab without a view
 * does not compile. The views are rendered without props and must find the campaign themselves.
 */
const VIEWS: Readonly<Record<CampaignTab, ComponentType>> = {
  scene: SceneTab,
  maps: MapsTab,
  encounters: EncountersTab,
  players: PlayersTab,
  "who-sees-what": WhoSeesWhatTab,
  quests: QuestsTab,
  sessions: SessionsTab,
  voice: VoiceTab,
};

/**
 * The key makes React build OpenCampaign anew when another campaign is opened, so local state such
 * as an open GM screen does not carry over. TableKeeper stands outside the choice and stays
 * mounted when a campaign is closed.
 */
export function CampaignScreen() {
  const campaignUid = useHeldCampaign(({ campaign }) => campaign?.campaign_uid);
  useFocusAfterLeaving(campaignUid);
  return (
    <>
      {campaignUid === undefined ? <CampaignChooser /> : <OpenCampaign key={campaignUid} />}
      <TableKeeper />
    </>
  );
}

/**
 * Gives VoicePage the props that a plain entry in VIEWS could not pass.
 */
function VoiceTab() {
  return <VoicePage product="campaign" campaignUid={useCampaign().campaign_uid} />;
}

function OpenCampaign() {
  const [tab, goTo] = useCampaignTab();
  const isPaneOpen = useLeftPane((pane) => pane.isOpen);
  const [showsTools, setShowsTools] = useState(false);
  const letters = useUnseenLetters(useLiveSession(), tab === "players");
  // The count shows on the Players tab while letters are unseen. With 3 of them the label reads
  // "Players 3", followed by words in a hidden span that say what the number means.
  const tabs = TAB_ORDER.map((value) => ({
    value,
    label:
      value === "players" && letters > 0 ? (
        <>
          {CAMPAIGN_TABS[value]} <span className="campaign-news">{letters}</span>
          <span className="hvk-hidden">new in the postbox</span>
        </>
      ) : (
        CAMPAIGN_TABS[value]
      ),
  }));
  // One view is mounted at a time, so a tab's own component state is gone once another tab is
  // chosen.
  const View = VIEWS[tab];
  return (
    <>
      <CampaignHeader />
      <div className="hvk-campaign">
        <IconButton
          className="campaign-pane-button"
          icon="panel-left"
          label="Show the list"
          pressed={isPaneOpen}
          onClick={() => useLeftPane.setState({ isOpen: !isPaneOpen })}
        />
        <Tabs className="campaign-tabs" label="Campaign" value={tab} onChange={goTo} tabs={tabs} />
        <Button
          look="quiet"
          icon="panel-right"
          title="GM screen"
          aria-expanded={showsTools}
          onClick={() => setShowsTools(!showsTools)}
        >
          <span className="campaign-tools__words">GM screen</span>
        </Button>
        <SessionControls />
      </div>
      <FollowWorld />
      <ClosingStrip />
      <View />
      <GmScreen isOpen={showsTools} onOpenChange={setShowsTools} />
    </>
  );
}
