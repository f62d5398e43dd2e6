/*
 * Offers a menu on an entry's page that leads to a conversation about the entry or to its check in
 * Highscribe. Which lines appear depends on what the assistant and the scans may read, and an
 * entry that scans do not read has no menu at all. Choosing a line prepares the way and then
 * changes the route.
 */
import { useNavigate } from "react-router";

import type { AnyEntry } from "../store/loaded-entry.ts";
import { useShownEntries } from "../store/use-visible-entries.ts";
import { IconButton } from "../widgets/icon-button.tsx";
import { Menu } from "../widgets/menu.tsx";
import { highscribeHubPath } from "../widgets/routes.ts";
import { ASK_ROUTE } from "./ask-route.ts";
import { isMeantByScans, isReadByAssistant, isReadByScans } from "./read-by-ai.ts";

/** The ways from an entry's page to the assistant and to Highscribe. Neither sends anything yet. */
export function EntryAiMenu({ row }: { row: AnyEntry }) {
  const navigate = useNavigate();
  const { id, name } = row.entry;
  const visible = useShownEntries();
  const isRule = row.type === "rule";
  // Stands after the hooks, which have to run in the same order on every draw.
  if (!isReadByScans(row)) return null;

  async function ask(): Promise<void> {
    // Loaded when somebody asks, so that the menu does not itself bring in the assistant's store
    // with the page.
    const { newFocusedConversation } = await import("./ask/assistant-store.ts");
    // If the conversation cannot be opened, the error is logged and the person still gets to the
    // assistant, without the focus on this entry.
    await newFocusedConversation(id, name, row.type).catch((error: unknown) =>
      console.warn("[devadidov] could not open a focused conversation:", error),
    );
    await navigate(ASK_ROUTE);
  }
  // URLSearchParams encodes the id, so signs such as "&" in it cannot break the address.
  const hub = highscribeHubPath(new URLSearchParams({ entry: id }).toString());
  return (
    <Menu
      align="end"
      trigger={<IconButton icon="feather" label="Tavro AI" data-testid="entry-ai-menu" />}
      lines={[
        ...(isReadByAssistant(row)
          ? [{ label: "Ask Tavro about this", icon: "feather" as const, onSelect: () => void ask() }]
          : []),
        ...(isRule || isMeantByScans(row, visible)
          ? [
              {
                label: "Check in Highscribe",
                icon: "book-open-check" as const,
                // The tab is added with "&", which relies on the hub's path already carrying a
                // query.
                onSelect: () => void navigate(isRule ? `${hub}&tab=laws` : hub),
              },
            ]
          : []),
      ]}
    />
  );
}
