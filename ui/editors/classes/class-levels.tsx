/*
 * Draws the level ladder of the class being edited from the raw "class_levels" value of the draft,
 * without keeping a copy of the rows. An edit inside a feature becomes a new feature list, then a
 * new level, then a new array of rows, and reaches the draft through one setter. What can't be
 * read as a list, a level or a feature is shown as a kept value until the user clears it. The open
 * feature is remembered by its id at the top of the ladder, so opening one closes whichever was
 * open before, even in another level.
 */
import { useMemo, useRef, useState, type ReactNode } from "react";

import { isMapping, itemsOf, listOrNone, recordsIn } from "../../../common/unknown-values.ts";
import { KeptValue, StoredText } from "../../editing/form/fields/kept-value.tsx";
import { isBlank } from "../../store/rules/stored-shapes.ts";
import { useEditController } from "../../editing/form/use-edit-controller.ts";
import { readFeature, readStat, type ClassStatDef } from "../../store/rules/classes/class-data.ts";
import { charactersHoldingClass } from "../../store/rules/classes/classes.ts";
import { useEntriesOfType } from "../../store/world-store.ts";
import { Button } from "../../widgets/button.tsx";
import { Icon } from "../../widgets/icon.tsx";
import { TextInput } from "../../widgets/text-input.tsx";
import { useDraftKey } from "../frame/editor-context.ts";
import { patchedRecord } from "../../store/rules/patched-record.ts";
import {
  confirmDeleteClassLevel,
  FEATURE_KINDS,
  featureSummary,
  idsInLevels,
  mintClassPartId,
  newClassFeature,
  type FeatureKind,
} from "./class-edits.ts";
import { KeptLine, OpenableLine, RowMenu } from "./class-lines.tsx";
import { FeatureFields } from "./feature-fields.tsx";
import { useClassContext } from "./use-class-context.ts";

/** The ladder of a class: its levels from the first, and what happens on each. */
export function ClassLevels() {
  const { id } = useEditController();
  const [stored, setStored] = useDraftKey("class_levels");
  const [storedStats] = useDraftKey("class_stats");
  // readStat answers with a list, empty for a record it can't read, so flatMap leaves just the
  // usable stats.
  const stats = useMemo(() => recordsIn(storedStats).flatMap(readStat), [storedStats]);
  const characters = useEntriesOfType("character");
  // An id and not a position, so a feature stays open when its row or its level is moved.
  const [openId, setOpenId] = useState<string | null>(null);
  // A blank value means no levels yet and goes on as an empty list. Anything else that is not an
  // array is shown whole, and the ladder waits until it is cleared. The test stands below the
  // hooks because React needs the same hooks to run on each render.
  if (!isBlank(stored) && !Array.isArray(stored)) {
    return <KeptValue label="Levels" value={stored} onClear={() => setStored(undefined)} />;
  }

  const rows = listOrNone(stored);
  // Gathered over the whole ladder and used for new levels and new features alike, so a fresh id
  // is minted with the ids of the other levels in view too.
  const idsInUse = idsInLevels(rows);
  // The question is put with the number the user sees, which is the position plus one, and with
  // how many characters hold the class. A refusal leaves the draft as it was.
  const remove = async (position: number) => {
    const followers = charactersHoldingClass(characters, id).length;
    if (await confirmDeleteClassLevel(rows[position], position + 1, rows.length, followers)) {
      // toSpliced copies, so the array held by the draft is not changed in place. Later levels
      // move down a number: with three levels, deleting position 1 makes the third level the
      // second.
      setStored(rows.toSpliced(position, 1));
    }
  };
  return (
    <>
      {rows.length === 0 && (
        <p className="hvk-note">No levels yet. Begin with what a character has at the first.</p>
      )}
      <ol className="editors-lines" aria-label="Levels">
        {rows.map((row, position) => {
          const number = position + 1;
          // Swaps one row in a copy of the array; the other rows are passed on as the same
          // objects.
          const change = (level: Record<string, unknown>) => setStored(rows.with(position, level));
          // A blank row gets past this test and is drawn as a level with nothing in it; its first
          // edit writes a mapping in its place. Clearing an unreadable row likewise leaves an
          // empty mapping there instead of taking the row out.
          if (!isBlank(row) && !isMapping(row)) {
            // Levels are numbered by their places, so this one keeps its own.
            return (
              <KeptLine key={position} label={`Level ${number}`} value={row} onClear={() => change({})} />
            );
          }
          // The menu is given its own remove, so deleting a level goes through the question above;
          // RowMenu would otherwise drop the row at once.
          return (
            <Level
              key={position}
              {...{ row, number, stats, idsInUse, openId }}
              onOpen={setOpenId}
              onChange={change}
              menu={
                <RowMenu
                  name={`level ${number}`}
                  {...{ rows, position }}
                  onChange={setStored}
                  remove={{ label: "Delete level…", onSelect: () => void remove(position) }}
                />
              }
            />
          );
        })}
      </ol>
      <div>
        <Button
          icon="plus"
          onClick={() => setStored([...rows, { id: mintClassPartId("level", idsInUse), features: [] }])}
        >
          Add level {rows.length + 1}
        </Button>
      </div>
    </>
  );
}

