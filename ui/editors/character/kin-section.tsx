/*
 * Draws the family ties of the character being edited, from the characters in the store rather
 * than from the form's draft. The edges and the lookup by id come from the same list, so they
 * match each other, and the list of ties receives both along with the edited entry.
 */
import { useMemo } from "react";
import { useNavigate } from "react-router";

import { entryRoute } from "../../store/entry-route.ts";
import { useEntriesOfType } from "../../store/world-store.ts";
import { KinList } from "../../views/trees/kin-list.tsx";
import { kinEdgesOf } from "../../views/trees/kin.ts";
import { focusHref } from "../../views/trees/tree-route.ts";
import { useEditorSetting } from "../frame/editor-context.ts";

/** Both characters record a tie, so it is saved on both at once and not with the rest of the form. */
export function KinSection() {
  const { entry } = useEditorSetting();
  const navigate = useNavigate();
  const characters = useEntriesOfType("character");
  // Worked out again only when the list of characters changes, not at each drawing.
  const edges = useMemo(() => kinEdgesOf(characters), [characters]);
  const byId = useMemo(() => new Map(characters.map((row) => [row.entry.id, row])), [characters]);
  return (
    <>
      <p className="hvk-note">
        A tie is saved at once, on both characters.{" "}
        <a href={focusHref("/family-tree", entry.entry.id)}>Show in the family tree</a>
      </p>
      <KinList
        row={entry}
        edges={edges}
        byId={byId}
        onGoTo={(id) => void navigate(entryRoute(id, "character"))}
      />
    </>
  );
}
