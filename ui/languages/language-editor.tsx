/** A language: who speaks it, how it works, and what it cannot say. Its words are in the Vocabulary. */
import { useEditorSetting } from "../editors/frame/editor-context.ts";
import { editorOf } from "../editors/frame/dedicated-editor.tsx";
import { aroundText } from "../editors/frame/editor-layout.ts";
import { namedElsewhere } from "../editors/frame/named-elsewhere.tsx";
import { TRANSLATOR_TAB } from "../editors/language-guidance.tsx";
import { LanguageLinks } from "./language-links.tsx";

/**
 * Built once, outside any component, so that its type stays the same between renders and React
 * does not mount it anew.
 */
const KnownBy = namedElsewhere({ label: "Known by", type: "character", field: "languages_known" });

/**
 * A component of its own because it calls a hook: the entry being edited is known while the editor
 * renders, not when the tabs are defined.
 */
function SpeakersAndWords() {
  return (
    <>
      <KnownBy />
      <LanguageLinks row={useEditorSetting().entry} />
    </>
  );
}

/**
 * The first tab combines plain fields with SpeakersAndWords, which is passed as a component and
 * not as a finished element. The translator has its own tab after it.
 */
export const LanguageEditor = editorOf({
  tabs: [
    aroundText(
      "Language",
      {
        title: "Who speaks it",
        fields: ["speakers", "status", "script", "translator_enabled"],
        Content: SpeakersAndWords,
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
