/**
 * The model writes one JSON object whose top-level key "answer" holds the answer. While that object arrives, the person
 * is to watch the answer grow and never see JSON. This is a preview: the stored answer comes from the whole object.
 */
import { type StreamListener } from "../client/broker-event-stream.ts";

const ANSWER_KEY = "answer";
const ESCAPES: ReadonlyMap<string, string> = new Map([
  ["n", "\n"],
  ["t", "\t"],
  ["r", "\r"],
  ["b", "\b"],
  ["f", "\f"],
]);

/** Serves one stream. A piece may end anywhere, and costs only its own length. */
export class AnswerStreamExtractor {
  #phase: "seek" | "answer" | "done" = "seek";
  #text = "";
  /** An escape that has not arrived whole. */
  #unread = "";
  /** The first half of a character, until its second half comes. */
  #highSurrogate = "";

  /** Null before the object has begun. */
  #depth: number | null = null;
  /** The beginning of the string that is being passed, enough to know the key; null outside strings. */
  #string: string | null = null;
  #isEscaped = false;
  #awaits: "colon" | "value" | null = null;

  get text(): string {
    return this.#text;
  }

  get complete(): boolean {
    return this.#phase === "done";
  }

  /** The answer so far. */
  push(chunk: string): string {
    let at = 0;
    while (this.#phase === "seek" && at < chunk.length) this.#scan(chunk.charAt(at++));
    if (this.#phase === "answer") this.#decode(this.#unread + chunk.slice(at));
    return this.#text;
  }

  #scan(character: string): void {
    if (this.#depth === null) {
      if (character === "{") this.#depth = 1;
      return;
    }
    if (this.#string !== null) return this.#scanString(this.#string, character);
    if (" \t\r\n".includes(character)) return;
    const awaited = this.#awaits;
    this.#awaits = null;
    if (awaited === "value" && character === '"') this.#phase = "answer";
    else if (awaited === "colon" && character === ":") this.#awaits = "value";
    else if (character === '"') this.#string = "";
    else if (character === "{" || character === "[") this.#depth += 1;
    else if (character === "}" || character === "]") this.#depth -= 1;
  }

  #scanString(soFar: string, character: string): void {
    if (character === '"' && !this.#isEscaped) {
      if (this.#depth === 1 && soFar === ANSWER_KEY) this.#awaits = "colon";
      this.#string = null;
      return;
    }
    this.#isEscaped = character === "\\" && !this.#isEscaped;
    if (soFar.length <= ANSWER_KEY.length) this.#string = soFar + character;
  }

  #decode(raw: string): void {
    let decoded = this.#highSurrogate;
    let at = 0;
    while (at < raw.length && this.#phase === "answer") {
      const character = raw.charAt(at);
      if (character !== "\\") {
        if (character === '"') this.#phase = "done";
        else decoded += character;
        at += 1;
        continue;
      }
      const length = raw[at + 1] === "u" ? 6 : 2;
      if (at + length > raw.length) break;
      decoded += unescaped(raw.slice(at + 1, at + length));
      at += length;
    }
    this.#unread = raw.slice(at);
    const last = decoded.slice(-1);
    this.#highSurrogate = last >= "\ud800" && last <= "\udbff" ? last : "";
    this.#text += this.#highSurrogate ? decoded.slice(0, -1) : decoded;
  }
}

function unescaped(escape: string): string {
  if (escape.length === 1) return ESCAPES.get(escape) ?? escape;
  return /^u[0-9a-fA-F]{4}$/.test(escape) ? String.fromCharCode(Number.parseInt(escape.slice(1), 16)) : "";
}

/** Tells the whole answer so far whenever it has grown, and the empty text when the call begins again. */
export function answerPreview(onAnswerText: (text: string) => void): StreamListener {
  let extractor = new AnswerStreamExtractor();
  return (event) => {
    if (event.type === "reset") {
      extractor = new AnswerStreamExtractor();
      onAnswerText("");
      return;
    }
    const before = extractor.text.length;
    if (extractor.push(event.text).length > before) onAnswerText(extractor.text);
  };
}
