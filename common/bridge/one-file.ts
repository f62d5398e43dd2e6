import type { LoreReviewScanResult, RuleContradictionScanResult } from "../ai/review-scans.ts";
import type { CalendarDefinition } from "../calendars.ts";
import type {
  EnumList,
  OneFileIntentOutcome,
  OneFileIntentRequest,
  OneFileListing,
  OneFileObjectKind,
  SingletonFamily,
  SingletonListing,
} from "../one-file.ts";
import type { ByteToken } from "../persistence.ts";
import type { SetAside } from "../world.ts";
import type { RandomFilterSet } from "../random-filter-sets.ts";
import type { RelationshipEdge, RelationshipEdgeDraft, RelationshipType } from "../relationships.ts";
import type {
  CrossRefIgnore,
  FindingIgnore,
  FindingsFile,
  LoreReviewFinding,
  NamingIgnore,
  NewIgnore,
  PinnedContextFile,
  RuleContradictionFinding,
} from "../review-findings.ts";
import type {
  EventTypeConfig,
  NamePatternStep,
  OldCalendarSettings,
  SimPreset,
  TimelineAnchor,
  Variable,
  WorldProfile,
} from "../world-settings.ts";
import { ask, request, worldSave } from "./kinds.ts";

/** A save over exactly what its read served; the token it answers is good for the next one. */
type ReadTokenSave = { ok: true; token: string } | { ok: false; reason: string };

// A save hands back the token of the list that the screen was built from, so that the core can
// refuse when the file has changed since.

