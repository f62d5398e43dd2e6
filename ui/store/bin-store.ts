/** What is in the Bin: that of the open world and that of this computer, in one list. */
import { create } from "zustand";

import { counted } from "../../common/display-words.ts";
import type {
  RemovedSecrets,
  TrashEmptyAnswer,
  TrashItem,
  TrashItemKind,
  TrashPurgeAnswer,
} from "../../common/bin.ts";
import { messageOf } from "../../common/unknown-values.ts";
import { bridge } from "../bridge/devadidov.ts";
import { useBinToastStore } from "./bin-toast-store.ts";
import { entryIndexOf } from "./entry-index.ts";
import { rowKey } from "./loaded-entry.ts";
import { markOpenWorld } from "./open-world.ts";
import { noteLeftWorld, setRemovedSecrets } from "./rules/visible-entries.ts";
import { useSettingsStore } from "./settings-store.ts";
import { commitWorldPaths } from "./world-commits.ts";
import { type LoadStatus } from "./world-data.ts";
import { resetWithWorld } from "./world-reset.ts";
import { useWorldStore } from "./world-store.ts";

interface BinState {
  status: LoadStatus;
  /** Newest first. */
  items: readonly TrashItem[];
  error: string | null;
  refresh(): Promise<void>;
  /** Removes rows for good, and answers for each, in their order. */
  purge(items: readonly TrashItem[]): Promise<TrashPurgeAnswer[]>;
  /** Removes everything for good, of the world and of this computer. */
  empty(): Promise<TrashEmptyAnswer>;
}

export const useBinStore = create<BinState>()((set, get) => ({
  status: "idle",
  items: [],
  error: null,

  async refresh() {
    const request = ++newestRequest;
    set({ status: get().status === "ready" ? "ready" : "loading" });
    try {
      const [items, secrets] = await Promise.all([bridge().listTrash(), bridge().listRemovedSecrets()]);
      if (request !== newestRequest) {
        // Something was removed while this was read. It tells all the same what lay there before.
        if (request === baselineRequest && !isBaselineKnown) {
          set({ items });
          isBaselineKnown = true;
        }
        return;
      }
      const before = new Set(get().items.map(({ id }) => id));
      set({ status: "ready", items, error: null });
      hideRemoved(secrets);
      useBinToastStore.getState().keepOnly(items);
      const removed = removedJustNow(items.filter(({ id }) => !before.has(id)));
      if (isBaselineKnown && removed.length > 0) useBinToastStore.getState().show(removed);
      isBaselineKnown = true;
    } catch (error) {
      if (request === newestRequest) set({ status: "error", error: messageOf(error) });
    }
  },

  async purge(items) {
    const world = { isStillOpen: markOpenWorld() };
    const [first] = items;
    if (!first) return [];
    const asked = items.map(({ id, scope, token }) => ({ id, scope, ...(token !== undefined && { token }) }));
    const answers =
      items.length === 1
        ? [await bridge().purgeTrashItem(first.id, first.scope, first.token)]
        : await bridge().purgeTrashItems(asked);
    const staged = [...new Set(answers.flatMap((answer) => answer.staged))];
    const what = items.length === 1 ? first.label : `${items.length} things`;
    if (staged.length > 0) {
      void commitWorldPaths(staged, `Delete ${what} permanently from the Bin`, world);
    }
    return answers;
  },

  async empty() {
    const world = { isStillOpen: markOpenWorld() };
    const answer = await bridge().emptyTrash();
    if (answer.staged.length > 0) void commitWorldPaths(answer.staged, "Empty Bin", world);
    return answer;
  },
}));

// The first pages of a world are drawn before the Bin is asked.
resetWithWorld(() => void setRemovedSecrets(null));

function hideRemoved(secrets: RemovedSecrets): void {
  const { spoilerThreshold } = useSettingsStore.getState().view;
  const changesPages = secrets.length > 0 || spoilerThreshold !== "all";
  // What was worked out from the entries is kept with their list.
  if (setRemovedSecrets(secrets) && changesPages)
    useWorldStore.setState(({ entries }) => ({ entries: [...entries] }));
}

