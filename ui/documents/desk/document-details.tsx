import { GenericEntryForm } from "../../editing/form/generic-form.tsx";
import { startEditing } from "../../editing/start-editing.ts";
import { deskRoute } from "../../store/entry-route.ts";
import type { LoadedEntry } from "../../store/loaded-entry.ts";
import { schemaOf, useSchemasStore } from "../../store/schemas-store.ts";
import { useLoaded } from "../../store/world-data.ts";
import { EmptyState } from "../../widgets/empty-state.tsx";
import { LinkButton } from "../../widgets/link-button.tsx";
import { Page } from "../../widgets/page.tsx";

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

/** In their place, for whoever chose not to see some of them. */
export function HiddenDocumentDetails() {
  return (
    <Page>
      <EmptyState
        icon="eye-off"
        title="The spoiler filter hides some of these details"
        body="Choose how much you see under Settings › World, “Show up to”."
        action={{ label: "Edit", onClick: startEditing }}
      />
    </Page>
  );
}
