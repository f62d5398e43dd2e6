/** What the broker's stand-in finds in a passage when no answer was scripted. */
import type { BrokerCall } from "./broker.ts";

export const messageOfCall = ({ messages }: BrokerCall): string => messages[0]?.content ?? "";

export function passageOf(call: BrokerCall): string {
  return /^"""\n([\s\S]*)\n"""$/m.exec(messageOfCall(call))?.[1] ?? "";
}

export const sentencesOf = (text: string): string[] =>
  text.split(/(?<=[.!?])\s+|\n+/).filter((one) => one.trim());

/** Every name of two or more capitalised words, as a character, with the sentence that first names it. */
export function plainEntities(call: BrokerCall): object[] {
  const offered =
    messageOfCall(call)
      .split(/^Entry types the user has.*$/m)
      .at(-1) ?? "";
  const types = offered.split(/^- /m).slice(1);
  const chosen = types.find((lines) => lines.startsWith("character ")) ?? types[0];
  if (!chosen) return [];
  const field =
    /^ {4}(\S+) \(.*, long_text\)$/m.exec(chosen)?.[1] ?? /^ {4}(\S+) \(.*, text\)$/m.exec(chosen)?.[1];
  const firstMentions = new Map<string, string>();
  for (const sentence of sentencesOf(passageOf(call))) {
    for (const [name] of sentence.matchAll(/(?!The |A )\p{Lu}\p{Ll}+(?: \p{Lu}\p{Ll}+)+/gu))
      if (!firstMentions.has(name)) firstMentions.set(name, sentence);
  }
  return [...firstMentions].map(([name, quote]) => ({
    type: chosen.split(" ", 1)[0],
    name,
    aliases: [],
    facts: field ? [{ field, value: quote, support: "stated", quote }] : [],
    quote,
    reasoning: "The passage gives this name.",
  }));
}
