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

export function registerReviewChannels(registry: BridgeRegistry): void {
  registerIgnoreLists(registry);
  registerFindings(registry);
  const members = oneFileCalls;

  registry.handle(members.halvekContextList, () => listPinned(requireWorldRoot()));
  registry.handle(members.halvekContextPinEntry, (entryId) =>
    pinEntry(requireWorldRoot(), textOrEmpty(entryId)),
  );
  registry.handle(members.halvekContextUnpinEntry, (entryId) =>
    unpinEntry(requireWorldRoot(), textOrEmpty(entryId)),
  );

  registry.handle(members.randomFilterSetsList, () => listSets(requireWorldRoot()));
  registry.handle(members.randomFilterSetsSave, (filterSet) => {
    const root = requireWorldRoot();
    if (!isMapping(filterSet)) throw new Error("No filter set was saved: none was described.");
    return upsertSet(root, filterSet as unknown as RandomFilterSet);
  });
  registry.handle(members.randomFilterSetsDelete, (id) => deleteSet(requireWorldRoot(), textOrEmpty(id)));
}

function registerIgnoreLists(registry: BridgeRegistry): void {
  const members = oneFileCalls;
  registry.handle(members.crossrefIgnoresList, listOf(crossRefIgnores));
  registry.handle(members.crossrefIgnoresSave, saveIn(crossRefIgnores));
  registry.handle(members.crossrefIgnoresDelete, deleteFrom(crossRefIgnores));
  registry.handle(members.namingIgnoresList, listOf(namingIgnores));
  registry.handle(members.namingIgnoresSave, saveIn(namingIgnores));
  registry.handle(members.namingIgnoresDelete, deleteFrom(namingIgnores));
  registry.handle(members.namingIgnoresSaveMany, (ignores, token) => {
    const root = requireWorldRoot();
    if (!Array.isArray(ignores)) throw new Error("naming-ignores:saveMany takes a list of ignores");
    return namingIgnores.upsertIgnores(root, ignores as NamingIgnore[], textOrUndefined(token));
  });
  registry.handle(members.loreReviewIgnoresList, listOf(loreReviewIgnores));
  registry.handle(members.loreReviewIgnoresSave, saveIn(loreReviewIgnores));
  registry.handle(members.loreReviewIgnoresDelete, deleteFrom(loreReviewIgnores));
  registry.handle(members.ruleIntegrityIgnoresList, listOf(ruleIntegrityIgnores));
  registry.handle(members.ruleIntegrityIgnoresSave, saveIn(ruleIntegrityIgnores));
  registry.handle(members.ruleIntegrityIgnoresDelete, deleteFrom(ruleIntegrityIgnores));
}

type Stamped = { ignored_at: string };

function listOf<Ignore extends Stamped>(list: IgnoreList<Ignore>) {
  return () => list.listIgnores(requireWorldRoot());
}

/** The list checks the record itself. */
function saveIn<Ignore extends Stamped>(list: IgnoreList<Ignore>) {
  return (ignore: unknown, token: unknown) =>
    list.upsertIgnore(requireWorldRoot(), ignore as NewIgnore<Ignore>, textOrUndefined(token));
}

function deleteFrom<Ignore extends Stamped>(list: IgnoreList<Ignore>) {
  return (key: unknown, token: unknown) =>
    list.deleteIgnore(requireWorldRoot(), textOrEmpty(key), textOrUndefined(token));
}

function registerFindings(registry: BridgeRegistry): void {
  const members = oneFileCalls;
  registry.handle(members.loreReviewFindingsRead, findingsOf(loreReviewFindings));
  registry.handle(members.loreReviewFindingsWrite, replaceIn(loreReviewFindings));
  registry.handle(members.loreReviewFindingsClear, clear(loreReviewFindings));
  registry.handle(members.ruleContradictionFindingsRead, findingsOf(ruleContradictionFindings));
  registry.handle(members.ruleContradictionFindingsWrite, replaceIn(ruleContradictionFindings));
  registry.handle(members.ruleContradictionFindingsClear, clear(ruleContradictionFindings));
}

function findingsOf<Finding>(store: FindingsStore<Finding>) {
  return () => store.listFindings(requireWorldRoot());
}

function clear<Finding>(store: FindingsStore<Finding>) {
  return () => store.clearFindings(requireWorldRoot());
}

/** Of the findings themselves nothing is checked before the next read. */
function replaceIn<Finding>(store: FindingsStore<Finding>) {
  return (scanId: unknown, findings: unknown) => {
    if (!Array.isArray(findings)) throw new Error("The findings were not saved: they are no list.");
    return store.replaceFindings(requireWorldRoot(), textOrEmpty(scanId), findings as Finding[]);
  };
}
