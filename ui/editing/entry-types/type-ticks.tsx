/*
 * Draws a tick box for each entry type in the store and hands the changed choice to the parent,
 * which holds it. A new tick goes to the end, so ["b"] becomes ["b", "a"]. Chosen ids without a
 * type in the store get no box, but stay in the array.
 */
import { useSchemasStore } from "../../store/schemas-store.ts";
import { TickBox } from "../../widgets/tick.tsx";

interface TypeTicksProps {
  chosen: readonly string[];
  onChange: (types: string[]) => void;
}

/** All entry types of the world, to choose some of them. */
export function TypeTicks({ chosen, onChange }: TypeTicksProps) {
  const schemas = useSchemasStore((state) => state.schemas);
  return (
    <fieldset className="hvk-field hvk-wide entry-types__ticks">
      <legend className="hvk-field__label">Entry types</legend>
      {schemas.map(({ id, name }) => (
        <TickBox
          key={id}
          checked={chosen.includes(id)}
          onChange={(isChosen) =>
            onChange(isChosen ? [...chosen, id] : chosen.filter((other) => other !== id))
          }
        >
          {name}
        </TickBox>
      ))}
    </fieldset>
  );
}
