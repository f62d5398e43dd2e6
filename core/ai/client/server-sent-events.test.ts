/*
 * Feeds `SseParser` the same text cut in different ways and expects the same events each time.
 */
import { expect, test } from "vitest";
import { SseParser } from "./server-sent-events.ts";

function eventsOf(pieces: readonly string[]): string[] {
  const parser = new SseParser();
  return [...pieces.flatMap((piece) => parser.push(piece)), ...parser.end()].map(
    ({ event, data }) => `${event}=${data}`,
  );
}

// A bare `data` line adds an empty line, so the second case ends in a line break.
test.each([
  [
    "mixed line breaks",
    "event: a\r\ndata: 1\r\rdata: 2\n\nevent: b\rdata: 3\r\n\r\n",
    ["a=1", "message=2", "b=3"],
  ],
  ["several data lines, one space taken from each", "data:a\ndata:  b\ndata\n\n", ["message=a\n b\n"]],
  [
    "comments, other fields, and a name without data",
    ": hi\nid: 4\nevent: lost\n\ndata: x\n\n",
    ["message=x"],
  ],
  ["a last event without its blank line", "event: done\ndata: x", ["done=x"]],
  ["a last line that ends in a carriage return", "data: x\revent: done\r", ["done=x"]],
])("reads %s, wherever the text is cut", (_name, text, events) => {
  expect(eventsOf(text.split(""))).toEqual(events);
  // The empty middle piece matters after a carriage return: the parser must go on waiting for a
  // possible line feed.
  for (let cut = 0; cut <= text.length; cut++) {
    expect(eventsOf([text.slice(0, cut), "", text.slice(cut)]), `cut at ${cut}`).toEqual(events);
  }
});
