/** The blank forms of the community pages, their words, and what a filled one sends. */
import type { BadgeAccent } from "../../../common/community/badges.ts";
import { firstFree, slugify } from "../../../common/new-ids.ts";
import type { CommunityResetCounts } from "../../../common/owner/answers.ts";
import { communityRefusal } from "../../../common/owner/failures.ts";
import type { OwnerOperationRequest } from "../../../common/owner/operations.ts";
import type { OWNER_PROGRAMME_CATEGORIES } from "../../../common/owner/vocabulary.ts";
import type { AnnouncementRow, IssueRow, PollRow, Programmes } from "./community-rows.ts";

const POLL_LENGTH_MS = 14 * 24 * 3_600_000;

export const ANNOUNCEMENT_STATES = [
  { value: "draft", label: "Draft" },
  { value: "published", label: "Published" },
  { value: "archived", label: "Archived" },
];

export type Draft<Row> = Row & { isNew: boolean };

export const NEW_ANNOUNCEMENT: Draft<AnnouncementRow> = {
  isNew: true,
  announcementUid: "",
  title: "",
  category: "News",
  body: "",
  pinned: false,
  state: "draft",
};
export const NEW_ISSUE: Draft<IssueRow> = {
  isNew: true,
  issueUid: "",
  title: "",
  summary: "",
  status: "received",
  state: "draft",
  displayOrder: 100,
  affected: 0,
};
export const NEW_OPTION = { optionUid: "", label: "", votes: null };

export function newPoll(now = new Date()): Draft<PollRow> {
  const opens = new Date(now).setMinutes(0, 0, 0) + 3_600_000;
  return {
    isNew: true,
    votes: 0,
    pollUid: "",
    pollType: "feature",
    title: "",
    description: "",
    opensAt: new Date(opens).toISOString(),
    closesAt: new Date(opens + POLL_LENGTH_MS).toISOString(),
    allowVoteChange: true,
    resultVisibility: "live",
    state: "draft",
    options: [NEW_OPTION, NEW_OPTION],
  };
}

export type ProgrammeDraft = Omit<OwnerOperationRequest<"community-save-programme">, "op">;
export type ChallengeDraft = ProgrammeDraft["challenges"][number];

const NEW_CHALLENGE: ChallengeDraft = {
  title: "",
  description: "",
  eventTypes: ["entry_created"],
  target: 1,
  scorePoints: 50,
  glyph: "✦",
};

export const NEW_PROGRAMME: ProgrammeDraft = {
  programmeUid: null,
  title: "",
  category: "story",
  artBrief: null,
  bonus: null,
  state: "active",
  challenges: [NEW_CHALLENGE, NEW_CHALLENGE, NEW_CHALLENGE],
};

export function suggestedShortName(title: string): string {
  return slugify(title).slice(0, 60).replace(/-$/, "");
}

/** The service takes a known short name for an update, so a new item with one would replace the old unseen. */
export function shortNameToSend(
  typed: string,
  { isNew, title }: { isNew: boolean; title: string },
  taken: readonly string[],
): string {
  const name = typed.trim() || suggestedShortName(title);
  // The service would ask for a short name, which nobody has to write.
  if (name === "" && title.trim() === "") throw new Error(communityRefusal("invalid_title").message);
  if (isNew && taken.includes(name)) throw new Error(communityRefusal("uid_taken").message);
  return name;
}

/** An option keeps its short name, for votes hang on it. A new one is named after its label. */
export function optionsToSend(options: PollRow["options"]): { optionUid: string; label: string }[] {
  const taken = new Set(options.map(({ optionUid }) => optionUid));
  return options.map(({ optionUid, label }) => {
    if (optionUid !== "") return { optionUid, label };
    const name = firstFree(suggestedShortName(label) || "option", (one) => taken.has(one));
    taken.add(name);
    return { optionUid: name, label };
  });
}

interface CategoryLook {
  label: string;
  glyph: string;
  accent: BadgeAccent;
}

const CATEGORIES: Record<(typeof OWNER_PROGRAMME_CATEGORIES)[number], CategoryLook> = {
  story: { label: "Story", glyph: "❦", accent: "gilt" },
  map: { label: "Maps", glyph: "✥", accent: "verdant" },
  seasonal: { label: "Seasonal", glyph: "❄", accent: "slate" },
  history: { label: "History", glyph: "◷", accent: "gilt" },
  mystery: { label: "Mystery", glyph: "?", accent: "indigo" },
  objects: { label: "Objects", glyph: "◆", accent: "ember" },
  relationship: { label: "Relationships", glyph: "∞", accent: "indigo" },
  politics: { label: "Politics", glyph: "⚑", accent: "ember" },
  ecology: { label: "Ecology", glyph: "♣", accent: "verdant" },
  systems: { label: "Systems", glyph: "▦", accent: "slate" },
  culture: { label: "Culture", glyph: "✺", accent: "ember" },
  economy: { label: "Economy", glyph: "¤", accent: "gilt" },
  language: { label: "Language", glyph: "¶", accent: "indigo" },
  character: { label: "Characters", glyph: "♜", accent: "ember" },
};

export function categoryLook(category: string): CategoryLook {
  return (
    Object.entries(CATEGORIES).find(([name]) => name === category)?.[1] ?? {
      label: category,
      glyph: "✦",
      accent: "slate",
    }
  );
}

/** The other actions read well enough as they are named. */
const ACTION_LABELS = new Map([
  ["artifact_created", "Item created"],
  ["custom_schema_saved", "Custom entry type saved"],
  ["relationship_cross_type", "Relationship across two types"],
  ["relationship_living", "Relationship with a character or species"],
  ["wr_proposal_submitted", "Change proposed in a shared world"],
  ["wr_verdict_given", "Verdict given on a proposal"],
]);

export function actionLabel(action: string, actions: Programmes["actions"]): string {
  const own =
    ACTION_LABELS.get(action) ?? action.charAt(0).toUpperCase() + action.slice(1).replaceAll("_", " ");
  return actions.find(({ eventType }) => eventType === action)?.label ?? own;
}

export const RESET_COUNT_LABELS: readonly (readonly [keyof CommunityResetCounts, string])[] = [
  ["accounts", "accounts with any Community progress"],
  ["runs", "weeks that have run (including a live one)"],
  ["completions", "finished challenges"],
  ["achievementProgress", "achievement counters"],
  ["scoreEvents", "Score entries, including Score from poll votes"],
  ["badgeGrants", "badges earned"],
  ["showcase", "badges on show on profiles"],
];
