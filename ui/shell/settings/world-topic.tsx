import { useMemo } from "react";

import { DEFAULT_VIEW, SPOILER_THRESHOLDS, type SpoilerThreshold } from "../../../common/settings.ts";
import { NO_FILTERS } from "../../entries/apply-filters.ts";
import { RevisionHistorySection } from "../../history/revision-history-section.tsx";
import { WorldIdentityCard } from "../../history/world-identity-card.tsx";
import { useSettingsStore } from "../../store/settings-store.ts";
import { useShownEntries } from "../../store/use-visible-entries.ts";
import { Icon } from "../../widgets/icon.tsx";
import { Segments } from "../../widgets/segments.tsx";
import { Select } from "../../widgets/select.tsx";
import { SettingRow } from "../../widgets/setting-row.tsx";
import { IdentitySettingsSection } from "../identity-banners.tsx";
import { worldsOf } from "../library/library-toolbar.tsx";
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
      <WorldFilterRow threshold={threshold} />
    </section>
  );
}

/** For a folder that holds several worlds. */
function WorldFilterRow({ threshold }: { threshold: SpoilerThreshold }) {
  const entries = useShownEntries();
  const chosen = useSettingsStore((settings) => settings.view.worldFilter);
  const worlds = useMemo(() => worldsOf(entries, NO_FILTERS, threshold), [entries, threshold]);
  if (worlds.length === 0) return null;
  return (
    <SettingRow
      title="Show only one world"
      note="In the trees, the timeline, the calendar and the webs. The library and exports have a choice of their own."
      htmlFor="settings-world-filter"
    >
      <Select
        id="settings-world-filter"
        className="settings__choice"
        value={worlds.includes(chosen) ? chosen : DEFAULT_VIEW.worldFilter}
        options={[{ value: DEFAULT_VIEW.worldFilter, label: "All worlds" }, ...worlds]}
        onChange={(worldFilter) =>
          sayIfNotKept("What is shown", useSettingsStore.getState().updateView({ worldFilter }))
        }
        data-testid="settings-world-filter"
      />
    </SettingRow>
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
