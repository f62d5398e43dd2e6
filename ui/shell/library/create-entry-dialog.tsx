import { useEffect } from "react";
import { useNavigate } from "react-router";

import { slugify } from "../../../common/new-ids.ts";
import { withReason } from "../../../common/display-words.ts";
import { leadWaitingLinksTo } from "../../editing/rename/waiting-links.ts";
import { whileHoldingLetters } from "../../editing/rich-text/typed-ahead.ts";
import { ownFilesOfCopy } from "../../maps/copied-map.ts";
import { alertDialog } from "../../services/dialogs.tsx";
import { deskRoute, entryRoute } from "../../store/entry-route.ts";
import { useEntryModeStore } from "../../store/editing-stores.ts";
import { copiedFields, type LoadedEntry } from "../../store/loaded-entry.ts";
import { defaultFieldsOf } from "../../store/rules/field-defaults.ts";
import { schemaOf, useSchemasStore } from "../../store/schemas-store.ts";
import { tellOfWordsNotCopied } from "../../store/vocabulary-store.ts";
import { useWorldStore } from "../../store/world-store.ts";
import { NewEntryDialog, type NamedEntry } from "../../entries/new-entry-dialog.tsx";

export interface CreateEntryDialogProps {
  type?: string | undefined;
  name?: string | undefined;
  /** What links call it already. */
  linkedAs?: string | undefined;
  /** The new entry begins with all that this one holds. */
  copyOf?: LoadedEntry | undefined;
  onClose: () => void;
}

/** Asks for a new entry's name, makes the entry, and goes there to write it. */
export function CreateEntryDialog({ type, name, linkedAs, copyOf, onClose }: CreateEntryDialogProps) {
  const navigate = useNavigate();
  const createEntry = useWorldStore((world) => world.createEntry);
  // Fetched while one thinks of a name: until the page is there, the keys would go into the one that is left.
  useEffect(() => void import("../entry-page/entry-page.tsx").catch(() => {}), []);

  async function create({ type: chosenType, id, name: chosenName }: NamedEntry): Promise<void> {
    const begun = copyOf
      ? { ...copiedFields(copyOf.entry), ...(await ownFilesOfCopy(copyOf.type, copyOf.entry, id)) }
      : {
          spoiler_level: "public",
          ...defaultFieldsOf(schemaOf(useSchemasStore.getState().schemas, chosenType)),
        };
    const made = await createEntry(chosenType, { ...begun, id, name: chosenName }, copyOf?.body);
    if (linkedAs !== undefined) {
      await leadWaitingLinksTo(made, linkedAs).catch((error: unknown) =>
        alertDialog(withReason("The entry is made, but the links to it were not changed:", error), {
          title: "Links still lead nowhere",
        }),
      );
    }
    useEntryModeStore.getState().setMode("edit");
    // In one step with the closing: between the two, the keys would go into the page that is left.
    const route = chosenType === "document" ? deskRoute(id) : entryRoute(id, chosenType);
    const arrived = navigate(route, { flushSync: true });
    onClose();
    await arrived;
    if (copyOf) await tellOfWordsNotCopied(copyOf);
  }

  return (
    <NewEntryDialog
      type={copyOf?.type ?? type}
      initialId={linkedAs !== undefined && slugify(linkedAs) === linkedAs ? linkedAs : undefined}
      initialName={copyOf ? `${copyOf.entry.name} (copy)` : name}
      title={copyOf && `Copy of ${copyOf.entry.name}`}
      onDismiss={onClose}
      // A copy has its text already, and is read first.
      onConfirm={copyOf ? create : (named) => whileHoldingLetters(() => create(named))}
    />
  );
}
