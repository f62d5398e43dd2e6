import { useState } from "react";

import { useUiStore } from "../services/frame-state.ts";
import { useSchemasStore } from "../store/schemas-store.ts";
import { Button, type ButtonLook } from "../widgets/button.tsx";
import { entryTypeIcon } from "../widgets/entry-types.ts";
import { Menu, type MenuLine } from "../widgets/menu.tsx";

export interface NewEntryMenuProps {
  /** Runs before the list opens, to put unsaved work in safety for instance; false keeps the list closed. */
  beforeOpen?: (() => void | boolean | Promise<void | boolean>) | undefined;
  /** For buttons at the foot of the window. */
  openUp?: boolean | undefined;
  look?: ButtonLook | undefined;
}

/** The button that starts a new entry: it asks for the type, and the frame then asks for the rest. */
export function NewEntryMenu({ beforeOpen, openUp, look }: NewEntryMenuProps) {
  const schemas = useSchemasStore((state) => state.schemas);
  const startNewEntry = useUiStore((state) => state.startNewEntry);
  const [isOpen, setOpen] = useState(false);

  async function changeOpen(opens: boolean): Promise<void> {
    if (opens && beforeOpen && (await beforeOpen()) === false) return;
    setOpen(opens);
  }

  const lines: MenuLine[] = schemas
    // A file becomes an entry by being brought into the world.
    .filter((schema) => schema.id !== "asset")
    .map((schema) => ({
      label: schema.name,
      entryType: schema.id,
      icon: entryTypeIcon(schema.id),
      onSelect: () => startNewEntry({ type: schema.id }),
      "data-testid": `new-entry-option-${schema.id}`,
      "data-schema-custom": schema.custom,
    }));
  const trigger = (
    <Button look={look} icon="plus" data-testid="new-entry-button">
      New entry
    </Button>
  );
  return (
    <Menu
      trigger={trigger}
      lines={lines}
      align="end"
      side={openUp ? "top" : "bottom"}
      open={isOpen}
      onOpenChange={(opens) => void changeOpen(opens)}
      data-testid="new-entry-popover"
    />
  );
}
