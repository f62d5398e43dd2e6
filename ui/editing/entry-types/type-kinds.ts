import { dequal } from "dequal";
import { useEffect, useState } from "react";

import type { Schema } from "../../../common/schemas.ts";
import { bridge } from "../../bridge/devadidov.ts";

/** What the world's game system brings along, to tell the person's own work from it. */
export interface BuiltInTypes {
  shapes: Readonly<Record<string, Schema>>;
  /** Types whose file is one that Tavro shipped earlier: old, but nobody's work. */
  earlier: readonly string[];
}

export type TypeKind = "Built-in" | "Built-in, changed" | "Custom";

export function typeKind(schema: Schema, { shapes, earlier }: BuiltInTypes): TypeKind {
  if (!Object.hasOwn(shapes, schema.id)) return "Custom";
  const { object_uid: _own, ...content } = schema;
  const { object_uid: _theirs, ...shape } = shapes[schema.id]!;
  return dequal(content, shape) || earlier.includes(schema.id) ? "Built-in" : "Built-in, changed";
}

/** Null until they are read. Read again whenever the world's types change. */
export function useBuiltInTypes(schemas: readonly Schema[]): BuiltInTypes | null {
  const [types, setTypes] = useState<BuiltInTypes | null>(null);
  useEffect(() => {
    let isCurrent = true;
    Promise.all([bridge().schemasActiveTemplateShapes(), bridge().schemasEarlierBuiltInIds()]).then(
      ([shapes, earlier]) => isCurrent && setTypes({ shapes, earlier }),
      (error: unknown) => console.warn("[devadidov] the built-in entry types could not be read:", error),
    );
    return () => {
      isCurrent = false;
    };
  }, [schemas]);
  return types;
}
