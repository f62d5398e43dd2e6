/** The forms that have kept words, for the notice that leads to them. */
import { bridge } from "../bridge/devadidov.ts";
import { useCalendarsStore } from "../store/calendars-store.ts";
import { findEntryById } from "../store/entry-index.ts";
import { useEnumListsStore } from "../store/enum-lists-store.ts";
import { keptDraftsOf } from "../store/kept-drafts.ts";
import { KEPT_FORM } from "../store/kept-form.ts";
import { fileIdOf } from "../store/loaded-entry.ts";
import { useSchemasStore } from "../store/schemas-store.ts";
import { useSimPresetsStore } from "../store/sim-presets-store.ts";
import { useVariablesStore } from "../store/variables-store.ts";
import type { WorldDataState, WorldDataStore } from "../store/world-data.ts";
import { useWorldStore } from "../store/world-store.ts";

export interface KeptFormLink {
  href: string;
  /** No entry is named: it may be hidden. */
  words: string;
}

type IsThere = (id: string) => Promise<boolean>;

const isIn =
  <State extends WorldDataState>(
    store: WorldDataStore<State>,
    idsOf: (state: State) => readonly string[],
  ): IsThere =>
  async (id) => {
    await store.getState().load();
    const state = store.getState();
    return state.status !== "ready" || idsOf(state).includes(id);
  };
const idsIn = (things: readonly { id: string }[]) => things.map(({ id }) => id);

const isType = isIn(useSchemasStore, ({ schemas }) => idsIn(schemas));
/** The world's game system has types that no file of the world describes yet. */
const isTypeOrBuiltIn: IsThere = async (id) =>
  (await isType(id)) || Object.hasOwn(await bridge().schemasActiveTemplateShapes(), id);
const isLanguage: IsThere = async (id) =>
  useWorldStore.getState().entries.some((row) => row.type === "language" && fileIdOf(row) === id);
const isCulture: IsThere = async (id) =>
  findEntryById(useWorldStore.getState().entries, id, "culture") !== undefined;
const always: IsThere = async () => true;

/** By how their address begins: what they are about, and whether that is there. Its id follows; a new one has none. */
const FORMS: readonly [start: string, words: string, isThere: IsThere][] = [
  // The form of a word that is gone still opens.
  ["/vocabulary/", "a word", isLanguage],
  ["/calendars/", "a calendar", isIn(useCalendarsStore, ({ calendars }) => idsIn(calendars))],
  ["/new-calendar", "a new calendar", always],
  ["/schemas/", "an entry type", isTypeOrBuiltIn],
  ["/schemas?tab=enums&list=", "a pick list", isIn(useEnumListsStore, ({ lists }) => idsIn(lists))],
  ["/event-types", "the event types", always],
  [
    "/variables?variable=",
    "a variable",
    isIn(useVariablesStore, ({ variables }) => variables.map(({ name }) => name)),
  ],
  ["/sim-presets?preset=", "a simulation preset", isIn(useSimPresetsStore, ({ presets }) => idsIn(presets))],
  ["/random-names?steps&type=culture&for=", "a structure of names", isCulture],
  ["/random-names?type=culture&for=", "the names of a culture", isCulture],
];

/** Without those whose thing is gone: their words wait for it, as it may come back from the Bin. */
export async function findKeptForms(world: string): Promise<KeptFormLink[]> {
  const places = (await keptDraftsOf(world)).filter(({ type }) => type === KEPT_FORM);
  const links = await Promise.all(
    places.map(async ({ id: href }) => {
      const form = FORMS.find(([start]) => href.startsWith(start));
      if (!form) return [];
      const [start, words, isThere] = form;
      const id = decodeURIComponent(href.slice(start.length).split("?", 1)[0]!);
      // What cannot be read may well be there.
      return id === "" || (await isThere(id).catch(() => true)) ? { href, words } : [];
    }),
  );
  return links.flat();
}
