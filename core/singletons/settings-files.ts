// A row for each of the world files that exist once.
//
// A change of one can travel as data, inside an intent with other changes. Whichever road it takes, it must land the bytes
// that the family's own save would land, so every action is handed to its row.

import type { SingletonAction } from "../../common/cross-family.ts";
import type { SingletonFamily } from "../../common/one-file.ts";
import type { RelationshipType } from "../../common/relationships.ts";
import type { EventTypeConfig, TimelineAnchor } from "../../common/world-settings.ts";
import {
  parseRelationshipTypesYaml,
  planRelationshipTypesWrite,
} from "../formats/relationship-type-format.ts";
import type { StrictReader } from "../formats/singleton-write-gate.ts";
import type { SingletonPreparation } from "../saving/singleton-save.ts";
import { parseActiveCalendarStrict, planActiveCalendarSet } from "./active-calendar.ts";
import { parseEventTypesStrict, planEventTypesWrite } from "./event-types.ts";
import { crossRefIgnores, loreReviewIgnores, namingIgnores, ruleIntegrityIgnores } from "./ignore-lists.ts";
import { importedNotesFile } from "./imported-notes.ts";
import {
  parseInstalledPacksStrict,
  planInstalledPacksAction,
  readInstalledPacks,
} from "./installed-packs.ts";
import { namePatternsFile } from "./name-patterns.ts";
import { planPackRegistryAction, registryRowsOf } from "./pack-registry.ts";
import { simPresetsFile } from "./sim-presets.ts";
import { parseAnchorsStrict, planAnchorsWrite } from "./timeline-anchors.ts";
import { variablesFile } from "./variables.ts";
import { worldProfileFile } from "./world-profile.ts";

interface SettingsFile {
  /** The text that the action lands over the prior text; null when it changes nothing. Judges it, and refuses by throwing. */
  plan: (root: string, prior: string | null, action: SingletonAction) => string | null;
  /** For the screens, which get a token with it. Absent where channels of its own serve the file. */
  read?: (root: string) => Promise<unknown>;
  /** Tells whether any save can go through; where none can, the person learns it as the world opens. */
  parseStrict: StrictReader<unknown>;
}

export const SETTINGS_FILES: Readonly<Record<SingletonFamily, SettingsFile>> = {
  variables: variablesFile,
  "sim-presets": simPresetsFile,
  "name-patterns": namePatternsFile,
  "world-profile": worldProfileFile,
  "imported-notes": importedNotesFile,
  "ignores:crossref": crossRefIgnores,
  "ignores:naming": namingIgnores,
  "ignores:lore-review": loreReviewIgnores,
  "ignores:rule-integrity": ruleIntegrityIgnores,
  "event-types": {
    plan: (root, prior, { types }) => planEventTypesWrite(root, prior, list<EventTypeConfig>(types)),
    parseStrict: parseEventTypesStrict,
  },
  "timeline-anchors": {
    plan: (root, prior, { anchors }) => planAnchorsWrite(root, prior, list<TimelineAnchor>(anchors)),
    parseStrict: parseAnchorsStrict,
  },
  "relationship-types": {
    plan: (_root, prior, { types }) => planRelationshipTypesWrite(prior, list<RelationshipType>(types)),
    parseStrict: parseRelationshipTypesYaml,
  },
  "active-calendar": {
    plan: (root, prior, { id }) => planActiveCalendarSet(root, prior, id as string),
    parseStrict: parseActiveCalendarStrict,
  },
  "pack-registry": {
    plan: (_root, prior, { action }) => planPackRegistryAction(prior, action),
    parseStrict: registryRowsOf,
  },
  "installed-packs": {
    plan: (_root, prior, action) => planInstalledPacksAction(prior, action),
    read: readInstalledPacks,
    parseStrict: parseInstalledPacksStrict,
  },
};

export function planSingletonAction(root: string, action: SingletonAction): SingletonPreparation {
  const { family } = action;
  if (!Object.hasOwn(SETTINGS_FILES, family)) {
    throw new Error(`no settings file is changed by this action: ${JSON.stringify(action)}`);
  }
  return (prior) => SETTINGS_FILES[family].plan(root, prior, action);
}

function list<Item>(value: unknown): Item[] {
  if (Array.isArray(value)) return value as Item[];
  throw new Error("the change does not carry the new list");
}
