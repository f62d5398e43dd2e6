/**
 * A core for tests that must answer late, refuse or fail at a given moment, or that only need some entries. Any other
 * asks the real one (`test/world-on-core.ts`, `test/page-on-core.ts`).
 * `const core = installFakeBridge({ entries: [...] })` puts it where the page looks for its bridge.
 */
import type { Devadidov } from "../../../common/bridge/devadidov.ts";
import type { FrontMatter, ParsedEntry } from "../../../common/entries.ts";
import type { OneFileObjectKind, SingletonFamily } from "../../../common/one-file.ts";
import {
  ABSENT,
  type ByteToken,
  type EntryIntentMember,
  type PersistenceRefusal,
  type SavedEntry,
} from "../../../common/persistence.ts";
import type { Schema } from "../../../common/schemas.ts";
import {
  DEFAULT_ACCESSIBILITY,
  DEFAULT_CURRENCY,
  DEFAULT_GIT,
  DEFAULT_NAMING,
  DEFAULT_VIEW,
  type AppSettings,
} from "../../../common/settings.ts";
import { isMapping } from "../../../common/unknown-values.ts";
import type { WorldLease } from "../../../common/world.ts";

/** An entry file to begin with: its type, its fields (an `id` at least) and its text. */
export interface FakeEntryFile {
  type: string;
  fields: FrontMatter & { id: string };
  /**
   * Taken as an empty text when left out.
   */
  body?: string;
}

/**
 * The token of an entry is made from this whole object, so a test that alters any part of it also
 * makes the tokens held by the page stale.
 */
export interface FakeFile {
  type: string;
  /** The file's name without `.md`. */
  id: string;
  frontmatter: FrontMatter;
  body: string;
}

/**
 * What one world has on disk, kept in memory. A kind or family that is not in its record counts as
 * a file that does not exist.
 */
interface FakeWorld {
  /** Entry files by world-relative path. */
  files: Map<string, FakeFile>;
  oneFile: Partial<Record<OneFileObjectKind, { id: string }[]>>;
  singletons: Partial<Record<SingletonFamily, unknown>>;
  eventTypes: unknown[];
  relationshipTypes: unknown[];
}

export interface FakeBridgeOptions {
  /** The entries of the world that is open at the start. */
  entries?: readonly FakeEntryFile[];
  /** The path of that world; null for none. */
  openWorld?: string | null;
  /** Further worlds that can be opened, by path. */
  worlds?: Readonly<Record<string, readonly FakeEntryFile[]>>;
  /**
   * Every world gets this list, also one that is first made when its folder is opened.
   */
  schemas?: readonly Schema[];
}

type MemberName = keyof Devadidov;

export interface FakeBridge {
  bridge: Devadidov;
  /** What was asked of the core, in order. */
  requests: { member: MemberName; args: readonly unknown[] }[];
  /** The settings as the core keeps them; the open world's path is among them. */
  settings: AppSettings;
  /** The worlds by path, to look into and to change behind the page's back. */
  worlds: Map<string, FakeWorld>;
  /** The world that the core looks at. */
  openWorld(): FakeWorld;
  /** The file of an entry of the open world. */
  file(type: string, id: string): FakeFile | undefined;
  /**
   * `ABSENT` when there is no such file.
   */
  token(type: string, id: string): ByteToken;
  /** Answers a member in another way from now on; `original` is the answer it would have given. */
  answer<Name extends MemberName>(member: Name, answer: (original: Devadidov[Name]) => Devadidov[Name]): void;
  /** Sends what the core pushes to the listeners of the member. */
  push(member: MemberName, ...payload: unknown[]): void;
  /**
   * The arguments of each call of one member, in the order of the calls and without the closing
   * `forWorld` argument.
   */
  requestsOf(member: MemberName): readonly (readonly unknown[])[];
  uninstall(): void;
}

export const FAKE_WORLD = "/worlds/tavro";

/**
 * "place" gives "places", while "species" is its own plural.
 */
