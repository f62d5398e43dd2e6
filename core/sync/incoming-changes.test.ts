/*
 * Hands classifyIncoming one upsert at a time that must not become a member of a save, and expects
 * a skip whose reason names the path.
 */
import { expect, test } from "vitest";

import { classifyIncoming } from "./incoming-changes.ts";

// The list `- harvest` parses well but is no mapping, so it gets the same reason as the wrong id
// `festival`.
test.for([
  ["places/a.md", Buffer.from([0xff]), "is not readable text"],
  ["places/a.md", "---\nname: [\n---\n", "has details Tavro cannot read"],
  ["calendars/harvest.yaml", "id: [", "has details Tavro cannot read"],
  ["calendars/harvest.yaml", "id: festival", "gives itself a different name"],
  ["calendars/harvest.yaml", "- harvest", "gives itself a different name"],
  ["images/.thumbs/a.png", "x", "is not an entry"],
  ["_world/variables.yaml", "a: 1", "is not in a form"],
] as const)("%s that cannot be recorded is left alone (%#)", ([path, content, why]) => {
  const verdict = classifyIncoming(
    { kind: "upsert", path, content: Buffer.from(content) },
    { places: "place" },
    [],
  );
  expect(verdict).toEqual({ path, skip: expect.stringContaining(`${path} ${why}`) });
});
