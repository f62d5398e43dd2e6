/** How a world reckons time. */

export interface EraMarkers {
  /** Names the years of the era, as in "AD". */
  positive: string;
  /** Names the years before it. */
  negative: string;
}

export interface CalendarMonth {
  name: string;
  /** Above 0, and not always whole. */
  days: number;
  /** May be empty. */
  season: string;
}

export type LeapRule =
  | { kind: "none" }
  | { kind: "gregorian" }
  | {
      kind: "every_n_years";
      n: number;
      /** The place in `months`, counted from 0, of the month that takes the leap days. */
      leap_month_index: number;
      leap_days: number;
    };

/** The rule with what belongs to its kind, in the order of the file. */
export function canonicalLeapRule(rule: LeapRule): LeapRule {
  if (rule.kind !== "every_n_years") return { kind: rule.kind };
  const { kind, n, leap_month_index, leap_days } = rule;
  return { kind, n, leap_month_index, leap_days };
}

export interface PhaseSymbols {
  new: string;
  full: string;
  first_quarter: string;
  last_quarter: string;
}

export interface CalendarMoon {
  name: string;
  cycle_days: number;
  phase_symbols?: PhaseSymbols;
}

export interface CalendarDefinition {
  id: string;
  /** The calendar's identity as a world object, kept exactly as its file holds it, well-formed or not. */
  object_uid?: unknown;
  name: string;
  description?: string;
  era_markers: EraMarkers;
  /** Whether there is a year 0. */
  year_zero: boolean;
  months: CalendarMonth[];
  weekdays: string[];
  leap_rule: LeapRule;
  moons: CalendarMoon[];
  created_at: string;
  updated_at: string;
}
