/** The entry types, calendar and lists that a pack brings for its entries: how they compare with a world, and what a person chooses. */
import { isMapping, isOneOf } from "../unknown-values.ts";
import { isSupportId } from "./vocabulary.ts";

/**
 * `outdated`: as the installed version of the pack brought it, and the new one has all that may be in use. A world's file
 * that cannot be understood is `different`.
 */
export type SupportFileState = "missing" | "same" | "outdated" | "different";

export interface SupportFileRow {
  id: string;
  /** As the pack names it. */
  name: string;
  state: SupportFileState;
}

/** The names of the carried types that the world gains, of those that follow the pack, and of those where it keeps its own. */
export interface CatalogueMergePlan {
  added: string[];
  updated: string[];
  kept: string[];
}

export interface PackSupportPlan {
  schemas: SupportFileRow[];
  /** `active`: the world's active calendar has this id already. */
  calendar: (SupportFileRow & { active: boolean }) | null;
  eventTypes?: CatalogueMergePlan;
  relationshipTypes?: CatalogueMergePlan;
  pickLists?: SupportFileRow[];
}

const SUPPORT_CHOICES = ["keep-mine", "use-pack"] as const;
export type SupportChoice = (typeof SUPPORT_CHOICES)[number];

/**
 * What is not named stays as the world has it, unless it is outdated. What the world lacks is added whatever is chosen.
 */
export interface PackSupportChoices {
  schemas?: Record<string, SupportChoice>;
  calendar?: SupportChoice;
  makeCalendarActive?: boolean;
}

export function supportPlanNeedsChoice({ schemas, calendar }: PackSupportPlan): boolean {
  if (schemas.some(({ state }) => state === "different")) return true;
  return calendar !== null && (calendar.state === "different" || !calendar.active);
}

/** Undefined when none were sent; null when they are malformed. */
export function parseSupportChoices(raw: unknown): PackSupportChoices | null | undefined {
  if (raw === undefined || raw === null) return undefined;
  if (!isMapping(raw)) return null;
  const { schemas, calendar, makeCalendarActive, ...others } = raw;
  if (Object.keys(others).length > 0) return null;
  if (schemas !== undefined && !isChoiceByType(schemas)) return null;
  if (calendar !== undefined && !isOneOf(SUPPORT_CHOICES, calendar)) return null;
  if (makeCalendarActive !== undefined && typeof makeCalendarActive !== "boolean") return null;
  return {
    ...(schemas !== undefined && { schemas }),
    ...(calendar !== undefined && { calendar }),
    ...(makeCalendarActive !== undefined && { makeCalendarActive }),
  };
}

function isChoiceByType(value: unknown): value is Record<string, SupportChoice> {
  return (
    isMapping(value) &&
    Object.entries(value).every(([id, choice]) => isSupportId(id) && isOneOf(SUPPORT_CHOICES, choice))
  );
}
