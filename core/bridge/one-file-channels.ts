/** What the page asks of objects stored one to a file, and of settings files, with the tokens its saves hand back. */
import { oneFileCalls } from "../../common/bridge/one-file.ts";
import type { EnumList, OneFileListing, SingletonFamily } from "../../common/one-file.ts";
import { isMapping } from "../../common/unknown-values.ts";
import { listCalendars } from "../schemas/calendars.ts";
import { listRelationshipEdges } from "../schemas/relationship-edges.ts";
import { ensureSchemasMigrated } from "../schemas/schema-migration.ts";
import { listSchemasFromDisk } from "../formats/entry-types/schema-store.ts";
import { requireWorldRoot } from "./world-helpers.ts";
import {
  crossRefIgnores,
  loreReviewIgnores,
  namingIgnores,
  ruleIntegrityIgnores,
} from "../singletons/ignore-lists.ts";
import { listWithTokens } from "../saving/one-file-intent.ts";
import { listEnumLists } from "../formats/pick-list-format.ts";
import { upsertEnumList } from "../singletons/pick-list-save.ts";
import { readInstalledPacks } from "../singletons/installed-packs.ts";
import { readNamePatterns } from "../singletons/name-patterns.ts";
import { listPresets, parseSimPresetsStrict } from "../singletons/sim-presets.ts";
import { isSingletonFamily } from "../formats/singleton-keys.ts";
import type { StrictReader } from "../formats/singleton-write-gate.ts";
import { listSingletonWithToken } from "../singletons/singleton-listing.ts";
import { listVariables, parseVariablesStrict } from "../singletons/variables.ts";
import { readWorldProfile } from "../singletons/world-profile.ts";
import { textOrUndefined } from "./argument-checks.ts";
import { readActiveCalendar } from "./calendar-channels.ts";
import { readRegistryIndex } from "../singletons/pack-registry.ts";
import { listPacks } from "../studio/registry/pack-operations.ts";
import type { BridgeRegistry } from "./registry.ts";

/** Each runs the same list as the family's own channel, first-run work included. */
const TOKEN_LISTS: Record<string, (root: string) => Promise<OneFileListing<unknown>>> = {
  schema: async (root) => {
    await ensureSchemasMigrated(root);
    return listWithTokens(
      root,
      ({ id }) => ({ kind: "schema", id }),
      () => listSchemasFromDisk(root),
    );
  },
  calendar: (root) =>
    listWithTokens(
      root,
      ({ id }) => ({ kind: "calendar", id }),
      () => listCalendars(root),
    ),
  edge: (root) =>
    listWithTokens(
      root,
      ({ id }) => ({ kind: "edge", id }),
      () => listRelationshipEdges(root),
    ),
  enum_list: (root) =>
    listWithTokens(
      root,
      ({ id }) => ({ kind: "enum_list", id }),
      () => listEnumLists(root),
    ),
};

/**
 * The lenient readers that feed the screens. The event types and timeline anchors are not among them: their own
 * channels hand out read tokens. A family without a reader has no such list.
 */
const SETTINGS_READERS: Partial<Record<SingletonFamily, (root: string) => Promise<unknown>>> = {
  "active-calendar": readActiveCalendar,
  variables: listVariables,
  "sim-presets": listPresets,
  // Anybody who bins or renames an entry asks for this, and an older pack that cannot be taken over must not stop them.
  "pack-registry": (root) => listPacks(root).catch(() => readRegistryIndex(root)),
  "installed-packs": readInstalledPacks,
  "name-patterns": readNamePatterns,
  "world-profile": readWorldProfile,
  "ignores:crossref": crossRefIgnores.listIgnores,
  "ignores:naming": namingIgnores.listIgnores,
  "ignores:lore-review": loreReviewIgnores.listIgnores,
  "ignores:rule-integrity": ruleIntegrityIgnores.listIgnores,
};

/** Of the files whose screens say at once that not everything in them is understood, and that nothing can be saved. */
const STRICT_READERS: Partial<Record<SingletonFamily, StrictReader<unknown>>> = {
  variables: parseVariablesStrict,
  "sim-presets": parseSimPresetsStrict,
  "ignores:crossref": crossRefIgnores.parseStrict,
  "ignores:naming": namingIgnores.parseStrict,
  "ignores:lore-review": loreReviewIgnores.parseStrict,
  "ignores:rule-integrity": ruleIntegrityIgnores.parseStrict,
};

export function registerOneFileChannels(registry: BridgeRegistry): void {
  const members = oneFileCalls;

  registry.handle(members.oneFileListWithTokens, (kind) => {
    const root = requireWorldRoot();
    const list = typeof kind === "string" && Object.hasOwn(TOKEN_LISTS, kind) ? TOKEN_LISTS[kind] : undefined;
    if (!list) throw new Error(`'${String(kind)}' has no token-carrying list`);
    return list(root);
  });

  registry.handle(members.singletonsListWithToken, (family) => {
    const root = requireWorldRoot();
    const read = isSingletonFamily(family) ? SETTINGS_READERS[family] : undefined;
    if (!isSingletonFamily(family) || !read)
      throw new Error(`'${String(family)}' has no token-carrying list`);
    return listSingletonWithToken(root, family, () => read(root), STRICT_READERS[family]);
  });

  registry.handle(members.enumListsList, () => listEnumLists(requireWorldRoot()));

  registry.handle(members.enumListsSave, (list, token) => {
    const root = requireWorldRoot();
    if (!isMapping(list)) throw new Error("No pick list was saved: none was described.");
    return upsertEnumList(root, list as unknown as EnumList, textOrUndefined(token));
  });
}
