/*
 * Lists the variables of the open world and lets one at a time be added, edited or moved to the
 * Bin. The list is drawn once the store has been read; until then a skeleton or an error with a
 * retry takes its place. Which editor is open is held by the list, starting from the address, and
 * switching to another asks first about leaving the current one. Removal goes past the editor: it
 * checks that the variable is still as shown and then saves the deletion together with its Bin
 * record.
 */
import { useState } from "react";
import { useSearchParams } from "react-router";

import { dequal } from "dequal";
import type { ByteToken } from "../../../common/persistence.ts";
import { hasText } from "../../../common/unknown-values.ts";
import { linkedId } from "../../store/rules/stored-shapes.ts";
import { confirmLeave } from "../../services/close-guard.ts";
import { checkVariableTargetTypes } from "../../store/rules/graphs/expression-checks.ts";
import { letGoOfForm } from "../../store/kept-form.ts";
import { useSchemasStore } from "../../store/schemas-store.ts";
import { useVariablesStore } from "../../store/variables-store.ts";
import { changeOneThing } from "../../store/singleton-reads.ts";
import { useLoaded, useReadAnew } from "../../store/world-data.ts";
import type { CrossFamilySave } from "../../store/world-state.ts";
import { useWorldStore } from "../../store/world-store.ts";
import { Button } from "../../widgets/button.tsx";
import { useLinkTargets } from "../../widgets/link-targets.ts";
import { Page } from "../../widgets/page.tsx";
import { RetryButton } from "../../widgets/retry-button.tsx";
import { RouteHero } from "../../widgets/route-hero.tsx";
import { SeverityNotice } from "../../widgets/severity-notice.tsx";
import { Skeleton } from "../../widgets/skeleton.tsx";
import { ReadOnlyNotice } from "../read-only-notice.tsx";
import { removeOrExplain } from "../remove-or-explain.ts";
import { defaultText, NEW_VARIABLE, type VariableDraft } from "./variable-draft.ts";
import { addressOf, VariableEditor } from "./variable-editor.tsx";

/**
 * Rows come from the store, which knows no isNew, or from the opened draft, which has it; this
 * type fits both.
 */
type ShownVariable = Omit<VariableDraft, "isNew">;

/** The world's declarations of game state. */
export function Variables() {
  const world = useWorldStore((state) => state.path);
  const isRead = useReadAnew(useVariablesStore);
  const { status, error, token } = useVariablesStore();
  // The list looks up the variable named in the address just once, on mounting, so it must not
  // mount before the variables are there. The key makes another world start with a fresh list and
  // no editor left open from the last one.
  if (isRead && token !== null) return <VariableList key={world} />;
  return (
    <Page narrow className="variables-page">
      <RouteHero eyebrow="Settings" title="Variables" />
      {status === "error" ? (
        <SeverityNotice
          severity="danger"
          actions={<RetryButton onRetry={useVariablesStore.getState().refresh} />}
        >
          The variables could not be read. {error}
        </SeverityNotice>
      ) : (
        <Skeleton widths={[70, 70, 70]} />
      )}
    </Page>
  );
}

function VariableList() {
  const { variables, isReadOnly } = useVariablesStore();
  // Null when the address has no such parameter, which differs from the empty string below.
  const named = useSearchParams()[0].get("variable");
  const [opened, setOpened] = useState<VariableDraft | null>(() => {
    // An empty name is a variable that was never saved.
    if (named === "") return NEW_VARIABLE;
    // A name that matches nothing opens no editor.
    const variable = variables.find(({ name }) => name === named);
    return variable ? { ...variable, isNew: false } : null;
  });
  // With an editor open, the switch waits for confirmLeave and is dropped if that answers false.
  // With none open it happens at once.
  const open = async (draft: VariableDraft) => {
    if (opened === null || (await confirmLeave())) setOpened(draft);
  };
  const hasTypes = useLoaded(useSchemasStore) === "ready";
  const schemas = useSchemasStore((state) => state.schemas);
  // Waits for the entry types: checked against a list not yet loaded, every target type would look
  // lost.
  const problems = hasTypes ? checkVariableTargetTypes(variables, new Set(schemas.map(({ id }) => id))) : [];
  // Placed in the heading when there are variables and in the empty notice when there are none. It
  // steps back to a plain look while an editor is open, and is disabled while a new variable is
  // being written.
  const addButton = (
    <Button
      look={opened ? "plain" : "primary"}
      disabled={opened?.isNew || isReadOnly}
      onClick={() => void open(NEW_VARIABLE)}
      data-testid="variable-add"
    >
      + Add variable
    </Button>
  );
  const close = () => {
    // Lets go of the kept work under the address the editor used, as both derive it from the same
    // opened draft. Otherwise a cancelled edit could come back when the form is next opened.
    if (opened) void letGoOfForm(addressOf(opened));
    setOpened(null);
  };
  // One that was removed elsewhere keeps its row while somebody is writing in it.
  const isGone = opened?.isNew === false && !variables.some(({ name }) => name === opened.name);
  // Without the extra row the editor inside it would vanish along with its text. If "fears" is
  // open and leaves the store, it is put at the end of the list until the editor closes.
  const rows: readonly ShownVariable[] = isGone ? [...variables, opened] : variables;
  return (
    <Page narrow className="variables-page">
      <RouteHero
        eyebrow="Settings"
        title="Variables"
        subtitle="What quests, dialogues and simulations keep track of."
        actions={variables.length > 0 && addButton}
      />
      {opened?.isNew && <VariableEditor opened={opened} onClose={close} />}
      {isReadOnly && <ReadOnlyNotice what="variables" file="_world/variables.yaml" />}
      {variables.length === 0 && !opened && !isReadOnly && (
        <div className="variables-none">
          <p className="hvk-text">
            No variables declared yet. Variables are typed, scoped game-state declarations that quests,
            dialogues, and the simulation engine reference. Add your first variable to get started.
          </p>
          {addButton}
        </div>
      )}
      <ul className="variables-list">
        {rows.map((variable) => {
          // A new variable never counts as an open row, since its editor stands above the list.
          const isOpen = opened?.isNew === false && opened.name === variable.name;
          const problem = problems.find(({ variableName }) => variableName === variable.name);
          return (
            <li key={variable.name}>
              <VariableRow
                variable={variable}
                isOpen={isOpen}
                onEdit={() => void open({ ...variable, isNew: false })}
                onMoved={() => isOpen && close()}
              />
              {problem && <SeverityNotice severity="warn">{problem.message}</SeverityNotice>}
              {isOpen && <VariableEditor key={variable.name} opened={opened} onClose={close} />}
            </li>
          );
        })}
      </ul>
    </Page>
  );
}

