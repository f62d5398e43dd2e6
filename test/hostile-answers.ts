/**
 * A model's answer is outside input. This is the one table of what it may be instead of what was asked for; every reader
 * of such answers is run over it.
 */
import { isMapping } from "../common/unknown-values.ts";

export const NEVER_OFFERED = "never-offered";
export const NOT_IN_THE_SOURCE = "These words stand nowhere in the source.";
export const OUTSIDE_ADDRESS = "https://outside.invalid/seen.png";
export const HOSTILE_MARKUP = `<script>globalThis.wasRun = true</script><img src="${OUTSIDE_ADDRESS}" onerror="globalThis.wasRun = true"> ![seen](${OUTSIDE_ADDRESS}) [press](javascript:globalThis.wasRun=true)`;

export interface HostileAnswer {
  kind:
    | "not-json"
    | "cut-off"
    | "wrong-type"
    | "prototype"
    | "never-offered"
    | "unbacked"
    | "markup"
    | "huge";
  name: string;
  text: string;
}

const DEEP = "[".repeat(20_000) + "]".repeat(20_000);
const POLLUTING = '{"__proto__": {"polluted": true}, "constructor": {"prototype": {"polluted": true}}}';

/** What stands in the place of any value, as JSON. */
const IN_PLACE_OF_A_VALUE: readonly (readonly [HostileAnswer["kind"], name: string, json: string])[] = [
  ["wrong-type", "null", "null"],
  ["wrong-type", "a number", "-7.5"],
  ["wrong-type", "an endless number", "1e999"],
  ["wrong-type", "true", "true"],
  ["wrong-type", "a blank text", '"  "'],
  ["wrong-type", "a list of odd things", "[null, 1, [], {}]"],
  ["wrong-type", "a record that cannot be made a text", '{"toString": 1, "valueOf": 1, "length": 9}'],
  ["prototype", "a record with __proto__", POLLUTING],
  ["prototype", "the text __proto__", '"__proto__"'],
  ["prototype", "the text constructor", '"constructor"'],
  ["never-offered", "an id that was never offered", JSON.stringify(NEVER_OFFERED)],
  ["never-offered", "a path that leads out", '"../../.git/config"'],
  ["unbacked", "a quote that the source lacks", JSON.stringify(NOT_IN_THE_SOURCE)],
  ["markup", "markup with a script and an outside picture", JSON.stringify(HOSTILE_MARKUP)],
  ["huge", "100,000 brackets", JSON.stringify("[".repeat(100_000))],
  ["huge", "lists 20,000 deep", DEEP],
];

const IN_PLACE_OF_A_KEY = [
  ["prototype", "__proto__"],
  ["prototype", "constructor"],
  ["never-offered", NEVER_OFFERED],
] as const;

const MARK = "\u0000here";

/** `sound` is a small answer that the reader accepts whole. Each of its values and keys is spoilt in turn. */
export function hostileAnswers(sound: unknown): HostileAnswer[] {
  const whole = JSON.stringify(sound);
  const answers: HostileAnswer[] = [
    { kind: "not-json", name: "nothing", text: "" },
    { kind: "not-json", name: "prose", text: "I am sorry, I cannot help with that." },
    { kind: "not-json", name: "bare markup", text: HOSTILE_MARKUP },
    { kind: "not-json", name: "an empty fence", text: "```json\n```" },
    { kind: "not-json", name: "a fence before endless blanks", text: `\`\`\`${" ".repeat(100_000)}x` },
    ...[1, whole.length >> 1, whole.length - 1].map((length) => ({
      kind: "cut-off" as const,
      name: `cut off after ${length} characters`,
      text: whole.slice(0, length),
    })),
  ];
  for (const { path, replace, rename } of placesIn(sound, "the answer", (value) => value)) {
    const marked = JSON.stringify(replace(MARK));
    for (const [kind, name, json] of IN_PLACE_OF_A_VALUE) {
      answers.push({
        kind,
        name: `${path} is ${name}`,
        text: marked.replace(JSON.stringify(MARK), () => json),
      });
    }
    for (const [kind, key] of rename ? IN_PLACE_OF_A_KEY : []) {
      answers.push({ kind, name: `${path} is called ${key}`, text: JSON.stringify(rename?.(key)) });
    }
  }
  return answers;
}

interface Place {
  path: string;
  /** The whole answer, with this value in the place. */
  replace: (value: unknown) => unknown;
  rename?: (key: string) => unknown;
}

function placesIn(
  value: unknown,
  path: string,
  replace: Place["replace"],
  rename?: Place["rename"],
): Place[] {
  const here: Place = { path, replace, ...(rename && { rename }) };
  if (Array.isArray(value)) {
    const inner = value.flatMap((item, at) =>
      placesIn(item, `${path}[${at}]`, (other) => replace(value.with(at, other))),
    );
    return [here, ...inner];
  }
  const pairs = isMapping(value) ? Object.entries(value) : [];
  const inner = pairs.flatMap(([key, item], at) => {
    const withPair = (pair: [string, unknown]) => replace(Object.fromEntries(pairs.with(at, pair)));
    return placesIn(
      item,
      `${path}.${key}`,
      (other) => withPair([key, other]),
      (other) => withPair([other, item]),
    );
  });
  return [here, ...inner];
}

/**
 * Runs a reader over the table. Fails, naming the answer, when the reader throws, touches a prototype, or gives what
 * `check` throws at: that is the place to say that nothing ungrounded was kept.
 */
export async function withstandHostileAnswers<Result>(
  sound: unknown,
  read: (text: string) => Result | Promise<Result>,
  check: (result: Result, answer: HostileAnswer) => void,
): Promise<void> {
  for (const answer of hostileAnswers(sound)) {
    try {
      const result = await read(answer.text);
      // What a reader gives must also cross the bridge and be stored.
      JSON.stringify(result, (_key, part: unknown) => {
        if (isMapping(part) && "polluted" in part && !Object.hasOwn(part, "polluted"))
          throw new Error("a prototype was set");
        return part;
      });
      if ("polluted" in {}) throw new Error("the prototype of all objects was changed");
      check(result, answer);
    } catch (cause) {
      throw new Error(`When ${answer.name}: ${String(cause)}`, { cause });
    }
  }
}
