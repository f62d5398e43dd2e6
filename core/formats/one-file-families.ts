// How each family of one-file objects is really read and written. Whatever judges or records a family's files must
// describe exactly what its writer puts on disk, so every row is made of the family's own reader and writer.
// Pure: nothing here touches a world.

import type { OneFileObjectAddress, OneFileObjectKind } from "../../common/one-file.ts";
import { serializeMarkdown } from "./entry-file-format.ts";
import { parseMarkdownUncached } from "../../common/markdown-text.ts";
import { ownValue } from "../../common/unknown-values.ts";
import {
  CALENDAR_CANONICAL_DOMAIN,
  ENUM_LIST_CANONICAL_DOMAIN,
  RELATIONSHIP_EDGE_CANONICAL_DOMAIN,
  SCHEMA_CANONICAL_DOMAIN,
  VOCABULARY_CANONICAL_DOMAIN,
} from "./canonical-hash.ts";
import type { CanonicalHashDomain } from "./canonical-hash.ts";
import { CALENDAR_TEXT_KEYS, parseCalendarYaml, serialiseCalendarYaml } from "./calendar-format.ts";
import {
  EDGE_TEXT_KEYS,
  parseRelationshipEdgeYaml,
  serialiseRelationshipEdgeYaml,
} from "./relationship-edge-format.ts";
import { parseSchemaYaml, serialiseSchemaYaml } from "./entry-types/schema-format.ts";
import { oneFileObjectPath } from "./one-file-address.ts";
import { parseEnumListYaml, serialiseEnumList } from "./pick-list-format.ts";
import {
  CALENDAR_ANCHORS,
  ENUM_LIST_ANCHORS,
  preserveUnknownContent,
  RELATIONSHIP_EDGE_ANCHORS,
  SCHEMA_ANCHORS,
} from "./preserve-unknown-content.ts";
import type { ArrayAnchor } from "./preserve-unknown-content.ts";

/** From a file's text to the text that comes back, or null when the family cannot read it or cannot keep all of it. */
export type RoundTrip = (bytes: string) => string | null;

export interface OneFileObjectFamily {
  kind: OneFileObjectKind;
  /** The rule by which two versions of an object count as the same. */
  domain: CanonicalHashDomain;
  /** What a save that changes nothing would leave on disk. */
  roundTrip: RoundTrip;
  /** The same without the merge that carries unknown content over. */
  serialiserRoundTrip: RoundTrip;
  anchors: readonly ArrayAnchor[];
  /** Where the family reads text, whatever YAML takes it for. */
  textKeys: ReadonlySet<string>;
  relativePath: (address: OneFileObjectAddress) => string;
}

const FAMILIES: Record<OneFileObjectKind, OneFileObjectFamily> = {
  vocabulary: vocabularyFamily(),
  edge: {
    ...yamlFamily("edge", RELATIONSHIP_EDGE_CANONICAL_DOMAIN, RELATIONSHIP_EDGE_ANCHORS, (bytes) =>
      nullIfUnreadable(() => serialiseRelationshipEdgeYaml(parseRelationshipEdgeYaml(bytes))),
    ),
    textKeys: EDGE_TEXT_KEYS,
  },
  schema: yamlFamily("schema", SCHEMA_CANONICAL_DOMAIN, SCHEMA_ANCHORS, (bytes) =>
    nullIfUnreadable(() => serialiseSchemaYaml(parseSchemaYaml(bytes))),
  ),
  calendar: {
    ...yamlFamily("calendar", CALENDAR_CANONICAL_DOMAIN, CALENDAR_ANCHORS, (bytes) => {
      const calendar = parseCalendarYaml(bytes);
      return calendar && serialiseCalendarYaml(calendar);
    }),
    textKeys: CALENDAR_TEXT_KEYS,
  },
  enum_list: yamlFamily("enum_list", ENUM_LIST_CANONICAL_DOMAIN, ENUM_LIST_ANCHORS, (bytes) => {
    const list = parseEnumListYaml(bytes);
    return list && serialiseEnumList(list);
  }),
};

export function oneFileObjectFamily(kind: OneFileObjectKind): OneFileObjectFamily {
  const family = ownValue(FAMILIES, kind);
  if (!family) {
    throw new Error(
      `'${kind}' has no one-file family: entries have their own executor, and nothing else has a routing rule`,
    );
  }
  return family;
}

function nullIfUnreadable(roundTrip: () => string): string | null {
  try {
    return roundTrip();
  } catch {
    return null;
  }
}

function yamlFamily(
  kind: OneFileObjectKind,
  domain: CanonicalHashDomain,
  anchors: readonly ArrayAnchor[],
  serialiserRoundTrip: RoundTrip,
): OneFileObjectFamily {
  const roundTrip: RoundTrip = (bytes) => {
    const serialised = serialiserRoundTrip(bytes);
    if (serialised === null) return null;
    const merged = preserveUnknownContent(bytes, serialised, serialised, anchors);
    return merged.ok ? merged.bytes : null;
  };
  return {
    kind,
    domain,
    roundTrip,
    serialiserRoundTrip,
    anchors,
    textKeys: new Set(),
    relativePath: oneFileObjectPath,
  };
}

/** A word's front matter is written back whole, so there is nothing to merge. */
function vocabularyFamily(): OneFileObjectFamily {
  const roundTrip: RoundTrip = (bytes) => {
    const { data, content, parseErrors } = parseMarkdownUncached(bytes);
    return parseErrors.length > 0 ? null : serializeMarkdown(data, content);
  };
  return {
    kind: "vocabulary",
    domain: VOCABULARY_CANONICAL_DOMAIN,
    roundTrip,
    serialiserRoundTrip: roundTrip,
    anchors: [],
    textKeys: new Set(),
    relativePath: oneFileObjectPath,
  };
}
