import type { PlainAnswer } from "../broker.ts";

/** The recap so far, and then what each seat did. */
const recap: PlainAnswer = ({ system, messages }) => {
  const earlier = system.split("extend it, do not discard it:\n")[1] ?? "";
  const actions = messages.flatMap(
    ({ content }) => content.match(/(?<=^TABLE: )(?!\[App rolled).+$/gm) ?? [],
  );
  return [earlier, ...actions].join(" ").trim() || "Nothing of note happened.";
};

export default recap;
