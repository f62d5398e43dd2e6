/**
 * Tavro opens the last world at its start. One whose first screen freezes the window would do so at every start, and lock
 * the person out of all their worlds. So a screen that shows no life for a while leaves a mark, and the next start asks.
 */
import { rm } from "node:fs/promises";
import { basename, join } from "node:path";

import type { MessageBoxOptions } from "../../runtime/index.ts";
import { PRODUCT_NAME } from "../base/data-folder.ts";
import { readTextIfPresent } from "../base/files-if-present.ts";
import { writeFileAtomically } from "../base/state-files.ts";

/** Holds the path of the world. */
export const FROZEN_WORLD_FILE = "halvek-frozen-world.txt";
/** Large worlds on slow disks come on screen sooner. */
const PATIENCE_MS = 20_000;

export interface FirstScreen {
  /** Whether this start opens the world. */
  mayOpen(world: string): Promise<boolean>;
  /** The page has shown a world, or the question before it, and goes on answering. */
  cameToLife(): Promise<void>;
}

export interface FirstScreenServices {
  readonly dataFolder: string;
  /** Answers the index of the pressed button. */
  readonly ask: (question: MessageBoxOptions) => Promise<number>;
}

export function createFirstScreen({ dataFolder, ask }: FirstScreenServices): FirstScreen {
  const file = join(dataFolder, FROZEN_WORLD_FILE);
  let patience: NodeJS.Timeout | undefined;
  const logged = (error: unknown) => console.warn("[halvek] the mark of a frozen world:", error);

  return {
    async mayOpen(world) {
      const frozen = await readTextIfPresent(file).catch(logged);
      if (frozen === world && (await ask(questionAbout(world))) === 0) return false;
      patience = setTimeout(() => void writeFileAtomically(file, world).catch(logged), PATIENCE_MS).unref();
      return true;
    },
    async cameToLife() {
      clearTimeout(patience);
      await rm(file, { force: true }).catch(logged);
    },
  };
}

function questionAbout(world: string): MessageBoxOptions {
  return {
    kind: "warning",
    title: PRODUCT_NAME,
    message: `The world "${basename(world)}" did not come on screen the last time.`,
    detail:
      "Something in it may keep Tavro's window from working, such as a picture or a text of enormous size. Nothing in the world has been changed. You can start without it and open another one.",
    buttons: ["Start without this world", "Open it again"],
    defaultIndex: 0,
    cancelIndex: 1,
  };
}
