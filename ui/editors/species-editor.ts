/** A species: what it descends from, what it is born with, and who belongs to it. */
import { editorOf } from "./frame/dedicated-editor.tsx";
import { aroundText } from "./frame/editor-layout.ts";
import { namedElsewhere } from "./frame/named-elsewhere.tsx";

/**
 * The lists made by `namedElsewhere` hold nothing stored on this species. Each is described by the
 * type and field of other entries, which is why `parent_species` stands here twice: once as the
 * parent this species names, once as the field by which its descendants name it.
 */
export const SpeciesEditor = editorOf({
  tabs: [
    aroundText(
      "Species",
      {
        title: "Descent and nature",
        fields: ["parent_species", "abilities"],
        Content: namedElsewhere({ label: "Descended from it", type: "species", field: "parent_species" }),
      },
      { title: "Appearance", fields: ["description", "hero_image"] },
      {
        title: "Who belongs to it",
        fields: ["cultures_associated", "notable_individuals"],
        Content: namedElsewhere(
          { label: "Characters", type: "character", field: "species" },
          { label: "Lives in", type: "place", field: "inhabitant_species" },
        ),
      },
    ),
  ],
});
