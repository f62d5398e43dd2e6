/*
 * Shows a player what has been shared with them, either as a sorted list of cards or as one opened
 * entry with its family. KnownPage starts from the entries in the companion view and switches to
 * the ones useLoreRefresh returns once the answer for the generation on screen could be read. The
 * `entry` value in the address decides which entry is open. EntryPage and FamilySection work from
 * that same list, so a relative can only be linked if their entry is in it too.
 */
import { useEffect, useMemo, useState } from "react";
import { Link } from "react-router";

import type { SharedEntry } from "../../../../common/campaign/shared-payload.ts";
import { plainExcerpt } from "../../../entries/entry-body-excerpt.ts";
import { Avatar } from "../../../widgets/avatar.tsx";
import { buttonClass } from "../../../widgets/button.tsx";
import { CardGrid } from "../../../widgets/card-grid.tsx";
import { EmptyState } from "../../../widgets/empty-state.tsx";
import { EntryCard } from "../../../widgets/entry-card.tsx";
import { Facts } from "../../../widgets/facts.tsx";
import { Icon } from "../../../widgets/icon.tsx";
import { PageSection } from "../frame-parts.tsx";
import { useMedia } from "../media/use-media.ts";
import { useCompanionView, useTable } from "../table/table-context.ts";
import { useSessionAddress } from "../use-session-address.ts";
import {
  entryFacts,
  entryTitle,
  familyGroups,
  LORE_REFRESH_LINES,
  type LoreRefresh,
  loreRefreshRead,
} from "./lore.ts";
import { SharedProse } from "./shared-prose.tsx";

/**
 * Serves the list and the opened entry alike; they differ only in the `entry` query value.
 */
const KNOWN = "/play/known";

/** Asks again whenever the generation on screen changes, and when the table is back within reach. */
function useLoreRefresh(): LoreRefresh {
  const { client, refresh: readAgain } = useTable();
  const { generation, phase } = useCompanionView().state;
  // The answer is stored with the generation it was asked for, so the render can tell an outdated
  // one without an effect having to clear it.
  const [answered, setAnswered] = useState<{ generation: number; refresh: LoreRefresh } | null>(null);
  const isInReach = phase === "playing";
  useEffect(() => {
    // Nothing is asked while there is no generation on screen or the phase is not "playing".
    // `isInReach` is a dependency, so a return to "playing" asks again even for the same
    // generation.
    if (generation === null || !isInReach) return undefined;
    let isCurrent = true;
    void client.campaignSessionCurrentGeneration().then((answer) => {
      // The cleanup clears this flag. An answer that lands after the generation or phase has
      // changed, or after the page has gone, is dropped and cannot overwrite a newer one.
      if (!isCurrent) return;
      const refresh = loreRefreshRead(answer, generation);
      setAnswered({ generation, refresh });
      // A stale answer carries no entries to show. The table is told to read again, and if that
      // brings another generation on screen, the effect runs anew for it.
      if (refresh.kind === "stale") void readAgain();
    });
    return () => void (isCurrent = false);
  }, [client, readAgain, generation, isInReach]);
  // With an answer for generation 7 and generation 8 on screen, the old answer is ignored and the
  // page counts as running until 8 is answered. An answer for the same generation stays in use
  // when the table goes out of reach.
  if (answered?.generation === generation) return answered.refresh;
  return { kind: isInReach ? "running" : "empty" };
}