const folderOf = (type: string): string => (type === "species" ? "species" : `${type}s`);

/**
 * "place" becomes a schema named "Place" with the folder "places". The given parts come last, so
 * they win over these values.
 */
export function fakeSchema(type: string, parts: Partial<Schema> = {}): Schema {
  const name = type[0]!.toUpperCase() + type.slice(1);
  return { id: type, name, folder: folderOf(type), sort_order: 1, custom: false, fields: [], ...parts };
}

/**
 * Shown in the order of this list, because the sort orders run from 1 upwards.
 */
const DEFAULT_SCHEMAS = ["character", "place", "faction", "event", "artifact", "species", "asset"].map(
  (type, index) => fakeSchema(type, { sort_order: index + 1 }),
);

/** Readable without waiting, like the real one. */
const BOOT_INFO = {
  disableWatchdog: true,
  buildVersion: "0.0.0",
  canRelaunch: false,
  disableMotion: true,
  hasImageServer: false,
};

/** Stands for the content: the same content has the same token. */
function tokenOf(content: unknown): ByteToken {
  // The order of the keys counts: two objects with the same fields in another order get different
  // tokens. The content must not be undefined, for which there is no JSON text; callers answer
  // `ABSENT` in that case.
  const text = JSON.stringify(content);
  // Two hashes run over the same text with different starts and multipliers, so that a clash in
  // one alone does not make two contents look the same.
  let [one, two] = [0x811c9dc5, 0x9e3779b9];
  for (let index = 0; index < text.length; index += 1) {
    one = Math.imul(one ^ text.charCodeAt(index), 0x01000193);
    two = Math.imul(two ^ text.charCodeAt(index), 0x85ebca6b);
  }
  // `Math.imul` gives signed numbers, and `>>> 0` makes them unsigned: -1 turns into "ffffffff"
  // and not "-1". Padding gives each half 8 digits, so the token is 16 digits repeated four times,
  // 64 in all.
  const hex = [one, two].map((part) => (part >>> 0).toString(16).padStart(8, "0")).join("");
  return hex.repeat(4);
}

/**
 * Builds the state of the core, puts a bridge over it into the global place and returns the
 * handles for the test. All state lives in this call, so two installations share none of it. The
 * bridge stays in place until `uninstall` is called.
 */
