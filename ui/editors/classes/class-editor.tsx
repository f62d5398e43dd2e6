/** A class: what it is, which stats its characters have, and what happens at each level. */
import { useMemo } from "react";

import { useEditController } from "../../editing/form/use-edit-controller.ts";
import { charactersHoldingClass } from "../../store/rules/classes/classes.ts";
import { useShownEntries } from "../../store/use-visible-entries.ts";
import { editorOf } from "../frame/dedicated-editor.tsx";
import { aroundText } from "../frame/editor-layout.ts";
import { EntryLinks } from "../frame/named-elsewhere.tsx";
import { ClassLevels } from "./class-levels.tsx";
import { ClassStats } from "./class-stats.tsx";

/**
 * The object is built as the module loads. `Followers` can be named before its place in the source
 * because function declarations are hoisted; as a `const` arrow function it would throw here.
 */
export const ClassEditor = editorOf({
  tabs: [
    aroundText(
      "Class",
      { title: "In brief", fields: ["summary", "hero_image"] },
      { title: "Description", fields: ["description"] },
      { title: "Who follows it", Content: Followers },
    ),
    {
      value: "stats",
      label: "Stats",
      parts: [{ title: "Stats", Content: ClassStats, keys: ["class_stats"] }],
    },
    {
      value: "levels",
      label: "Levels",
      parts: [{ title: "Levels", Content: ClassLevels, keys: ["class_levels"] }],
    },
  ],
});

/**
 * Works the links the other way round: characters name their classes, so the characters are
 * searched for this class's id. Only those that `useShownEntries` returns are looked at, so
 * "Nobody yet" speaks for the characters that this user is shown.
 */
function Followers() {
  const { id } = useEditController();
  const characters = useShownEntries("character");
  const ids = useMemo(
    () => charactersHoldingClass(characters, id).map(({ character }) => character.entry.id),
    [characters, id],
  );
  return ids.length === 0 ? (
    <p className="hvk-note">Nobody yet. A character takes a class on their own page.</p>
  ) : (
    <p>
      <EntryLinks ids={ids} />
    </p>
  );
}
