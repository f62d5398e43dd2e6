/*
 * Draws the table of a world's entry types and, as a separate component, the buttons that lead to
 * more of them. Both components read the schemas from the same store, so they can stand in
 * different parts of the screen without handing data to each other. The entry counts come from the
 * world store by way of an index by type. Dialogs are mounted from local state, and the preset
 * menu only reports which preset was picked.
 */
import { useMemo, useState } from "react";
import { useNavigate } from "react-router";

import type { Schema } from "../../../common/schemas.ts";
import { entryIndexOf } from "../../store/entry-index.ts";
import { useSchemaPresetsStore } from "../../store/schema-presets-store.ts";
import { useSchemasStore } from "../../store/schemas-store.ts";
import { useLoaded } from "../../store/world-data.ts";
import { useWorldStore } from "../../store/world-store.ts";
import { Button } from "../../widgets/button.tsx";
import { EntryTypeIcon } from "../../widgets/entry-type-icon.tsx";
import { Icon } from "../../widgets/icon.tsx";
import { Menu } from "../../widgets/menu.tsx";
import { RetryButton } from "../../widgets/retry-button.tsx";
import { SeverityNotice } from "../../widgets/severity-notice.tsx";
import { Table } from "../../widgets/table.tsx";
import { ApplyPresetDialog } from "./apply-preset-dialog.tsx";
import { NewEntryTypeDialog } from "./new-entry-type-dialog.tsx";
import { entryTypeRoute, PRESETS_ROUTE } from "./routes.ts";
import { typeKind, useBuiltInTypes, type BuiltInTypes } from "./type-kinds.ts";

/** All entry types of the world. */
export function EntryTypeList() {
  // The status is used for the failed read alone. The table is drawn in every state with whatever
  // schemas the store holds, so a failed refresh puts the notice above the rows instead of
  // replacing them.
  const status = useLoaded(useSchemasStore);
  const error = useSchemasStore((state) => state.error);
  const schemas = useSchemasStore((state) => state.schemas);
  const builtIn = useBuiltInTypes(schemas);
  return (
    <div className="entry-types__part">
      {status === "error" && (
        <SeverityNotice
          severity="danger"
          actions={<RetryButton onRetry={useSchemasStore.getState().refresh} />}
        >
          The entry types could not be read. {error}
        </SeverityNotice>
      )}
      <TypeTable schemas={schemas} builtIn={builtIn} />
    </div>
  );
}

/** The ways to more types, for the head of the screen. */
export function EntryTypeActions() {
  const schemas = useSchemasStore((state) => state.schemas);
  const builtIn = useBuiltInTypes(schemas);
  // The dialog is mounted only while this is true, so closing it drops its inner state and the
  // next opening starts afresh.
  const [isMaking, setMaking] = useState(false);
  // The chosen id doubles as the open state: null means no dialog, an id mounts the dialog for
  // that preset.
  const [presetId, setPresetId] = useState<string | null>(null);
  return (
    <>
      <PresetMenu onChoose={setPresetId} />
      <Button look="primary" onClick={() => setMaking(true)} data-testid="schemas-new-type">
        <Icon name="plus" size={15} />
        New entry type
      </Button>
      {isMaking && (
        <NewEntryTypeDialog schemas={schemas} builtIn={builtIn} onClose={() => setMaking(false)} />
      )}
      {presetId !== null && <ApplyPresetDialog presetId={presetId} onClose={() => setPresetId(null)} />}
    </>
  );
}

function TypeTable({ schemas, builtIn }: { schemas: readonly Schema[]; builtIn: BuiltInTypes | null }) {
  const entries = useWorldStore((world) => world.entries);
  // The index is built again only when the store hands out a new `entries` value. A change made in
  // place would leave the counts as they were.
  const { byType } = useMemo(() => entryIndexOf(entries), [entries]);
  return (
    <Table
      label="Entry types"
      rows={schemas}
      rowKey={({ id }) => id}
      columns={[
        {
          key: "name",
          head: "Type",
          // A plain anchor with a hash address changes the route without loading the page again,
          // and the browser can still open it in a new tab.
          cell: ({ id, name }) => (
            <a className="hvk-quiet-link entry-types__link" href={`#${entryTypeRoute(id)}`}>
              <EntryTypeIcon type={id} />
              {name}
            </a>
          ),
        },
        {
          key: "description",
          head: "What it is for",
          cell: ({ description }) => <span className="entry-types__about">{description}</span>,
        },
        { key: "fields", head: "Fields", number: true, cell: ({ fields }) => fields.length },
        {
          key: "entries",
          head: "Entries",
          number: true,
          // A type without entries may have no list in the index, hence the fallback to 0. The
          // locale is fixed, so 1234 reads "1,234" whatever the browser's language is.
          cell: ({ id }) => (byType.get(id)?.length ?? 0).toLocaleString("en-GB"),
        },
        {
          key: "kind",
          head: "Made by",
          width: "140px",
          // As long as the built-in types are not known this yields null, and the cell stays empty
          // instead of naming a wrong maker.
          cell: (schema) => builtIn && typeKind(schema, builtIn),
        },
      ]}
    />
  );
}

/**
 * With two presets the menu has five lines: the heading, both presets, the rule and the library.
 * With none, the heading and the rule fall away and the library stands alone.
 */
function PresetMenu({ onChoose }: { onChoose: (id: string) => void }) {
  const navigate = useNavigate();
  // Loading starts when the menu is opened, not when it is drawn. This subscription draws the menu
  // again once the presets arrive, so the first opening may show the library line before the
  // others.
  const presets = useSchemaPresetsStore((state) => state.presets);
  return (
    <Menu
      align="end"
      onOpenChange={(isOpen) => isOpen && void useSchemaPresetsStore.getState().load()}
      trigger={<Button data-testid="schemas-presets">Presets</Button>}
      lines={[
        ...(presets.length > 0 ? [{ kind: "heading", label: "Add to this world" } as const] : []),
        ...presets.map(({ id, name }) => ({ label: `${name}…`, onSelect: () => onChoose(id) })),
        ...(presets.length > 0 ? [{ kind: "rule" } as const] : []),
        { label: "Preset library", icon: "library", onSelect: () => void navigate(PRESETS_ROUTE) },
      ]}
    />
  );
}
