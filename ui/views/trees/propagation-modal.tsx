/*
 * Shows a dialog that copies ticked fields of one entry into others of the same type. Coming from
 * a parent, it starts with the changed fields ticked and lets the user pick targets in a tree;
 * going into a child, the target is fixed and only the child's empty fields start ticked. Both
 * sets of ticks live in the modal, and the rows and the tree hand back a whole new set on each
 * click. Saving works out one change per target and sends them to the store in a single call.
 * Previews have spoilers stripped, but the copied values do not.
 */
import { useState } from "react";

import { withReason } from "../../../common/display-words.ts";
import type { LoadedEntry } from "../../store/loaded-entry.ts";
import { stripAudienceMarkup, stripSpoilerBlocks } from "../../store/rules/spoilers.ts";
import { useSpoilerThreshold } from "../../store/use-visible-entries.ts";
import type { ChildChange } from "../../store/world-state.ts";
import { useWorldStore } from "../../store/world-store.ts";
import { AppDialog } from "../../widgets/app-dialog.tsx";
import { Button } from "../../widgets/button.tsx";
import { humanizeLabel } from "../../widgets/labels.ts";
import { useLinkTargets } from "../../widgets/link-targets.ts";
import { SeverityNotice } from "../../widgets/severity-notice.tsx";
import { TickBox } from "../../widgets/tick.tsx";
import { toggled } from "../../widgets/toggled.ts";
import {
  BODY_KEY,
  inheritedBody,
  inheritedFields,
  shortened,
  shortenedChange,
  valueInWords,
  type FieldState,
  type PropagatedChange,
} from "./propagation.ts";

/**
 * One entry in the tree, without its children: those are asked for through `childrenOf` when a
 * branch is opened. `hasChildren` decides whether the button for opening it appears.
 */
export interface DescendantNode {
  id: string;
  name: string;
  hasChildren: boolean;
}

/**
 * The direction settles where values come from and who receives them: `nextValue` of each change
 * for targets yet to be chosen, or `parentValue` of each state for the one named child.
 */
export type Propagation =
  | {
      direction: "from-parent";
      changes: readonly PropagatedChange[];
      parentId: string;
      childrenOf: (id: string) => readonly DescendantNode[];
    }
  | { direction: "into-child"; childId: string; childName: string; states: readonly FieldState[] };

export interface PropagationModalProps {
  entryType: string;
  /** The entry whose fields are handed on. */
  source: LoadedEntry;
  propagation: Propagation;
  /** Called with whether anything was saved. */
  onClose: (isDone: boolean) => void;
}

/** Copies chosen fields of an entry into entries below it, in one save. */
export function PropagationModal(props: PropagationModalProps) {
  const { entryType, source, propagation, onClose } = props;
  const sourceName = source.entry.name;
  const threshold = useSpoilerThreshold();
  const entries = useLinkTargets();
  /** For showing only: what is copied is whole. */
  const seen = (value: unknown) =>
    valueInWords(
      stripAudienceMarkup(value, (text) => stripSpoilerBlocks(text, threshold)),
      (id) => entries.get(id)?.name ?? humanizeLabel(id),
    );
  // Worked out once, when the dialog mounts. If `propagation` changes while it is open, the ticks
  // stay as they are, and `save` ignores a ticked key that no longer has a value to copy.
  const [fields, setFields] = useState<ReadonlySet<string>>(
    () =>
      new Set(
        propagation.direction === "from-parent"
          ? propagation.changes.map(({ key }) => key)
          : propagation.states.filter(({ childIsEmpty }) => childIsEmpty).map(({ key }) => key),
      ),
  );
  // From a parent nothing is ticked at first, so the save button stays disabled until a target is
  // chosen.
  const [targets, setTargets] = useState<ReadonlySet<string>>(
    () => new Set(propagation.direction === "into-child" ? [propagation.childId] : []),
  );
  const [isBusy, setBusy] = useState(false);
  const [problem, setProblem] = useState<string | null>(null);

  const save = async () => {
    // Takes the values as they came, not the stripped words of the previews; otherwise hidden
    // passages would be lost in the copy. A field that the parent no longer has keeps its key
    // here, with undefined as its value.
    const values = new Map<string, unknown>(
      propagation.direction === "from-parent"
        ? propagation.changes.map(({ key, nextValue }) => [key, nextValue])
        : propagation.states.map(({ key, parentValue }) => [key, parentValue]),
    );
    // The prose is no front matter field, so it is taken out here and travels as `body` below.
    const chosen = Object.fromEntries([...values].filter(([key]) => fields.has(key) && key !== BODY_KEY));
    // Read from the store at the click rather than at render, so that each child is merged as it
    // stands now.
    const { getEntryById, propagateToChildren } = useWorldStore.getState();
    const body = fields.has(BODY_KEY) ? values.get(BODY_KEY) : undefined;
    // Each target gets its own fields, since the spoiler marks to be written depend on what that
    // child already hides. A child that the store cannot find is treated as an empty entry.
    const rows = [...targets].map((childId): ChildChange => {
      const child = getEntryById(childId, entryType)?.entry ?? {};
      return {
        childType: entryType,
        childId,
        fields: inheritedFields(chosen, source.entry, child),
        ...(typeof body === "string" && { body: inheritedBody(body, source.entry, child) }),
      };
    });
    setBusy(true);
    // After success the dialog is left busy, because `onClose(true)` hands it back to the caller.
    // After a failure it stays open with its ticks and becomes clickable again, so the user can
    // retry.
    try {
      await propagateToChildren(sourceName, rows);
      onClose(true);
    } catch (error) {
      setProblem(withReason("Nothing was saved:", error));
      setBusy(false);
    }
  };

  return (
    <AppDialog
      title={
        propagation.direction === "from-parent"
          ? `Pass on changes of ${sourceName}`
          : `Take over from ${sourceName}`
      }
      wide
      onClose={() => onClose(false)}
      actions={
        <>
          <Button look="quiet" onClick={() => onClose(false)}>
            Not now
          </Button>
          <Button
            look="primary"
            disabled={fields.size === 0 || targets.size === 0}
            busy={isBusy}
            busyLabel="Saving…"
            onClick={() => void save()}
            data-testid="propagation-save"
          >
            Copy fields
          </Button>
        </>
      }
    >
      {propagation.direction === "into-child" ? (
        <>
          <p className="hvk-text">
            Empty fields on {propagation.childName} are pre-selected for inheritance. Populated fields are
            not; tick to overwrite existing values.
          </p>
          {propagation.states.map(({ key, parentValue, childValue }) => (
            <FieldRow
              key={key}
              name={key}
              ticked={fields}
              onTick={setFields}
              preview={`parent: ${shortened(seen(parentValue))} · child: ${shortened(seen(childValue))}`}
              full={`Parent: ${seen(parentValue)}\nChild: ${seen(childValue)}`}
            />
          ))}
        </>
      ) : (
        <>
          <h3 className="hvk-eyebrow">Changed fields</h3>
          {propagation.changes.map(({ key, prevValue, nextValue }) => (
            <FieldRow
              key={key}
              name={key}
              ticked={fields}
              onTick={setFields}
              preview={shortenedChange(seen(prevValue), seen(nextValue))}
              full={`Was: ${seen(prevValue)}\nNow: ${seen(nextValue)}`}
            />
          ))}
          <h3 className="hvk-eyebrow">Cascade to</h3>
          <Descendants
            nodes={propagation.childrenOf(propagation.parentId)}
            childrenOf={propagation.childrenOf}
            above={[propagation.parentId]}
            ticked={targets}
            onTick={setTargets}
          />
        </>
      )}
      {problem && <SeverityNotice severity="danger">{problem}</SeverityNotice>}
    </AppDialog>
  );
}

