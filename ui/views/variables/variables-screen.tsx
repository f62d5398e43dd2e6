import { useState } from "react";

import type { Variable } from "../../../common/world-settings.ts";
import { confirmLeave } from "../../services/close-guard.ts";
import { alertDialog } from "../../services/dialogs.tsx";
import { checkVariableTargetTypes } from "../../store/rules/graphs/expression-checks.ts";
import { useSchemasStore } from "../../store/schemas-store.ts";
import { useVariablesStore } from "../../store/variables-store.ts";
import { messageOf, useLoaded } from "../../store/world-data.ts";
import { useDoverodizStore } from "../../store/world-store.ts";
import { Button } from "../../widgets/button.tsx";
import { Page } from "../../widgets/page.tsx";
import { RetryButton } from "../../widgets/retry-button.tsx";
import { RouteHero } from "../../widgets/route-hero.tsx";
import { SeverityNotice } from "../../widgets/severity-notice.tsx";
import { Skeleton } from "../../widgets/skeleton.tsx";
import { defaultText, NEW_VARIABLE, type VariableDraft } from "./variable-draft.ts";
import { VariableEditor } from "./variable-editor.tsx";

/** The world's declarations of game state. */
export function Variables() {
  const world = useDoverodizStore((state) => state.path);
  const status = useLoaded(useVariablesStore);
  const error = useVariablesStore((state) => state.error);
  const hasList = useVariablesStore((state) => state.token !== null);
  // Reading the list again must not take the form away from under the person's hands.
  if (hasList) return <VariableList key={world} />;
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
  const variables = useVariablesStore((state) => state.variables);
  const [opened, setOpened] = useState<VariableDraft | null>(null);
  const open = async (draft: VariableDraft) => {
    if (opened === null || (await confirmLeave())) setOpened(draft);
  };
  const hasTypes = useLoaded(useSchemasStore) === "ready";
  const schemas = useSchemasStore((state) => state.schemas);
  const problems = hasTypes ? checkVariableTargetTypes(variables, new Set(schemas.map(({ id }) => id))) : [];
  const addButton = (
    <Button
      look={opened ? "plain" : "primary"}
      disabled={opened?.isNew}
      onClick={() => void open(NEW_VARIABLE)}
      data-testid="variable-add"
    >
      + Add variable
    </Button>
  );
  const close = () => setOpened(null);
  return (
    <Page narrow className="variables-page">
      <RouteHero
        eyebrow="Settings"
        title="Variables"
        subtitle="What quests, dialogues and simulations keep track of."
        actions={variables.length > 0 && addButton}
      />
      {opened?.isNew && <VariableEditor opened={opened} onClose={close} />}
      {variables.length === 0 && !opened && (
        <div className="variables-none">
          <p className="hvk-text">
            No variables declared yet. Variables are typed, scoped game-state declarations that quests,
            dialogues, and the simulation engine reference. Add your first variable to get started.
          </p>
          {addButton}
        </div>
      )}
      <ul className="variables-list">
        {variables.map((variable) => {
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

function VariableRow(props: {
  variable: Variable;
  isOpen: boolean;
  onEdit: () => void;
  onMoved: () => void;
}) {
  const { variable, isOpen, onEdit, onMoved } = props;
  const { name, type, scope } = variable;
  const remove = async () => {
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
          {defaultText(variable.default)}
        </p>
      </div>
      <Button size="small" disabled={isOpen} onClick={onEdit} data-testid={`variable-edit-${name}`}>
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
async function moveVariableToBin(name: string): Promise<boolean> {
  const { token, refresh } = useVariablesStore.getState();
  const expected = token ?? "";
  try {
    await useDoverodizStore.getState().persistCrossFamily({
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
    await refresh();
    return true;
  } catch (error) {
    await refresh();
    await alertDialog(`Nothing was moved to the Bin: ${messageOf(error)}`, { title: "Still here" });
    return false;
  }
}
