/*
 * Shows either a chooser with all the factions or the chart of the one named in the route.
 * useFactionChart supplies the nodes, edges, day, filter and actions of a chart, and this code
 * arranges them around the canvas: filters in the bar, and beside it an inspector for the selected
 * office, the selected member or the faction itself. The selection is a single id, and whether it
 * means an office or a character is worked out on each render. Choosing another faction goes
 * through the route and starts a fresh chart.
 */
import { useEffect, useRef, useState, type ReactNode } from "react";
import { type CalendarMath } from "../../editing/dates/use-calendar-math.ts";
import { useEntryPicture } from "../../entries/use-entry-picture.ts";
import { WindowedCards } from "../../entries/windowed-cards.tsx";
import { useUiStore } from "../../services/frame-state.ts";
import { entryRoute } from "../../store/entry-route.ts";
import type { LoadedEntry } from "../../store/loaded-entry.ts";
import { HIDDEN_BY_FILTER, type ShownEntry } from "../../store/rules/visible-entries.ts";
import { wikiLink } from "../../store/rules/wiki-links.ts";
import { useShownEntries, useShownEntry } from "../../store/use-visible-entries.ts";
import { useWorldStore } from "../../store/world-store.ts";
import { Button } from "../../widgets/button.tsx";
import { EntryCard } from "../../widgets/entry-card.tsx";
import { FilterButton } from "../../widgets/filter-button.tsx";
import { LinkButton } from "../../widgets/link-button.tsx";
import { Page } from "../../widgets/page.tsx";
import { Popover } from "../../widgets/popover.tsx";
import { RouteHero } from "../../widgets/route-hero.tsx";
import { Select } from "../../widgets/select.tsx";
import { SeverityNotice } from "../../widgets/severity-notice.tsx";
import { TextInput } from "../../widgets/text-input.tsx";
import { NothingYet } from "../nothing-yet.tsx";
import { BranchEdge } from "./branch-edge.tsx";
import { TreeCanvasBar, TreeIdentityBar } from "./canvas-bar.tsx";
import { FactionCrest } from "./faction-crest.tsx";
import { HolderName, MemberNode, OfficeBranchesContext, OfficeNode } from "./faction-nodes.tsx";
import {
  factionOverview,
  keptOfficeFilter,
  type ChartDay,
  type FactionMember,
  type OfficeFilter,
  type ProjectedOffice,
} from "./faction-organisation.ts";
import { AlliesAndRivals, NeedsAttention, OpenFactionToFix } from "./faction-panels.tsx";
import { MemberTools, NewMemberTools } from "./member-tools.tsx";
import { MigrationOffer } from "./migration-offer.tsx";
import { OfficeInspector } from "./office-panels.tsx";
import { OfficeDialog, officeTitle } from "./organisation-dialogs.tsx";
import { organisationOf, savingOrganisationOf } from "./organisation-saves.ts";
import { TreeCanvas, type TreeCanvasHandle } from "./tree-canvas.tsx";
import { useTreeEntries } from "./tree-entries.ts";
import { focusHref, useTreeRoute } from "./tree-route.ts";
import { TreeSwitcher, TreeTools } from "./tree-tools.tsx";
import { useFactionChart } from "./use-faction-chart.ts";

const PATH = "/faction-tree";
/**
 * Held outside the components so that the canvas receives the same objects on each render.
 */
const nodeTypes = { office: OfficeNode, member: MemberNode };
const edgeTypes = { branch: BranchEdge };

export function FactionTreeScreen() {
  const factions = useTreeEntries("faction");
  const { focusedId, setFocusLink } = useTreeRoute();
  // An id that matches none of the listed factions leads back to the chooser, just as no id does.
  const faction = factions.find(({ entry }) => entry.id === focusedId);
  // The key makes React build a new chart for each faction, so a selection or an open dialog does
  // not carry over to the next one.
  return faction ? (
    <FactionChart key={faction.entry.id} faction={faction} onShow={(id) => setFocusLink(wikiLink(id))} />
  ) : (
    <FactionChooser factions={factions} />
  );
}

