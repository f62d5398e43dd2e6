/*
 * Chooses what an entry is edited with. The type of the entry is looked up in a fixed map of
 * editors; a type that is not there goes to a fallback, which builds a form from the type's schema
 * or, once the schemas are settled without one, explains that the type is unknown. Each choice is
 * wrapped in a boundary keyed by the entry, so state inside an editor lasts only as long as its
 * entry is shown.
 */
import { Suspense, type ComponentType, type ReactElement } from "react";

import { DocumentDetails } from "../../documents/desk/document-details.tsx";
import { GenericEntryForm } from "../../editing/form/generic-form.tsx";
import { ArtifactEditor } from "../../editors/artifact-editor.tsx";
import { CharacterEditor } from "../../editors/character/character-editor.ts";
import { ClassEditor } from "../../editors/classes/class-editor.tsx";
import { CultureEditor } from "../../editors/culture-editor.tsx";
import { EventEditor } from "../../editors/event-editor.tsx";
import { FactionEditor } from "../../editors/factions/faction-editor.ts";
import { PlaceEditor } from "../../editors/place-editor.tsx";
import { NarrativePlannerEditor } from "../../editors/planner-editor.ts";
import { RuleEditor } from "../../editors/rule-editor.ts";
import { SpeciesEditor } from "../../editors/species-editor.ts";
import { SpellEditor } from "../../editors/spell-editor.ts";
import { DialogueEditor, QuestEditor, StoryArcEditor } from "../../editors/story/story-editors.tsx";
import { LanguageEditor } from "../../languages/language-editor.tsx";
import { MapEntryEditor } from "../../maps/map-editor-layout.ts";
import { rowKey, type LoadedEntry } from "../../store/loaded-entry.ts";
import { schemaOf, useSchemasStore } from "../../store/schemas-store.ts";
import { useLoaded } from "../../store/world-data.ts";
import { Page } from "../../widgets/page.tsx";

/** An editor reads everything beyond the entry itself from the stores. */
type EntryEditor = ComponentType<{ entry: LoadedEntry }>;

/** The editors made for one entry type. Every other type is edited by what its schema says. */
export const DEDICATED_EDITORS: ReadonlyMap<string, EntryEditor> = new Map<string, EntryEditor>([
  ["rule", RuleEditor],
  ["character", CharacterEditor],
  ["species", SpeciesEditor],
  ["culture", CultureEditor],
  ["place", PlaceEditor],
  ["spell", SpellEditor],
  ["faction", FactionEditor],
  ["artifact", ArtifactEditor],
  ["event", EventEditor],
  ["language", LanguageEditor],
  ["story-arc", StoryArcEditor],
  ["quest", QuestEditor],
  ["dialogue", DialogueEditor],
  ["class", ClassEditor],
  ["narrative-planner", NarrativePlannerEditor],
  ["map", MapEntryEditor],
  ["document", DocumentDetails],
]);

/**
 * A plain function and no hook, so a caller may use it inside a condition.
 */
export function dispatchEditor(entry: LoadedEntry): ReactElement {
  // `asset`, for example, has no editor in the map and gets the fallback, which is the usual way
  // for such types and not an error.
  const Editor = DEDICATED_EDITORS.get(entry.type) ?? NoSchemaFallback;
  // Each entry has an editor of its own: nothing half done is carried from one to the next.
  return (
    <Suspense key={rowKey(entry)}>
      <Editor entry={entry} />
    </Suspense>
  );
}

function NoSchemaFallback({ entry }: { entry: LoadedEntry }) {
  // The status tells a type that is not loaded yet from one that does not exist.
  const status = useLoaded(useSchemasStore);
  const schema = useSchemasStore(({ schemas }) => schemaOf(schemas, entry.type));
  // Asked before the status, so a schema that is at hand is used even while the store says it is
  // loading.
  if (schema) return <GenericEntryForm entry={entry} schema={schema} />;
  // Draws nothing until the schemas have had their chance; otherwise the message below would flash
  // up for a type that is about to arrive.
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
