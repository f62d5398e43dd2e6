/*
 * Shows the words of the language named in the route, with a search, filters, an editor and a
 * batch that asks for pronunciations. The route is checked first, and only a language that is
 * found and whose id can name a folder gets as far as the listing. The words are then narrowed in
 * two steps, by the filters and after that by the query, and the result feeds the list, the
 * subtitle and the batch. Which word is open is kept apart from the listing, as an id and a count,
 * so that a slow save or removal cannot disturb a word opened after it.
 */
import { useDeferredValue, useMemo, useState } from "react";
import { useNavigate, useParams, useSearchParams } from "react-router";

import { counted } from "../../../common/display-words.ts";
import { VOCABULARY_ID_RE, type VocabularyIndexEntry } from "../../../common/languages/vocabulary.ts";
import { confirmLeave } from "../../services/close-guard.ts";
import { entryRoute } from "../../store/entry-route.ts";
import { useVocabulary } from "../../store/vocabulary-store.ts";
import { Button } from "../../widgets/button.tsx";
import { EmptyState } from "../../widgets/empty-state.tsx";
import { IconButton } from "../../widgets/icon-button.tsx";
import { Menu } from "../../widgets/menu.tsx";
import { Page } from "../../widgets/page.tsx";
import { RouteHero } from "../../widgets/route-hero.tsx";
import { SearchInput } from "../../widgets/search-input.tsx";
import { type Choice, Select } from "../../widgets/select.tsx";
import { Skeleton } from "../../widgets/skeleton.tsx";
import { Toolbar } from "../../widgets/toolbar.tsx";
import { PART_OF_SPEECH_CHOICES } from "../parts-of-speech.ts";
import { RegisterBadge } from "../register-badge.tsx";
import { translatorRoute, VOCABULARY_ROUTE } from "../routes.ts";
import { transliterateToRunes } from "../runes.ts";
import { choicesOf, useLanguages, type WorldLanguage } from "../world-languages.ts";
import { useVoicing } from "./use-voicing.ts";
import { VoicingReport } from "./voicing-report.tsx";
import { WordEditor } from "./word-editor.tsx";
import { ListingFailure, WordList } from "./word-list.tsx";
import { filterWords, NO_FILTERS, searchWords, type WordFilters } from "./word-search.ts";

/**
 * One shared array, so that `words` stays the same object from render to render until the listing
 * is ready. A fresh [] each time would make the memos in Browser run again on every render.
 */
const NO_WORDS: readonly VocabularyIndexEntry[] = [];

/** The words of one language. */
export function VocabularyBrowser() {
  const { language: languageId } = useParams();
  // This is null when the address has no `word`, but an empty string for `?word=`. useOpenWord
  // tells the two apart: null opens no editor, an empty one opens an editor without an id.
  const wordId = useSearchParams()[0].get("word");
  const language = useLanguages().find(({ id }) => id === languageId);
  const navigate = useNavigate();
  // The key holds both ids, so a change of language or word in the address mounts a new Browser.
  // Query, filters and the open word then start afresh, and firstWordId is read again, which
  // useState does only on mounting.
  if (language && VOCABULARY_ID_RE.test(language.id)) {
    return <Browser key={`${language.id}/${wordId}`} language={language} firstWordId={wordId} />;
  }
  // Two cases end here: the language was found but its id fails the pattern, or no language has
  // this id. Only the first has a name and an id to put in the sentence.
  const why = language
    ? {
        title: `${language.name} cannot keep words yet`,
        body: `Words are kept in a folder named after the language’s file, and “${language.id}” cannot name one. Give the file a name of small letters, numbers and hyphens.`,
      }
    : {
        title: "This language is not here",
        body: "It may be hidden by the spoiler filter, or have been moved to the Bin.",
      };
  return (
    <Page>
      <EmptyState
        icon="book-a"
        {...why}
        action={{ label: "All languages", onClick: () => void navigate(VOCABULARY_ROUTE) }}
      />
    </Page>
  );
}

