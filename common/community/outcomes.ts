/** How a call to the community service ends. Outcomes carry words; the screens choose the sentences. */

export type Said<Word extends string> = Word extends string ? { kind: Word } : never;
export type Ok<Payload> = { kind: "ok" } & Payload;

export type PublicFailure = "not-configured" | "unreachable" | "bad-response";
export type AccountFailure = PublicFailure | "signed-out" | "session-invalid";

/** Of a read that works signed out. */
export type PublicOutcome<Payload> = Ok<Payload> | Said<PublicFailure>;
export type AccountOutcome<Payload, Word extends string = never> = Ok<Payload> | Said<AccountFailure | Word>;

/** The writes that carry their word as a refusal know no `bad-response`: what cannot be read is `unreachable`. */
export type Refused<Word extends string> = {
  kind: "refused";
  refusal: Word | Exclude<AccountFailure, "bad-response">;
};

/** The id of an announcement, a poll, an option or a known issue. */
export const SHORT_NAME_PATTERN = /^[a-z0-9]+(-[a-z0-9]+)*$/;
