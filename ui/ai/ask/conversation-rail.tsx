/*
 * Lists the conversations, grouped into today's and earlier ones, and lets a person open, rename,
 * delete or start one. The list passes through three steps in this order: conversations about a
 * hidden entry are dropped, the rest is cut to the number of rows drawn so far, and that slice is
 * grouped by day. A conversation whose title alone is held back keeps its row under a neutral
 * name. Renaming and deleting go through dialogs in module functions, which also report a failure,
 * so the menu can call them without awaiting.
 */
import { type AssistantConversation, TITLE_MAX_CHARS } from "../../../common/ai/assistant.ts";
import { messageOf } from "../../../common/unknown-values.ts";
import { alertDialog, confirmDialog, promptDialog } from "../../services/dialogs.tsx";
import { HIDDEN_BY_FILTER, isEntryHidden } from "../../store/rules/visible-entries.ts";
import { useSpoilerThreshold } from "../../store/use-visible-entries.ts";
import { useWorldStore } from "../../store/world-store.ts";
import { Button } from "../../widgets/button.tsx";
import { IconButton } from "../../widgets/icon-button.tsx";
import { Menu } from "../../widgets/menu.tsx";
import { useDrawnRows } from "../../widgets/use-drawn-rows.ts";
import { deleteConversation, renameConversation, setActive, useAssistantStore } from "./assistant-store.ts";
import { focusComposer, focusedEntryOf } from "./composer.tsx";
import { isTitleHeldBack } from "./held-back-messages.ts";

/**
 * The step handed to useDrawnRows, counted over conversations and not per heading.
 */
const ROWS_AT_A_TIME = 40;

/** In a narrow window it lies over the room while it is open. */
export function ConversationRail({ isOpen, onClose }: { isOpen: boolean; onClose: () => void }) {
  const conversations = useAssistantStore((state) => state.conversations);
  const activeId = useAssistantStore((state) => state.activeConversationId);
  const entries = useWorldStore((world) => world.entries);
  const threshold = useSpoilerThreshold();
  // Its title names the entry.
  const isAboutHiddenEntry = (conversation: AssistantConversation) => {
    // No row comes back for a conversation without an entry that can be found; it then counts as
    // not hidden and stays in the list.
    const row = focusedEntryOf(conversation, entries);
    return row !== undefined && isEntryHidden(row, threshold);
  };
  const shown = conversations.filter((one) => !isAboutHiddenEntry(one));
  // The edge goes on an empty span after the last group, rendered only while some of the shown
  // conversations are still undrawn. Counting the filtered list keeps hidden conversations from
  // holding that span in place.
  const [drawn, edge] = useDrawnRows(shown.length, ROWS_AT_A_TIME);
  // Cutting before grouping spends the rows across both headings: with 40 drawn, 30 of today and
  // 25 earlier ones, Today gets its 30 and Earlier the first 10.
  const groups = groupedByDay(shown.slice(0, drawn));
  // Null stands for a new conversation, an id for an existing one. The composer takes the focus
  // last, after the rail has been told to close.
  const open = (id: string | null) => {
    setActive(id);
    onClose();
    focusComposer();
  };

  return (
    <nav
      className="hvk-ask__rail"
      aria-label="Conversations"
      data-open={isOpen || undefined}
      onKeyDown={({ key, target, currentTarget }) => {
        // Escape in the menu of a conversation closes that menu alone.
        const isOwn = target instanceof Node && currentTarget.contains(target);
        // React passes events up the component tree, so a key pressed in a menu drawn elsewhere in
        // the page can still arrive here. The DOM test leaves such keys out, and isOpen keeps
        // Escape from doing anything while the rail is not open.
        if (key === "Escape" && isOwn && isOpen) onClose();
      }}
    >
      <div className="ask-line">
        <Button
          icon="plus"
          className="ask-rail__new"
          onClick={() => open(null)}
          data-testid="halvek-new-conversation"
        >
          New conversation
        </Button>
        {isOpen && <IconButton icon="x" label="Close the conversations" autoFocus onClick={onClose} />}
      </div>
      {groups.map(({ title, rows }) => (
        <section key={title}>
          <h2 className="hvk-eyebrow">{title}</h2>
          {rows.map((conversation) => {
            const { id } = conversation;
            const isHeldBack = isTitleHeldBack(conversation, threshold);
            // From here on the row uses this name for its text, tooltip and menu label, so the
            // real title does not slip out through one of them.
            const name = isHeldBack ? HIDDEN_BY_FILTER : conversation.title;
            return (
              <div key={id} className="ask-rail__row">
                <button
                  type="button"
                  className="hvk-nav"
                  title={name}
                  aria-current={id === activeId || undefined}
                  onClick={() => open(id)}
                >
                  <span className="hvk-clip">{name}</span>
                </button>
                <Menu
                  trigger={<IconButton small icon="ellipsis" label={`More for “${name}”`} />}
                  lines={[
                    {
                      label: "Rename…",
                      icon: "pencil",
                      disabled: isHeldBack,
                      // Gets the whole conversation, real title included, because the prompt
                      // starts from it. That is why the line is disabled while the title is held
                      // back.
                      onSelect: () => void askToRename(conversation),
                    },
                    { kind: "rule" },
                    {
                      label: "Delete…",
                      icon: "trash-2",
                      danger: true,
                      // Passes the displayed name instead of the title, since the confirmation
                      // quotes it.
                      onSelect: () => void askToDelete({ id, name }),
                    },
                  ]}
                />
              </div>
            );
          })}
        </section>
      ))}
      {drawn < shown.length && <span ref={edge} />}
    </nav>
  );
}