/** Until a faction stands in the middle. */
function FactionChooser({ factions }: { factions: readonly LoadedEntry[] }) {
  // While the world is still loading the list may be empty as well, and saying that there are no
  // factions would be premature.
  const isWorldReady = useWorldStore((world) => world.status === "ready");
  return (
    <Page>
      <RouteHero
        title="Faction tree"
        subtitle="Whose offices do you want to see?"
        actions={<TreeSwitcher type="faction" />}
      />
      <MigrationOffer />
      {factions.length === 0 && isWorldReady && (
        <NothingYet
          icon="flag"
          title="No factions yet"
          body="Here you will see a faction’s offices and who holds them."
          action={{
            label: "New faction",
            // The store is read at the click, so the chooser does not render again when it
            // changes.
            onClick: () => useUiStore.getState().startNewEntry({ type: "faction" }),
          }}
        />
      )}
      <WindowedCards rows={factions} draw={(row) => <FactionCard key={row.entry.id} row={row} />} />
    </Page>
  );
}

function FactionCard({ row }: { row: LoadedEntry }) {
  const { id, name } = row.entry;
  const shown = useShownEntry(row);
  // Summarised from the shown entry and the shown characters. The text then falls back in steps:
  // the summary, a note that a filter hides something, and last that nothing has been recorded.
  const { summary } = factionOverview(shown.entry, useShownEntries("character"));
  return (
    <EntryCard
      type="faction"
      typeLabel="Faction"
      name={name || id}
      excerpt={summary ?? (hidesOffices(shown) ? HIDDEN_BY_FILTER : "No offices or members yet")}
      picture={useEntryPicture(row)}
      href={focusHref(PATH, id)}
    />
  );
}

/**
 * The list of withheld fields may be absent, which means that nothing is withheld. It tells an
 * organisation that is hidden from one that is empty, which would otherwise look the same.
 */
const hidesOffices = ({ withheld = [] }: ShownEntry): boolean =>
  withheld.includes("roles") || withheld.includes("members");

/** The picture that stands for the faction everywhere; without one, a shield in the colour of its kind. */
function FactionGlyph({ faction }: { faction: LoadedEntry }) {
  const src = useEntryPicture(faction);
  const title = faction.entry.name;
  // Used in two places: when there is no picture, and as the fallback handed to the crest that
  // draws one.
  const shield = (
    <FactionCrest crest={{ kind: "field", background: "var(--color-entry-faction-fill)", title }} size={24} />
  );
  return src === null ? (
    shield
  ) : (
    <FactionCrest crest={{ kind: "picture", src, title }} fallback={shield} size={24} />
  );
}

/**
 * Joins the chart's data with the state of this screen. The older model and the offices share the
 * canvas, and isOfMembers decides which controls appear: lines can be drawn by hand between
 * members, while the day, the filters and the attention panel belong to offices.
 */
