/** What the page asks of the open world's settings files: variables, presets, event types, anchors, names, profile. */
import { oneFileCalls } from "../../common/bridge/one-file.ts";
import type { ExpectedPrior } from "../../common/one-file.ts";
import { isMapping, textOrEmpty } from "../../common/unknown-values.ts";
import type { EventTypeConfig, SimPreset, TimelineAnchor } from "../../common/world-settings.ts";
import { issueReadToken, redeemReadToken, type ReadTokenFamily } from "../singletons/read-tokens.ts";
import { requireWorldRoot } from "./world-helpers.ts";
import { readEventTypesWithBytes, writeEventTypes } from "../singletons/event-types.ts";
import { setNamePattern } from "../singletons/name-patterns.ts";
import { deletePreset, listPresets, upsertPreset } from "../singletons/sim-presets.ts";
import { SingletonWriteRefused } from "../formats/singleton-write-gate.ts";
import { readAnchorsWithBytes, readCalendarConfig, writeAnchors } from "../singletons/timeline-anchors.ts";
import { deleteVariable, listVariables, upsertVariable } from "../singletons/variables.ts";
import { setWorldProfile } from "../singletons/world-profile.ts";
import { textOrUndefined } from "./argument-checks.ts";
import type { BridgeRegistry } from "./registry.ts";

/**
 * Each handler asks for the world root when it is called and not when it is registered, so
 * registration needs no open world and a call after a change of world works on the new one. Tokens
 * of the single-item saves are handed on as text or undefined. The two whole-list saves below
 * redeem theirs in this file.
 */
export function registerSettingsFilesChannels(registry: BridgeRegistry): void {
  const calls = oneFileCalls;

  registry.handle(calls.variablesList, () => listVariables(requireWorldRoot()));
  registry.handle(calls.variablesSave, (variable, token) =>
    upsertVariable(requireWorldRoot(), variable, textOrUndefined(token)),
  );
  registry.handle(calls.variablesDelete, (name, token) =>
    deleteVariable(requireWorldRoot(), textOrEmpty(name), textOrUndefined(token)),
  );

  registry.handle(calls.simPresetsList, () => listPresets(requireWorldRoot()));
  registry.handle(calls.simPresetsSave, (preset, token) => {
    const root = requireWorldRoot();
    // Every field is checked on the way; what is no record has no name, which is the first thing it lacks.
    const given = (isMapping(preset) ? preset : {}) as unknown as SimPreset;
    return upsertPreset(root, given, textOrUndefined(token));
  });
  registry.handle(calls.simPresetsDelete, (id, token) =>
    deletePreset(requireWorldRoot(), textOrEmpty(id), textOrUndefined(token)),
  );

  registry.handle(calls.worldProfileSet, (profile, token) =>
    setWorldProfile(requireWorldRoot(), profile, textOrUndefined(token)),
  );
  // Steps that are no list become an empty one, so the store gets an array whatever the page sent.
  // The members of a real list go on unchecked from here.
  registry.handle(calls.namePatternsSet, (culture, steps, token) =>
    setNamePattern(
      requireWorldRoot(),
      textOrEmpty(culture),
      Array.isArray(steps) ? steps : [],
      textOrUndefined(token),
    ),
  );

  registry.handle(calls.readEventTypes, async () => {
    const root = requireWorldRoot();
    // The list and its authority come from one read, and the token is issued for that authority.
    // With a second read for the token, a change made in between would count as seen by the page.
    const { types, authority } = await readEventTypesWithBytes(root);
    const token = issueReadToken("event-types", root, authority);
    // Spreading false adds no key, so `problem` is there only in the state "no-authority". A token
    // is handed out in that state too.
    return { types, token, ...(authority.state === "no-authority" && { problem: authority.reason }) };
  });
  // The cast proves nothing: saveOverRead checks that the value is an array, and its members reach
  // the writer as they came.
  registry.handle(calls.writeEventTypes, (payload) =>
    saveOverRead("event-types", payload, "types", (root, types, expected) =>
      writeEventTypes(root, types as EventTypeConfig[], expected),
    ),
  );
  registry.handle(calls.readAnchors, async () => {
    const root = requireWorldRoot();
    const { anchors, authority } = await readAnchorsWithBytes(root);
    return { anchors, token: issueReadToken("timeline-anchors", root, authority) };
  });
  registry.handle(calls.writeAnchors, (payload) =>
    saveOverRead("timeline-anchors", payload, "anchors", (root, anchors, expected) =>
      writeAnchors(root, anchors as TimelineAnchor[], expected),
    ),
  );
  registry.handle(calls.readCalendarConfig, () => readCalendarConfig(requireWorldRoot()));
}

/** Saves a whole list over exactly the bytes that its read served, and answers the token for the next save. */
async function saveOverRead(
  family: ReadTokenFamily,
  payload: unknown,
  key: "types" | "anchors",
  write: (root: string, list: unknown[], expected: ExpectedPrior) => Promise<string>,
): Promise<{ ok: true; token: string } | { ok: false; reason: string }> {
  // The root is taken once and serves the redeeming, the write and the new token, so a change of
  // world during the awaited write cannot mix two worlds in one save.
  const root = requireWorldRoot();
  const request = isMapping(payload) ? payload : {};
  // The token comes before the list. A refused token is an answer that the page can show, while a
  // missing list throws, so a request with both wrong gets the token's reason. An empty array
  // passes as a list.
  const redeemed = redeemReadToken(family, root, request["token"]);
  if (!redeemed.ok) return redeemed;
  const list = request[key];
  if (!Array.isArray(list)) throw new Error(`Nothing was saved: '${key}' is not a list.`);
  try {
    const bytes = await write(root, list, redeemed.expected);
    // The new token stands for the bytes just written, so the page can save a second time without
    // reading again.
    return { ok: true, token: issueReadToken(family, root, { state: "authoritative", bytes }) };
  } catch (error) {
    // Only the write gate's refusal becomes an answer. Other errors, such as a failing disk,
    // reject the call.
    if (error instanceof SingletonWriteRefused) return { ok: false, reason: error.message };
    throw error;
  }
}