export const oneFileCalls = {
  /** The settings files that cannot be understood, and so take no change. */
  settingsFilesDamaged: ask<string[]>("settings-files:damaged"),
  /** They begin anew, and what they held is kept beside them. */
  settingsFilesSetDamagedAside: request<[expectedPath: string], SetAside>("settings-files:setDamagedAside"),
  singletonsListWithToken: request<[family: SingletonFamily], SingletonListing>("singletons:listWithToken"),
  randomFilterSetsList: ask<RandomFilterSet[]>("random-filter-sets:list"),
  randomFilterSetsSave: worldSave<[filterSet: RandomFilterSet], RandomFilterSet[]>("random-filter-sets:save"),
  randomFilterSetsDelete: worldSave<[id: string], RandomFilterSet[]>("random-filter-sets:delete"),
  namingIgnoresList: ask<NamingIgnore[]>("naming-ignores:list"),
  namingIgnoresSave: worldSave<[ignore: NewIgnore<NamingIgnore>, token: ByteToken], NamingIgnore[]>(
    "naming-ignores:save",
  ),
  namingIgnoresSaveMany: worldSave<
    [ignores: readonly NewIgnore<NamingIgnore>[], token: ByteToken],
    NamingIgnore[]
  >("naming-ignores:saveMany"),
  namingIgnoresDelete: worldSave<[key: string, token: ByteToken], NamingIgnore[]>("naming-ignores:delete"),
  crossrefIgnoresList: ask<CrossRefIgnore[]>("crossref-ignores:list"),
  crossrefIgnoresSave: worldSave<[ignore: NewIgnore<CrossRefIgnore>, token: ByteToken], CrossRefIgnore[]>(
    "crossref-ignores:save",
  ),
  crossrefIgnoresDelete: worldSave<[key: string, token: ByteToken], CrossRefIgnore[]>(
    "crossref-ignores:delete",
  ),
  variablesList: ask<Variable[]>("variables:list"),
  variablesSave: worldSave<[variable: Variable, token: ByteToken], Variable[]>("variables:save"),
  variablesDelete: worldSave<[name: string, token: ByteToken], Variable[]>("variables:delete"),
  simPresetsList: ask<SimPreset[]>("sim-presets:list"),
  simPresetsSave: worldSave<[preset: SimPreset, token: ByteToken], SimPreset[]>("sim-presets:save"),
  simPresetsDelete: worldSave<[id: string, token: ByteToken], SimPreset[]>("sim-presets:delete"),

  readAnchors: ask<{ anchors: TimelineAnchor[]; token: string }>("timeline:readAnchors"),
  writeAnchors: worldSave<[payload: { anchors: readonly TimelineAnchor[]; token: string }], ReadTokenSave>(
    "timeline:writeAnchors",
  ),
  readCalendarConfig: ask<OldCalendarSettings>("calendar:readConfig"),
  /** `problem`: why the file could not be read. The types are the built-in ones then, and no save goes through. */
  readEventTypes: ask<{ types: EventTypeConfig[]; token: string; problem?: string }>("eventTypes:read"),
  writeEventTypes: worldSave<[payload: { types: readonly EventTypeConfig[]; token: string }], ReadTokenSave>(
    "eventTypes:write",
  ),

  oneFileListWithTokens: request<[kind: OneFileObjectKind], OneFileListing<unknown>>(
    "oneFile:listWithTokens",
  ),
  calendarsList: ask<CalendarDefinition[]>("calendars:list"),
  calendarsSave: worldSave<[calendar: CalendarDefinition, token?: ByteToken], CalendarDefinition[]>(
    "calendars:save",
  ),
  calendarsConfigGetActive: ask<string>("calendars-config:get-active"),
  calendarsConfigSetActive: worldSave<[calendarId: string, token?: ByteToken], void>(
    "calendars-config:set-active",
  ),
  enumListsList: ask<EnumList[]>("enum-lists:list"),
  enumListsSave: worldSave<[list: EnumList, token: ByteToken], EnumList[]>("enum-lists:save"),
  namePatternsSet: worldSave<[cultureId: string, steps: readonly NamePatternStep[], token: ByteToken], void>(
    "name-patterns:set",
  ),
  worldProfileSet: worldSave<[profile: WorldProfile, token: ByteToken], void>("world-profile:set"),
  relationshipTypesList: ask<RelationshipType[]>("relationship-types:list"),
  relationshipsList: ask<RelationshipEdge[]>("relationships:list"),
  relationshipsSave: worldSave<[edge: RelationshipEdgeDraft, token?: ByteToken], RelationshipEdge[]>(
    "relationships:save",
  ),
  relationshipsSaveIntent: worldSave<[intent: OneFileIntentRequest], OneFileIntentOutcome>(
    "relationships:saveIntent",
  ),

  loreReviewFindingsRead: ask<FindingsFile<LoreReviewFinding>>("lore-review-findings:read"),
  loreReviewFindingsWrite: request<
    [scanId: string, findings: readonly LoreReviewFinding[]],
    FindingsFile<LoreReviewFinding>
  >("lore-review-findings:write"),
  loreReviewFindingsClear: ask<FindingsFile<LoreReviewFinding>>("lore-review-findings:clear"),
  loreReviewScanEntry: request<[request: { entry_id: string }], LoreReviewScanResult>(
    "lore-review:scanEntry",
  ),
  ruleContradictionFindingsRead: ask<FindingsFile<RuleContradictionFinding>>(
    "rule-contradiction-findings:read",
  ),
  ruleContradictionFindingsWrite: request<
    [scanId: string, findings: readonly RuleContradictionFinding[]],
    FindingsFile<RuleContradictionFinding>
  >("rule-contradiction-findings:write"),
  ruleContradictionFindingsClear: ask<FindingsFile<RuleContradictionFinding>>(
    "rule-contradiction-findings:clear",
  ),
  ruleContradictionScanPair: request<
    [request: { rule_id: string; entry_id: string }],
    RuleContradictionScanResult
  >("rule-contradiction:scanPair"),
  loreReviewIgnoresList: ask<FindingIgnore[]>("lore-review-ignores:list"),
  loreReviewIgnoresSave: worldSave<[ignore: NewIgnore<FindingIgnore>, token: ByteToken], FindingIgnore[]>(
    "lore-review-ignores:save",
  ),
  loreReviewIgnoresDelete: worldSave<[key: string, token: ByteToken], FindingIgnore[]>(
    "lore-review-ignores:delete",
  ),
  ruleIntegrityIgnoresList: ask<FindingIgnore[]>("rule-integrity-ignores:list"),
  ruleIntegrityIgnoresSave: worldSave<[ignore: NewIgnore<FindingIgnore>, token: ByteToken], FindingIgnore[]>(
    "rule-integrity-ignores:save",
  ),
  ruleIntegrityIgnoresDelete: worldSave<[key: string, token: ByteToken], FindingIgnore[]>(
    "rule-integrity-ignores:delete",
  ),

  halvekContextList: ask<PinnedContextFile>("halvek-context:list"),
  halvekContextPinEntry: worldSave<[entryId: string], PinnedContextFile>("halvek-context:pinEntry"),
  halvekContextUnpinEntry: worldSave<[entryId: string], PinnedContextFile>("halvek-context:unpinEntry"),
};