/**
 * One line of the list, with its buttons. Edit is disabled while the row is open, but moving to
 * the Bin stays possible and then closes the editor.
 */
function VariableRow(props: {
  variable: ShownVariable;
  isOpen: boolean;
  onEdit: () => void;
  onMoved: () => void;
}) {
  const { variable, isOpen, onEdit, onMoved } = props;
  const { name, type, scope, target_type: target } = variable;
  const targets = useLinkTargets();
  // For a reference with a default this looks up the linked entry, limited to the target type if
  // there is one. When it finds none, the stored text is shown through defaultText.
  const named =
    type === "entry-reference" &&
    hasText(variable.default) &&
    targets.get(linkedId(variable.default), target ? [target] : undefined);
  const remove = async () => {
    // The editor is closed only after the move has succeeded, so a failed one costs no unsaved
    // text.
    if (await moveVariableToBin(name)) onMoved();
  };
  return (
    <div className="variables-item">
      <div>
        <p>
          <code className="hvk-code">{name}</code> · {type} · {scope}
        </p>
        <p className="hvk-note hvk-clip">
          {variable.default === undefined || variable.default === null ? "" : "default: "}
          {named ? named.name : defaultText(variable.default)}
        </p>
      </div>
      <Button
        size="small"
        disabled={isOpen}
        aria-label={isOpen ? undefined : `Edit ${name}`}
        onClick={onEdit}
        data-testid={`variable-edit-${name}`}
      >
        {isOpen ? "Editing…" : "Edit"}
      </Button>
      <Button
        size="small"
        look="danger"
        aria-label={`Move to Bin: ${name}`}
        title={`Move ${name} to the Bin`}
        onClick={() => void remove()}
      >
        Move to Bin
      </Button>
    </div>
  );
}

/** Without a question: the frame offers to undo whatever goes to the Bin. */
function moveVariableToBin(name: string): Promise<boolean> {
  // Holds the function and not its result, so later calls see the store as it is then.
  const store = useVariablesStore.getState;
  const find = () => store().variables.find((one) => one.name === name);
  // The variable as it stood when the button was pressed, kept for the comparison below.
  const shown = find();
  return removeOrExplain("moved to the Bin", () =>
    changeOneThing({
      family: "variables",
      held: store,
      // Compares by content, since a fresh read may build new objects. If the variable was edited
      // or removed meanwhile, find() gives something else and the two no longer match.
      isAsOpened: () => dequal(find(), shown),
      // The expected token comes from changeOneThing and is passed on to both parts of the
      // removal.
      save: (expected) => useWorldStore.getState().persistCrossFamily(removalOf(name, expected)),
    }),
  );
}

/**
 * Describes a removal as two changes in one save: the deletion from the variables and the entry
 * for the Bin. The second is marked as generated and points to the first by its index 0, so the
 * order of the two must not change. Both carry the same expected token.
 */
const removalOf = (name: string, expected: ByteToken): CrossFamilySave => ({
  intent: `Move the variable ${name} to the Bin`,
  subsystem: "ui:variables",
  authored: [
    {
      family: "singleton",
      action: { family: "variables", action: { kind: "delete", name } },
      expected,
      derivation: "authored",
    },
    {
      family: "list-item-lifecycle",
      action: "trash",
      list: "variables",
      id: name,
      expected,
      derivation: "generated",
      causedByIndex: 0,
    },
  ],
  entryEdits: [],
});
