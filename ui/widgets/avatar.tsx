/*
 * Draws a name as its initials on a ground picked from a fixed list by a hash of the whole name.
 */
import { hashOfText } from "./text-hash.ts";

const grounds = ["character", "species", "culture", "place", "spell", "faction", "quest", "class"];

/** A person's initials on a colour that stays theirs. */
export function Avatar({ name }: { name: string }) {
  const words = name.trim().split(/\s+/).filter(Boolean);
  // "Ann van Dyke" gives AD, a single word gives one letter and a blank name none.
  const initials = [words[0], words.length > 1 ? words.at(-1) : undefined]
    .map((word) => /./u.exec(word ?? "")?.[0] ?? "")
    .join("")
    .toUpperCase();
  const ground = grounds[hashOfText(name) % grounds.length];
  return (
    <span
      className="hvk-avatar"
      role="img"
      aria-label={name}
      title={name}
      data-entry-type={ground}
      data-initials={initials}
    />
  );
}