/** The word in the editor. `count` tells one opening from the next, since a new word gets its id only when saved. */
function useOpenWord(firstWordId: string | null) {
  const [open, setOpen] = useState<{ count: number; wordId: string | null } | null>(
    // An empty one is a word that was never saved.
    firstWordId === null ? null : { count: 0, wordId: firstWordId || null },
  );
  return {
    open,
    async openWord(wordId: string | null): Promise<void> {
      // Choosing the word that is already open does nothing and asks nothing. A null is let
      // through, so New word can replace one unsaved new word with another once leaving it is
      // confirmed.
      if (wordId !== null && wordId === open?.wordId) return;
      // The answer may take a while, so the count is raised from the state as it is then, not as
      // it was at the click. With {count: 0, wordId: "karn"} open, choosing "thorn" gives {count:
      // 1, wordId: "thorn"}.
      if (await confirmLeave()) setOpen((now) => ({ count: (now?.count ?? 0) + 1, wordId }));
    },
    close: () => void confirmLeave().then((mayLeave) => mayLeave && setOpen(null)),
    // `open` belongs to the render that made this callback and `now` is the present state. If the
    // counts differ, another word was opened while the save ran, and its id must not be
    // overwritten. The count itself is kept: {count: 1, wordId: null} becomes {count: 1, wordId:
    // "thorn"}, so the editor has the same key and is not mounted anew by its own save.
    onSaved: (wordId: string) =>
      setOpen((now) => (now && now.count === open?.count ? { ...now, wordId } : now)),
    // The same comparison as in onSaved. A removal that ends after another word was opened leaves
    // that word open.
    onRemoved: () => setOpen((now) => (now?.count === open?.count ? null : now)),
  };
}

