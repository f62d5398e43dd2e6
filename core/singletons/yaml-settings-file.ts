// A world's YAML settings files that change by one action at a time, such as the variables. A format says what its file
// holds, and what an action makes of that. What they share stands here: a save begins with a strict read and lands the
// whole file, with all in it that this version does not know.

import path from "node:path";

import { readPlainText } from "../base/plain-files.ts";
import type { SingletonAction } from "../../common/cross-family.ts";
import type { SingletonFamily } from "../../common/one-file.ts";
import type { ByteToken } from "../../common/persistence.ts";
import { isMapping } from "../../common/unknown-values.ts";
import { yamlCompat } from "../../common/yaml.ts";
import { preserveUnknownContent } from "../formats/preserve-unknown-content.ts";
import type { ArrayAnchor, AuthorisedDeletion } from "../formats/preserve-unknown-content.ts";
import { singletonLabel, singletonPath } from "../formats/singleton-keys.ts";
import {
  expectedPriorFrom,
  SingletonWriteRefused,
  writablePriorFromBytes,
} from "../formats/singleton-write-gate.ts";
import type { WritablePrior } from "../formats/singleton-write-gate.ts";
import { requirePriorOfDecision, saveSingleton, tokenOfExpectedPrior } from "../saving/singleton-save.ts";

/** The document in the text of a settings file; null when there is none, as in a file without a single character. */
export const loadSettings = (text: string): unknown => yamlCompat.load(text) ?? null;

/** What the file holds, whatever that is; null where there is nothing to show. Never fails. */
export async function documentToShow(
  root: string,
  family: SingletonFamily,
  nothing = "empty",
): Promise<unknown> {
  const text = await readPlainText(path.join(root, singletonPath(family))).catch(() => "");
  try {
    return loadSettings(text);
  } catch {
    console.warn(`[halvek] ${singletonLabel(family)}: unreadable file; treating as ${nothing}`);
    return null;
  }
}

export interface YamlSettingsFormat<Model, Action> {
  family: SingletonFamily;
  /** What a world without the file has. */
  empty: Model;
  /** Null unless the whole document is understood: a save writes the file from the answer, and deletes what that lacks. */
  understand: (document: unknown) => Model | null;
  /** With its keys in the order in which they are written. */
  documentOf: (model: Model) => object;
  /** Null when the action changes nothing. It comes from the page as it is; a throw refuses it. */
  apply: (model: Model, action: Action, refusal: (why: string) => Error) => Change<Model> | null;
  /** For the screens, where they show what can be salvaged of a damaged file. Never fails. */
  read?: (root: string) => Promise<unknown>;
  /** How the elements of the file's lists are told apart. */
  anchors?: readonly ArrayAnchor[];
  lineWidth?: number;
  /** What is being saved, in a refusal: "preset". */
  thing?: string;
  /** Of a save by itself, in plain words, and who does it. */
  intent?: string | ((action: Action) => string);
  subsystem?: string;
  /** Where the action is in what an intent carries, if not under `action`. */
  actionIn?: (sent: SingletonAction) => Action;
  /** What is said of content that has no place after the change, if not the bare reason. */
  unplaceable?: (reason: string) => string;
}

export interface Change<Model> {
  next: Model;
  /** What was removed on purpose, and may take along what this version does not know of it. */
  removed?: readonly AuthorisedDeletion[];
}

export function yamlSettingsFile<Model, Action>(format: YamlSettingsFormat<Model, Action>) {
  const { family, empty, actionIn = actionOf<Action>, thing = "change" } = format;
  const label = singletonLabel(family);
  const { intent = `Save ${label}`, subsystem = `${family}:save` } = format;
  const targetOf = (root: string): string => path.join(root, singletonPath(family));
  const refusalIn = (root: string) => (why: string) => new SingletonWriteRefused(label, targetOf(root), why);
  const priorModel = (prior: WritablePrior<Model>): Model => (prior.kind === "absent" ? empty : prior.value);

  /** Null when this version may not rewrite the text. */
  function parseStrict(text: string): Model | null {
    let document: unknown;
    try {
      document = loadSettings(text);
    } catch {
      return null;
    }
    return document === null ? empty : format.understand(document);
  }

  function textOf(model: Model): string {
    return yamlCompat.dump(format.documentOf(model), { lineWidth: format.lineWidth ?? 100, noRefs: true });
  }

  /** `before` is the model of the prior text. */
  function textOver(root: string, prior: string | null, before: Model, change: Change<Model>): string {
    const refusal = refusalIn(root);
    const unreadable = `the ${thing} being saved is not one this version could read back, so writing it would leave a file the next save must refuse`;
    let text: string;
    try {
      text = textOf(change.next);
    } catch {
      // YAML has no form for some values, such as a missing one.
      throw refusal(unreadable);
    }
    // Comments and blank lines alone hold nothing to carry along.
    if (prior !== null && loadSettings(prior) !== null) {
      const merged = preserveUnknownContent(
        prior,
        text,
        textOf(before),
        format.anchors ?? [],
        change.removed,
      );
      if (!merged.ok) throw refusal(format.unplaceable?.(merged.reason) ?? merged.reason);
      text = merged.bytes;
    }
    // The merge can bring back half of what was removed, too: all that a newer version had written into it.
    if (parseStrict(text) === null) throw refusal(unreadable);
    return text;
  }

  return {
    parseStrict,

    /** For the screens. Never fails. */
    read:
      format.read ??
      (async (root: string) => {
        const document = await documentToShow(root, family);
        return document === null ? empty : (format.understand(document) ?? empty);
      }),

    /** The text that a change inside a larger intent lands over the prior text; null when it changes nothing. */
    plan(root: string, prior: string | null, sent: SingletonAction): string | null {
      const gate = writablePriorFromBytes(prior, targetOf(root), label, parseStrict);
      const before = priorModel(gate);
      const change = format.apply(before, actionIn(sent), refusalIn(root));
      return change && textOver(root, prior, before, change);
    },

    /** Answers the model after the save, and throws when it was refused. `expected` is the token the edit began with. */
    async change(root: string, action: Action, expected: ByteToken | undefined): Promise<Model> {
      const prior = await requirePriorOfDecision(root, family, parseStrict, expected);
      const before = priorModel(prior);
      const change = format.apply(before, action, refusalIn(root));
      if (!change) return before;
      await saveSingleton(root, {
        family,
        intent: typeof intent === "string" ? intent : intent(action),
        subsystem,
        expected: tokenOfExpectedPrior(expectedPriorFrom(prior)),
        prepare: (text) => textOver(root, text, before, change),
      });
      return change.next;
    },
  };
}

function actionOf<Action>({ action }: SingletonAction): Action {
  if (isMapping(action)) return action as Action;
  throw new Error("the change does not say what it does");
}
