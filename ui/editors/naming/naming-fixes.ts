/** The fixes that the naming check suggests, made through the world store. */
import { slugify } from "../../../common/new-ids.ts";
import { isMapping, itemsOf, listOrNone, recordsIn, textOrEmpty } from "../../../common/unknown-values.ts";
import { findEntryById, STUB_BODY } from "../../store/entry-index.ts";
import type { EntryRecord, LoadedEntry } from "../../store/loaded-entry.ts";
import { findBeatText } from "../../store/rules/graphs/planner-body.ts";
import {
  type EntryRef,
  normaliseName,
  type NamingAction,
  type NamingIssue,
} from "../../store/rules/naming/naming-issues.ts";
import { textsIn } from "../../store/rules/stored-values.ts";
import type { WorldState } from "../../store/world-state.ts";

/**
 * Only what the fixes need, so that a plain object can stand in for the store, as
 * acceptSuggestions does with its own entries and createEntry.
 */
export type NamingWorld = Pick<WorldState, "entries" | "updateEntry" | "createEntry">;

/** The message is for the log, the sentence for the person. */
export class NamingRefusal extends Error {
  override readonly name = "NamingRefusal";

  readonly sentence: string;

  /**
   * The default sentence suits a target that is gone or a text that has moved; other refusals can
   * pass their own.
   */
  constructor(reason: string, sentence = "The entry has changed since it was checked.") {
    super(`applyNamingAction: ${reason}`);
    this.sentence = sentence;
  }
}

const noFreeName = (reason: string) =>
  new NamingRefusal(`create-stub ${reason}`, "No free file name can be made of that name.");

/** Resolves when the fix is saved or there was nothing to do; a refused one saves nothing. */
export async function applyNamingAction(action: NamingAction, world: NamingWorld): Promise<void> {
  // Finds the entry by type and id together, since an id is unique only within its type. A missing
  // one refuses the fix before anything is saved.
  function target({ entry_type: type, entry_id: id }: EntryRef): LoadedEntry {
    const row = findEntryById(world.entries, id, type);
    if (!row) throw new NamingRefusal(`${action.kind} target entry "${id}" not found`);
    return row;
  }
  switch (action.kind) {
    case "add-alias": {
      const { target_entry_type: entry_type, target_entry_id: id, alias } = action.payload;
      const row = target({ entry_type, entry_id: id });
      // Only the texts among the aliases are compared, in normalised form, but the whole list is
      // written back with the new one at its end.
      const aliases = itemsOf(row.entry["aliases"]);
      if (textsIn(aliases).some((known) => normaliseName(known) === normaliseName(alias))) {
        // Counts as success: the promise resolves without a save, and a bulk run adds it to the
        // applied ones.
        return console.log(
          `[devadidov] applyNamingAction: alias "${alias}" already on entry "${id}" — no-op`,
        );
      }
      return world.updateEntry({ ...row, entry: { ...row.entry, aliases: [...aliases, alias] } });
    }
    case "create-stub": {
      const { name, type = "character" } = action.payload;
      // The id is made from the name and serves as the file name. A name with nothing usable in
      // it, such as "?!", gives an empty id and is refused.
      const id = slugify(name);
      if (id === "") throw noFreeName(`name "${name}" slugifies to empty`);
      // Creating would replace it.
      if (findEntryById(world.entries, id, type)) throw noFreeName(`file name "${id}" is taken`);
      await world.createEntry(type, { id, name, needs_followup: true }, STUB_BODY);
      return;
    }
    case "replace-text":
      return world.updateEntry(withTextReplaced(target(action.payload), action.payload));
    case "rename-entry": {
      const row = target(action.payload);
      const name = textOrEmpty(action.payload.new_name).trim();
      if (name === "") throw new NamingRefusal("rename-entry new name is empty");
      // A name that is the same after trimming is not saved again. The id stays as it was, so
      // references by id still hold.
      if (name !== row.entry.name) await world.updateEntry({ ...row, entry: { ...row.entry, name } });
      return;
    }
    default:
      return action satisfies never;
  }
}

type Replacement = Extract<NamingAction, { kind: "replace-text" }>["payload"];

/**
 * Returns a changed copy of the entry and leaves the given one alone. The field leads to one of
 * three places: the body, the part of a planner's body that belongs to one beat, or a text inside
 * the entry's fields.
 */
