/**
 * Tavro opens the last world at its start. One whose first screen freezes the window would do so at every start, and lock
 * the person out of all their worlds. So a mark stands from the opening until the page has shown life, and a start that
 * finds one asks.
 */
import { rm } from "node:fs/promises";
import { basename, join } from "node:path";

import type { MessageBoxOptions } from "../../runtime/index.ts";
import { PRODUCT_NAME } from "../base/data-folder.ts";
import { readTextIfPresent } from "../base/files-if-present.ts";
import { writeFileAtomically } from "../base/state-files.ts";

/** Holds the path of the world. */
export const FROZEN_WORLD_FILE = "halvek-frozen-world.txt";

export interface FirstScreen {
  /** Whether this start opens the world. */
  mayOpen(world: string): Promise<boolean>;
  /** The page is about to show this world, if any. */
  begins(world: string | null): void;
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
  const logged = (error: unknown) => console.warn("[halvek] the mark of a frozen world:", error);
  let last: Promise<unknown> = Promise.resolve();
  const inTurn = (change: () => Promise<unknown>) => (last = last.then(change).catch(logged));

  return {
    async mayOpen(world) {
      const frozen = await readTextIfPresent(file).catch(logged);
      return frozen !== world || (await ask(questionAbout(world))) !== 0;
    },
    begins(world) {
      if (world !== null) void inTurn(() => writeFileAtomically(file, world));
    },
    async cameToLife() {
      await inTurn(() => rm(file, { force: true }));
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
