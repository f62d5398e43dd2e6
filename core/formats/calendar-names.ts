// Names in a world's calendars folder. No imports: identity and pack code need the names without the stores.

export const CALENDARS_DIRNAME = "calendars";
/** Stands in the folder once the built-in calendars are installed. */
export const MIGRATION_MARKER_FILENAME = ".do-not-delete-calendars-will-reset";
export const CALENDAR_MIGRATION_MARKER_PATH = `${CALENDARS_DIRNAME}/${MIGRATION_MARKER_FILENAME}`;
/** Says which calendar is the active one. */
export const ACTIVE_CALENDAR_CONFIG_FILENAME = "_config.json";
/** The active calendar while nobody has chosen one. */
export const DEFAULT_ACTIVE_CALENDAR_ID = "gregorian";
