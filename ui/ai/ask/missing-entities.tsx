/*
 * Draws a row under an answer for each name that was asked about and had no entry, and offers to
 * settle it and ask again. An unresolved name is matched against the shown entries at each render,
 * so an entry made elsewhere turns the offer to create into an offer to ask again. Either way the
 * entry id goes through resolveTo, which records the resolution and then repeats the question.
 * Once a name is resolved, its row only reports the entry and has no button.
 */
import { useState } from "react";

import { slugify } from "../../../common/new-ids.ts";
import type { AssistantMessage } from "../../../common/ai/assistant.ts";
import { LinkToEntry } from "../../editing/read-view/field-value.tsx";
import { StubCreateDialog } from "../../editing/rich-text/stub-create-dialog.tsx";
import { findEntryById, findLinkedEntry } from "../../store/entry-index.ts";
import { normaliseName } from "../../store/rules/naming/naming-issues.ts";
import { schemaOf, useSchemasStore } from "../../store/schemas-store.ts";
import { useShownEntries } from "../../store/use-visible-entries.ts";
import { useWorldStore } from "../../store/world-store.ts";
import { Button } from "../../widgets/button.tsx";
import { SeverityNotice } from "../../widgets/severity-notice.tsx";
import { useAttempt } from "../../widgets/use-attempt.ts";
import { isReadByAssistant, isTypeReadByAssistant } from "../read-by-ai.ts";
import { reaskAfterResolve, resolveMissingEntity, useAssistantStore } from "./assistant-store.ts";

type Entity = NonNullable<AssistantMessage["missingEntities"]>[number];

/** A row for each thing that was asked about and that the world lacks. */
export function MissingEntities({ message }: { message: AssistantMessage }) {
  // Resolving a name resolves it wherever the message has it.
  const byName = new Map(message.missingEntities?.map((entity) => [entity.name, entity]));
  // Where a name occurs twice, the Map keeps the place of the first and the data of the last.
  // Names that are blank after trimming get no row.
  return [...byName.values()]
    .filter(({ name }) => name.trim() !== "")
    .map((entity) => <MissingEntityRow key={entity.name} messageId={message.id} entity={entity} />);
}

/**
 * An unresolved name is tried as a slug first, within the suggested type if that is known, and
 * then by its normalised form among entries of every type. So an entry filed under another type
 * than the one suggested is still found by name.
 */
function MissingEntityRow({ messageId, entity }: { messageId: string; entity: Entity }) {
  const { name, suggestedType, resolvedToEntryId } = entity;
  const inFlight = useAssistantStore((state) => state.inFlight);
  // Serves names that are already resolved: their id is sought among all entries, so “in this
  // world” means absent altogether and not merely hidden.
  const entries = useWorldStore((world) => world.entries);
  const visible = useShownEntries();
  const suggested = useSchemasStore(({ schemas }) => schemaOf(schemas, suggestedType));
  // Decides only whether the dialog starts with the suggested type. An unknown type, “asset” or a
  // type that the assistant does not read leaves the dialog without a default.
  const isFit = suggested && suggested.id !== "asset" && isTypeReadByAssistant(suggested);
  const [isCreating, setCreating] = useState(false);
  const { isBusy, problem, attempt } = useAttempt();
  // The person may have made it meanwhile, the usual way. One that is hidden must not be told by its name.
  const existing =
    resolvedToEntryId === undefined
      ? (findLinkedEntry(visible, slugify(name), suggested && [suggested.id]) ??
        visible.find(({ entry }) => normaliseName(entry.name) === normaliseName(name)))
      : findEntryById(entries, resolvedToEntryId);
  // Asked again, Ask would say once more that there is none.
  const isUnread = resolvedToEntryId === undefined && existing !== undefined && !isReadByAssistant(existing);

  // Reached both from the button, with an entry that was found, and from the dialog, with one just
  // created. The dialog closes first, so a problem with the resolving shows in the row and not
  // behind it.
  async function resolveTo(entryId: string): Promise<void> {
    setCreating(false);
    const isResolved = await attempt(
      () => resolveMissingEntity(messageId, name, entryId),
      "The question was not asked again.",
    );
    // The question is repeated only after the resolution went through. After a failure the row
    // stays unresolved and its button can be used again.
    if (isResolved) await reaskAfterResolve(messageId);
  }

  return (
    <div className="hvk-message__part ask-stack" data-testid="halvek-missing-entity">
      <div className="ask-line">
        <span>
          {existing ? (
            <>
              <LinkToEntry id={existing.entry.id} types={[existing.type]} />
              {isUnread
                ? " has an entry, but Ask Tavro does not read entries of its type."
                : " has an entry now."}
            </>
          ) : (
            `“${name}” has no entry ${resolvedToEntryId === undefined ? "yet" : "in this world"}.`
          )}
        </span>
        {resolvedToEntryId === undefined && !isUnread && (
          <Button
            size="small"
            className="hvk-end"
            disabled={inFlight || isBusy}
            onClick={() => (existing ? void resolveTo(existing.entry.id) : setCreating(true))}
          >
            {existing ? "Ask again" : "Create it and ask again"}
          </Button>
        )}
      </div>
      {problem && (
        <SeverityNotice severity="danger" live>
          {problem}
        </SeverityNotice>
      )}
      {isCreating && (
        <StubCreateDialog
          initialName={name}
          defaultType={isFit ? suggested.id : undefined}
          isOffered={isTypeReadByAssistant}
          onDismiss={() => setCreating(false)}
          onCreated={(id) => void resolveTo(id)}
        />
      )}
    </div>
  );
}
