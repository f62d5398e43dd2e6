/**
 * What the page asks of the open world's reviews: what the checks found, what they are to keep quiet about, what the
 * assistant always reads, and the saved pools of the random pick.
 */
import { oneFileCalls } from "../../common/bridge/one-file.ts";
import type { RandomFilterSet } from "../../common/random-filter-sets.ts";
import type { NamingIgnore, NewIgnore } from "../../common/review-findings.ts";
import { isMapping, textOrEmpty } from "../../common/unknown-values.ts";
import { requireWorldRoot } from "./world-helpers.ts";
import { loreReviewFindings, ruleContradictionFindings } from "../singletons/findings.ts";
import type { FindingsStore } from "../singletons/findings.ts";
import {
  crossRefIgnores,
  loreReviewIgnores,
  namingIgnores,
  ruleIntegrityIgnores,
} from "../singletons/ignore-lists.ts";
import type { IgnoreList } from "../singletons/ignore-lists.ts";
import { listPinned, pinEntry, unpinEntry } from "../singletons/pinned-context.ts";
import { deleteSet, listSets, upsertSet } from "../singletons/random-filter-sets.ts";
import { textOrUndefined } from "./argument-checks.ts";
import type { BridgeRegistry } from "./registry.ts";

/**
 * Each handler calls requireWorldRoot itself, so registering needs no open world and a call works
 * on the root given at that moment. Do not lift the root into a variable here: the handlers would
 * then keep the one from registration.
 */
export function registerReviewChannels(registry: BridgeRegistry): void {
  registerIgnoreLists(registry);
  registerFindings(registry);
  const calls = oneFileCalls;

  registry.handle(calls.halvekContextList, () => listPinned(requireWorldRoot()));
  // What the page sends has no known type, so the id passes through textOrEmpty before the pinned
  // list sees it. Pinning and unpinning treat it alike.
  registry.handle(calls.halvekContextPinEntry, (entryId) =>
    pinEntry(requireWorldRoot(), textOrEmpty(entryId)),
  );
  registry.handle(calls.halvekContextUnpinEntry, (entryId) =>
    unpinEntry(requireWorldRoot(), textOrEmpty(entryId)),
  );

  registry.handle(calls.randomFilterSetsList, () => listSets(requireWorldRoot()));
  registry.handle(calls.randomFilterSetsSave, (filterSet) => {
    // The root is taken before the argument is looked at, so where both are wrong, the error about
    // the world comes first.
    const root = requireWorldRoot();
    // Only the outer shape is tested. The cast below proves nothing about the fields, so upsertSet
    // receives them just as they were sent.
    if (!isMapping(filterSet)) throw new Error("No filter set was saved: none was described.");
    return upsertSet(root, filterSet as unknown as RandomFilterSet);
  });
  registry.handle(calls.randomFilterSetsDelete, (id) => deleteSet(requireWorldRoot(), textOrEmpty(id)));
}

/**
 * Four lists share the same three handlers, built by listOf, saveIn and deleteFrom. Only the
 * naming ignores can also be saved many at a time.
 */
