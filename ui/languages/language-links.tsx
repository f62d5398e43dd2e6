import { fileIdOf, type LoadedEntry } from "../store/loaded-entry.ts";
import { LinkButton } from "../widgets/link-button.tsx";
import { translatorRoute, vocabularyRoute } from "./routes.ts";

/** The ways from a language's entry to its words and to the translator. Nothing for any other entry. */
export function LanguageLinks({ row }: { row: LoadedEntry }) {
  if (row.type !== "language") return null;
  const id = fileIdOf(row);
  return (
    <div className="hvk-actions language-links">
      <LinkButton icon="book-a" href={`#${vocabularyRoute(id)}`} data-testid="language-vocabulary-link">
        Vocabulary
      </LinkButton>
      {row.entry["translator_enabled"] === true && (
        <LinkButton icon="languages" href={`#${translatorRoute(id)}`} data-testid="language-translator-link">
          Translate
        </LinkButton>
      )}
    </div>
  );
}