function FactionChart({ faction, onShow }: { faction: LoadedEntry; onShow: (id: string) => void }) {
  const { id, name } = faction.entry;
  const entries = useWorldStore((world) => world.entries);
  const chart = useFactionChart(faction);
  const { overview, timeline, projection, isOfMembers, members, isEditable, cutover, takesMembers } = chart;
  // The id of an office or of a character, or null when nothing is selected.
  const [selectedId, setSelectedId] = useState<string | null>(null);
  const [isAdding, setAdding] = useState(false);
  // Gives access to the canvas's own fit action, which the event listener below calls.
  const canvas = useRef<TreeCanvasHandle>(null);
  // Raised by whoever wants the whole chart in sight, without knowing this screen.
  useEffect(() => {
    // The canvas may not be mounted when the event arrives, in which case nothing happens. The
    // same function has to be passed for removal, hence the constant.
    const fit = () => canvas.current?.fit();
    addEventListener("faction-tree-fit", fit);
    return () => removeEventListener("faction-tree-fit", fit);
  }, []);
  // The inspector for the faction as a whole, shown while neither an office nor a member is
  // selected. Its tools depend on the state: offices can be added only when editable, and a mixed
  // faction gets a link to its editor instead.
  const about = (
    <FactionAbout faction={faction} summary={overview.summary} presentation={overview.presentation}>
      {chart.span !== "" && <p className="hvk-note">{chart.span}</p>}
      {isEditable && (
        <Button size="small" icon="plus" onClick={() => setAdding(true)} data-testid="faction-add-office">
          Add an office…
        </Button>
      )}
      {takesMembers && <NewMemberTools {...{ faction, members }} arrangement={chart.arrangement} />}
      {cutover === "post-cutover-legacy-reappeared" && (
        <SeverityNotice severity="warn">
          This world has moved on to offices, but this faction has members again, perhaps from an older copy.
        </SeverityNotice>
      )}
      {isOfMembers && <MigrationOffer isNarrow />}
      {overview.presentation === "mixed" && <OpenFactionToFix factionId={id} label="Compare and choose" />}
      {!isOfMembers && <NeedsAttention records={projection.attention} faction={faction} />}
      <AlliesAndRivals faction={faction} entries={entries} onShow={onShow} />
    </FactionAbout>
  );
  const member = members.find(({ characterId }) => characterId === selectedId);
  // Looked up in the whole timeline and not in the drawn offices, so an inspector stays open when
  // a change of day or filter takes its office off the chart.
  const isOffice = selectedId !== null && timeline.rolesById.has(selectedId);

  // An office is tested for before a member, and an id that is neither shows the faction. The
  // filter button is marked as active when a day was picked by hand or keptOfficeFilter finds a
  // field that differs from its initial value. The inspector's key gives each office a fresh one,
  // so input does not pass from one to the next.
  return (
    <OfficeBranchesContext value={chart.branches}>
      <TreeCanvas
        ref={canvas}
        label={`Faction tree of ${name}`}
        nodes={chart.nodes}
        edges={chart.edges}
        nodeTypes={nodeTypes}
        edgeTypes={edgeTypes}
        selectedId={selectedId}
        onSelect={setSelectedId}
        onMove={chart.move}
        {...(isOfMembers && { onConnect: chart.connect })}
        context={`faction:${id}`}
        bar={
          <TreeCanvasBar
            start={<TreeSwitcher type="faction" />}
            end={<TreeTools entryType="faction" selectedId={id} onFind={onShow} onReset={chart.reset} />}
          >
            <TreeIdentityBar
              glyph={<FactionGlyph faction={faction} />}
              title={name || id}
              meta={overview.summary}
            />
            {!isOfMembers && timeline.rolesById.size > 0 && (
              <Popover
                label="Day and filters"
                trigger={
                  <FilterButton
                    active={
                      chart.days.value !== null || Object.keys(keptOfficeFilter(chart.filter)).length > 0
                    }
                  >
                    Day and filters
                  </FilterButton>
                }
              >
                <div className="tree-bar__filters">
                  <DayChoice {...chart.days} />
                  <OfficeFilters
                    offices={projection.offices}
                    filter={chart.filter}
                    onChange={chart.keepFilter}
                  />
                </div>
              </Popover>
            )}
          </TreeCanvasBar>
        }
        inspector={
          isOffice ? (
            <OfficeInspector
              key={selectedId}
              faction={faction}
              officeId={selectedId}
              isEditable={isEditable}
              onClose={() => setSelectedId(null)}
            />
          ) : member ? (
            <MemberInspector
              member={member}
              connections={chart.arrangement.layout.connections.filter(
                ({ source, target }) => source === member.characterId || target === member.characterId,
              )}
              onDisconnect={chart.disconnect}
            >
              <MemberTools
                faction={faction}
                arrangement={chart.arrangement}
                characterId={member.characterId}
                canEdit={takesMembers}
              />
            </MemberInspector>
          ) : (
            about
          )
        }
      />
      {isAdding && (
        <OfficeDialog
          organisation={organisationOf(faction.entry)}
          change={savingOrganisationOf(id)}
          office={null}
          onClose={() => setAdding(false)}
        />
      )}
    </OfficeBranchesContext>
  );
}

/**
 * The heading, the explanation and the link to the entry; the tools that suit the faction's state
 * come in as children.
 */
function FactionAbout(props: {
  faction: LoadedEntry;
  /**
   * Null when the faction records neither members nor offices, as far as the reader may see.
   */
  summary: string | null;
  presentation: string;
  children: ReactNode;
}) {
  const { faction, summary, presentation, children } = props;
  const { id, name } = faction.entry;
  // Used only when there is no summary. If a filter withholds the offices or members, inviting the
  // reader to add a first office would be misleading.
  const nothingYet = hidesOffices(useShownEntry(faction))
    ? HIDDEN_BY_FILTER
    : "It has no offices yet. Add the first one, and say who holds it.";
  return (
    <>
      <h2 className="hvk-heading">{name || id}</h2>
      <p className="hvk-note">
        {presentation === "mixed"
          ? "Its people are recorded as members and as holders of offices. Keep one of the two in the faction’s editor; until then the offices cannot be changed here."
          : (summary ?? nothingYet)}
      </p>
      <div className="hvk-actions">
        <LinkButton size="small" href={`#${entryRoute(id, "faction")}`}>
          Open entry
        </LinkButton>
      </div>
      {children}
    </>
  );
}

/**
 * Details of one member in the older model, with a button for each line drawn to another member.
 */