function registerIgnoreLists(registry: BridgeRegistry): void {
  const calls = oneFileCalls;
  registry.handle(calls.crossrefIgnoresList, listOf(crossRefIgnores));
  registry.handle(calls.crossrefIgnoresSave, saveIn(crossRefIgnores));
  registry.handle(calls.crossrefIgnoresDelete, deleteFrom(crossRefIgnores));
  registry.handle(calls.namingIgnoresList, listOf(namingIgnores));
  registry.handle(calls.namingIgnoresSave, saveIn(namingIgnores));
  registry.handle(calls.namingIgnoresDelete, deleteFrom(namingIgnores));
  // The whole list goes down in a single upsertIgnores call, so one token stands for all of its
  // records rather than one for each.
  registry.handle(calls.namingIgnoresSaveMany, (ignores, token) => {
    const root = requireWorldRoot();
    // A single ignore that is not wrapped in a list is refused here, while an empty list passes
    // and reaches the store.
    if (!Array.isArray(ignores)) throw new Error("naming-ignores:saveMany takes a list of ignores");
    return namingIgnores.upsertIgnores(root, ignores as NamingIgnore[], textOrUndefined(token));
  });
  registry.handle(calls.loreReviewIgnoresList, listOf(loreReviewIgnores));
  registry.handle(calls.loreReviewIgnoresSave, saveIn(loreReviewIgnores));
  registry.handle(calls.loreReviewIgnoresDelete, deleteFrom(loreReviewIgnores));
  registry.handle(calls.ruleIntegrityIgnoresList, listOf(ruleIntegrityIgnores));
  registry.handle(calls.ruleIntegrityIgnoresSave, saveIn(ruleIntegrityIgnores));
  registry.handle(calls.ruleIntegrityIgnoresDelete, deleteFrom(ruleIntegrityIgnores));
}

/**
 * The least a record must have to go through the three helpers below: a list whose records lack a
 * textual ignored_at does not compile with them.
 */
type Stamped = { ignored_at: string };

/**
 * The list is fixed when the channel is registered, the root only when the page calls.
 */
function listOf<Ignore extends Stamped>(list: IgnoreList<Ignore>) {
  return () => list.listIgnores(requireWorldRoot());
}

/** The list checks the record itself. */
function saveIn<Ignore extends Stamped>(list: IgnoreList<Ignore>) {
  // The cast to NewIgnore only satisfies the compiler; nothing about the record is tested on the
  // way.
  return (ignore: unknown, token: unknown) =>
    list.upsertIgnore(requireWorldRoot(), ignore as NewIgnore<Ignore>, textOrUndefined(token));
}

/**
 * Key and token are treated differently: the key passes through textOrEmpty, the token through
 * textOrUndefined, so the list can tell that no token was given.
 */
function deleteFrom<Ignore extends Stamped>(list: IgnoreList<Ignore>) {
  return (key: unknown, token: unknown) =>
    list.deleteIgnore(requireWorldRoot(), textOrEmpty(key), textOrUndefined(token));
}

/**
 * Both stores offer read, write and clear. There is no channel for a single finding: a write hands
 * over the whole list of a scan.
 */
function registerFindings(registry: BridgeRegistry): void {
  const calls = oneFileCalls;
  registry.handle(calls.loreReviewFindingsRead, findingsOf(loreReviewFindings));
  registry.handle(calls.loreReviewFindingsWrite, replaceIn(loreReviewFindings));
  registry.handle(calls.loreReviewFindingsClear, clear(loreReviewFindings));
  registry.handle(calls.ruleContradictionFindingsRead, findingsOf(ruleContradictionFindings));
  registry.handle(calls.ruleContradictionFindingsWrite, replaceIn(ruleContradictionFindings));
  registry.handle(calls.ruleContradictionFindingsClear, clear(ruleContradictionFindings));
}

function findingsOf<Finding>(store: FindingsStore<Finding>) {
  return () => store.listFindings(requireWorldRoot());
}

/**
 * The handler takes no arguments, so whatever the page sends along is ignored and the whole store
 * is addressed.
 */
function clear<Finding>(store: FindingsStore<Finding>) {
  return () => store.clearFindings(requireWorldRoot());
}

/** Of the findings themselves nothing is checked before the next read. */
function replaceIn<Finding>(store: FindingsStore<Finding>) {
  return (scanId: unknown, findings: unknown) => {
    // The check comes before the root is asked for, so a bad argument is reported first. An empty
    // list passes and is handed on as a scan without findings.
    if (!Array.isArray(findings)) throw new Error("The findings were not saved: they are no list.");
    return store.replaceFindings(requireWorldRoot(), textOrEmpty(scanId), findings as Finding[]);
  };
}
