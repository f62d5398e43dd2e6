import { schemaOf, useSchemasStore } from "../store/schemas-store.ts";
import { humanizeLabel } from "../widgets/labels.ts";

/** What the open world calls an entry type. */
export function useTypeName(): (type: string) => string {
  const schemas = useSchemasStore((state) => state.schemas);
  return (type) => schemaOf(schemas, type)?.name ?? humanizeLabel(type);
}
