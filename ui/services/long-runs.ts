/**
 * Work that ends with the window, such as an import or an export. While it runs, the core asks before it closes the
 * window. What was cut short all the same, also by a crash or a reload, is told when the page starts again.
 */
import { bridgeIfPresent } from "../bridge/devadidov.ts";
import { confirmLeaveWorld, holdForLongRuns } from "./close-guard.ts";
import { confirmDialog } from "./dialogs.tsx";
import { useNotificationStore } from "./notifications.ts";

export interface LongRun {
  /** Begins a sentence. */
  name: string;
  /** What the person does when it was cut short, as a sentence. */
  remedy: string;
  /** The core brings it to a good end when the window closes. Only another world cuts it short. */
  endsWellWithWindow?: true;
}

type UnderWay = LongRun & { reached: string };

const STORAGE_KEY = "halvek-long-runs";
const running = new Set<UnderWay>();

/** How far the work is: so many of a total, or a share from 0 to 1. */
export type Reach = (done: number, total?: number) => void;

export async function asLongRun<Result>(
  run: LongRun,
  work: (reach: Reach) => Promise<Result>,
): Promise<Result> {
  const underWay = { ...run, reached: "" };
  running.add(underWay);
  report();
  try {
    return await work((done, total) => {
      const part =
        total === undefined
          ? `${Math.floor(100 * done)} %`
          : `${done.toLocaleString("en")} of ${total.toLocaleString("en")}`;
      underWay.reached = `: ${part} done`;
      report();
    });
  } finally {
    running.delete(underWay);
    report();
  }
}

const isUnfinished = ({ name, reached, remedy }: UnderWay) => `${name} is not finished${reached}. ${remedy}`;

/**
 * Before the open world closes: true when neither unsaved work nor work under way keeps the person in it, nor `isReady`,
 * which is asked last.
 */
export const mayLeaveWorld = (isReady = async () => true): Promise<boolean> =>
  confirmLeaveWorld(async () => (await mayEndLongRuns()) && isReady());

async function mayEndLongRuns(): Promise<boolean> {
  if (running.size === 0) return true;
  return confirmDialog([...running].map(isUnfinished).join("\n\n"), {
    title: "Leave this world now?",
    okLabel: "Leave it",
    cancelLabel: "Stay until it is done",
    danger: true,
  });
}

function report(): void {
  const runs = [...running].filter(({ endsWellWithWindow }) => !endsWellWithWindow);
  const cutShort = runs.map((run) => `${run.name} was cut short${run.reached}. ${run.remedy}`);
  holdForLongRuns(runs.length > 0);
  // While the window closes, the page outlives the core by a moment, in which all that is left of a run fails and counts
  // as done. So only what the core has heard is noted.
  bridgeIfPresent()
    ?.setLongRuns(runs.map(isUnfinished))
    .then(() => {
      if (cutShort.length === 0) localStorage.removeItem(STORAGE_KEY);
      else localStorage.setItem(STORAGE_KEY, cutShort.join("\n"));
    })
    .catch((error: unknown) => console.warn("[devadidov] work under way could not be noted:", error));
}

/** Once a page, before anything runs. */
export function tellWhatWasCutShort(): void {
  // One a line, so that no text can be unreadable.
  const messages = localStorage.getItem(STORAGE_KEY)?.split("\n") ?? [];
  localStorage.removeItem(STORAGE_KEY);
  for (const message of messages) useNotificationStore.getState().push({ kind: "problem", message });
}
