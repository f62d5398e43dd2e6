import type { BaseUIEvent } from "@base-ui/react/types";
import { useRef, useState, type MouseEvent, type ReactNode } from "react";

import { cardOf } from "../../entries/home-grid.tsx";
import { entryIndexOf } from "../../store/entry-index.ts";
import { rowKey, type LoadedEntry } from "../../store/loaded-entry.ts";
import { useWorldStore } from "../../store/world-store.ts";
import { ContextMenu, type MenuLine } from "../../widgets/menu.tsx";

interface EntryRowMenuProps {
  onOpen: (row: LoadedEntry) => void;
  onCopyAsNew: (row: LoadedEntry) => void;
  onRemove: (row: LoadedEntry) => void;
  isSelected: (row: LoadedEntry) => boolean;
  onToggleSelect: (row: LoadedEntry) => void;
  /** The grid of cards. */
  children: ReactNode;
}

/** What can be done with the card under the pointer, or with the focused one at the press of the menu key. */
export function EntryRowMenu(props: EntryRowMenuProps) {
  const { onOpen, onCopyAsNew, onRemove, isSelected, onToggleSelect, children } = props;
  const [row, setRow] = useState<LoadedEntry>();
  const place = useRef<HTMLDivElement>(null);

  function findRow(event: BaseUIEvent<MouseEvent>): void {
    const card = event.target instanceof Element && event.target.closest<HTMLElement>("[data-key]");
    const found = card && entryIndexOf(useWorldStore.getState().entries).byKey.get(card.dataset["key"]!);
    if (found) setRow(found);
    else event.preventBaseUIHandler();
  }

  return (
    <ContextMenu
      heading={row?.entry.name ?? ""}
      lines={row ? linesFor(row) : []}
      // The first card that is chosen makes all of them tick boxes.
      focusAfter={() => (row && place.current ? cardOf(place.current, rowKey(row)) : null)}
      data-testid="browser-entry-menu"
    >
      <div ref={place} onContextMenu={findRow as (event: MouseEvent) => void}>
        {children}
      </div>
    </ContextMenu>
  );

  function linesFor(entry: LoadedEntry): MenuLine[] {
    const lines: MenuLine[] = [
      {
        label: "Open",
        icon: "book-open",
        onSelect: () => onOpen(entry),
        "data-testid": "browser-entry-menu-open",
      },
    ];
    // A file is in the world once; a second entry for it would be a mistake.
    if (entry.type !== "asset") {
      lines.push({
        label: "Copy as new entry",
        icon: "copy-plus",
        onSelect: () => onCopyAsNew(entry),
        "data-testid": "browser-entry-menu-copy",
      });
    }
    lines.push(
      {
        label: isSelected(entry) ? "Deselect" : "Select",
        icon: "square-check",
        onSelect: () => onToggleSelect(entry),
        "data-testid": "browser-entry-menu-select",
      },
      { kind: "rule" },
      {
        label: "Move to Bin",
        icon: "trash-2",
        shortcut: "Del",
        danger: true,
        onSelect: () => onRemove(entry),
        "data-testid": "browser-entry-menu-delete",
      },
    );
    return lines;
  }
}
