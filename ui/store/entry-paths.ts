import { useSchemasStore } from "./schemas-store.ts";

/** Where a new entry of this type is written: in the folder of its type. */
export function entryPathFor(type: string, id: string): string {
  const schema = useSchemasStore.getState().schemas.find((one) => one.id === type);
  return `${schema?.folder ?? type}/${id}.md`;
}
