import type { TranslatorError } from "../../common/languages/translator.ts";
import { messageOf } from "../../common/unknown-values.ts";

/** Why a call of the translator came to nothing, as a screen tells it. */
export interface CallProblem {
  /** Of a failure of Tavro AI its own kind, which decides the way forward that is offered. */
  kind: string | null;
  message: string;
}

export function problemOf({ kind, message, detail }: TranslatorError): CallProblem {
  if (kind === "broker") return { kind: detail ?? null, message };
  return { kind: null, message: detail ? `${message} ${detail}` : message };
}

export const thrownProblem = (error: unknown): CallProblem => ({
  kind: "unknown",
  message: messageOf(error),
});
