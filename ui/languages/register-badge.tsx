/*
 * Draws a register as a chip in one of five entry-type colours, picked by a hash of its id.
 */
import type { LanguageRegister } from "../../common/languages/language-entry.ts";
import { Chip } from "../widgets/chip.tsx";
import { entryTypeColor } from "../widgets/entry-types.ts";

const COLOURED_LIKE = ["spell", "character", "place", "culture", "dialogue"] as const;

/** The same for a register wherever it is shown. */
function coloursOf(registerId: string) {
  let hash = 0;
  // `| 0` keeps the sum a signed 32-bit number, so it can be negative. For "ab" it is 97 * 31 + 98
  // = 3105, and 3105 % 5 = 0 picks "spell".
  for (let at = 0; at < registerId.length; at++) hash = (hash * 31 + registerId.charCodeAt(at)) | 0;
  return entryTypeColor(COLOURED_LIKE[Math.abs(hash) % COLOURED_LIKE.length]!);
}

export function RegisterBadge(props: {
  id: string | null | undefined;
  registers: readonly LanguageRegister[];
}) {
  if (!props.id) return <Chip className="register-badge--none">Not set</Chip>;
  const register = props.registers.find(({ id }) => id === props.id);
  if (!register) return <Chip className="register-badge--unknown">{props.id}</Chip>;
  const { fill, text } = coloursOf(register.id);
  return (
    <Chip variant="entry-type" accentColor={`var(${fill})`} textColor={`var(${text})`}>
      {register.name}
    </Chip>
  );
}
