/*
 * Adds type-specific panels to the page on which an entry is read, such as a quest's objectives, a
 * faction's offices or a class's levels. One switch on the entry's type picks them; they read
 * loosely typed stored fields, drop rows they can't use, and mostly end in the shared `Panel` as
 * pairs of name and value. What the reader may not see is withheld on the way: the entry is first
 * taken in its shown form, texts are filtered in `Panel`, and links to hidden characters lose
 * their details in `People`.
 */
import { lazy, Suspense, type ReactNode } from "react";

import type { FrontMatter } from "../../common/entries.ts";
import { isText, recordsIn, textOrEmpty } from "../../common/unknown-values.ts";
import { useCalendarMath } from "../editing/dates/use-calendar-math.ts";
import { TextAsWritten } from "../entries/entry-body.tsx";
import { linkedId, textOf } from "../store/rules/stored-shapes.ts";
import { LinkToEntry } from "../editing/read-view/field-value.tsx";
import { useEntryWords } from "../graphs/editor/entry-words.ts";
import type { LoadedEntry } from "../store/loaded-entry.ts";
import { readClassDefinition } from "../store/rules/classes/class-data.ts";
import { readFactionTenures, type FactionTenure } from "../store/rules/faction-timeline.ts";
import { wikiLinkTarget } from "../store/rules/wiki-links.ts";
import { leadsToHidden, withHiddenUnnamed } from "../store/rules/visible-entries.ts";
import { useReader, useShownEntries, useShownEntry } from "../store/use-visible-entries.ts";
import { officeTitle, Period } from "../views/trees/organisation-dialogs.tsx";
import { Facts } from "../widgets/facts.tsx";
import { featureSummary, STAT_TYPE_LABELS } from "./classes/class-edits.ts";
import { ClassPanel } from "./classes/class-panel.tsx";
import { Feature } from "./classes/held-class.tsx";
import { useClassContext } from "./classes/use-class-context.ts";
import { buildRoleTreeRows, firstDayIn, orderTenures } from "./factions/role-tree.ts";
import { roleLabel, useServiceGroups } from "./factions/service-section.tsx";

const ReadGraph = lazy(async () => ({
  default: (await import("../graphs/read-graph.tsx")).ReadGraph,
}));

/** What the editors made for one type write beside its fields, on the page that one reads. */
export function DedicatedReadPanels({ entry }: { entry: LoadedEntry }) {
  // The panels below work on this shown form of the entry. `ClassPanel` is the exception and gets
  // the loaded entry itself, and the service record needs no more than the id.
  const shown = useShownEntry(entry).entry;
  switch (entry.type) {
    case "character":
      return (
        <>
          <ClassPanel entry={entry} />
          <ServiceRecord characterId={entry.entry.id} />
        </>
      );
    case "event":
      return (
        <People title="Participants" rows={shown["participants"]} about={(row) => textOf(row["role"])} />
      );
    case "artifact":
      return (
        <People
          title="Past owners"
          rows={shown["past_owners"]}
          about={(row) => <Period start={row["held_from"]} end={row["held_until"]} />}
        />
      );
    case "faction":
      return <Offices faction={shown} />;
    case "class":
      return <ClassLadder entry={shown} />;
    case "quest":
      return (
        <>
          <Objectives rows={shown["objectives"]} />
          <Graph stored={shown["graph"]} />
        </>
      );
    case "dialogue":
      return <Graph stored={shown["graph"]} />;
    case "story-arc":
      return <QuestsInOrder rows={shown["quest_sequence"]} />;
    default:
      return null;
  }
}

/**
 * Returning before the lazy component is rendered means that the graph code is not loaded for an
 * entry without a graph.
 */
function Graph({ stored }: { stored: unknown }) {
  if (stored === undefined || stored === null) return null;
  return (
    <Suspense>
      <ReadGraph stored={stored} />
    </Suspense>
  );
}

/**
 * With no facts the whole section is left out, heading included, so callers may pass an empty list
 * without testing it.
 */
function Panel({ title, facts }: { title: string; facts: Parameters<typeof Facts>[0]["facts"] }) {
  const reader = useReader();
  if (facts.length === 0) return null;
  // Only texts are filtered; elements pass through untouched, so a caller that hands over an
  // element must see to hidden names itself. The comma in `<Part,>` keeps the parser from reading
  // it as a JSX tag.
  const shown = <Part,>(part: Part) => (isText(part) ? withHiddenUnnamed(part, reader) : part);
  return (
    <section className="editors-read editors-stack" aria-label={title}>
      <h2 className="hvk-heading">{title}</h2>
      <Facts facts={facts.map(([name, value]) => [shown(name), shown(value)])} />
    </section>
  );
}

