import { useState } from "react";

/**
 * The values outside the offered ones that a field has held while its form is open, for instance from the file. They
 * stay on offer, so that whoever looks at another choice can go back.
 */
export function useUnofferedValues(value: string, isOffered: (value: string) => boolean): readonly string[] {
  const [held, setHeld] = useState<readonly string[]>([]);
  const known = value === "" || held.includes(value) ? held : [...held, value];
  if (known !== held) setHeld(known);
  return known.filter((one) => !isOffered(one));
}
