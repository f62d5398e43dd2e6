import { GenericEntryForm } from "../../editing/form/generic-form.tsx";
import { deskRoute } from "../../store/entry-route.ts";
import type { LoadedEntry } from "../../store/loaded-entry.ts";
import { schemaOf, useSchemasStore } from "../../store/schemas-store.ts";
import { useLoaded } from "../../store/world-data.ts";
import { LinkButton } from "../../widgets/link-button.tsx";

/** The text must change with it, which only the desk sees to. */
const DESK_KEYS = ["format"];

/** Every field of a document but its text: the form's editor would read a screenplay as markdown. */
export function DocumentDetails({ entry }: { entry: LoadedEntry }) {
  useLoaded(useSchemasStore);
  const schema = useSchemasStore(({ schemas }) => schemaOf(schemas, entry.type));
  if (!schema) return null;
  const way = (
    <div className="hvk-actions desk-way">
      <LinkButton icon="pencil" href={`#${deskRoute(entry.entry.id)}`}>
        Open the text on the Rorazud Uzud
      </LinkButton>
    </div>
  );
  return (
    <GenericEntryForm entry={entry} schema={schema} showActions={false} managedKeys={DESK_KEYS} text={way} />
  );
}
