/*
 * Draws one held class of a character as a list item, with a line for name, level and menu, and
 * below it the features by level. The data comes in already evaluated and nothing is changed here:
 * requests for a level, a replacement, a removal or a choice go up through onAsk as the
 * description of a dialog, and the choice of shown levels goes up through onDisplay. The class
 * context tells whether the class is known and supplies the pick lists for the summaries. Feature
 * can be used apart from HeldClass, since it gets the context itself.
 */
import { CLASSES_DISPLAYS } from "../../../common/schemas.ts";
import { LinkToEntry } from "../../editing/read-view/field-value.tsx";
import { EntryBody, TextAsWritten } from "../../entries/entry-body.tsx";
import type { ClassStatDef } from "../../store/rules/classes/class-data.ts";
import { DISPLAY_LABELS } from "../../store/rules/classes/class-displays.ts";
import {
  grantedValues,
  type EvaluatedAssignment,
  type EvaluatedFeature,
} from "../../store/rules/classes/class-evaluation.ts";
import { Button } from "../../widgets/button.tsx";
import { Chip } from "../../widgets/chip.tsx";
import { IconButton } from "../../widgets/icon-button.tsx";
import { Menu } from "../../widgets/menu.tsx";
import { Tag } from "../../widgets/tag.tsx";
import { ClassEntryChip } from "./class-chips.tsx";
import { featureSummary } from "./class-edits.ts";
import type { ClassDialog } from "./class-panel.tsx";
import { levelsShown } from "./class-sheet.ts";
import { useClassContext } from "./use-class-context.ts";

export interface HeldClassProps {
  held: EvaluatedAssignment;
  stats: readonly ClassStatDef[];
  /** Which levels are listed. */
  display: string;
  onDisplay: (display: string) => void;
  onAsk: (dialog: ClassDialog) => void;
}

/** One class of a character: its level, and what the levels gave. */
export function HeldClass({ held, stats, display, onDisplay, onAsk }: HeldClassProps) {
  // When levels is empty, Level up is offered without an upper end. Otherwise the button goes away
  // at the last row: with 20 rows, level 19 still has it and level 20 does not.
  const { assignment, classId, className, level, levels } = held;
  const context = useClassContext();
  // Without a second argument the dialog gets the present level, as for the lines of the menu.
  // Level up passes level + 1, so a class at level 4 asks for 5.
  const ask = (kind: "level" | "replace" | "remove", wanted = level) =>
    onAsk({ kind, assignmentId: assignment.id, level: wanted });
  // An assignment can point to a class that the context does not hold. It stays listed with a
  // warning chip and keeps its whole menu, but Level up is withheld.
  const isMissing = !context.classes.has(classId);
  // Levels count from 1 and the array from 0, so level 3 reads index 2. A level past the last row
  // finds nothing there, and the line then shows the number without a title.
  const title = levels[level - 1]?.title;
  return (
    <li aria-label={className}>
      <div className="editors-line">
        <span className="class-held__name">
          <LinkToEntry id={classId} types={["class"]} />
        </span>
        <span>{`Level ${level}${title ? `, ${title}` : ""}`}</span>
        {isMissing && <Chip tone="warn">missing</Chip>}
        {assignment.counts_toward_total === false && <span className="hvk-note">not in the total</span>}
        <span className="editors-line__end">
          {!isMissing && (levels.length === 0 || level < levels.length) && (
            <Button size="small" onClick={() => ask("level", level + 1)}>
              Level up…
            </Button>
          )}
          <Menu
            align="end"
            trigger={<IconButton small icon="ellipsis" label={`More for ${className}`} />}
            lines={[
              { label: "Set the level…", icon: "arrow-down-up", onSelect: () => ask("level") },
              { label: "Replace with another class…", icon: "replace", onSelect: () => ask("replace") },
              { kind: "heading", label: "Show" },
              ...CLASSES_DISPLAYS.map((one) => ({
                label: DISPLAY_LABELS[one],
                checked: one === display,
                onSelect: () => onDisplay(one),
              })),
              { kind: "rule" },
              { label: "Remove class…", icon: "trash-2", danger: true, onSelect: () => ask("remove") },
            ]}
          />
        </span>
      </div>
      {levelsShown(held, display)
        .filter(({ features }) => features.length > 0)
        .map(({ number, applies, features }) => (
          <div key={number} className="class-held__level" data-ahead={!applies || undefined}>
            <span className="hvk-note">Level {number}</span>
            <div className="editors-stack class-features">
              {features.map((item, position) => (
                <Feature
                  key={position}
                  item={item}
                  summary={featureSummary(item.feature, context.enumLists, stats)}
                  onChoose={
                    applies
                      ? () =>
                          onAsk({ kind: "choice", assignmentId: assignment.id, featureId: item.feature.id })
                      : undefined
                  }
                />
              ))}
            </div>
          </div>
        ))}
    </li>
  );
}

/**
 * HeldClass passes onChoose just for levels that apply, so a level still ahead shows neither the
 * pencil nor the note about an open choice.
 */
export function Feature(props: {
  item: EvaluatedFeature;
  summary: string;
  onChoose?: (() => void) | undefined;
}) {
  const { item, summary, onChoose } = props;
  // The answer and item.outstanding are looked at separately below. An item that has an answer and
  // is still outstanding shows both the pencil and the note.
  const { feature, answer } = item;
  const context = useClassContext();
  // A text feature returns early, with its summary as a heading and no chips. A description of
  // nothing but spaces is left out.
  if (feature.type === "text") {
    return (
      <div>
        <b>
          <TextAsWritten text={summary} />
        </b>
        {feature.description.trim() !== "" && <EntryBody text={feature.description} />}
      </div>
    );
  }
  // Granted entries are written in the feature itself, while for the other types the links are
  // those of the answer. Without an answer the list is empty, so the map below needs no check.
  const links = feature.type === "grant_entries" ? feature.entries : (answer?.entries ?? []);
  return (
    <div className="editors-chips">
      <span>
        <TextAsWritten text={summary} />
      </span>
      {links.map((link) => (
        <ClassEntryChip key={link} link={link} />
      ))}
      {grantedValues(item, context).map(({ value }) => (
        <Tag key={value}>{value}</Tag>
      ))}
      {answer && onChoose && (
        <IconButton small icon="pencil" label={`Change: ${summary}`} onClick={onChoose} />
      )}
      {item.outstanding && onChoose && <span className="hvk-note">not chosen yet</span>}
    </div>
  );
}
