/** The topics of the settings, and the addresses they are found at. */

export interface SettingsTopic {
  id: "appearance" | "accessibility" | "writing" | "world" | "account";
  label: string;
  /** Names what the topic holds today, and grows with it. */
  summary: string;
}
export type SettingsTopicId = SettingsTopic["id"];

export const SETTINGS_TOPICS: readonly SettingsTopic[] = [
  {
    id: "appearance",
    label: "Appearance",
    summary:
      "Choose the environment Tavro paints in. Fonts, spacing and text size are set separately under Accessibility and are not affected.",
  },
  {
    id: "accessibility",
    label: "Accessibility",
    summary: "Fonts, spacing, text size, motion and focus mode. Changes preview immediately.",
  },
  { id: "writing", label: "Writing", summary: "Naming checks, voice-to-text and the tutorial." },
  {
    id: "world",
    label: "World",
    summary: "This world's identity, its history in git, and the tools that shape it.",
  },
  {
    id: "account",
    label: "Account",
    summary:
      "Your Tavro account, connected services such as Discord, the crash reports Tavro sends, how AI costs are shown, and which build you are running.",
  },
];

export function normaliseSettingsTopic(id: string | null): SettingsTopicId {
  return SETTINGS_TOPICS.find((topic) => topic.id === id)?.id ?? "appearance";
}

export const settingsTopicRoute = (id: SettingsTopicId): string => `/settings?topic=${id}`;

/** The colours of one custom theme. */
export const themeStudioRoute = (themeId: string): string =>
  `${settingsTopicRoute("appearance")}&theme=${themeId}`;

/** The screens that shape a world. One that has no line in the table of screens yet is not shown. */
export const SETTINGS_MANAGE_LINKS = [
  {
    route: "/event-types",
    label: "Event types",
    description: "The kinds of event on your timeline, their colours and order.",
    testId: "settings-manage-event-types",
  },
  {
    route: "/variables",
    label: "Variables",
    description: "Values your quests and dialogues check and change.",
    testId: "settings-manage-variables",
  },
  {
    route: "/sim-presets",
    label: "Simulation presets",
    description: 'Saved starting points for the simulation, such as "early game".',
    testId: "settings-manage-sim-presets",
  },
  {
    route: "/personal-defaults",
    label: "Personal defaults",
    description: "Your own entry type changes, applied to every new pack you create.",
    testId: "settings-manage-personal-defaults",
  },
] as const;
