/*
 * A rule for oxlint: what a person types into a screen must not go with it unasked. A text box that shows a `useState`
 * of its component does just that, unless a dialog or a guard around it asks first.
 */

/** The files of `ui/` in which words may go, and why. */
const MAY_GO = {
  "What narrows a list or is looked for, an address or a code that is pasted again": [
    "account/two-step-panel.tsx",
    "campaign/hosted/chairs/chairs-panel.tsx",
    "campaign/proving-ground/setup-steps.tsx",
    "collab/hosting/invitations.tsx",
    "collab/hosting/join-room.tsx",
    "editing/data-table/link-cell-editor.tsx",
    "editing/rich-text/suggestion-popup.tsx",
    "owner/accounts/lookup-page.tsx",
    "shell/find/find-bar.tsx",
    "shell/palette/palette.tsx",
    "views/trees/canvas-bar.tsx",
  ],
  "A number for the fight or the simulation at hand": [
    "campaign/fights/fighter-row.tsx",
    "campaign/fights/hit-point-editor.tsx",
    "graphs/simulator/simulator-pane.tsx",
  ],
  "Taken over when the box is left": [
    "editing/form/fields/enum-field.tsx",
    "editors/classes/class-stats.tsx",
    "shell/settings/theme-studio.tsx",
    "widgets/chip-editor.tsx",
  ],
  "Part of a dialog or a popover, which asks": [
    "editing/relationships/add-relationship-popover.tsx",
    "editing/relationships/edit-relationship-popover.tsx",
    "owner/community/poll-dialog.tsx",
  ],
  "For development": [
    "gallery/controls-page.tsx",
    "gallery/entry-page.tsx",
    "shell/development/broker-harness.tsx",
  ],
};
const FREE_FILES = Object.values(MAY_GO).flat();

const BOXES = new Set(["input", "textarea", "TextInput", "TextField", "TextAreaField"]);
const ASKS_FIRST =
  /<\w*(?:Dialog|Popover)\b|\buse(?:TypedWords|WindowCloseGuard|KeptForm|SaveOnLeave|LeaveQuestion)\(/;

/** The variable that a box shows. What stands before a stored value is taken over when the box is left. */
function shownVariable(expression) {
  let shown = expression;
  for (;;) {
    if (shown?.type === "MemberExpression") shown = shown.object;
    else if (shown?.type === "CallExpression") shown = shown.callee;
    else if (shown?.type === "LogicalExpression" && shown.right.type === "Literal") shown = shown.left;
    else return shown?.type === "Identifier" ? shown : null;
  }
}

function stateBehind(scope, name) {
  for (let around = scope; around; around = around.upper) {
    const variable = around.set.get(name);
    if (!variable) continue;
    const { node } = variable.defs[0] ?? {};
    return node?.type === "VariableDeclarator" && node.init?.callee?.name === "useState"
      ? around.block
      : null;
  }
  return null;
}

const typedWords = {
  create({ filename, sourceCode, report }) {
    const path = filename.replaceAll("\\", "/");
    if (FREE_FILES.some((file) => path.endsWith(`/ui/${file}`))) return {};
    return {
      JSXOpeningElement(node) {
        if (!BOXES.has(node.name.name)) return;
        const value = node.attributes.find((attribute) => attribute.name?.name === "value")?.value;
        const shown = shownVariable(value?.expression);
        const component = shown && stateBehind(sourceCode.getScope(node), shown.name);
        if (component && !ASKS_FIRST.test(sourceCode.getText(component)))
          report({
            node,
            message:
              "What is typed here goes with the screen. Keep it with `useTypedText`, or say in tools/lint-typed-words.mjs that it may go.",
          });
      },
    };
  },
};

export default { meta: { name: "tavro" }, rules: { "typed-words": typedWords } };