/**
 * Compares calendar days in local time, not elapsed hours: a conversation updated at 23:50 stands
 * under Earlier at 00:10, twenty minutes later. Both filters keep the incoming order, and a group
 * without rows is left out along with its heading.
 */
function groupedByDay(conversations: readonly AssistantConversation[]) {
  const today = new Date().toDateString();
  const isOfToday = ({ updatedAt }: AssistantConversation) => new Date(updatedAt).toDateString() === today;
  return [
    { title: "Today", rows: conversations.filter(isOfToday) },
    { title: "Earlier", rows: conversations.filter((one) => !isOfToday(one)) },
  ].filter(({ rows }) => rows.length > 0);
}

async function askToRename({ id, title }: AssistantConversation): Promise<void> {
  const typed = await promptDialog({
    title: "Rename the conversation",
    label: "Title",
    initialText: title,
    okLabel: "Rename",
    // Returns the complaint, or null when the text will do. Spaces at either end do not count
    // towards the limit, and a title of nothing but spaces is refused as empty.
    validate(text) {
      if (text.trim() === "") return "Give it a title.";
      return text.trim().length > TITLE_MAX_CHARS
        ? `A title has at most ${TITLE_MAX_CHARS} characters.`
        : null;
    },
  });
  // Null means that the prompt was cancelled, so nothing is sent to the store.
  if (typed === null) return;
  await renameConversation(id, typed).catch((error: unknown) =>
    alertDialog(`The conversation was not renamed. ${messageOf(error)}`),
  );
}

async function askToDelete({ id, name }: { id: string; name: string }): Promise<void> {
  const isConfirmed = await confirmDialog(
    `“${name}” does not go to the Bin and cannot be brought back. Entries that you saved from it stay.`,
    { title: "Delete the conversation", okLabel: "Delete", cancelLabel: "Keep", danger: true },
  );
  if (!isConfirmed) return;
  // The rejection is caught here because the caller discards the promise; without this the person
  // would not learn that the conversation is still there.
  await deleteConversation(id).catch((error: unknown) =>
    alertDialog(`The conversation was not deleted. ${messageOf(error)}`),
  );
}
