/*
 * Lists the world's languages with links to their words and to the translator, and puts the
 * matching words in place of that table while something is searched. A single listing covers every
 * language. It is sorted into one list per language that the world shows, and both the search and
 * the word counts draw on those lists, so they agree on what may be seen. Choosing a found word
 * leads to the page of its language with that word in the address.
 */
import { useDeferredValue, useMemo } from "react";
import { useNavigate } from "react-router";

import type { VocabularyIndexEntry } from "../../../common/languages/vocabulary.ts";
import { useUiStore } from "../../services/frame-state.ts";
import { useRememberedSearch } from "../../store/view-memory.ts";
import { EVERY_LANGUAGE, useVocabulary } from "../../store/vocabulary-store.ts";
import { Button } from "../../widgets/button.tsx";
import { EmptyState } from "../../widgets/empty-state.tsx";
import { Page } from "../../widgets/page.tsx";
import { RouteHero } from "../../widgets/route-hero.tsx";
import { SearchInput } from "../../widgets/search-input.tsx";
import { Skeleton } from "../../widgets/skeleton.tsx";
import { Table } from "../../widgets/table.tsx";
import { Toolbar } from "../../widgets/toolbar.tsx";
import { LanguageFormLink } from "../language-form-link.tsx";
import { NoLanguages } from "../no-languages.tsx";
import { translatorRoute, vocabularyRoute } from "../routes.ts";
import { useLanguages, type WorldLanguage } from "../world-languages.ts";
import { ListingFailure, WordList } from "./word-list.tsx";
import { searchWords } from "./word-search.ts";

/** The world's languages, and the search for a word in all of them. */
export function VocabularyHome() {
  const languages = useLanguages();
  // Takes just this one function from the store, so other changes in the frame's state do not draw
  // the page again.
  const startNewEntry = useUiStore((frame) => frame.startNewEntry);
  return (
    // A narrow page would put the middle of an empty one to the left.
    <Page narrow={languages.length > 0} className="vocabulary-home" data-testid="vocabulary-home">
      <RouteHero
        title="Vocabulary"
        subtitle="The words of your world’s languages."
        actions={
          languages.length > 0 && (
            <Button icon="plus" onClick={() => startNewEntry({ type: "language" })}>
              New language
            </Button>
          )
        }
      />
      {languages.length === 0 ? <NoLanguages /> : <Languages languages={languages} />}
    </Page>
  );
}

/**
 * The table does not wait for the listing, since names and links come from `languages`. Only a
 * search needs the words, so the skeleton and the “no such word” message appear during a search
 * alone.
 */
function Languages({ languages }: { languages: readonly WorldLanguage[] }) {
  const navigate = useNavigate();
  const listing = useVocabulary(EVERY_LANGUAGE);
  const [query, search] = useRememberedSearch("vocabulary-search");
  // Trimmed after deferring, and only for searching: the input keeps its spaces. A query of
  // nothing but spaces counts as no search and leaves the table in place.
  const searched = useDeferredValue(query).trim();
  // The words of a language that is hidden, or in the Bin, are not found.
  const wordsOf = useMemo(() => {
    // Each language gets its list before any word is sorted in, so one without words is counted as
    // 0 and not left blank.
    const lists = new Map(languages.map(({ id }) => [id, [] as VocabularyIndexEntry[]]));
    // A word whose languageId has no list is dropped by the optional call. With only “wall” shown,
    // a word of “wall” and one of “binned” give a map with the single list of “wall”. Until the
    // listing is ready the loop has nothing to go through and every list stays empty.
    for (const word of listing.kind === "ready" ? listing.words : []) lists.get(word.languageId)?.push(word);
    return lists;
  }, [languages, listing]);
  // Without a search the result is empty and searchWords is not called. That is why the list at
  // the end needs no check of its own beyond found.length.
  const found = useMemo(
    () => (searched ? searchWords([...wordsOf.values()].flat(), searched) : []),
    [wordsOf, searched],
  );

  return (
    <>
      <Toolbar
        label="Search"
        rows={[
          <SearchInput
            key="search"
            label="Search every language"
            placeholder="Find a word or a meaning in every language"
            value={query}
            onChange={search}
          />,
        ]}
      />
      {listing.kind === "failed" && <ListingFailure message={listing.message} />}
      {searched === "" && (
        <Table
          label="Languages"
          rows={languages}
          rowKey={({ id }) => id}
          columns={[
            {
              key: "name",
              head: "Language",
              // A plain anchor has to carry the # itself, since the routes sit in the hash of the
              // address. The navigate call further down takes the same route without it.
              cell: ({ id, name }) => (
                <a className="hvk-quiet-link language-word" href={`#${vocabularyRoute(id)}`}>
                  {name}
                </a>
              ),
            },
            {
              key: "translator",
              head: "Translator",
              cell: (language) =>
                language.translator_enabled ? (
                  <a href={`#${translatorRoute(language.id)}`}>Translate</a>
                ) : (
                  <LanguageFormLink language={language}>Switched off in its entry</LanguageFormLink>
                ),
            },
            {
              key: "words",
              head: "Words",
              number: true,
              // Before the listing is ready this gives false, which React draws as nothing. The
              // lists exist by then but are empty, and their length would claim 0 words for every
              // language.
              cell: ({ id }) => listing.kind === "ready" && wordsOf.get(id)?.length.toLocaleString("en-GB"),
            },
          ]}
        />
      )}
      {searched !== "" && listing.kind === "loading" && <Skeleton />}
      {searched !== "" && listing.kind === "ready" && found.length === 0 && (
        <EmptyState
          icon="search"
          title="No language has such a word"
          action={{ label: "Clear the search", onClick: () => search("") }}
        />
      )}
      {found.length > 0 && (
        <WordList
          words={found}
          detail={{
            head: "Language",
            // Found words come only from lists made out of `languages`, so each has its language
            // there.
            cell: (word) => languages.find(({ id }) => id === word.languageId)?.name,
          }}
          onOpen={({ languageId, id }) => void navigate(vocabularyRoute(languageId, id))}
        />
      )}
    </>
  );
}
