/** A language: who speaks it, how it works, and what it cannot say. Its words are in the Vocabulary. */
import { editorOf } from "./frame/dedicated-editor.tsx";
import { aroundText } from "./frame/editor-layout.ts";
import { namedElsewhere } from "./frame/named-elsewhere.tsx";
import { TRANSLATOR_TAB } from "./language-guidance.tsx";

export const LanguageEditor = editorOf({
  tabs: [
    aroundText(
      "Language",
      {
        title: "Who speaks it",
        fields: ["speakers", "status", "script", "translator_enabled"],
        Content: namedElsewhere({ label: "Known by", type: "character", field: "languages_known" }),
      },
      {
        title: "How it works",
        fields: ["grammar_notes", "naming_rules", "source_inspirations", "hero_image"],
      },
      { title: "How it sees the world", fields: ["cultural_bias", "taboo_concepts"] },
    ),
    TRANSLATOR_TAB,
  ],
});