function withTextReplaced(row: LoadedEntry, { field, position, oldText, newText }: Replacement): LoadedEntry {
  const notFound = () => new NamingRefusal(`replace-text field "${field}" not found`);
  // The position counts from the start of the text that was checked. For a beat that is only a
  // part of the body, and offset moves it there: in a beat that begins at 40, 3 to 8 means 43 to
  // 48.
  function replaceIn(text: string, offset = 0): string {
    const { start, end } = position;
    const found = text.slice(offset + start, offset + end);
    // The old words must still stand at exactly this place; otherwise the cut would go through
    // other text.
    if (found !== oldText) {
      throw new NamingRefusal(
        `replace-text position-drift: expected "${oldText}", found "${found}" at ${field}[${start}..${end}]`,
      );
    }
    return text.slice(0, offset + start) + newText + text.slice(offset + end);
  }
  // Follows the path down and copies each level on the way back up, so whatever lies beside the
  // path is kept as it was.
  function walk(value: unknown, steps: readonly string[]): unknown {
    const [step, ...rest] = steps;
    if (step === undefined) {
      if (typeof value !== "string") throw new NamingRefusal(`replace-text field "${field}" is not text`);
      return replaceIn(value);
    }
    // Looks at own keys only, so a step such as "constructor" finds nothing.
    if (isMapping(value) && Object.hasOwn(value, step)) return { ...value, [step]: walk(value[step], rest) };
    // An id may have dots of its own: of "p" and "p.2", the longer one is meant wherever both fit.
    const list = listOrNone(value);
    // Items of a list are named by id. For "p.2.label" both "p" and "p.2" fit and the longer one
    // is taken. The dot added to both sides keeps "p" from fitting "pin.label".
    const [id] = textsIn(recordsIn(list).map((item) => item["id"]))
      .filter((one) => `${steps.join(".")}.`.startsWith(`${one}.`))
      .toSorted((one, other) => other.length - one.length);
    if (id === undefined) throw notFound();
    const at = list.findIndex((item) => isMapping(item) && item["id"] === id);
    // An id uses up as many steps as it has parts: "p.2" takes two, which leaves "label" for the
    // next call.
    return list.with(at, walk(list[at], steps.slice(id.split(".").length)));
  }

  if (field === "body") return { ...row, body: replaceIn(row.body) };
  const path = field.split(".");
  // The text of a beat lies in the body of the planner and not in its fields, so walk could not
  // find "nodes.b.body".
  if (row.type === "narrative-planner" && path.length === 3 && path[0] === "nodes" && path[2] === "body") {
    const beat = findBeatText(row.body, path[1]!);
    if (!beat) throw notFound();
    return { ...row, body: replaceIn(row.body, beat.start) };
  }
  return { ...row, entry: walk(row.entry, path) as EntryRecord };
}

/**
 * Puts the fix in words for the list. The entries are needed only for an alias, whose target is
 * shown by name, or by id if the entry is gone or has an empty name.
 */
export function namingSuggestionLabel(
  action: NamingAction | null,
  entries: readonly LoadedEntry[],
): string | null {
  if (action === null) return null;
  switch (action.kind) {
    case "replace-text":
      return `Suggested: replace '${action.payload.oldText}' with '${action.payload.newText}'`;
    case "add-alias": {
      const { alias, target_entry_type: type, target_entry_id: id } = action.payload;
      const name = findEntryById(entries, id, type)?.entry.name || id;
      return `Suggested: add '${alias}' as another name for '${name}'`;
    }
    case "rename-entry":
      return `Suggested: rename entry to '${action.payload.new_name}'`;
    case "create-stub":
      return `Suggested: create new entry '${action.payload.name}'`;
    default:
      return action satisfies never;
  }
}

export interface BulkProgress {
  /**
   * Called before each issue with the number of those already gone through, so it starts at 0 and
   * doesn't report the end.
   */
  onStep?: (done: number) => void;
  signal?: AbortSignal;
}

/** Every fix is built on the entries as they were at first, so a second one to the same entry is refused and skipped. */
export async function acceptSuggestions(
  issues: readonly NamingIssue[],
  world: NamingWorld,
  { onStep, signal }: BulkProgress = {},
): Promise<{ applied: number; skipped: number }> {
  let applied = 0;
  const created: LoadedEntry[] = [];
  // Passes the call on and remembers the new entry, so that later fixes in this run know of it.
  const createEntry: NamingWorld["createEntry"] = async (...entry) => {
    const row = await world.createEntry(...entry);
    created.push(row);
    return row;
  };
  for (const [done, { id, suggested_action: action }] of issues.entries()) {
    // Looked at between issues only. A fix that has begun is finished, and the issues left over
    // count as skipped.
    if (signal?.aborted) break;
    onStep?.(done);
    if (action === null) continue;
    // Two texts may miss the same name; its placeholder is made once.
    const entries = action.kind === "create-stub" ? [...world.entries, ...created] : world.entries;
    try {
      await applyNamingAction(action, { ...world, entries, createEntry });
      applied += 1;
    } catch (error) {
      console.error("[devadidov] bulk Accept failed for issue:", id, error);
    }
  }
  // Takes in issues without an action, refused fixes, failed saves and whatever an abort left
  // undone.
  const skipped = issues.length - applied;
  console.log(`[devadidov] bulk Accept: ${applied} applied, ${skipped} skipped (no auto-fix or error)`);
  return { applied, skipped };
}

export function bulkIgnoreQuestion(phrases: readonly string[]): string {
  // With five phrases the tail is ", +2 more"; with three or fewer there is none, as all of them
  // are shown.
  const more = phrases.length > 3 ? `, +${phrases.length - 3} more` : "";
  return `Always ignore these ${phrases.length} names in the naming check? For example: ${phrases.slice(0, 3).join(", ")}${more}. Tavro remembers this for the whole world, and it stays after you close the app.`;
}
