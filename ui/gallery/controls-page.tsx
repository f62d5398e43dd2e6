/*
 * Draws a sheet of the app's widgets with made-up content, so that their looks and states can be
 * seen side by side. `ControlsPage` places the groups, and the groups wrap most of their samples
 * in a titled `Specimen`. A group that has something to try keeps its own React state, which goes
 * no further than the widgets it draws. The other samples get fixed values and handlers that do
 * nothing, so they keep the state they are meant to show.
 */
import { useState, type ReactNode } from "react";
import { Avatar } from "../widgets/avatar.tsx";
import { Button } from "../widgets/button.tsx";
import { Chip } from "../widgets/chip.tsx";
import { ChipListField } from "../widgets/chip-list-field.tsx";
import { EmptyState } from "../widgets/empty-state.tsx";
import { EntryCard } from "../widgets/entry-card.tsx";
import { ENTRY_TYPE_COLORS } from "../widgets/entry-types.ts";
import { EntryTypeChip } from "../widgets/entry-type-chip.tsx";
import { Facts } from "../widgets/facts.tsx";
import { FieldFrameProvider } from "../widgets/field-frame.ts";
import { FilterButton } from "../widgets/filter-button.tsx";
import { IconButton } from "../widgets/icon-button.tsx";
import { humanizeLabel } from "../widgets/labels.ts";
import { LinkButton } from "../widgets/link-button.tsx";
import { LockIcon } from "../widgets/lock-icon.tsx";
import { ProgressBar } from "../widgets/progress-bar.tsx";
import { StoppableProgress } from "../widgets/stoppable-progress.tsx";
import { RadioList } from "../widgets/radio-list.tsx";
import { Range } from "../widgets/range.tsx";
import { ReportProblem } from "../widgets/report-problem.tsx";
import { RetryButton } from "../widgets/retry-button.tsx";
import { CollapsibleSection } from "../widgets/section.tsx";
import { Segments } from "../widgets/segments.tsx";
import { SelectField } from "../widgets/select-field.tsx";
import { SeverityNotice } from "../widgets/severity-notice.tsx";
import { SettingRow } from "../widgets/setting-row.tsx";
import { Skeleton } from "../widgets/skeleton.tsx";
import { Spinner } from "../widgets/spinner.tsx";
import { Table } from "../widgets/table.tsx";
import { Tabs } from "../widgets/tabs.tsx";
import { Tag } from "../widgets/tag.tsx";
import { TextAreaField } from "../widgets/text-area-field.tsx";
import { TextField } from "../widgets/text-field.tsx";
import { ThemeTile } from "../widgets/theme-tile.tsx";
import { moveBetweenRadios } from "../widgets/radio-keys.ts";
import { Switch, TickBox } from "../widgets/tick.tsx";

/**
 * For samples that take a handler but have nothing to change. The "File name" field, for one, gets
 * the same literal value on each render, whatever is typed into it.
 */
const nothing = () => undefined;
/**
 * Names of CSS custom properties without their two dashes: `Words` turns "bg-page" into
 * `var(--bg-page)`. Each name is also the React key and the tooltip, so it may stand here only
 * once. A name that the theme does not define leaves its swatch transparent, with no error.
 */
const swatches = [
  "bg-sunken",
  "bg-page",
  "bg-surface",
  "bg-raised",
  "fg-1",
  "fg-2",
  "fg-3",
  "accent",
  "danger",
  "warning",
  "success",
  "info",
];

/**
 * The children follow the heading without a wrapper of their own, so a group that needs a row or a
 * grid brings its own element for it.
 */
function Specimen({ title, children }: { title: string; children: ReactNode }) {
  return (
    <section>
      <h2 className="hvk-eyebrow">{title}</h2>
      {children}
    </section>
  );
}

/**
 * The groups take no props and share no state, so one can move to another block without a change
 * to the rest. A new group has to be placed here to be seen. Several groups return a fragment, and
 * their specimens then become direct children of the block's `div`.
 */
export function ControlsPage() {
  return (
    <main className="gallery-sheet">
      <div>
        <Words />
        <Cards />
      </div>
      <div>
        <Buttons />
        <Choices />
        <Labels />
        <Lists />
      </div>
      <div>
        <Fields />
      </div>
      <div>
        <Messages />
        <Waiting />
      </div>
    </main>
  );
}

/**
 * The type chips follow the keys of `ENTRY_TYPE_COLORS`, so a type added there appears here by
 * itself. "tide" is appended by hand; if that table ever got a "tide" of its own, two chips would
 * have the same React key.
 */
