/*
 * Turns the reason why no picture came into one sentence for the person. A refused picture is
 * worded by the broker's own description, the rest by a table, and whatever the table lacks gets a
 * general sentence.
 */
import { describeBrokerFailure } from "../../../common/ai/ai-failures.ts";
import type { PictureFailure } from "../../../common/ai/pictures/picture-maker.ts";

/**
 * Kinds of failure and codes of the kind "error" share these keys. Hyphen and underscore matter:
 * "not-configured" and "not_configured" are two entries with different sentences.
 */
const SENTENCES: ReadonlyMap<string, string> = new Map([
  ["unauthenticated", "Your sign in has ended. Sign in to your Tavro account and try again."],
  ["signed-out", "Sign in to your Tavro account to generate pictures."],
  ["not-configured", "Picture generation is not available in this copy of Tavro."],
  ["unreachable", "Tavro could not be reached. Check your connection and try again."],
  ["invalid-request", "The description is too long or missing. Shorten it and try again."],
  ["rate_limited", "Too many pictures are being made right now. Try again in a minute."],
  ["provider_timeout", "The picture took too long to make. Please try again."],
  ["not_configured", "Picture generation is not switched on yet."],
]);

/** Why no picture came. */
export function pictureFailureSentence(failure: PictureFailure): string {
  if (failure.kind === "error" && failure.code === "picture_refused")
    return describeBrokerFailure(failure).message;
  const known = SENTENCES.get(failure.kind === "error" ? failure.code : failure.kind);
  return known ?? "Something went wrong making the picture. Please try again.";
}
