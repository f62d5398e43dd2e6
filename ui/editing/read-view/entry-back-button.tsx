/*
 * Draws the button that leads back along the route trail, and disables it when there is no step
 * back from this entry. `stepBackFrom` supplies the label while drawing, and `goBackFrom` takes
 * the step on a click; both get the same context, so they judge by the same world and entries.
 */
import { useNavigate } from "react-router";

import { findEntryById } from "../../store/entry-index.ts";
import { stepBackFrom, useRouteTrailStore, type TrailContext } from "../../store/route-trail.ts";
import { shownEntryName } from "../../store/rules/visible-entries.ts";
import { useSpoilerThreshold } from "../../store/use-visible-entries.ts";
import { useWorldStore } from "../../store/world-store.ts";
import { Icon } from "../../widgets/icon.tsx";

/** Back to the entry, or to the screen, from which this one was opened. */
export function EntryBackButton({ entryId }: { entryId: string }) {
  const navigate = useNavigate();
  const worldPath = useWorldStore((world) => world.path);
  const entries = useWorldStore((world) => world.entries);
  const threshold = useSpoilerThreshold();
  const trail = useRouteTrailStore();
  const context: TrailContext = { worldPath, entryExists: (id) => findEntryById(entries, id) !== undefined };
  const back = stepBackFrom(trail, entryId, context);
  // An entry is named as the reader may see it, and by its id where no name comes back. Any other
  // kind of step brings its own label.
  const to =
    back?.kind === "entry" ? (shownEntryName(entries, back.entryId, threshold) ?? back.entryId) : back?.label;
  const label = back ? `Back to ${to}` : "Back (no previous entry in this session)";
  return (
    <button
      type="button"
      className="hvk-button hvk-button--quiet hvk-topbar__back"
      title={label}
      aria-label={label}
      disabled={!back}
      onClick={() => trail.goBackFrom(entryId, context, (route) => void navigate(route))}
    >
      <Icon name="arrow-left" />
      Back
    </button>
  );
}