function Words() {
  return (
    <>
      <Specimen title="Text">
        <p className="hvk-title hvk-title--large">The Long Ebb</p>
        <p className="hvk-title">Title, 32</p>
        <p className="hvk-heading">Heading, 22</p>
        <p className="hvk-subtitle">Subtitle in italics, 17</p>
        <p className="hvk-text">
          Body 14, <a href="#controls">with a link</a>. UI 13. <span className="hvk-note">Note 12.</span>{" "}
          <code className="hvk-code">places/merrowhythe</code>
        </p>
      </Specimen>
      <Specimen title="Surfaces, text, status">
        <div className="gallery-swatches">
          {swatches.map((name) => (
            <span key={name} style={{ background: `var(--${name})` }} title={name} />
          ))}
        </div>
      </Specimen>
      <Specimen title="Entry types">
        <div className="hvk-actions" style={{ gap: 4 }}>
          {[...Object.keys(ENTRY_TYPE_COLORS), "tide"].map((type) => (
            <EntryTypeChip key={type} type={type} label={humanizeLabel(type)} />
          ))}
        </div>
      </Specimen>
    </>
  );
}

/**
 * Each card shows one case: a plain one, one with a tick and a name long enough to test the
 * layout, and one whose picture is a file name that is not meant to load. The links lead to
 * `#controls`, which changes only the hash and so does not load another page.
 */
function Cards() {
  // Starts as true so that the second card is drawn as chosen from the beginning. The setter is
  // handed over as it is, so the card has to call it with the new boolean and not with an event.
  const [checked, setChecked] = useState(true);
  return (
    <Specimen title="Card, chosen card, broken picture">
      <EntryCard
        type="character"
        typeLabel="Character"
        name="Hesper Sallow"
        href="#controls"
        excerpt="Keeper of the Ninth Bell, who was eleven the morning the sea went out and has not slept past four since."
      />
      <EntryCard
        type="character"
        typeLabel="Character"
        name="Odile Reeve-of-the-Marsh, called the Patient, third of that name"
        excerpt="Governs by not answering letters."
        href="#controls"
        selection={{ checked, onChange: setChecked }}
      />
      <EntryCard
        type="event"
        typeLabel="Event"
        name="The Long Ebb"
        note="1047–1050"
        picture="missing.webp"
        excerpt="For three years no tide came in."
        href="#controls"
      />
    </Specimen>
  );
}

/**
 * There is no state here: pressed, busy and disabled come from fixed props, so the "Link" button
 * stays pressed when it is clicked. Only the retry button gets something to wait for, a promise
 * that resolves after 1500 ms and never rejects, which leaves time to see how it looks meanwhile.
 */
function Buttons() {
  return (
    <Specimen title="Buttons">
      <div className="hvk-actions">
        <Button look="primary">Save</Button>
        <Button>Duplicate</Button>
        <Button look="quiet">Cancel</Button>
      </div>
      <div className="hvk-actions">
        <Button look="danger-primary">Delete permanently</Button>
        <Button look="danger">Move to Bin</Button>
      </div>
      <div className="hvk-actions">
        <Button look="primary" busy busyLabel="Saving…">
          Save
        </Button>
        <Button disabled>Disabled</Button>
        <IconButton icon="link" label="Link" pressed />
        <IconButton icon="ellipsis" label="More" />
        <IconButton icon="trash-2" label="Bin" small />
      </div>
      <div className="hvk-actions">
        <Button size="small">Small</Button>
        <Button size="large" icon="plus">
          Large
        </Button>
        <Button look="link">As a link</Button>
        <LinkButton href="#controls" icon="arrow-up-right" size="small">
          Leads on
        </LinkButton>
      </div>
      <div className="hvk-actions">
        <RetryButton onRetry={() => new Promise((done) => setTimeout(done, 1500))} />
        <Avatar name="Nell Ashdown" />
        <span>
          Locked <LockIcon />
        </span>
      </div>
    </Specimen>
  );
}

