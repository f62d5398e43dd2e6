import type { ByteToken } from "../../common/persistence.ts";
import type { Schema } from "../../common/schemas.ts";
import { messageOf } from "../../common/unknown-values.ts";
import { bridge } from "../bridge/devadidov.ts";
import { takeOverTypes } from "../widgets/entry-types.ts";
import { createWorldData } from "./world-data.ts";

export interface SchemasData {
  /** The world's entry types, in the order in which they are shown. */
  schemas: readonly Schema[];
  /** The read token of each type's file, by type id. */
  tokens: Readonly<Record<string, ByteToken>>;
}

interface SchemasActions {
  /** Reads the types again and answers them; throws when they cannot be read. */
  reload(): Promise<SchemasData>;
  /** Takes over the types that a save has answered; their tokens are then read anew. */
  replaceSchemas(schemas: readonly Schema[]): void;
}

/**
 * The open world's entry types. They stay on screen while another world opens, and the world store reads the new
 * ones: without them no entry could be named by its type.
 */
export const useSchemasStore = createWorldData<SchemasData, SchemasActions>({
  empty: { schemas: [], tokens: {} },
  keptOverWorldChange: true,
  async read() {
    const { items, tokens } = await bridge().oneFileListWithTokens("schema");
    return { schemas: (items as Schema[]).toSorted(inDisplayOrder), tokens };
  },
  actions: ({ get, set }) => ({
    async reload() {
      await get().refresh();
      const { status, error, schemas, tokens } = get();
      if (status === "error") throw new Error(error ?? messageOf(undefined));
      return { schemas, tokens };
    },
    replaceSchemas(schemas) {
      set({ schemas: schemas.toSorted(inDisplayOrder) });
      void get().refresh();
    },
  }),
});

// Before any screen hears of new types, so that it draws them with their own icons.
useSchemasStore.subscribe(({ schemas }) => takeOverTypes(schemas));

const byName = new Intl.Collator();

function inDisplayOrder(one: Schema, other: Schema): number {
  return one.sort_order - other.sort_order || byName.compare(one.name, other.name);
}

export function schemaOf(schemas: readonly Schema[], type: string): Schema | undefined {
  return schemas.find((schema) => schema.id === type);
}
