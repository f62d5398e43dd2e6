import { useSpoilerThreshold } from "../store/use-visible-entries.ts";

/**
 * Says why an answer may know less than the world holds, and where words have gone that were written while more was shown.
 * Draws nothing while everything is shown.
 */
export function SpoilerFilterNote({ holdsBack = false }: { holdsBack?: boolean }) {
  if (useSpoilerThreshold() === "all") return null;
  return (
    <p className="hvk-note" data-testid="ai-spoiler-filter">
      Tavro AI is not told what the <a href="#/settings?topic=world&part=spoilers">spoiler filter</a> hides.
      {holdsBack && " What was written here and may tell of that comes back when you show more."}
    </p>
  );
}
