/** The spoiler rules, for the page. They lie in `common/`, because the core hides the same things from Tavro AI. */
export type { SpoilerThreshold } from "../../../common/settings.ts";
export { SPOILER_LEVELS, type SpoilerLevel, spoilerVisible } from "../../../common/spoiler-levels.ts";
export * from "../../../common/spoilers.ts";