function Choices() {
  // The type argument is needed: without it the state would be any string, and the two values of
  // the options would no longer be checked against it.
  const [view, setView] = useState<"focused" | "all">("focused");
  // One value drives both tick boxes, the second one inverted. Ticking "Not ticked" calls its
  // handler with true, which sets this to false: the first box loses its tick and the second one
  // gets it.
  const [ticked, setTicked] = useState(true);
  // Belongs to the first switch alone. The disabled one beside it is always given false.
  const [on, setOn] = useState(true);
  // Lies on a step of the range, six steps of 0.1 above its minimum of 1. Keep a new start value
  // between 1 and 3 and on such a step.
  const [height, setHeight] = useState(1.6);
  // Of the two options only "here" has a note, so the list shows a row with one and a row without.
  const [keep, setKeep] = useState<"here" | "there">("here");
  return (
    <Specimen title="Choices">
      <div>
        <Segments
          label="What to show"
          value={view}
          onChange={setView}
          options={[
            { value: "focused", label: "Focused" },
            { value: "all", label: "Show all" },
          ]}
        />
      </div>
      <div className="gallery-two">
        <TickBox checked={ticked} onChange={setTicked}>
          Ticked
        </TickBox>
        <TickBox checked={!ticked} onChange={(next) => setTicked(!next)}>
          Not ticked
        </TickBox>
        <Switch checked={on} onChange={setOn}>
          On
        </Switch>
        <Switch checked={false} onChange={nothing} disabled>
          Disabled
        </Switch>
      </div>
      <RadioList
        label="Where to keep it"
        value={keep}
        onChange={setKeep}
        options={[
          { value: "here", label: "In this world", note: "Travels with the folder." },
          { value: "there", label: "On this computer" },
        ]}
      />
      <Range label="Line height" min={1} max={3} step={0.1} value={height} onChange={setHeight} />
    </Specimen>
  );
}

function Labels() {
  // Drives the "Place" filter only, and each click turns it round. The count of 64 is a literal
  // and does not follow it. "Quest" stays inactive and has neither a count nor a handler.
  const [active, setActive] = useState(true);
  // "history" belongs to the type because the list of tabs contains it, even though that tab is
  // disabled.
  const [tab, setTab] = useState<"sheet" | "spells" | "history">("sheet");
  return (
    <>
      <Specimen title="Chips, filters, tags">
        <div className="hvk-actions" style={{ gap: 6 }}>
          <Chip tone="info">Draft</Chip>
          <Chip tone="ok">Open</Chip>
          <Chip tone="warn">Custom</Chip>
          <Chip tone="danger">Missing</Chip>
          <Chip>Neutral</Chip>
        </div>
        <div className="hvk-actions" style={{ gap: 6 }}>
          <FilterButton active={active} entryType="place" count={64} onClick={() => setActive(!active)}>
            Place
          </FilterButton>
          <FilterButton active={false} entryType="quest">
            Quest
          </FilterButton>
          <Tag onRemove={nothing}>bells</Tag>
        </div>
      </Specimen>
      <Specimen title="Tabs">
        <Tabs
          label="Sheet"
          value={tab}
          onChange={setTab}
          tabs={[
            { value: "sheet", label: "Sheet" },
            { value: "spells", label: "Spells" },
            { value: "history", label: "History", disabled: true },
          ]}
        />
      </Specimen>
    </>
  );
}

/**
 * The values are finished text, not numbers: "−3.5" has a true minus sign, which `Number` would
 * not parse. `Lists` uses the names as row keys, so they must differ, and it selects "bells_rung"
 * by name. Rename that row in both places, or no row is selected.
 */
const variables = [
  { name: "tide_level", scope: "World", value: "−3.5" },
  { name: "bells_rung", scope: "Quest", value: "9" },
  { name: "owes_a_hull", scope: "Character", value: "yes" },
];

/**
 * The element around the tiles is the radio group itself. Key presses bubble up from the tiles to
 * its one `moveBetweenRadios` handler, so the tiles need none from here. With a `tabIndex` of -1
 * the group can take focus from code but is no stop for the Tab key.
 */
function Lists() {
  // Only marks the chosen tile; the page keeps its own theme. Both tiles compare with this one
  // value, so choosing one releases the other. It is a plain string, so the compiler does not
  // notice a misspelt name, and the tile would just never look chosen.
  const [theme, setTheme] = useState("hearth");
  return (
    <>
      <Specimen title="Table">
        <Table
          label="Variables"
          rows={variables}
          rowKey={(row) => row.name}
          selectedKey="bells_rung"
          columns={[
            { key: "name", head: "Name", cell: (row) => row.name },
            { key: "scope", head: "Scope", cell: (row) => row.scope },
            { key: "value", head: "Value", number: true, cell: (row) => row.value },
          ]}
        />
      </Specimen>
      <Specimen title="Theme tiles">
        <div
          className="hvk-tiles"
          role="radiogroup"
          aria-label="Theme"
          tabIndex={-1}
          onKeyDown={moveBetweenRadios}
        >
          <ThemeTile
            name="Hearth"
            base={{ slug: "hearth", mode: "dark" }}
            chosen={theme === "hearth"}
            onChoose={() => setTheme("hearth")}
          />
          <ThemeTile
            name="Low tide"
            base={{ slug: "deepwell", mode: "dark" }}
            colours={{ "--bg-page": "#0f1f20", "--bg-surface": "#16302f" }}
            chosen={theme === "tide"}
            onChoose={() => setTheme("tide")}
          />
        </div>
      </Specimen>
    </>
  );
}

