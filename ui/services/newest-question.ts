/**
 * Answers arrive in any order, and an old one must not take the place of a newer one or land in another world.
 *
 *     const ask = newestInWorld(); // once for each thing that is shown
 *
 *     const isWanted = ask(); // voids every question before
 *     const list = await bridge().listTrash();
 *     if (isWanted()) set({ list });
 *
 * After a save, call `ask()` alone: what was being read while it landed may be older than what it answered.
 * What belongs to the account or to this computer takes `newestQuestion`, since a change of the world does not have it
 * asked again. A component takes `useNewestQuestion`, which voids its questions when it goes, too.
 */
import { useEffect, useState } from "react";

type Ask = () => () => boolean;

export function newestQuestion(): Ask {
  let newest = 0;
  return () => {
    const own = ++newest;
    return () => own === newest;
  };
}

export function newestInWorld(): Ask {
  const ask = newestQuestion();
  return () => {
    const [isNewest, isSameWorld] = [ask(), markWorld()];
    return () => isNewest() && isSameWorld();
  };
}

export function useNewestQuestion(create: () => Ask = newestQuestion): Ask {
  const [ask] = useState(create);
  useEffect(() => () => void ask(), [ask]);
  return ask;
}

let worldsOpened = 0;

/**
 * For what may be under way several times over, such as saves: tells whether the stores hold the same world still. Long
 * work, which may land after a visit to another world, takes `markOpenWorld`.
 */
export function markWorld(): () => boolean {
  const marked = worldsOpened;
  return () => marked === worldsOpened;
}

/** The stores of the world before are emptied next. */
export function noteOtherWorld(): void {
  worldsOpened += 1;
}
