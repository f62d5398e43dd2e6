/*
 * Picks who needs a name and shows the name builder and the name lists of that character's
 * cultures. The choice lives in the address as `for` and `type`, and the entry is looked up from
 * there on each render. `NamesOf` turns the entry into its cultures, the cultures into name
 * sources, and gives those to the builder with the structure remembered for the first culture. A
 * name chosen for a character comes back through `giveName`, which asks first and then updates the
 * entry.
 */
import { useMemo } from "react";
import { useSearchParams } from "react-router";

import { withReason } from "../../../common/display-words.ts";
import { ownValue } from "../../../common/unknown-values.ts";
import { alertDialog, confirmDialog } from "../../services/dialogs.tsx";
import { findLinkedEntry } from "../../store/entry-index.ts";
import { useEnumListsStore } from "../../store/enum-lists-store.ts";
import { type AnyEntry, rowKey } from "../../store/loaded-entry.ts";
import { useNamePatternsStore } from "../../store/name-patterns-store.ts";
import { newestRow } from "../../store/newest-rows.ts";
import { wordsIn } from "../../store/rules/stored-values.ts";
import { wikiLinkTarget } from "../../store/rules/wiki-links.ts";
import { useLoaded } from "../../store/world-data.ts";
import { useShownEntries, useVisibleEntriesOfType } from "../../store/use-visible-entries.ts";
import { useWorldStore } from "../../store/world-store.ts";
import { LinkPicker } from "../../widgets/link-picker.tsx";
import { Page } from "../../widgets/page.tsx";
import { RouteHero } from "../../widgets/route-hero.tsx";
import { SeverityNotice } from "../../widgets/severity-notice.tsx";
import { CultureNames } from "./culture-names.tsx";
import { RandomNameBuilder } from "./random-name-builder.tsx";
import { cultureNameSources } from "./random-name.ts";

const NAMED_TYPES = ["character", "culture"];

/** Makes names for a character, or for anyone of a culture. */
export function RandomNames() {
  const [address, setAddress] = useSearchParams();
  const entries = useShownEntries();
  const id = address.get("for");
  const type = address.get("type");
  // A `type` in the address narrows the lookup to that type; without one, a character or a culture
  // may match.
  const subject =
    id === null ? undefined : findLinkedEntry(entries, id, type === null ? NAMED_TYPES : [type]);
  // The key on `NamesOf` starts it anew for another subject. Otherwise two characters with the
  // same first culture would share one builder, and steps put together for one would show for the
  // other.
  return (
    <Page narrow className="random-page">
      <RouteHero
        eyebrow="Tools · Data"
        title="Names for characters"
        subtitle="Names are drawn from the lists of a character’s cultures."
      />
      <LinkPicker
        label="Who needs a name?"
        types={NAMED_TYPES}
        value={id}
        valueType={subject?.type}
        placeholder="Find a character or a culture"
        onChange={(entry) => setAddress(entry ? { for: entry.id, type: entry.type } : {}, { replace: true })}
        data-testid="random-name-for"
      />
      {subject && <NamesOf key={rowKey(subject)} subject={subject} />}
    </Page>
  );
}

function NamesOf({ subject }: { subject: AnyEntry }) {
  const listsStatus = useLoaded(useEnumListsStore);
  const patternsStatus = useLoaded(useNamePatternsStore);
  const lists = useEnumListsStore((state) => state.lists);
  const patterns = useNamePatternsStore((state) => state.patterns);
  const all = useVisibleEntriesOfType("culture");
  // Keeps the order in which the subject lists its cultures, which decides whose structure is
  // remembered. Ids without a visible culture drop out: a, x, b with x missing gives a, b.
  const cultures = useMemo(
    () => culturesOf(subject).flatMap((id) => all.find(({ entry }) => entry.id === id) ?? []),
    [subject, all],
  );
  const sources = useMemo(
    () =>
      cultureNameSources(
        cultures.map(({ entry }) => entry.id),
        cultures.map(({ entry }) => ({ id: entry.id, name: entry.name, frontmatter: entry })),
        lists,
      ),
    [cultures, lists],
  );
  const [first] = cultures;
  // Also reached when the subject links to cultures but none of them is among the visible ones.
  if (!first) {
    return (
      <SeverityNotice severity="info">
        {subject.entry.name} has no culture yet. Choose one on the character’s page; its names come from
        there.
      </SeverityNotice>
    );
  }
  if (listsStatus === "error" || patternsStatus === "error") {
    return <SeverityNotice severity="danger">The world’s name lists could not be read.</SeverityNotice>;
  }
  // Before the patterns are there, `remembered` would be undefined: the builder would show its
  // default steps, and an edit would take "nothing remembered" as its basis.
  if (patternsStatus !== "ready") return null;
  const { id, name } = first.entry;
  // The builder is keyed by the first culture, so its steps and basis do not carry over when
  // another culture becomes the first. `onUse` is given for characters only; for a culture, names
  // can just be copied.
  return (
    <>
      <RandomNameBuilder
        key={id}
        sources={sources}
        culture={{ id, name: name || id }}
        remembered={ownValue(patterns, id)}
        onUse={subject.type === "character" ? (chosen) => void giveName(subject, chosen) : undefined}
      />
      {cultures.map((row) => (
        <CultureNames key={row.entry.id} row={row} lists={lists} />
      ))}
    </>
  );
}

/** A culture stands for itself. */
function culturesOf({ type, entry }: AnyEntry): string[] {
  if (type === "culture") return [entry.id];
  // Links are read in their stored order, and a word that yields no link target is skipped.
  return wordsIn(entry["cultures"]).flatMap((link) => wikiLinkTarget(link) ?? []);
}

/**
 * Catches its own failures and shows them in a dialog, so the caller can start it without waiting
 * for it.
 */
async function giveName(row: AnyEntry, name: string): Promise<void> {
  const words = { title: "Use this name", okLabel: "Use it", cancelLabel: "Keep the old name" };
  if (!(await confirmDialog(`“${row.entry.name}” will be called “${name}”.`, words))) return;
  try {
    // It may have changed while the question was open.
    const now = newestRow(row);
    // Thrown so that a vanished character is reported by the same dialog as a failed save.
    if (!now) throw new Error("The character is no longer in this world.");
    // Built on the newest row, so other fields edited while the question was open keep their new
    // values and only the name is replaced.
    await useWorldStore.getState().updateEntry({ ...now, entry: { ...now.entry, name } });
  } catch (error) {
    await alertDialog(withReason("Nothing was saved:", error), { title: "Use this name" });
  }
}