let newestRequest = 0;
/** False until a listing tells what lay in the Bin before: nothing of that was removed just now. */
let isBaselineKnown = false;
let baselineRequest = 0;

/** The longest that the removal of a whole world's entries takes. */
const LONGEST_REMOVAL_MS = 5 * 60_000;
/** Two removals so close to each other can be told of by one listing. */
const AT_ONCE_MS = 10_000;

/**
 * What was removed on another device arrives with its files, by a sync or in a shared folder, and is listed when something
 * is removed here. It is no news, and to undo the removal here must not bring it back as well.
 */
function removedJustNow(arrived: readonly TrashItem[]): TrashItem[] {
  const now = Date.now();
  const ageOf = ({ trashedAt }: TrashItem) => now - Date.parse(trashedAt);
  const ages = arrived.map(ageOf).filter((age) => age >= 0);
  const latest = ages.reduce((one, other) => Math.min(one, other), LONGEST_REMOVAL_MS);
  // The clock of the other device may be ahead of ours.
  return arrived.filter((item) => ageOf(item) >= 0 && ageOf(item) <= latest + AT_ONCE_MS);
}

/** Keeps the listing true until the answered function is called. Everything that goes to the Bin raises the toast. */
export function followBin(): () => void {
  startAnew();
  const refresh = () => void useBinStore.getState().refresh();
  const stopTrash = bridge().onTrashChanged((scope) => {
    if (scope === "world-switch") startAnew();
    else refresh();
  });
  // The core leaves out the names that the spoiler filter hides. It has the new level when the settings come back.
  const stopSettings = useSettingsStore.subscribe(({ view }, before) => {
    if (view !== before.view) refresh();
  });
  const stopEntries = useWorldStore.subscribe(({ entries, path }, before) => {
    if (entries === before.entries || path !== before.path) return;
    const { byKey } = entryIndexOf(entries);
    const gone = before.entries.filter((row, place) => entries[place] !== row && !byKey.has(rowKey(row)));
    if (noteLeftWorld(gone)) useWorldStore.setState({ entries: [...entries] });
  });
  return () => {
    stopTrash();
    stopSettings();
    stopEntries();
  };
}

/** The rows of another world are no news, and an offer to undo something in the last one would act on this one. */
function startAnew(): void {
  isBaselineKnown = false;
  baselineRequest = newestRequest + 1;
  const { items, refresh } = useBinStore.getState();
  useBinStore.setState({ items: items.filter(({ scope }) => scope === "device") });
  useBinToastStore.getState().dismiss();
  void refresh();
}

// ---- Words ---------------------------------------------------------------------------------------------------

const KIND_LABELS: Readonly<Record<TrashItemKind, string>> = {
  entry: "Entry",
  "entry-type": "Entry type",
  "enum-list": "Pick list",
  calendar: "Calendar",
  relationship: "Relationship",
  brief: "Brief",
  "vocabulary-word": "Word",
  pack: "Pack",
  campaign: "Campaign",
  "event-type": "Event type",
  variable: "Variable",
  theme: "Theme",
  "personal-default": "Personal default",
  "schema-preset": "Entry type preset",
  source: "Source",
};

/** The line under the name of a row. */
export function binRowLabel(
  { kind, files, typeMissing, scope }: TrashItem,
  typeLabel: (type: string) => string = (type) => type,
): string {
  const entries = files.filter((file) => file.role === "entry");
  if (kind === "entry-type") return `Entry type · ${counted(entries.length, "entry", "entries")}`;
  const [entry] = entries;
  if (kind === "entry" && entry) {
    const type = typeLabel(entry.type);
    if (typeMissing) return `${type} · entry type missing`;
    return files.length > 1 ? `${type} · with its file` : type;
  }
  const label = Object.hasOwn(KIND_LABELS, kind) ? KIND_LABELS[kind] : "Something else";
  return scope === "device" ? `${label} · this device` : label;
}