export function installFakeBridge(options: FakeBridgeOptions = {}): FakeBridge {
  // A path of null is kept and means that no world is open; only an omitted one falls back to the
  // default world.
  const { entries = [], openWorld = FAKE_WORLD, worlds = {}, schemas = DEFAULT_SCHEMAS } = options;

  const requests: FakeBridge["requests"] = [];
  const listeners = new Map<string, Set<(...payload: unknown[]) => void>>();
  // Answers that a test has put in place of the core's own, by member name.
  const overrides = new Map<string, unknown>();
  const allWorlds = new Map<string, FakeWorld>();
  // Goes up whenever a world is opened or closed, so that a lease handed out before can be told
  // from a current one.
  let epoch = 1;
  let nextUid = 1;

  // An entry without a name is named by its id; a name among the fields wins, since they are
  // spread afterwards. The list of schemas is copied for each world, so that the worlds do not
  // share one array.
  const worldOf = (files: readonly FakeEntryFile[]): FakeWorld => ({
    files: new Map(
      files.map(({ type, fields, body = "" }) => [
        `${folderOf(type)}/${fields.id}.md`,
        { type, id: fields.id, frontmatter: { name: fields.id, ...fields }, body },
      ]),
    ),
    oneFile: { schema: [...schemas] },
    singletons: { "active-calendar": "gregorian" },
    eventTypes: [],
    relationshipTypes: [],
  });
  if (openWorld !== null) allWorlds.set(openWorld, worldOf(entries));
  // Comes after the open world, so a world listed here under the same path replaces it.
  for (const [path, files] of Object.entries(worlds)) allWorlds.set(path, worldOf(files));

  // The groups are copies, so a test that changes a field in them does not change the defaults for
  // the tests after it.
  const settings: AppSettings = {
    doverodizPath: openWorld,
    accessibility: { ...DEFAULT_ACCESSIBILITY },
    view: { ...DEFAULT_VIEW },
    git: { ...DEFAULT_GIT },
    naming: { ...DEFAULT_NAMING },
    currency: { ...DEFAULT_CURRENCY },
    tutorialCompleted: true,
    customThemes: [],
  };

  // Looks the world up anew at each use. A test that changes the path in `settings` thereby moves
  // the core to another world at once, though without a new epoch.
  const current = (): FakeWorld => {
    const world = settings.doverodizPath === null ? undefined : allWorlds.get(settings.doverodizPath);
    if (!world) throw new Error("No world is open.");
    return world;
  };
  // The folder that the world's schema names comes first; the plural rule serves only types that
  // have no schema there.
  const pathOf = (type: string, id: string): string => {
    const schema = (current().oneFile.schema as Schema[]).find((one) => one.id === type);
    return `${schema?.folder ?? folderOf(type)}/${id}.md`;
  };
  const tokenAt = (path: string): ByteToken => {
    const file = current().files.get(path);
    return file ? tokenOf(file) : ABSENT;
  };
  const parsed = (path: string, file: FakeFile): ParsedEntry => {
    // An empty id in the file counts as none, and the file's name is used.
    const id = (file.frontmatter["id"] as string | undefined) || file.id;
    // The fields are cloned, so the page cannot alter the file through its answer. The token is
    // that of the stored file, without the id and name filled in here, and so matches what a save
    // compares.
    return {
      type: file.type,
      id,
      relativePath: path,
      frontmatter: { ...structuredClone(file.frontmatter), id, name: file.frontmatter["name"] || id },
      body: file.body,
      parseErrors: [],
      byteHash: tokenOf(file),
    };
  };

  /** Why the members cannot land, or null. */
  const refusalOf = (members: readonly FakeMember[]): PersistenceRefusal | null => {
    const invalid = (error: string): PersistenceRefusal => ({ ok: false, status: "invalid-intent", error });
    if (members.length === 0) return invalid("an intent carries at least one Entry");
    // Paths already claimed by this intent. Each member is compared with the disk as it is before
    // any of them lands, so two members for one path could not both be judged rightly.
    const targets = new Set<string>();
    for (const [index, member] of members.entries()) {
      const cause = member.causedByIndex;
      if (member.derivation === "generated") {
        // With an authored member at index 0, a generated member at index 1 may name 0. Naming 1,
        // itself, or 2, a later one, is refused, as is naming another generated member.
        const isCaused = cause !== undefined && cause < index && members[cause]?.derivation === "authored";
        if (!isCaused) return invalid(`member ${index} must name an earlier authored member`);
      } else if (cause !== undefined) return invalid(`member ${index} is authored, so it has no cause`);
      // Members that change no entry file have no path, and their tokens are not compared here.
      if (!member.path) continue;
      if (targets.has(member.path)) return invalid(`'${member.path}' appears twice in one intent`);
      targets.add(member.path);
      const now = tokenAt(member.path);
      // A member that brings no expected token is not checked against the disk.
      if (member.expected === undefined || member.expected === now) continue;
      // The caller meant to create a file and one exists. This has its own status, because no
      // older version was opened that could be stale.
      if (member.expected === ABSENT) {
        return { ok: false, status: "target-exists", error: `Something is already there (${member.path}).` };
      }
      return {
        ok: false,
        status: "editor-stale",
        error: `This entry changed on disk since you opened it (${member.path}). Your edit has not been lost. Reload to see the current version, then reapply it.`,
      };
    }
    return null;
  };

  const land = (type: string, id: string, frontmatter: FrontMatter, body: string): SavedEntry => {
    const relativePath = pathOf(type, id);
    // Must be read before the new file is set: it decides both whether the entry counts as created
    // and which identity it keeps.
    const before = current().files.get(relativePath);
    // The identity is the disk's to give, never the caller's.
    const uid = before
      ? before.frontmatter["object_uid"]
      : `00000000-0000-4000-8000-${String(nextUid++).padStart(12, "0")}`;
    // The way through JSON drops undefined fields, as a file could not hold them, and cuts the tie
    // to the caller's object. The identity that was sent is set aside here.
    const { object_uid: _sent, ...content } = JSON.parse(JSON.stringify(frontmatter)) as FrontMatter;
    const file = {
      type,
      id,
      frontmatter: { ...content, ...(uid !== undefined && { object_uid: uid }) },
      body,
    };
    current().files.set(relativePath, file);
    // A file that was already there without an identity does not get one by being saved; the
    // answer then says "absent".
    const identity =
      uid === undefined ? ({ state: "absent" } as const) : { state: "present" as const, value: uid };
    return { type, id, relativePath, byteHash: tokenOf(file), identity, created: !before };
  };

  // Makes the handler for one setting. It stores one copy and answers another, so neither the
  // value sent nor the value answered is the object kept in `settings`.
  const setting =
    <Key extends keyof AppSettings>(key: Key) =>
    (next: AppSettings[Key]): Promise<AppSettings[Key]> => {
      settings[key] = structuredClone(next);
      return Promise.resolve(structuredClone(settings[key]));
    };

  // The core's own answers. They may return plain values or throw, since `memberFunction` wraps
  // them so that the page sees a promise that resolves or rejects. A member that is not listed
  // rejects when it is called.
  const core: { [Name in MemberName]?: (...args: never[]) => unknown } = {
    getSettings: () => structuredClone(settings),
    updateAccessibility: setting("accessibility"),
    updateView: setting("view"),
    setTutorialCompleted: setting("tutorialCompleted"),
    setHasUnsavedChanges: () => false,
    accountStatus: () => ({ configured: false, canPersistSession: false, runtime: "desktop" }),
    accountRestoreSession: () => ({ status: "not-configured" }),
    openEntryLinkReady: () => ({ outcome: "ok" }),
    discordTakeJoinIntents: async () => [],

    // A path not seen before becomes a new, empty world. Opening the same path again also raises
    // the epoch, so older leases end then too.
    setDoverodizFolder: (path: string) => {
      if (!allWorlds.has(path)) allWorlds.set(path, worldOf([]));
      settings.doverodizPath = path;
      epoch += 1;
      return path;
    },
    closeDoverodizFolder: () => {
      settings.doverodizPath = null;
      epoch += 1;
      return null;
    },
    recentFoldersList: () =>
      [...allWorlds.keys()].map((path) => ({ path, opened_at: "2026-01-01T00:00:00.000Z" })),
    recentFoldersWhereabouts: (path: string) => (allWorlds.has(path) ? "here" : "gone"),
    worldHistoryStatus: () => ({ state: "off" }),
    // Hands out the lease that `loadWorldSnapshot` asks for, with the epoch of this moment.
    recoverInterruptedSaves: (path: string) =>
      path === settings.doverodizPath
        ? { state: "nothing-to-do", lease: { root: path, epoch } }
        : { state: "wrong-world", detail: "another world is open" },
    identityResolveOnLoad: () => ({
      status: "ok",
      historyOn: false,
      fixed: [],
      asks: [],
      refused: [],
      pausedSentence: null,
    }),
    ensureReadme: () => ({ written: false }),
    settingsFilesDamaged: () => [],

    loadWorldSnapshot: (lease: WorldLease) => {
      // A lease taken at epoch 1 is refused once a folder has been opened or closed, as the epoch
      // is then 2, even when the same path is open again.
      if (lease.epoch !== epoch || lease.root !== settings.doverodizPath) {
        return { ok: false, reason: "world-changed", detail: "Tavro moved to a different world" };
      }
      // Sorted by path, so the answer does not depend on the order in which the entries were added
      // or saved.
      const files = [...current().files].toSorted(([one], [other]) => one.localeCompare(other));
      return { ok: true, entries: files.map(([path, file]) => parsed(path, file)) };
    },
    worldWrittenSince: () => ({ entries: current().files.size, tokens: {}, othersMs: 0 }),
    loadEntry: (path: string) => {
      const file = current().files.get(path);
      return file ? parsed(path, file) : null;
    },

    // All members are checked before the first one lands, so a refused intent leaves every file as
    // it was. The results stand in the order of the members.
    saveEntryIntent: ({ members }: { members: EntryIntentMember[] }) => {
      const refusal = refusalOf(
        members.map((member) => ({
          ...member,
          path: pathOf(member.type, member.id),
          expected: member.expectedByteHash,
        })),
      );
      if (refusal) return refusal;
      const results = members.map((member) => land(member.type, member.id, member.frontmatter, member.body));
      return { ok: true, status: "saved", results, touchedPaths: results.map((one) => one.relativePath) };
    },

    crossFamilySaveIntent: ({ members }: { members: CrossFamilyMember[] }) => {
      // Only members with an entry path have their tokens compared here. That of a one-file member
      // is compared by `saveOneFile` when it lands, and a stale one throws instead of giving a
      // refusal.
      const refusal = refusalOf(members.map((member) => ({ ...member, path: targetOf(member) })));
      if (refusal) return refusal;
      return { ok: true, status: "saved", results: members.map(landMember), readTokens: {} };
    },

    listTrash: () => [],
    listRemovedSecrets: () => [],

    // Each object has its own token, so a change to one does not outdate what the page holds of
    // the others.
    oneFileListWithTokens: (kind: OneFileObjectKind) => {
      const items = current().oneFile[kind] ?? [];
      return {
        items: structuredClone(items),
        tokens: Object.fromEntries(items.map((item) => [item.id, tokenOf(item)])),
      };
    },
    calendarsSave: (calendar: { id: string }, token: ByteToken) => saveOneFile("calendar", calendar, token),
    relationshipsSaveIntent: ({ members }: { members: { data: { id: string }; expected: ByteToken }[] }) => {
      // Looks at all members before saving any, and answers a refusal where `saveOneFile` would
      // throw halfway through.
      const isStale = members.some(({ data, expected }) => oneFileToken("edge", data.id) !== expected);
      if (isStale) return { ok: false, status: "editor-stale", error: "This relationship changed on disk." };
      for (const { data, expected } of members) saveOneFile("edge", data, expected);
      return { ok: true, status: "saved", results: [] };
    },

    singletonsListWithToken: (family: SingletonFamily) => {
      const items = current().singletons[family];
      // A file that was never written reads as an empty list with the token `ABSENT`, which is the
      // very token that `saveSingleton` expects for the first save.
      return items === undefined
        ? { items: [], token: ABSENT }
        : { items: structuredClone(items), token: tokenOf(items) };
    },
    worldProfileSet: (profile: unknown, token: ByteToken) => saveSingleton("world-profile", profile, token),
    calendarsConfigSetActive: (id: string, token: ByteToken) => saveSingleton("active-calendar", id, token),

    readEventTypes: () => ({
      types: structuredClone(current().eventTypes),
      token: tokenOf(current().eventTypes),
    }),
    // The whole list has one token, so a change to any type makes every older token stale. A
    // refusal is an answer with a reason, not an error.
    writeEventTypes: ({ types, token }: { types: unknown[]; token: string }) => {
      if (token !== tokenOf(current().eventTypes)) {
        return { ok: false, reason: "The event types changed on disk since they were read." };
      }
      current().eventTypes = structuredClone(types);
      return { ok: true, token: tokenOf(types) };
    },
    loreReviewFindingsRead: () => ({ version: 1, last_scan_at: null, findings: [] }),
    ruleContradictionFindingsRead: () => ({ version: 1, last_scan_at: null, findings: [] }),
    relationshipTypesList: () => structuredClone(current().relationshipTypes),
    assetManifestLoad: () => ({ state: "absent" }),
    assetsMissing: () => [],

    gitStatus: () => ({
      isRepo: false,
      branch: null,
      ahead: 0,
      behind: 0,
      changedFiles: 0,
      modified: [],
      notAdded: [],
      deleted: [],
      staged: [],
    }),
    gitCommitPaths: () => ({ ok: true, committed: true, commitHash: "0123456789abcdef" }),
  };

  // For a rename this is the path of the old id, the file that the page had open. Members of other
  // families have no entry file and get undefined.
  function targetOf(member: CrossFamilyMember): string | undefined {
    if (member.family === "entry" || member.family === "entry-lifecycle")
      return pathOf(member.type, member.id);
    return member.family === "entry-rename" ? pathOf(member.type, member.fromId) : undefined;
  }

  function landMember(member: CrossFamilyMember): Record<string, unknown> {
    // A missing token counts as `ABSENT`, so it fits only an object that is not there yet. Without
    // an address nothing is stored, and the member just gets the general answer below.
    if (member.family === "one-file" && member.address) {
      saveOneFile(member.address.kind, member.data, member.expected ?? ABSENT);
    }
    if (member.family === "entry-lifecycle") {
      // What is in the Bin, and how it comes back, only the real core tells (`test/world-on-core.ts`).
      current().files.delete(pathOf(member.type, member.id));
      return { family: member.family, lifecycle: { action: "trash", trashItemId: `g:${nextUid++}` } };
    }
    // The remaining families change no entry, and their results carry the family's name in place
    // of a path.
    if (member.family !== "entry" && member.family !== "entry-rename") {
      return { family: member.family, relativePath: member.family, token: tokenOf(member), created: false };
    }
    const id = member.family === "entry" ? member.id : member.toId;
    // The file is moved before `land` writes the new content. `land` then finds it under the new
    // id, keeps its identity and does not report it as created.
    if (member.family === "entry-rename") {
      const before = current().files.get(pathOf(member.type, member.fromId))!;
      current().files.delete(pathOf(member.type, member.fromId));
      current().files.set(pathOf(member.type, id), before);
    }
    // Results of this kind of save call the hash `token`, so it is renamed on the way out.
    const { byteHash, ...result } = land(member.type, id, member.frontmatter, member.body);
    return { ...result, family: member.family, token: byteHash };
  }

  function oneFileToken(kind: OneFileObjectKind, id: string): ByteToken {
    const item = current().oneFile[kind]?.find((one) => one.id === id);
    return item ? tokenOf(item) : ABSENT;
  }

  function saveOneFile(kind: OneFileObjectKind, item: { id: string }, token: ByteToken): unknown[] {
    if (oneFileToken(kind, item.id) !== token)
      throw new Error(`"${item.id}" changed on disk since it was read.`);
    // The saved object goes to the end of the list, also when it replaces an older version of
    // itself.
    const others = (current().oneFile[kind] ?? []).filter((one) => one.id !== item.id);
    current().oneFile[kind] = [...others, structuredClone(item)];
    return structuredClone(current().oneFile[kind] ?? []);
  }

  function saveSingleton(family: SingletonFamily, items: unknown, token: ByteToken): void {
    const before = current().singletons[family];
    // A missing file is handled apart, because `tokenOf` cannot take undefined.
    if ((before === undefined ? ABSENT : tokenOf(before)) !== token) {
      throw new Error("The file changed on disk since it was read.");
    }
    current().singletons[family] = structuredClone(items);
  }

  function memberFunction(name: MemberName): unknown {
    const override = overrides.get(name);
    // Asked first, so a test can replace any member, the subscriptions and `bootInfo` included.
    if (override) return override;
    // A name such as "onSomething" is a subscription. It answers at once, not with a promise, and
    // what it returns ends the subscription.
    if (/^on[A-Z]/.test(name)) {
      return (listener: (...payload: unknown[]) => void) => {
        // The listeners form a set: the same function added twice is called once for each push,
        // and a single unsubscribe removes it.
        const heard = listeners.get(name) ?? new Set();
        listeners.set(name, heard.add(listener));
        return () => void heard.delete(listener);
      };
    }
    if (name === "bootInfo") return () => BOOT_INFO;
    const answer = core[name] as ((...args: unknown[]) => unknown) | undefined;
    // Asynchronous like the real bridge, also when it refuses.
    return async (...args: unknown[]) => {
      if (!answer) throw new Error(`The fake bridge has no "${name}"; give it one with answer().`);
      return answer(...args);
    };
  }

  // One function for each name, so that reading a member twice gives the same function, as with a
  // plain object.
  const recorded = new Map<string, unknown>();
  const bridge = new Proxy({} as Devadidov, {
    get(_target, name) {
      // Awaiting the bridge itself must not take it for a promise.
      if (typeof name !== "string" || name === "then") return undefined;
      if (!recorded.has(name)) {
        recorded.set(name, (...sent: unknown[]) => {
          const last = sent.at(-1);
          // A call may end with an object that names the world it is meant for. It is compared
          // with the open world and then taken off, so neither the answer nor the recorded request
          // contains it.
          const forWorld = isMapping(last) ? last["forWorld"] : undefined;
          // Thrown at once and not as a rejected promise. The call is not yet recorded at this
          // point, so `requests` does not show it.
          if (forWorld !== undefined && forWorld !== settings.doverodizPath)
            throw new Error("This was not saved, because another world has been opened meanwhile.");
          const args = forWorld === undefined ? sent : sent.slice(0, -1);
          requests.push({ member: name as MemberName, args });
          // The answer is looked up at each call, so `answer` also takes effect for a function
          // that the page got hold of earlier.
          return (memberFunction(name as MemberName) as (...args: unknown[]) => unknown)(...args);
        });
      }
      return recorded.get(name);
    },
  });

  // Kept so that `uninstall` can put back whatever was there, even undefined.
  const before = globalThis.devadidov;
  globalThis.devadidov = bridge;
  return {
    bridge,
    requests,
    settings,
    worlds: allWorlds,
    openWorld: current,
    file: (type, id) => current().files.get(pathOf(type, id)),
    token: (type, id) => tokenAt(pathOf(type, id)),
    answer(member, answer) {
      // The original is whatever would answer now, an earlier override included, so overrides of
      // one member can be laid over each other.
      overrides.set(member, answer(memberFunction(member) as never));
    },
    push(member, ...payload) {
      // Listeners are called directly, in the order in which they subscribed; with none, nothing
      // happens.
      for (const listener of listeners.get(member) ?? []) listener(...payload);
    },
    requestsOf: (member) => requests.filter((one) => one.member === member).map((one) => one.args),
    uninstall() {
      globalThis.devadidov = before;
    },
  };
}

/**
 * What `refusalOf` has to know of a member, whichever kind of save it came with.
 */
interface FakeMember {
  derivation: string;
  /**
   * The index of the authored member that led to a generated one; an authored member must leave it
   * out.
   */
  causedByIndex?: number | undefined;
  /** Of the entry file it changes. */
  path?: string | undefined;
  /**
   * The token that the caller last read; `ABSENT` claims that the file does not exist yet.
   */
  expected?: ByteToken | undefined;
}

/**
 * The family decides which other fields a member has, and `targetOf` and `landMember` branch on
 * it.
 */
type CrossFamilyMember = FakeMember &
  (
    | { family: "entry"; type: string; id: string; frontmatter: FrontMatter; body: string }
    | {
        family: "entry-rename";
        type: string;
        fromId: string;
        toId: string;
        frontmatter: FrontMatter;
        body: string;
      }
    | { family: "entry-lifecycle"; type: string; id: string }
    | { family: "one-file-lifecycle" }
    | { family: "one-file"; address?: { kind: OneFileObjectKind }; data: { id: string } }
    | { family: "singleton" }
  );
