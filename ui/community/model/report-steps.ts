/*
 * Turns a report's status and history into an ordered list of steps, each done, now or next, and
 * holds the labels and chip tones that go with categories and statuses.
 */
import type {
  FeedbackCategory,
  FeedbackStatus,
  FeedbackSubmission,
} from "../../../common/community/feedback.ts";
import type { ChipTone } from "../../widgets/chip.tsx";

export const CATEGORY_TAGS: Record<FeedbackCategory, { label: string; tone: ChipTone }> = {
  bug: { label: "Bug", tone: "danger" },
  feature_request: { label: "Feature request", tone: "info" },
  ux_problem: { label: "Hard to use", tone: "warn" },
  praise: { label: "Praise", tone: "ok" },
};

export const STATUS_LABELS: Record<FeedbackStatus, string> = {
  received: "Received",
  reviewing: "Reviewing",
  reproduced: "Reproduced",
  planned: "Planned",
  fixed: "Fixed",
  wont_fix: "Won’t fix",
  duplicate: "Duplicate",
};

/**
 * The order matters: a step's place here decides whether it counts as done.
 */
const PROGRESSION: readonly FeedbackStatus[] = ["received", "reviewing", "reproduced", "planned", "fixed"];

export interface ReportStep {
  status: FeedbackStatus;
  state: "done" | "now" | "next";
  isClosing?: true;
}

/** A report that was closed went only through the steps that its history names. */
export function reportSteps({
  status: current,
  updates,
}: Pick<FeedbackSubmission, "status" | "updates">): ReportStep[] {
  // Gives -1 for wont_fix and duplicate, which are not in the progression. For planned it gives 3,
  // so places 0 to 2 are done, place 3 is now and fixed is next, whatever the updates say.
  const reached = PROGRESSION.indexOf(current);
  const steps = PROGRESSION.map((status, place): ReportStep => {
    const isDone = reached < 0 ? updates.some((update) => update.status === status) : place < reached;
    return { status, state: place === reached ? "now" : isDone ? "done" : "next" };
  });
  return reached < 0 ? [...steps, { status: current, state: "now", isClosing: true }] : steps;
}
