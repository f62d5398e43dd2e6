/*
 * Puts the translator page together: the passage form, the current result, errors and the history
 * beside them. The languages of the world are narrowed to those open to the translator, and
 * useChosenLanguage settles on one after the typed words of this world have been restored. The
 * passage, result and history are read from the translator store, which the functions in
 * translating.ts fill.
 */
import { useEffect, useLayoutEffect } from "react";
import { useSearchParams } from "react-router";

import { AiErrorNotice } from "../../ai/ai-error-actions.tsx";
import { AiStatusNotice, useAiStatus } from "../../ai/ai-status.tsx";
import { SpoilerFilterNote } from "../../ai/spoiler-filter-note.tsx";
import { fileIdOf } from "../../store/loaded-entry.ts";
import { useSpoilerThreshold } from "../../store/use-visible-entries.ts";
import { useEntriesOfType, useWorldStore } from "../../store/world-store.ts";
import { EmptyState } from "../../widgets/empty-state.tsx";
import { LinkButton } from "../../widgets/link-button.tsx";
import { Page } from "../../widgets/page.tsx";
import { RouteHero } from "../../widgets/route-hero.tsx";
import { LanguageFormLink } from "../language-form-link.tsx";
import { NoLanguages } from "../no-languages.tsx";
import { vocabularyRoute } from "../routes.ts";
import { useLanguages, type WorldLanguage } from "../world-languages.ts";
import { HistoryRail } from "./history-rail.tsx";
import { PassageForm } from "./passage-form.tsx";
import { followFilter, isTranslationHeldBack, loadHistory, translate } from "./translating.ts";
import { TranslationResult } from "./translation-result.tsx";
import { chooseLanguage, restoreTypedWords, useTranslatorStore } from "./translator-store.ts";

/** Translates between English and a language of the world. What comes back is a proposal. */
export function TranslatorScreen() {
  const ai = useAiStatus();
  const languages = useLanguages();
  // The form offers only these, while the history rail gets all languages, so entries in one that
  // has been switched off can still be named.
  const offered = languages.filter(({ translator_enabled }) => translator_enabled);
  const language = useChosenLanguage(offered);
  const error = useTranslatorStore((state) => state.error);
  // Hidden while a run is under way, but still in the store, so a run that is cancelled or fails
  // brings the earlier result back.
  const result = useTranslatorStore((state) => (state.running ? null : state.result));
  const threshold = useSpoilerThreshold();
  // True if something typed or translated is waiting for a wider filter, or if at least one
  // history entry is held back at the present threshold.
  const holdsBack = useTranslatorStore(
    ({ waiting, history }) =>
      waiting.length > 0 || history.some((entry) => isTranslationHeldBack(entry, threshold)),
  );
  // Languages that the world has but useLanguages does not give. With entries a, b and c and only
  // a and b given, this is c, and a result in c is not shown. A language that the world does not
  // have at all is not in this list, so its result can still be read.
  const hiddenIds = useEntriesOfType("language")
    .map(fileIdOf)
    .filter((id) => !languages.some((one) => one.id === id));

  useEffect(() => {
    // Nothing needs to wait for this, and a failure ends up in the store's error, which is shown
    // below.
    void loadHistory();
    // Elsewhere a pinned word may be changed or removed. Those that stay go along as vocabulary.
    return () => useTranslatorStore.setState({ pinnedWords: [] });
  }, []);

  return (
    <Page className="translator" data-testid="translator-screen">
      <div className="translator__work">
        <RouteHero
          title="Translator"
          subtitle="Writes in your languages, by your rules and with your words."
          actions={
            language && (
              <LinkButton icon="book-a" href={`#${vocabularyRoute(language.id)}`}>
                Its words
              </LinkButton>
            )
          }
        />
        {offered.length === 0 ? (
          <NoneSwitchedOn languages={languages} />
        ) : (
          <>
            <AiStatusNotice ai={ai} stillWorks="Your words and earlier translations are here as before." />
            <PassageForm languages={offered} language={language} canUseAi={ai.canUse} />
            <SpoilerFilterNote holdsBack={holdsBack} />
          </>
        )}
        {error && (
          <AiErrorNotice
            {...error}
            testId="translator-error"
            where="Translator"
            onRetry={() => void translate()}
          />
        )}
        {result && !hiddenIds.includes(result.languageId) && (
          <TranslationResult key={result.key} result={result} language={language} canUseAi={ai.canUse} />
        )}
      </div>
      <HistoryRail languages={languages} hiddenIds={hiddenIds} />
    </Page>
  );
}

/** The one that the address names, else the one chosen before, else the first. */
function useChosenLanguage(offered: readonly WorldLanguage[]): WorldLanguage | undefined {
  const [search, setSearch] = useSearchParams();
  const chosenId = useTranslatorStore((state) => state.languageId);
  // Looked up among the offered languages, so an unknown id in the address, or one not open to the
  // translator, counts as no name at all.
  const namedId = offered.find(({ id }) => id === search.get("language"))?.id;
  const firstId = offered[0]?.id;
  const world = useWorldStore(({ path }) => path);
  const isRestored = useTranslatorStore(({ restoredIn }) => restoredIn === world);
  // The filter is applied only after the restored words are in place, so that they are measured
  // against it too.
  useEffect(() => {
    if (!isRestored && world !== null) void restoreTypedWords(world).then(followFilter);
  }, [isRestored, world]);
  // A layout effect runs before the browser paints, so the page does not first appear without its
  // language. It waits for the restoring, as the language chosen before is read from the store.
  useLayoutEffect(() => {
    if (!isRestored) return;
    // Read from the store directly instead of through chosenId: as a dependency, that would run
    // this effect again after each choice, and a name still in the address would win over it.
    const wantedId = namedId ?? useTranslatorStore.getState().languageId ?? firstId;
    if (wantedId !== undefined) chooseLanguage(wantedId);
  }, [isRestored, namedId, firstId]);
  // Left in the address, it would undo a later choice when the person comes back here.
  useEffect(() => {
    // Runs after the layout effect, so the named language is already in the store when the address
    // is cleared. The layout effect then runs once more, without a name, and keeps that language.
    // Replacing the entry keeps the Back button from returning to the old address.
    if (isRestored && namedId !== undefined) setSearch({}, { replace: true });
  }, [isRestored, namedId, setSearch]);
  // Undefined if the chosen language is not offered, for instance after reopening a history entry
  // in a language that has been switched off.
  return offered.find(({ id }) => id === chosenId);
}

function NoneSwitchedOn({ languages }: { languages: readonly WorldLanguage[] }) {
  // A world without languages needs one made first; otherwise the links below lead to the forms
  // where an existing one can be switched on.
  if (languages.length === 0) return <NoLanguages />;
  return (
    <EmptyState
      icon="languages"
      title="No language is open to the translator yet"
      body={
        <>
          Edit a language and tick “Translator enabled”:{" "}
          {languages.map((language, position) => (
            <span key={language.id}>
              {position > 0 && ", "}
              <LanguageFormLink language={language}>{language.name}</LanguageFormLink>
            </span>
          ))}
        </>
      }
    />
  );
}
