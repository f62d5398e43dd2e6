import { useSpoilerThreshold } from "../store/use-visible-entries.ts";

/** Says why an answer may know less than the world holds. Draws nothing while everything is shown. */
export function SpoilerFilterNote() {
  if (useSpoilerThreshold() === "all") return null;
  return (
    <p className="hvk-note" data-testid="ai-spoiler-filter">
      Tavro AI is not told what the <a href="#/settings?topic=world&part=spoilers">spoiler filter</a> hides.
    </p>
  );
}
