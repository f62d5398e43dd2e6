import { SPOILER_THRESHOLDS, type SpoilerThreshold } from "../../../common/settings.ts";
import { RevisionHistorySection } from "../../history/revision-history-section.tsx";
import { WorldIdentityCard } from "../../history/world-identity-card.tsx";
import { useSettingsStore } from "../../store/settings-store.ts";
import { Icon } from "../../widgets/icon.tsx";
import { Segments } from "../../widgets/segments.tsx";
import { SettingRow } from "../../widgets/setting-row.tsx";
import { IdentitySettingsSection } from "../identity-banners.tsx";
import { GameSystemSection } from "./game-system-card.tsx";
import { sayIfNotKept } from "./settings-saving.ts";
import { SETTINGS_MANAGE_LINKS } from "./settings-topics.ts";
import { WorldHistorySection } from "./world-history-section.tsx";
import { WorldProfileSection } from "./world-profile-section.tsx";

export function WorldTopic() {
  return (
    <>
      <IdentitySettingsSection />
      <WorldProfileSection />
      <GameSystemSection />
      <SpoilersSection />
      <WorldHistorySection />
      <WorldIdentityCard />
      <RevisionHistorySection />
      <ManageLinks />
    </>
  );
}

const thresholdLabels: Readonly<Record<SpoilerThreshold, string>> = {
  public: "Public",
  teased: "Teased",
  revealed: "Revealed",
  all: "Everything",
};
const thresholds = SPOILER_THRESHOLDS.map((value) => ({ value, label: thresholdLabels[value] }));

function SpoilersSection() {
  const threshold = useSettingsStore((settings) => settings.view.spoilerThreshold);
  return (
    <section id="spoilers" className="settings__part">
      <h2 className="hvk-heading">Spoilers</h2>
      <SettingRow
        title="Show up to"
        note="What your audience must not know yet stays hidden. An entry that you edit is shown whole."
      >
        <Segments
          label="Show spoilers up to"
          value={threshold}
          options={thresholds}
          onChange={(spoilerThreshold) =>
            sayIfNotKept("What is shown", useSettingsStore.getState().updateView({ spoilerThreshold }))
          }
        />
      </SettingRow>
    </section>
  );
}

function ManageLinks() {
  return (
    <section className="settings__part">
      <h2 className="hvk-heading">Shape this world</h2>
      <div>
        {SETTINGS_MANAGE_LINKS.map(({ route, label, description, testId }) => (
          <a key={route} className="hvk-setting settings__link" href={`#${route}`} data-testid={testId}>
            <span>
              {label}
              <span className="hvk-note hvk-line">{description}</span>
            </span>
            <Icon name="chevron-right" />
          </a>
        ))}
      </div>
    </section>
  );
}
