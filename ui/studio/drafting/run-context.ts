/** What one AI run knows about its pack. It is read once, so that every call of the run is held to the same. */
import type { AuthorBrokerRequest, AuthorBrokerResult } from "../../../common/ai/proposals/studio-calls.ts";
import { type PackArchetype, packWorldId } from "../../../common/packs/vocabulary.ts";
import type { Schema, SchemaFieldDef } from "../../../common/schemas.ts";
import type { PackSummary } from "../../../common/studio/registry.ts";
import { messageOf } from "../../../common/unknown-values.ts";
import { bridge } from "../../bridge/devadidov.ts";
import type { LoadedEntry } from "../../store/loaded-entry.ts";
import { schemaOf, useSchemasStore } from "../../store/schemas-store.ts";
import { isAiWritable } from "../shared/field-groups.ts";
import { worldEntries } from "../shared/pack-saves.ts";
import { membersIn } from "../shared/studio-entries.ts";
import { fillTemplate, PROMPT_LIBRARY } from "./prompt-library.ts";
import { fieldValueRule } from "./schema-validator.ts";

export type BrokerDispatcher = (request: AuthorBrokerRequest) => Promise<AuthorBrokerResult>;

/** A call that the core rejects, as it does without the owner's role, comes back as a refusal too. */
export function createAuthorBrokerDispatcher(entryId?: string): BrokerDispatcher {
  // The entry id is spread in after the request, so the entry bound here wins over one that the
  // request carries, even when it is undefined.
  return (request) =>
    bridge()
      .authorBrokerDispatch({ ...request, entryId })
      .catch((error: unknown) => ({ ok: false, errorKind: "unknown", message: messageOf(error) }));
}

/**
 * Built once by buildPipelineRunContext and then handed to the calls of the run. Only
 * sessionBlocks changes afterwards: runSystemBlock fills it type by type.
 */
export interface PipelineRunContext {
  schemas: readonly Schema[];
  /**
   * Keyed by entry type. It is empty when the shapes could not be read, and runSystemBlock then
   * lists no custom fields for a type that has a template.
   */
  bundledShapes: Readonly<Record<string, Schema>>;
  packEntries: readonly LoadedEntry[];
  archetype: PackArchetype;
  /**
   * The keys become variable names in runSystemBlock, so a renamed key no longer fills the
   * placeholder that uses it.
   */
  packMeta: Record<
    "pack_id" | "pack_title" | "pack_subject_description" | "pack_subject" | "pack_build_date",
    string
  >;
  /** The finished system text of each type. The same bytes every time let the provider cache it. */
  sessionBlocks: Map<string, string>;
}

export async function buildPipelineRunContext(pack: PackSummary): Promise<PipelineRunContext> {
  const { marker, manifest, pack_id } = pack;
  // The archetype and the subject come from the marker. Stopping here also spares the call over
  // the bridge.
  if (!marker) throw new Error("This pack has no author marker, so its writing context cannot be built.");
  const bundledShapes = await bridge()
    .schemasBundledShapes()
    .catch((error: unknown) => {
      console.warn(
        "[devadidov] schemasBundledShapes failed; custom-fields prompt block disabled for this run:",
        error,
      );
      // The run goes on without the shapes. Types without a template still get their full field
      // list.
      return {};
    });
  // An empty title falls back to the pack id as well, which ?? would not do.
  const title = manifest?.pack_title || pack_id;
  const subject = marker.pack_subject || title;
  // The Set drops a description that only repeats the subject: subject "Rome" without a
  // description gives "Rome", and with "A city" it gives "Rome. A city". The build date is the UTC
  // day, which can differ from the local one.
  return {
    schemas: useSchemasStore.getState().schemas,
    bundledShapes,
    packEntries: membersIn(worldEntries(), pack.entry_ids),
    archetype: marker.pack_archetype,
    packMeta: {
      pack_id,
      pack_title: title,
      pack_subject: subject,
      pack_subject_description: [...new Set([subject, manifest?.pack_description || subject])].join(". "),
      pack_build_date: new Date().toISOString().slice(0, 10),
    },
    sessionBlocks: new Map(),
  };
}

function fieldLine(field: SchemaFieldDef): string {
  // Null is passed to get the wording of the rule rather than to test a value. A kind without a
  // rule reads as "any value". A required choice "era" named Era, with the options old and new and
  // no hint, becomes: - "era" (Era; one of old, new; required).
  const shape = fieldValueRule(field, null) ?? "any value";
  const link = field.type.startsWith("link") ? ", written as [[entry-id]]" : "";
  const need = field.required ? "required" : "optional";
  return `- "${field.id}" (${field.name}; ${shape}${link}; ${need})${field.hint ? `: ${field.hint}` : ""}`;
}

export function customFieldsBlock(
  fields: readonly SchemaFieldDef[],
  { hasTemplate }: { hasTemplate: boolean },
): string {
  // The empty string is filtered out by runSystemBlock, so no heading stands without fields
  // beneath it.
  if (fields.length === 0) return "";
  return [
    hasTemplate
      ? "CUSTOM SCHEMA FIELDS (added via the schema editor):"
      : "SCHEMA FIELDS (this entry type has no hand-authored template; the schema definition is your only field-level guidance):",
    ...fields.map(fieldLine),
    "",
    `Populate these fields in the JSON output${hasTemplate ? " alongside the built-in fields above" : ""}. Required fields MUST be present; optional fields may be omitted when source material doesn't support meaningful values.`,
  ].join("\n");
}

/**
 * Joins the skeleton, the archetype's block, the type's template and the custom fields, in that
 * order, and leaves out what is empty. The text is built on the first call for a type and then
 * reused for as long as the context lives.
 */
export function runSystemBlock(context: PipelineRunContext, type: string): string {
  const known = context.sessionBlocks.get(type);
  if (known !== undefined) return known;
  const { archetype, packMeta } = context;
  const template = PROMPT_LIBRARY.entryTypeTemplates.get(type) ?? "";
  const builtIn = context.bundledShapes[type]?.fields;
  // With a template, only fields that the bundled shape lacks are listed: built-in name and era
  // against a schema of name, era and mood leaves mood. Without a template, every field that the
  // AI may write is listed. When the bundled shape is unknown, builtIn is undefined and a type
  // with a template lists none.
  const fields = (schemaOf(context.schemas, type)?.fields ?? [])
    .filter(isAiWritable)
    .filter((field) => template === "" || builtIn?.every(({ id }) => id !== field.id));
  const variables = {
    ...packMeta,
    pack_archetype: archetype,
    pack_world_id: packWorldId(packMeta.pack_id),
    entry_type: type,
  };
  // The custom fields join after the templates are filled, so text in a field's name or hint that
  // looks like a placeholder stays as it was written.
  const text = [PROMPT_LIBRARY.systemSkeleton, PROMPT_LIBRARY.archetypeBlocks[archetype] ?? "", template]
    .map((block) => fillTemplate(block, variables))
    .concat(customFieldsBlock(fields, { hasTemplate: template !== "" }))
    .filter((block) => block !== "")
    .join("\n\n");
  context.sessionBlocks.set(type, text);
  return text;
}