function People(props: { title: string; rows: unknown; about: (row: Record<string, unknown>) => ReactNode }) {
  const isHidden = leadsToHidden(useReader());
  // A row whose `character` holds no link is dropped. One that leads to a hidden character keeps
  // its place in the list, but its second half becomes null.
  const facts = recordsIn(props.rows).flatMap((row) => {
    const id = wikiLinkTarget(row["character"]);
    if (id === null) return [];
    const types = ["character"];
    // What a hidden one did there would tell who it is.
    const about = isHidden(id, types) ? null : props.about(row);
    return [[<LinkToEntry key={id} id={id} types={types} />, about] as const];
  });
  return <Panel title={props.title} facts={facts} />;
}

function Objectives({ rows }: { rows: unknown }) {
  const { spoken } = useEntryWords();
  // Rows without a text vanish before the numbers are given, so the count has no gaps: of three
  // objectives with an empty second, the third is shown as "2.".
  const texts = recordsIn(rows).flatMap((row) => spoken(textOrEmpty(row["description"])) || []);
  return <Panel title="Objectives" facts={texts.map((text, place) => [`${place + 1}.`, text])} />;
}

function QuestsInOrder({ rows }: { rows: unknown }) {
  // Rows without a quest link are dropped first here too, so the numbers follow the remaining
  // order and not the stored positions.
  const ids = recordsIn(rows).flatMap((row) => linkedId(textOrEmpty(row["quest_id"])) || []);
  return (
    <Panel
      title="Quests"
      facts={ids.map((id, place) => [`${place + 1}.`, <LinkToEntry key={id} id={id} types={["quest"]} />])}
    />
  );
}

function Held({ tenure, children }: { tenure: FactionTenure; children: ReactNode }) {
  return (
    <div>
      {children}{" "}
      <span className="hvk-note">
        <Period start={tenure.start} end={tenure.end} />
      </span>
    </div>
  );
}

function ServiceRecord({ characterId }: { characterId: string }) {
  // The groups are built from the factions this reader is shown, so service in a hidden faction
  // does not turn up here, not even as an unnamed row.
  const facts = useServiceGroups(characterId, useShownEntries("faction")).map(({ factionId, rows }) => {
    const held = rows.map((row, position) => (
      <Held key={position} tenure={row.tenure}>
        <TextAsWritten text={roleLabel(row)} />
      </Held>
    ));
    return [<LinkToEntry key={factionId} id={factionId} types={["faction"]} />, held] as const;
  });
  return <Panel title="Faction service" facts={facts} />;
}

function Offices({ faction }: { faction: FrontMatter }) {
  const { calendar } = useCalendarMath();
  // The tenures are put in order once for the whole faction; the filter for each office below
  // keeps that order among its holders.
  const tenures = orderTenures(readFactionTenures(faction), firstDayIn(calendar));
  // Holders are matched to offices by role id, so a second role with the same id would list the
  // same people again. Rows flagged as duplicates are therefore left out.
  const facts = buildRoleTreeRows(faction["roles"])
    .filter(({ attentionReason }) => attentionReason !== "duplicate-id")
    .map(({ role }) => {
      // A tenure with an empty `character` does not count as a holder. An office that has only
      // such tenures reads "No known holder", just like one with none.
      const holders = tenures
        .filter((tenure) => tenure.role_id === role.id && tenure.character !== "")
        .map((tenure, position) => (
          <Held key={position} tenure={tenure}>
            <LinkToEntry id={linkedId(tenure.character)} types={["character"]} />
          </Held>
        ));
      return [officeTitle(role), holders.length > 0 ? holders : "No known holder"] as const;
    });
  return <Panel title="Offices" facts={facts} />;
}

function ClassLadder({ entry }: { entry: FrontMatter }) {
  const { enumLists } = useClassContext();
  const { stats, levels } = readClassDefinition(entry);
  // A level has no stored number here; its place in the list gives it. The third level reads
  // "Level 3, Adept" if its title is "Adept", and "Level 3" without one, so reordering the levels
  // renumbers them.
  const ladder = levels.map(({ title, features }, position) => {
    // `answer` is null and nothing is outstanding because this page describes the class itself,
    // not a character who holds it and has made choices.
    const gained = features.map((feature, at) => (
      <Feature
        key={at}
        item={{ feature, levelNumber: position + 1, answer: null, outstanding: false }}
        summary={featureSummary(feature, enumLists, stats)}
      />
    ));
    const name = `Level ${position + 1}${title ? `, ${title}` : ""}`;
    return [
      name,
      <div key={name} className="editors-stack class-features">
        {gained}
      </div>,
    ] as const;
  });
  // A calculated stat shows its formula after "ƒ", or the bare sign if it has none; the others
  // show the label of their type.
  return (
    <>
      <Panel
        title="Stats"
        facts={stats.map(({ label, type, mode, formula }) => [
          label,
          mode === "calculated" ? `ƒ ${formula ?? ""}` : STAT_TYPE_LABELS[type],
        ])}
      />
      <Panel title="Levels" facts={ladder} />
    </>
  );
}