export function KnownPage() {
  const { known, texts } = useCompanionView();
  const { pageAt, query } = useSessionAddress();
  const refresh = useLoreRefresh();
  // Every kind but "ok" falls back to the entries of the view, so the page stays readable while a
  // refresh runs or after it fails.
  const entries = refresh.kind === "ok" ? refresh.entries : known;
  // Titles and excerpts are worked out once per list, not on each render. Sorting touches only the
  // mapped copy, so `entries` keeps its order for the family groups, where the first link counts.
  const cards = useMemo(
    () =>
      entries
        .map((entry) => ({ entry, name: entryTitle(entry), excerpt: plainExcerpt(entry.body) }))
        .toSorted((one, other) => one.name.localeCompare(other.name)),
    [entries],
  );
  // Without an `entry` value, or with one that is not in the list, nothing matches and the cards
  // are shown instead of an error.
  const opened = entries.find(({ projectionUid }) => projectionUid === query.get("entry"));
  if (opened) return <EntryPage entry={opened} entries={entries} />;
  // Both lists have to be empty. Loose texts alone still get the normal page, with no cards above
  // them.
  if (entries.length + texts.length === 0)
    return (
      <EmptyState icon="book-open" title="Nothing yet" body="What your GM shares with you is kept here." />
    );
  return (
    <div className="hvk-stack">
      <p className="hvk-note companion-lore-line" data-testid="player-lore-line">
        {LORE_REFRESH_LINES[refresh.kind]}
      </p>
      <CardGrid>
        {cards.map(({ entry, name, excerpt }) => (
          <EntryCard
            key={entry.projectionUid}
            type={entry.complete ? "character" : "lore"}
            typeLabel={entry.complete || entry.capability ? "Yours" : "Shared with you"}
            name={name}
            excerpt={excerpt}
            href={`#${pageAt(KNOWN, { entry: entry.projectionUid })}`}
          />
        ))}
      </CardGrid>
      {texts.map(({ projectionUid, text }) => (
        <SharedProse key={projectionUid} markdown={text} />
      ))}
    </div>
  );
}

function EntryPage({ entry, entries }: { entry: SharedEntry; entries: readonly SharedEntry[] }) {
  const { pageAt } = useSessionAddress();
  const facts = entryFacts(entry);
  const { artProjectionUid: art } = entry;
  // Hooks may not be called conditionally, so an entry without art passes an empty list. While
  // there is no source, the portrait is simply left out.
  const picture = useMedia(art ? [{ id: art, priority: 3, mode: "blob" }] : []).sourceOf(art);
  return (
    <>
      <Link
        className={buttonClass("quiet", "standard", "hvk-button--flush companion-back")}
        to={pageAt(KNOWN)}
      >
        <Icon name="arrow-left" />
        All you know
      </Link>
      <h2 className="hvk-title">{entryTitle(entry)}</h2>
      {picture && <img className="companion-portrait" src={picture} alt="" />}
      {facts.length > 0 && <Facts facts={facts} />}
      {entry.body && <SharedProse markdown={entry.body} />}
      {facts.length === 0 && !entry.body && <p className="hvk-note">So far you know only the name.</p>}
      <FamilySection entries={entries} focus={entry} />
    </>
  );
}

function FamilySection({ entries, focus }: { entries: readonly SharedEntry[]; focus: SharedEntry }) {
  const { parent, spouse, sibling, child } = familyGroups(entries, focus);
  // The "self" row always holds the focus, so without this check someone with no known relatives
  // would get a family section of their own name alone.
  if ([parent, spouse, sibling, child].every(({ length }) => length === 0)) return null;
  // An empty group gives `false`, which React draws as nothing, heading included.
  const row = (testId: string, label: string, people: readonly SharedEntry[]) =>
    people.length > 0 && (
      <div className="family-row" data-testid={`player-family-${testId}`}>
        <h3 className="hvk-note">{label}</h3>
        {people.map((person) => (
          <FamilyPerson key={person.projectionUid} person={person} isFocus={person === focus} />
        ))}
      </div>
    );
  return (
    <PageSection title="Family" testId="player-family">
      <p className="hvk-note">Only the family you have been told about.</p>
      <div className="family-line">
        {row("parents", "Parents", parent)}
        {row("self", spouse.length > 0 ? "With their spouse" : "This person", [focus, ...spouse])}
        {row("children", "Children", child)}
      </div>
      {row("siblings", "Brothers and sisters", sibling)}
    </PageSection>
  );
}

/**
 * The person whose page is open is plain text marked as current, since a link would lead to the
 * same page. The avatar is hidden from screen readers because the title follows it as text.
 */
function FamilyPerson({ person, isFocus }: { person: SharedEntry; isFocus: boolean }) {
  const { pageAt } = useSessionAddress();
  const title = entryTitle(person);
  const face = (
    <>
      <span aria-hidden>
        <Avatar name={title} />
      </span>
      {title}
    </>
  );
  return isFocus ? (
    <span className="family-person" aria-current data-testid="player-family-focus">
      {face}
    </span>
  ) : (
    <Link
      className="family-person"
      to={pageAt(KNOWN, { entry: person.projectionUid })}
      data-testid="player-family-person"
    >
      {face}
    </Link>
  );
}