function MemberInspector(props: {
  member: FactionMember;
  /**
   * Lines that touch this member at either end; the caller has filtered them already.
   */
  connections: readonly { source: string; target: string }[];
  onDisconnect: (source: string, target: string) => void;
  children: ReactNode;
}) {
  const { member, connections, onDisconnect } = props;
  const { characterId, role, rank } = member;
  // Role and rank are joined without empty parts: captain with rank 2 gives "captain, rank 2", and
  // a missing rank leaves "captain". Rank 0 is still shown, because the test is for null. Each
  // button names the other end of its line, but passes source and target on in their stored order,
  // by which the line is identified.
  return (
    <>
      <h2 className="hvk-heading">
        <HolderName characterId={characterId} />
      </h2>
      <p className="hvk-note">{[role, rank === null ? "" : `rank ${rank}`].filter(Boolean).join(", ")}</p>
      <div className="hvk-actions">
        <LinkButton size="small" href={`#${entryRoute(characterId, "character")}`}>
          Open entry
        </LinkButton>
      </div>
      {props.children}
      {connections.map(({ source, target }) => (
        <Button
          key={`${source}>${target}`}
          size="small"
          look="quiet"
          onClick={() => onDisconnect(source, target)}
        >
          <span>
            Remove the line to <HolderName characterId={source === characterId ? target : source} />
          </span>
        </Button>
      ))}
    </>
  );
}

/**
 * Completes the label "Shown …" in the day choice. The Record type asks for a text for each
 * source, so adding a source to ChartDay fails to compile until it has one here.
 */
const SOURCES: Readonly<Record<ChartDay["source"], string>> = {
  dissolved: "as it was dissolved",
  "organisation-boundary": "after its last change",
  founded: "as it was founded",
  "date-invariant": "on any day",
  unresolved: "without dates",
};

function DayChoice(props: {
  /**
   * The day as found by the chart itself; only its source is used, to describe the first option.
   */
  chosen: ChartDay;
  boundaries: readonly number[];
  math: CalendarMath;
  /**
   * The day picked by hand, or null to follow the chart's own choice.
   */
  value: number | null;
  onChange: (day: number | null) => void;
}) {
  const { chosen, boundaries, math, value, onChange } = props;
  // Without a change the offices are the same on each day, so there is nothing to choose between.
  if (boundaries.length === 0) return null;
  // The select works with text, so null is written as "" and a day as its digits. Day 0 becomes
  // "0" and stays distinct from no choice; a plain truth test on the number would confuse the two.
  return (
    <Select
      aria-label="Day shown"
      value={value === null ? "" : String(value)}
      onChange={(text) => onChange(text === "" ? null : Number(text))}
      options={[
        { value: "", label: `Shown ${SOURCES[chosen.source]}` },
        ...boundaries.map((day) => ({ value: String(day), label: `On ${math.format(math.dateOfDay(day))}` })),
      ]}
    />
  );
}

/**
 * Three controls over one filter. Each passes on a whole new filter with its own field replaced,
 * so the other two keep their values.
 */
function OfficeFilters({
  offices,
  filter,
  onChange,
}: {
  /**
   * The offices offered as branches. They are the projected ones before filtering, so the list
   * does not shrink as a title is typed.
   */
  offices: readonly ProjectedOffice[];
  filter: OfficeFilter;
  onChange: (filter: OfficeFilter) => void;
}) {
  // The value all is the same one that NO_OFFICE_FILTER uses, so choosing it clears the field. The
  // cast on occupancy holds because the options offer exactly the three values of the type; a new
  // option has to be added to the type as well.
  return (
    <>
      <TextInput
        aria-label="Office title"
        placeholder="Filter offices"
        value={filter.title}
        onChange={(title) => onChange({ ...filter, title })}
      />
      <Select
        aria-label="Branch"
        value={filter.branch}
        onChange={(branch) => onChange({ ...filter, branch })}
        options={[
          { value: "all", label: "All branches" },
          ...offices.map(({ id, office }) => ({ value: id, label: `Under ${officeTitle(office)}` })),
        ]}
      />
      <Select
        aria-label="Held or vacant"
        value={filter.occupancy}
        onChange={(occupancy) => onChange({ ...filter, occupancy: occupancy as OfficeFilter["occupancy"] })}
        options={[
          { value: "all", label: "All offices" },
          { value: "occupied", label: "Held" },
          { value: "vacant", label: "Vacant" },
        ]}
      />
    </>
  );
}
