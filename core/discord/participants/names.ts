import { isUuid } from "../../../common/discord/ids.ts";

const MAX_LABEL = 64;

/** One line of at most 64 characters, or null when nothing is left. */
export function labelOf(raw: unknown): string | null {
  return (typeof raw === "string" && raw.replaceAll(/\s+/g, " ").trim().slice(0, MAX_LABEL)) || null;
}

/** Null for what looks like an id or a token rather than a name. */
export function safeDiscordName(raw: unknown): string | null {
  const name = labelOf(raw);
  if (name === null) return null;
  const isToken = name.length > 32 && !name.includes(" ");
  return isToken || /^[0-9]{15,}$/.test(name) || isUuid(name) ? null : name;
}

export function unmappedLabel(discordName: string | null): string {
  return discordName === null ? "Unmapped (Discord user)" : `Unmapped (Discord: ${discordName})`;
}

export function mappedLabel(productLabel: string | null | undefined, discordName: string | null): string {
  return safeDiscordName(productLabel) ?? discordName ?? "Mapped participant";
}