interface LevelProps {
  /**
   * As stored: a mapping or blank, since the ladder shows anything else as a kept line.
   */
  row: unknown;
  /**
   * Counted from one and derived from the row's place.
   */
  number: number;
  stats: readonly ClassStatDef[];
  /**
   * The ids of the whole ladder, not of this level alone.
   */
  idsInUse: ReadonlySet<string>;
  /** The feature whose fields are shown. */
  openId: string | null;
  onOpen: (id: string | null) => void;
  /**
   * Takes the complete level that is to replace the old one, not a patch.
   */
  onChange: (level: Record<string, unknown>) => void;
  menu: ReactNode;
}

/**
 * Turns each change to a title or a feature into a whole new level for onChange. A change of
 * features spreads the old level first, so keys that have no field here survive it.
 */
function Level({ row, number, stats, idsInUse, openId, onOpen, onChange, menu }: LevelProps) {
  const { enumLists } = useClassContext();
  const [isPicking, setPicking] = useState(false);
  // Kept so that focus can go back to the button when the picker closes; the button pressed inside
  // the picker is removed with it, and the focus would be lost.
  const addButton = useRef<HTMLButtonElement>(null);
  const level = isMapping(row) ? row : {};
  const rows = itemsOf(level["features"]);
  // An emptied box gives an empty text, which is passed on as undefined. That is also what
  // clearing an unreadable title sends, so both ways end alike.
  const setTitle = (title: string | undefined) =>
    onChange(patchedRecord(level, { title: title || undefined }));
  const setFeatures = (features: unknown[]) => onChange({ ...level, features });
  const stopPicking = () => {
    setPicking(false);
    addButton.current?.focus();
  };
  // The new feature goes to the end of the list and is opened by the id it was just given. Its
  // line need not exist yet when onOpen is called: the id matches once the changed level is drawn.
  const add = (kind: FeatureKind) => {
    const feature = newClassFeature(kind, idsInUse, stats, [...enumLists.values()]);
    setFeatures([...rows, feature]);
    onOpen(feature.id);
    stopPicking();
  };
  return (
    <li className="class-level" aria-label={`Level ${number}`}>
      <span className="class-level__number" aria-hidden>
        {number}
      </span>
      <div>
        <div className="editors-line">
          <StoredText
            label={`Title of level ${number}`}
            value={level["title"]}
            onClear={() => setTitle(undefined)}
          >
            {(title) => (
              <TextInput
                aria-label={`Title of level ${number}`}
                placeholder="A title, if it has one"
                value={title}
                onChange={setTitle}
              />
            )}
          </StoredText>
          <Button
            ref={addButton}
            size="small"
            look="quiet"
            icon="plus"
            aria-label={`Add to level ${number}`}
            aria-expanded={isPicking}
            onClick={() => setPicking(!isPicking)}
          >
            Add
          </Button>
          {menu}
        </div>
        {isPicking && <FeatureKindPicker hasStats={stats.length > 0} onPick={add} onCancel={stopPicking} />}
        <ul className="editors-lines">
          {rows.map((stored, position) => {
            const [feature] = isMapping(stored) ? readFeature(stored) : [];
            // A mapping may still fail to read as a feature, and is then a kept line as well. The
            // second half of the test narrows the type of stored for the code below.
            if (!feature || !isMapping(stored)) {
              // Unlike a level, a feature has no number to keep, so clearing it takes the row out.
              const clear = () => setFeatures(rows.toSpliced(position, 1));
              return <KeptLine key={position} label="Feature" value={stored} onClear={clear} />;
            }
            // Also names the row's menu, so the fallback keeps that label from ending in nothing.
            const summary = featureSummary(feature, enumLists, stats) || "Unnamed feature";
            // The key joins place and id. Stored data may hold the same id twice, and the place
            // alone could hand one row's inner state to another after a move.
            return (
              <OpenableLine
                key={`${position} ${feature.id}`}
                isOpen={openId === feature.id}
                onToggle={() => onOpen(openId === feature.id ? null : feature.id)}
                summary={
                  <>
                    <FeatureGlyph kind={feature.type} />
                    <b className="hvk-clip">{summary}</b>
                  </>
                }
                end={<RowMenu name={summary} {...{ rows, position }} onChange={setFeatures} />}
              >
                <FeatureFields
                  {...{ feature, stored, stats }}
                  onPatch={(patch) => setFeatures(rows.with(position, patchedRecord(stored, patch)))}
                />
              </OpenableLine>
            );
          })}
        </ul>
      </div>
    </li>
  );
}

