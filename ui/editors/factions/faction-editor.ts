/** A faction: what it is and wants, where it stands among others, and how it is organised. */
import { editorOf } from "../frame/dedicated-editor.tsx";
import { aroundText } from "../frame/editor-layout.ts";
import { namedElsewhere } from "../frame/named-elsewhere.tsx";
import { OrganisationSection } from "./organisation-section.tsx";

/**
 * The second tab is written out in full because it needs a fixed value: "organisation" is what an
 * address with ?tab=organisation refers to, so renaming it breaks such links. Its section works on
 * three keys of the draft, since a faction may record its people as members or through roles and
 * tenures.
 */
export const FactionEditor = editorOf({
  tabs: [
    aroundText(
      "Faction",
      { title: "In brief", fields: ["type", "culture", "founded", "dissolved"] },
      { title: "What it wants", fields: ["purpose", "ideology"] },
      { title: "Friends and foes", fields: ["allies", "rivals"] },
      {
        title: "What it holds",
        fields: ["base_of_operations", "territory", "notable_locations", "notable_artifacts", "hero_image"],
      },
    ),
    {
      value: "organisation",
      label: "Organisation",
      parts: [
        {
          title: "Its people",
          fields: [
            { id: "leader", hint: "Who stands for the faction, with or without an office." },
            "notable_members",
          ],
          Content: namedElsewhere({ label: "Belong to it", type: "character", field: "factions" }),
        },
        { title: "Offices and holders", Content: OrganisationSection, keys: ["roles", "tenures", "members"] },
      ],
    },
  ],
});