function Browser({ language, firstWordId }: { language: WorldLanguage; firstWordId: string | null }) {
  const navigate = useNavigate();
  const listing = useVocabulary(language.id);
  // Loading and failure look like an empty language from here on. Whatever speaks about there
  // being no words has to check listing.kind as well, as the subtitle and the empty state do.
  const words = listing.kind === "ready" ? listing.words : NO_WORDS;
  const [query, setQuery] = useState("");
  const [filters, setFilters] = useState(NO_FILTERS);
  // The input shows `query` at once, while the list follows in a render that React may put off.
  // Typing stays quick even when the list is long.
  const searched = useDeferredValue(query);
  // Filtering and searching are remembered separately, so a keystroke searches the list already
  // filtered and does not filter it again.
  const filtered = useMemo(() => filterWords(words, filters), [words, filters]);
  const shown = useMemo(() => searchWords(filtered, searched), [filtered, searched]);
  const { open, openWord, close, onSaved, onRemoved } = useOpenWord(firstWordId);
  const batch = useVoicing(language.id);

  const { registers, writing_system: script } = language;
  const showsRunes = script.default_display === "runic" || script.default_display === "both";
  // Either state bars a second batch from the menu. Only “looking” makes the menu button busy,
  // because VoicingReport draws nothing in that state and takes over with its progress bar once
  // the batch is running.
  const isVoicing = batch.voicing.kind === "looking" || batch.voicing.kind === "running";
  const actions = (
    <>
      <Menu
        align="end"
        trigger={
          <IconButton
            icon="ellipsis"
            label={`More for ${language.name}`}
            busy={batch.voicing.kind === "looking"}
          />
        }
        lines={[
          {
            label: "Open its entry",
            icon: "book-open",
            onSelect: () => void navigate(entryRoute(language.row.entry.id, "language")),
          },
          { label: "All languages", icon: "book-a", onSelect: () => void navigate(VOCABULARY_ROUTE) },
          {
            kind: "heading",
            label: language.translator_enabled ? "Tavro AI" : "With the translator switched on in its entry",
          },
          {
            label: "Translate",
            icon: "languages",
            disabled: !language.translator_enabled,
            onSelect: () => void navigate(translatorRoute(language.id)),
          },
          {
            label: "Add pronunciations…",
            icon: "volume-2",
            disabled: !language.translator_enabled || isVoicing || shown.length === 0,
            // The batch is given the words now listed, not the whole language, so a search or
            // filter narrows it too. With nothing listed the line is disabled.
            onSelect: () => void batch.voiceThoseWithout(shown),
          },
        ]}
      />
      <Button
        look={open ? "plain" : "primary"}
        icon="plus"
        onClick={() => void openWord(null)}
        data-testid="word-new"
      >
        New word
      </Button>
    </>
  );
  // Order hides no words, so it survives the reset. The query and the other filters go back to
  // their starting values, which brings back every word.
  const clearFilters = () => {
    setQuery("");
    setFilters({ ...NO_FILTERS, order: filters.order });
  };
  // Counts the whole language, whatever is filtered out. With 3 of 12 words listed the subtitle
  // reads “3 of 12 words”, and with all of them listed just “12 words”.
  const count = counted(words.length, "word");

  return (
    <div className="vocabulary" data-testid="vocabulary-browser">
      <Page>
        <RouteHero
          title={language.name}
          subtitle={
            listing.kind !== "ready" || words.length === 0
              ? ""
              : shown.length < words.length
                ? `${shown.length.toLocaleString("en-GB")} of ${count}`
                : count
          }
          actions={actions}
        />
        <VoicingReport {...batch} />
        {listing.kind === "loading" && <Skeleton />}
        {listing.kind === "failed" && <ListingFailure message={listing.message} />}
        {listing.kind === "ready" && words.length === 0 && (
          <EmptyState
            icon="book-a"
            title="No words yet"
            body={`Give ${language.name} its first word with New word.`}
          />
        )}
        {words.length > 0 && (
          <>
            <Toolbar
              label="Search and filters"
              rows={[
                <>
                  <SearchInput
                    label="Search the words"
                    placeholder="A word or its meaning"
                    value={query}
                    onChange={setQuery}
                  />
                  <Filters language={language} filters={filters} onChange={setFilters} />
                </>,
              ]}
            />
            {shown.length === 0 ? (
              <EmptyState
                icon="search"
                title="No word matches"
                action={{ label: "Show all words", onClick: clearFilters }}
              />
            ) : (
              <WordList
                words={shown}
                openId={open?.wordId}
                onOpen={({ id }) => void openWord(id)}
                runesOf={
                  showsRunes
                    ? (word) => transliterateToRunes(word, { map: script.transliteration_map })
                    : undefined
                }
                detail={
                  registers.length > 0
                    ? {
                        head: "Register",
                        cell: (word) => <RegisterBadge id={word.primaryRegister} registers={registers} />,
                      }
                    : undefined
                }
              />
            )}
          </>
        )}
      </Page>
      {open && (
        <WordEditor
          key={open.count}
          language={language}
          words={words}
          wordId={open.wordId}
          onSaved={onSaved}
          onRemoved={onRemoved}
          onClose={close}
        />
      )}
    </div>
  );
}

/**
 * Keeps no state of its own. Each choice hands the parent a whole new filters object, in which the
 * one key has changed and the others are copied.
 */
function Filters(props: {
  language: WorldLanguage;
  filters: WordFilters;
  onChange: (filters: WordFilters) => void;
}) {
  const { language, filters, onChange } = props;
  // The same key reads the current value and writes the new one, so a select cannot show one
  // filter and change another. The options have to use the values that filterWords understands,
  // since they are passed on as they are.
  const select = (key: keyof WordFilters, label: string, options: readonly Choice[]) => (
    <Select
      aria-label={label}
      value={filters[key]}
      options={options}
      onChange={(value) => onChange({ ...filters, [key]: value })}
    />
  );
  return (
    <>
      {select("partOfSpeech", "Show one part of speech", [
        { value: "", label: "Any part of speech" },
        ...PART_OF_SPEECH_CHOICES,
      ])}
      {language.registers.length > 0 &&
        select("register", "Show one register", [
          { value: "", label: "Any register" },
          ...choicesOf(language.registers),
        ])}
      {select("addedBy", "Show who added them", [
        { value: "", label: "Added by anyone" },
        { value: "user", label: "Added by you" },
        { value: "ai-generated", label: "Coined by Tavro AI" },
      ])}
      {select("order", "Order", [
        { value: "headword", label: "By word" },
        { value: "meaning", label: "By meaning" },
      ])}
    </>
  );
}