/**
 * Kinds whose name begins with "choose" are marked for styling. For the others undefined leaves
 * the attribute out, where false would be written as the text "false".
 */
function FeatureGlyph({ kind }: { kind: FeatureKind }) {
  return (
    <span className="class-glyph" data-choice={kind.startsWith("choose") || undefined}>
      <Icon name={FEATURE_KINDS[kind].icon} />
    </span>
  );
}

/**
 * Offers a button for each entry of FEATURE_KINDS, so a kind added to that table turns up here by
 * itself. It reports the pick and leaves closing to the level that opened it.
 */
function FeatureKindPicker(props: {
  hasStats: boolean;
  onPick: (kind: FeatureKind) => void;
  onCancel: () => void;
}) {
  return (
    <div role="group" aria-label="What happens at this level?">
      <div className="editors-line">
        <h3 className="hvk-eyebrow">What happens at this level?</h3>
        <Button size="small" look="quiet" className="hvk-end" onClick={props.onCancel}>
          Cancel
        </Button>
      </div>
      <div className="class-kinds">
        {(Object.keys(FEATURE_KINDS) as FeatureKind[]).map((kind) => {
          // This kind needs a stat to point at. While it is barred the button is disabled, so a
          // click doesn't reach onPick.
          const isBarred = kind === "affect_stat" && !props.hasStats;
          return (
            <button
              key={kind}
              type="button"
              className="class-kind"
              disabled={isBarred}
              title={
                isBarred ? "Add a stat to the class first. Affect a stat needs one to target." : undefined
              }
              onClick={() => props.onPick(kind)}
            >
              <FeatureGlyph kind={kind} />
              <b>{FEATURE_KINDS[kind].label}</b>
              <span className="hvk-note">
                {isBarred ? "The class defines no stats yet." : FEATURE_KINDS[kind].hint}
              </span>
            </button>
          );
        })}
      </div>
    </div>
  );
}
