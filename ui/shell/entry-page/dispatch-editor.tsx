import type { ReactElement } from "react";

import type { LoadedEntry } from "../../store/loaded-entry.ts";
import { rowKey } from "../../store/loaded-entry.ts";
import { schemaOf, useSchemasStore } from "../../store/schemas-store.ts";
import { useLoaded } from "../../store/world-data.ts";
import { Page } from "../../widgets/page.tsx";
import { GenericEntryForm } from "../../editing/form/generic-form.tsx";

/** An editor reads everything beyond the entry itself from the stores. */
type EntryEditor = (props: { entry: LoadedEntry }) => ReactElement | null;

/** The editors made for one entry type. Every other type is edited by what its schema says. */
const DEDICATED_EDITORS: ReadonlyMap<string, EntryEditor> = new Map();

export function dispatchEditor(entry: LoadedEntry): ReactElement {
  const Editor = DEDICATED_EDITORS.get(entry.type) ?? NoSchemaFallback;
  // Each entry has an editor of its own: nothing half done is carried from one to the next.
  return <Editor key={rowKey(entry)} entry={entry} />;
}

function NoSchemaFallback({ entry }: { entry: LoadedEntry }) {
  const status = useLoaded(useSchemasStore);
  const schema = useSchemasStore(({ schemas }) => schemaOf(schemas, entry.type));
  if (schema) return <GenericEntryForm entry={entry} schema={schema} />;
  if (status === "loading" || status === "idle") return null;
  return (
    <Page narrow>
      <section>
        <h1 className="hvk-title">{entry.entry.name || entry.entry.id}</h1>
        <p className="hvk-text">
          This world has no entry type called <code className="hvk-code">{entry.type}</code>, so Tavro cannot
          show this entry’s fields. Add the entry type in Entry types, or fix the entry’s type in its file,
          then reload your world.
        </p>
      </section>
    </Page>
  );
}
