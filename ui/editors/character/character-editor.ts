/** A character: who they are, their kin and allegiance, and their abilities. */
import { CharacterClassSection } from "../classes/character-class-section.tsx";
import { ServiceSection } from "../factions/service-section.tsx";
import { editorOf } from "../frame/dedicated-editor.tsx";
import { aroundText } from "../frame/editor-layout.ts";
import { namedElsewhere } from "../frame/named-elsewhere.tsx";
import { KinSection } from "./kin-section.tsx";

/**
 * Not everything on these tabs waits for the same Save. Plain fields belong to the draft, a tie in
 * the kin section is saved at once on both characters, and the class section leads to the page for
 * classes and levels while its stats stay in the draft. Under allegiance, the factions field is
 * the character's own, whereas "Leads" is set up from the leader field of factions.
 */
export const CharacterEditor = editorOf({
  tabs: [
    aroundText(
      "Who",
      { title: "In brief", fields: ["species", "cultures", "pronouns", "status"] },
      {
        title: "Life",
        fields: ["born", "birthplace", "died", "current_location", "divinity", "appearances"],
      },
      { title: "Appearance and speech", fields: ["description", "hero_image", "languages_known"] },
    ),
    {
      value: "ties",
      label: "Kin and allegiance",
      parts: [
        { title: "Kin and bonds", Content: KinSection },
        {
          title: "Allegiance",
          fields: [
            { id: "factions", hint: "The factions this character belongs to, with or without an office." },
          ],
          Content: namedElsewhere({ label: "Leads", type: "faction", field: "leader" }),
        },
        { title: "Faction service", Content: ServiceSection },
      ],
    },
    {
      value: "abilities",
      label: "Abilities",
      parts: [{ title: "Classes", Content: CharacterClassSection, forFieldType: "classes" }, "statistics"],
    },
  ],
});
