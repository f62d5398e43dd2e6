/*
 * Draws the part of the settings that the address asks for: topic picks the tab, theme opens a
 * custom theme in the studio, and part names a section to scroll to. Choosing a tab only
 * navigates, and the new address then brings the new content. A topic that is not known falls back
 * to appearance, and a theme that is not found leaves the ordinary topic in place.
 */
import { useEffect, type ComponentType } from "react";
import { useNavigate, useSearchParams } from "react-router";

import { useSettingsStore } from "../../store/settings-store.ts";
import { Page } from "../../widgets/page.tsx";
import { RouteHero } from "../../widgets/route-hero.tsx";
import { Tabs } from "../../widgets/tabs.tsx";
import { useFocusAfterLeaving } from "../../widgets/use-focus-after-leaving.ts";
import { AccessibilityTopic } from "./accessibility-topic.tsx";
import { AccountTopic } from "./account-topic.tsx";
import { AppearanceTopic } from "./appearance-topic.tsx";
import {
  normaliseSettingsTopic,
  SETTINGS_TOPICS,
  settingsTopicRoute,
  type SettingsTopicId,
} from "./settings-topics.ts";
import { ThemeStudio } from "./theme-studio.tsx";
import { WorldTopic } from "./world-topic.tsx";
import { WritingTopic } from "./writing-topic.tsx";

/**
 * The type demands a component for each topic id, so a topic added to the union does not compile
 * until it has its content here.
 */
const CONTENT: Readonly<Record<SettingsTopicId, ComponentType>> = {
  appearance: AppearanceTopic,
  accessibility: AccessibilityTopic,
  writing: WritingTopic,
  world: WorldTopic,
  account: AccountTopic,
};

const tabs = SETTINGS_TOPICS.map(({ id, label }) => ({
  value: id,
  label,
  "data-testid": `settings-topic-${id}`,
}));

/** One topic at a time; what is changed acts at once. */
export function SettingsScreen() {
  const navigate = useNavigate();
  const [address] = useSearchParams();
  const topic = normaliseSettingsTopic(address.get("topic"));
  // Undefined without a theme in the address, and also once that theme is gone from the store,
  // which closes the studio without a navigation.
  const themeInStudio = useSettingsStore((settings) =>
    settings.customThemes.find(({ id }) => id === address.get("theme")),
  );
  useFocusAfterLeaving(themeInStudio?.id);

  return (
    <Page>
      <Tabs
        side
        label="Settings"
        className="settings"
        tabs={tabs}
        value={topic}
        onChange={(next) => void navigate(settingsTopicRoute(next), { replace: true })}
      >
        {themeInStudio && topic === "appearance" ? (
          <ThemeStudio key={themeInStudio.id} theme={themeInStudio} />
        ) : (
          <Topic id={topic} part={address.get("part")} />
        )}
      </Tabs>
    </Page>
  );
}

/** `part` is the id of the section that a link is about: a topic may be longer than the window. */
function Topic({ id, part }: { id: SettingsTopicId; part: string | null }) {
  // Runs after the content has been put into the page, so its sections can be found by id. A
  // section that is drawn only later is not found, and the page then stays where it is.
  useEffect(() => {
    if (part !== null) document.getElementById(part)?.scrollIntoView();
  }, [part]);
  const { label = "", summary } = SETTINGS_TOPICS.find((topic) => topic.id === id) ?? {};
  const Content = CONTENT[id];
  return (
    <>
      <RouteHero className="settings__lead" title={label} subtitle={summary} />
      <Content />
    </>
  );
}