/**
 * Name, aliases, spoiler level and notes can be edited; the other fields hold literals. Hint,
 * error, warning and help stand on different fields, so that each can be judged alone.
 */
function Fields() {
  // Empty at first, because a placeholder shows only while a field has no text.
  const [name, setName] = useState("");
  // Starts with a name outside plain ASCII, which also shows whether the font has these letters.
  const [aliases, setAliases] = useState(["Þornæy"]);
  // Undefined is part of the type so that the field can also be without a choice. The start value
  // has to be one of the options listed below.
  const [level, setLevel] = useState<string | undefined>("public");
  const [notes, setNotes] = useState("She pulls; it pulls back.");
  // Stands for every field inside the provider, since `isFieldHidden` and `toggleFieldHidden`
  // ignore which field is asking. That works while "Notes" is the only one in there; a second
  // field would be hidden and shown together with it.
  const [hidden, setHidden] = useState(true);
  return (
    <Specimen title="Fields">
      <div style={{ display: "grid", gap: 12 }}>
        <TextField
          label="Name"
          value={name}
          onChange={setName}
          placeholder="e.g. Merrowhythe"
          hint="Links follow when you change it."
        />
        <ChipListField label="Aliases" optional values={aliases} onChange={setAliases} />
        <div className="gallery-two">
          <SelectField
            label="Spoiler level"
            value={level}
            onChange={setLevel}
            options={["public", "teased", "revealed", "hidden"]}
          />
          <TextField label="Locked" value="612" onChange={nothing} readOnly />
        </div>
        <TextField
          label="File name"
          value="the long ebb"
          onChange={nothing}
          error="Use letters, numbers and hyphens."
        />
        <TextField
          label="Founded"
          optional
          value="612"
          onChange={nothing}
          warning="Sundry Gate, its colony, was founded in 598."
          help={{ guide: "calendars", tooltip: "How dates work" }}
        />
        <FieldFrameProvider
          value={{ isFieldHidden: () => hidden, toggleFieldHidden: () => setHidden(!hidden) }}
        >
          <TextAreaField label="Notes" fieldKey="notes" value={notes} onChange={setNotes} rows={2} />
        </FieldFrameProvider>
        <TextField label="Disabled" value="612" onChange={nothing} disabled />
      </div>
      <SettingRow title="Reduce motion" note="Nothing slides, fades or turns.">
        <Switch checked aria-label="Reduce motion" onChange={nothing} />
      </SettingRow>
    </Specimen>
  );
}

/**
 * Everything here is fixed: "Try again" has no handler, and "New map" calls one that does nothing.
 * The collapsible section starts closed, so "Inside" is meant to be seen only after opening it.
 * Facts are pairs of a label and a text, and their order is kept by the array.
 */
function Messages() {
  return (
    <>
      <Specimen title="Notices">
        <SeverityNotice severity="warn">Founded after its own colony.</SeverityNotice>
        <SeverityNotice severity="danger" actions={<Button size="small">Try again</Button>}>
          The entry was not saved. Another program is using its file.
        </SeverityNotice>
        <SeverityNotice severity="ok">Saved.</SeverityNotice>
        <SeverityNotice severity="info" variant="plain">
          “Merrowhithe” in the Tide-book may mean this town.
        </SeverityNotice>
        <div>
          <SeverityNotice severity="warn" variant="badge">
            custom
          </SeverityNotice>
        </div>
      </Specimen>
      <Specimen title="Empty">
        <EmptyState
          icon="map"
          title="No maps yet"
          body="Draw one, or bring in a picture."
          action={{ label: "New map", onClick: nothing }}
        />
      </Specimen>
      <Specimen title="Facts">
        <Facts
          facts={[
            ["Region", "The flats"],
            ["People", "4,100"],
          ]}
        />
      </Specimen>
      <CollapsibleSection title="Identity" description="Names and how they are written." defaultOpen={false}>
        <p>Inside</p>
      </CollapsibleSection>
      <ReportProblem where="Gallery" message="Nothing is wrong." />
    </>
  );
}

/**
 * No timer moves these samples: the bars are given 0.62 and 0.4 on each render, so they can be
 * looked at for as long as needed. Stopping does nothing either, and the copying stays at 0.4.
 */
function Waiting() {
  return (
    <Specimen title="Progress">
      <ProgressBar value={0.62} label="Download progress" />
      <StoppableProgress
        doing="Copying the files to the backup folder…"
        label="Migration"
        done={0.4}
        isPastStopping={false}
        onStop={() => undefined}
      />
      <Spinner>Reading your world…</Spinner>
      <Skeleton />
    </Specimen>
  );
}
