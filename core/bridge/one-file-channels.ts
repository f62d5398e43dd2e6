/** What the page asks of objects stored one to a file, and of settings files, with the tokens its saves hand back. */
import { resolve } from "node:path";

import { oneFileCalls } from "../../common/bridge/one-file.ts";
import type { EnumList, OneFileListing, SingletonFamily } from "../../common/one-file.ts";
import { isMapping } from "../../common/unknown-values.ts";
import { listCalendars } from "../schemas/calendars.ts";
import { listRelationshipEdges } from "../schemas/relationship-edges.ts";
import { ensureSchemasMigrated } from "../schemas/schema-migration.ts";
import { listSchemasFromDisk } from "../formats/entry-types/schema-store.ts";
import { requireWorldRoot } from "./world-helpers.ts";
import { listWithTokens } from "../saving/one-file-intent.ts";
import { listEnumLists } from "../formats/pick-list-format.ts";
import { upsertEnumList } from "../schemas/pick-list-save.ts";
import { isSingletonFamily } from "../formats/singleton-keys.ts";
import { listDamagedSettings, setDamagedSettingsAside } from "../singletons/damaged-settings.ts";
import { SETTINGS_FILES } from "../singletons/settings-files.ts";
import { listSingletonWithToken } from "../singletons/singleton-listing.ts";
import { textOrUndefined } from "./argument-checks.ts";
import { readActiveCalendar } from "./calendar-channels.ts";
import { readRegistryIndex } from "../singletons/pack-registry.ts";
import { listPacks } from "../studio/registry/pack-operations.ts";
import type { BridgeRegistry } from "./registry.ts";

/** Each runs the same list as the family's own channel, first-run work included. */
const TOKEN_LISTS: Record<string, (root: string) => Promise<OneFileListing<unknown>>> = {
  // The migration must come first, or the list would be read from schemas not yet brought up to
  // date.
  schema: async (root) => {
    await ensureSchemasMigrated(root);
    return listWithTokens(root, "schema", () => listSchemasFromDisk(root));
  },
  calendar: (root) => listWithTokens(root, "calendar", () => listCalendars(root)),
  edge: (root) => listWithTokens(root, "edge", () => listRelationshipEdges(root)),
  enum_list: (root) => listWithTokens(root, "enum_list", () => listEnumLists(root)),
};

/** Of the settings files whose screens are shown more than the file says. */
const SETTINGS_READERS: Partial<Record<SingletonFamily, (root: string) => Promise<unknown>>> = {
  "active-calendar": readActiveCalendar,
  // Anybody who bins or renames an entry asks for this, and an older pack that cannot be taken over must not stop them.
  "pack-registry": (root) => listPacks(root).catch(() => readRegistryIndex(root)),
};

export function registerOneFileChannels(registry: BridgeRegistry): void {
  const calls = oneFileCalls;

  registry.handle(calls.oneFileListWithTokens, (kind) => {
    const root = requireWorldRoot();
    // Only own keys count: without hasOwn a kind such as "constructor" would find an inherited
    // function and call it as a list.
    const list = typeof kind === "string" && Object.hasOwn(TOKEN_LISTS, kind) ? TOKEN_LISTS[kind] : undefined;
    if (!list) throw new Error(`'${String(kind)}' has no token-carrying list`);
    return list(root);
  });

  registry.handle(calls.singletonsListWithToken, (family) => {
    const root = requireWorldRoot();
    // A family with its own reader is shown through that, and the rest through the plain read of
    // their settings file: active-calendar goes to readActiveCalendar. An unknown family leaves
    // read undefined.
    const read = isSingletonFamily(family)
      ? (SETTINGS_READERS[family] ?? SETTINGS_FILES[family].read)
      : undefined;
    // The family is tested again because the compiler does not conclude from a set read that the
    // family is a known one, which the lines below rely on.
    if (!isSingletonFamily(family) || !read)
      throw new Error(`'${String(family)}' has no token-carrying list`);
    // The read is handed over as a function, so it runs when the listing calls it. The strict
    // parser comes from SETTINGS_FILES even where a special reader does the showing.
    return listSingletonWithToken(root, family, () => read(root), SETTINGS_FILES[family].parseStrict);
  });

  registry.handle(calls.settingsFilesDamaged, () => listDamagedSettings(requireWorldRoot()));
  registry.handle(calls.settingsFilesSetDamagedAside, (expectedPath) => {
    const root = requireWorldRoot();
    // The page names the world it means, and a mismatch sets nothing aside, as when another world
    // has been opened since. Both sides are resolved, so /w/a/../b and /w/b count as the same.
    // Anything but text is refused in the same way.
    return typeof expectedPath === "string" && resolve(expectedPath) === resolve(root)
      ? setDamagedSettingsAside(root)
      : { ok: false, reason: "This world is no longer the one Tavro has open." };
  });

  // The plain list, without the tokens that the enum_list kind above carries.
  registry.handle(calls.enumListsList, () => listEnumLists(requireWorldRoot()));

  registry.handle(calls.enumListsSave, (list, token) => {
    const root = requireWorldRoot();
    // Asks only for a mapping; the cast below tells the compiler the rest and checks nothing at
    // run time.
    if (!isMapping(list)) throw new Error("No pick list was saved: none was described.");
    return upsertEnumList(root, list as unknown as EnumList, textOrUndefined(token));
  });
}
