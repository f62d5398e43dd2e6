/** Turns text that arrives in pieces of any size into whole server-sent events. */

export interface SseEvent {
  /** "message" when the event gave no name. */
  event: string;
  data: string;
}

/** Serves one response. It keeps only the unfinished line and the unfinished event. */
export class SseParser {
  #line = "";
  /** A carriage return ended the last piece: its line waits, since a line feed may belong to the same break. */
  #returnWaits = false;
  #eventName = "";
  #dataLines: string[] = [];

  /** The events that this piece completed. */
  push(piece: string): SseEvent[] {
    const text = this.#returnWaits ? `\r${piece}` : piece;
    this.#returnWaits = text.endsWith("\r");
    const parts = (this.#returnWaits ? text.slice(0, -1) : text).split(/\r\n|\n|\r/);
    const unfinished = parts.pop() ?? "";
    const events = parts.flatMap((part) => this.#endLine(part));
    this.#line += unfinished;
    return events;
  }

  /** The last event counts even when no blank line follows it. */
  end(): SseEvent[] {
    return [...this.#endLine(""), ...this.#endLine("")];
  }

  #endLine(rest: string): SseEvent[] {
    const line = this.#line + rest;
    this.#line = "";
    if (line === "") return this.#endEvent();
    const colon = line.indexOf(":");
    const field = colon < 0 ? line : line.slice(0, colon);
    const value = colon < 0 ? "" : line.slice(line[colon + 1] === " " ? colon + 2 : colon + 1);
    if (field === "event") this.#eventName = value;
    if (field === "data") this.#dataLines.push(value);
    return [];
  }

  #endEvent(): SseEvent[] {
    const event = { event: this.#eventName || "message", data: this.#dataLines.join("\n") };
    const hasData = this.#dataLines.length > 0;
    this.#eventName = "";
    this.#dataLines = [];
    return hasData ? [event] : [];
  }
}
