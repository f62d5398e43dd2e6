/*
 * Lets a person choose some of an entry's relationships and stores a copy of each, with its id,
 * target, type and score. The edges and their types come from two stores; the field's rules narrow
 * them down, and the menu lists those that are not chosen yet. As the chosen ones are copies,
 * their tags keep the score they were stored with, even if the edge is changed or removed later.
 * The type's label and the target's name, however, are looked up anew on each render.
 */
import { useId, useMemo } from "react";

import type { RelationshipListField as RelationshipListFieldDef } from "../../../../common/schemas.ts";
import type { RelationshipEdge, RelationshipType } from "../../../../common/relationships.ts";
import { useRelationshipEdgesStore } from "../../../store/relationship-edges-store.ts";
import { useRelationshipTypesStore } from "../../../store/relationship-types-store.ts";
import { useLoaded } from "../../../store/world-data.ts";
import { Field, type FieldWords } from "../../../widgets/field.tsx";
import { humanizeLabel } from "../../../widgets/labels.ts";
import { useLinkTargets, type LinkTargets } from "../../../widgets/link-targets.ts";
import { Tag } from "../../../widgets/tag.tsx";
import type { RelationshipSnapshot } from "../../../store/rules/stored-shapes.ts";
import { ChooseMenu } from "./choose-menu.tsx";

export interface RelationshipListFieldProps extends FieldWords {
  field: RelationshipListFieldDef;
  snapshots: readonly RelationshipSnapshot[];
  onChange: (snapshots: readonly RelationshipSnapshot[]) => void;
  entryId?: string | undefined;
}

/** Some of the entry's relationships, set down as they were when they were chosen. */
export function RelationshipListField(props: RelationshipListFieldProps) {
  const { field, snapshots, onChange, entryId, ...words } = props;
  const id = useId();
  useLoaded(useRelationshipEdgesStore);
  useLoaded(useRelationshipTypesStore);
  const edges = useRelationshipEdgesStore((state) => state.edges);
  const types = useRelationshipTypesStore((state) => state.types);
  const targets = useLinkTargets();
  const offered = useMemo(
    () => offeredRelationships(field, entryId, edges, types, targets),
    [field, entryId, edges, types, targets],
  );
  // Compared by id alone, so an edge whose score has changed since it was chosen is not offered a
  // second time.
  const chosen = new Set(snapshots.map((snapshot) => snapshot.id));
  const wanted = field.target_type ? [field.target_type] : undefined;
  // Gives a line such as "Ally: Mira (3)". A type that is no longer defined gets a label made from
  // its id, and a target that is not found, or has no name, is shown by its id.
  const labelOf = ({ type, target, score }: RelationshipSnapshot) => {
    const label = types.find((one) => one.id === type)?.label ?? humanizeLabel(type);
    return `${label}: ${targets.get(target, wanted)?.name || target} (${score})`;
  };
  // The whole snapshot is added at the end, so the list keeps the order of choosing.
  const lines = offered
    .filter((snapshot) => !chosen.has(snapshot.id))
    .map((snapshot) => ({
      label: labelOf(snapshot),
      onSelect: () => onChange([...snapshots, snapshot]),
    }));
  // Without a maximum the limit is Infinity, which no list reaches. A full list only disables the
  // menu; its tags can still be removed, which makes room again.
  const isFull = snapshots.length >= (field.max_items ?? Infinity);
  return (
    <Field {...words} htmlFor={id}>
      <div className="hvk-input hvk-input--group">
        {snapshots.map((snapshot, position) => (
          <Tag
            key={`${position} ${snapshot.id}`}
            onRemove={() => onChange(snapshots.filter((_, at) => at !== position))}
          >
            {labelOf(snapshot)}
          </Tag>
        ))}
        {offered.length === 0 ? (
          <span id={id} className="hvk-note">
            This entry has no relationships to choose from.
          </span>
        ) : (
          <ChooseMenu id={id} words={words} lines={lines} disabled={lines.length === 0 || isFull} />
        )}
      </div>
    </Field>
  );
}

/**
 * Applies the rules of the field to all edges. A rule that is absent lets everything through, and
 * so does an empty list of categories.
 */
function offeredRelationships(
  field: RelationshipListFieldDef,
  entryId: string | undefined,
  edges: readonly RelationshipEdge[],
  types: readonly RelationshipType[],
  targets: LinkTargets,
): RelationshipSnapshot[] {
  const { target_type, relationship_type, allowed_categories } = field;
  // Only edges that start at this entry count; one that points to it from another is left out.
  return edges
    .filter(({ from_entry_id, type }) => {
      // Undefined if the edge's type is not defined. Such an edge passes when the field has no
      // limit on categories, and fails when it has one.
      const category = types.find((one) => one.id === type)?.category;
      return (
        from_entry_id === entryId &&
        (!relationship_type || type === relationship_type) &&
        (!allowed_categories?.length || (category !== undefined && allowed_categories.includes(category)))
      );
    })
    .filter(
      ({ to_entry_id }) => !target_type || targets.get(to_entry_id, [target_type])?.type === target_type,
    )
    .map(({ id, to_entry_id, type, score }) => ({ id, target: to_entry_id, type, score }));
}