type Ticked = ReadonlySet<string>;

/**
 * `preview` is the shortened line in the row, and `full` appears as its tooltip.
 */
function FieldRow(props: {
  name: string;
  ticked: Ticked;
  onTick: (ticked: Ticked) => void;
  preview: string;
  full: string;
}) {
  const { name, ticked, onTick, preview, full } = props;
  return (
    <div className="propagation-row" title={full}>
      <TickBox checked={ticked.has(name)} onChange={() => onTick(toggled(ticked, name))}>
        {name === BODY_KEY ? "Body" : humanizeLabel(name)}
      </TickBox>
      <span className="hvk-note hvk-clip">{preview}</span>
    </div>
  );
}

/**
 * Draws one level of the tree and itself again for each opened branch. The ticks are shared by all
 * levels, while each level remembers its own open branches. `above` grows by one id per level, so
 * if A lies under B and B under A, the list below B leaves A out and the recursion ends.
 */
function Descendants(props: {
  nodes: readonly DescendantNode[];
  childrenOf: (id: string) => readonly DescendantNode[];
  /** Entries can be their own ancestors by mistake. */
  above: readonly string[];
  ticked: Ticked;
  onTick: (ticked: Ticked) => void;
}) {
  const { nodes, childrenOf, above, ticked, onTick } = props;
  const [opened, setOpened] = useState<Ticked>(new Set());
  const open = (id: string) => {
    // Opening a branch adds its direct children to the ticks, but not those further down. Closing
    // it unticks nothing, so entries out of view are still saved to, and opening it again ticks
    // all its children anew.
    if (!opened.has(id)) onTick(new Set([...ticked, ...childrenOf(id).map((child) => child.id)]));
    setOpened(toggled(opened, id));
  };
  return (
    <ul className="propagation-list">
      {nodes
        .filter(({ id }) => !above.includes(id))
        .map(({ id, name, hasChildren }) => (
          <li key={id}>
            <div className="propagation-row">
              <TickBox checked={ticked.has(id)} onChange={() => onTick(toggled(ticked, id))}>
                {name}
              </TickBox>
              {hasChildren && (
                <Button look="link" size="small" aria-expanded={opened.has(id)} onClick={() => open(id)}>
                  {opened.has(id) ? "↓ hide grandchildren" : "↳ Cascade to grandchildren"}
                </Button>
              )}
            </div>
            {opened.has(id) && (
              <Descendants
                {...{ childrenOf, ticked, onTick }}
                nodes={childrenOf(id)}
                above={[...above, id]}
              />
            )}
          </li>
        ))}
    </ul>
  );
}
