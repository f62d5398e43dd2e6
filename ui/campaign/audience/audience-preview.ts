/** What one audience would receive, shown to the game master before anything is sent, and the warnings around it. */
import type { PublicationPayload } from "../../../common/campaign/shared-payload.ts";
import { counted, inWords } from "../../../common/display-words.ts";
import type { AudienceChoice } from "./audience-choices.ts";
import { payloadForAudience, type PayloadSource } from "./audience-payload.ts";
import { scanForNeedles } from "./leak-scan.ts";
import { type ProjectionRegistry, projectionRequest } from "./projection-registry.ts";
import { type Omitted, omittedFor } from "./share-for-audience.ts";
import type { Concealment, ShareSource } from "./share-source.ts";

/**
 * Building a preview starts with the payload that the projection makes for one audience. That
 * finished payload is then scanned for names of things the audience has not been granted, and each
 * name found becomes one of these rows. The warning functions further down only turn such results
 * into text, and they return null when there is nothing to warn of. Nothing here alters the
 * payload, so a row tells of a name that is still in it.
 */
export interface ConcealedReference {
  label: string;
  /** No field that was ticked names it, but something written for the table does. */
  isWrittenForTable?: true;
}

export function concealedReferencesIn(
  payload: unknown,
  concealed: readonly Concealment[],
  audienceKey: string,
): ConcealedReference[] {
  // The match is on the exact key: a concealment counts as theirs only when its own list holds
  // this key. Membership of a group or the party is not worked out here.
  const isTheirs = ({ reaches }: Concealment) => reaches.includes(audienceKey);
  // Needles are put in lower case here and again at the comparison below, so a difference in
  // capitals cannot turn a known name into a hit.
  const known = new Set(
    concealed.filter(isTheirs).flatMap(({ needles }) => needles.map((needle) => needle.toLowerCase())),
  );
  // Only what does not reach them is looked for, and known names are then dropped by needle, not
  // by label. If a language and a people are both called “Elvish” and only the language reaches
  // them, a hit on “elvish” is dropped, but a hit on another needle of the people stays.
  const hits = scanForNeedles(
    payload,
    concealed.filter((other) => !isTheirs(other)),
  );
  // A language and its people often share a name: whoever may know the one learns nothing of the other by it.
  const told = hits.filter(({ needle }) => !known.has(needle.toLowerCase()));
  // Several needles or places can lead to one label, so labels are made unique, in the order of
  // their first hit. Two things with the same label therefore become one row.
  return [...new Set(told.map(({ label }) => label))].map((label) => ({ label }));
}

/**
 * The two lists answer opposite questions: withheld is about what stayed out of the payload,
 * concealedReferences about names that are still inside it.
 */
export interface AudiencePreview {
  payload: PublicationPayload;
  withheld: Omitted[];
  concealedReferences: ConcealedReference[];
}

/** The game master's words alone: an entry called "Body" or "Round" is not given away by the payload's own keys. */
function referencesIn(payload: PublicationPayload, { concealed }: ShareSource, key: string) {
  const { entries, texts, media, recaps = [] } = payload;
  // The body is scanned together with the field values, so a name found only there is reported as
  // coming from a field, without the mark for the table's own texts.
  const inFields = concealedReferencesIn(
    entries.map(({ fields, body = "" }) => [Object.values(fields), body]),
    concealed,
    key,
  );
  const forTable = [
    ...[...texts, ...recaps].map(({ text }) => text),
    ...media.map(({ caption = "" }) => caption),
  ];
  // A label found in a field is not repeated for a text, recap or caption. With “Mira” in both a
  // field and a caption there is one row, the field's, and the warning counts one thing. Once the
  // field is unticked, the caption's row appears in its place.
  const known = new Set(inFields.map(({ label }) => label));
  const others = concealedReferencesIn(forTable, concealed, key).filter(({ label }) => !known.has(label));
  return [...inFields, ...others.map(({ label }) => ({ label, isWrittenForTable: true as const }))];
}

export function audiencePreview(
  from: PayloadSource,
  { audience, key }: AudienceChoice,
  registry: ProjectionRegistry,
): AudiencePreview {
  // The scan needs this result and not the source: a name that the projection has already taken
  // out or masked raises no warning.
  const payload = payloadForAudience(from, audience, registry);
  return {
    payload,
    withheld: omittedFor(from.share.source, projectionRequest(from.campaign, audience, registry)),
    concealedReferences: referencesIn(payload, from.share, key),
  };
}

export function builtForSentence({ hasScene, hasMap }: { hasScene: boolean; hasMap: boolean }): string {
  const parts = [
    "the entries, texts and media above",
    hasScene && "the selected Scene",
    hasMap && "the open map",
  ];
  // With both present the join gives an empty string, which is falsy and so selects the closing
  // sentence about everything being sent.
  const missing = [!hasScene && "no Scene is selected", !hasMap && "no map is open"]
    .filter(Boolean)
    .join(" and ");
  const rest = missing
    ? `Nothing is shown for ${missing}, which is not the same as them being sent nothing.`
    : "That is everything this campaign would send them.";
  return `Built for this audience: ${inWords(parts.filter((part) => part !== false))}. ${rest}`;
}

export interface Warning {
  headline: string;
  detail: string;
}

/** Given the audiences whose preview differs from what would be sent. */
export function previewMismatchWarning({ length }: readonly string[]): Warning | null {
  if (length === 0) return null;
  return {
    headline: "Tavro cannot vouch for what these previews are showing you.",
    detail: `For ${counted(length, "audience")}, the preview and what would actually be sent do not match. This is a fault in Tavro, not in anything you have done, and it means a preview may be showing you less than an audience would receive. Do not rely on these previews until it is fixed.`,
  };
}

export function unreadTagsWarning(entries: ShareSource["tagProblems"]): Warning | null {
  if (entries.length === 0) return null;
  // Tags are counted here, while the list below names entries: two entries with two problems and
  // one give “3” in the headline but two names in the detail.
  const total = entries.reduce((sum, { problems }) => sum + problems.length, 0);
  const list = entries
    .slice(0, 3)
    .map(({ label, problems }) => `“${label}” (${problems.map(({ line }) => `line ${line}`).join(", ")})`)
    .join("; ");
  const more = entries.length > 3 ? `, and ${counted(entries.length - 3, "more entry", "more entries")}` : "";
  return {
    headline: `${counted(total, "audience tag")} in your world ${total === 1 ? "is" : "are"} not being honoured.`,
    detail: `Tavro could not read ${total === 1 ? "it" : "them"}, so the marked text is being kept from EVERYONE, including the audience it was written for. In ${list}${more}. Withholding is deliberate: Tavro will not guess at a tag it cannot read. Fix the tag and the text will reach the audience you named.`,
  };
}

export function concealedReferencesWarning(references: readonly ConcealedReference[]): Warning | null {
  if (references.length === 0) return null;
  // A row without the mark counts as a field's, so each row falls into exactly one of the two
  // lists and the headline's total is their sum.
  const inFields = references.filter(({ isWrittenForTable }) => !isWrittenForTable);
  const others = references.filter(({ isWrittenForTable }) => isWrittenForTable);
  // An empty list leaves false here, which is filtered out before joining. As references is not
  // empty, at least one sentence remains.
  const details = [
    inFields.length > 0 &&
      `The ${travelling(inFields)} with your ticked fields: ${firstOf(inFields)}. A field you have ticked names something else in your world, and the name travels with the field. Tavro is telling you rather than deciding for you: nothing here has been hidden or changed. If that name should not reach this audience, untick the field or change what it says.`,
    others.length > 0 &&
      `The ${travelling(others)} with a recap, a text or a caption: ${firstOf(others)}. If that name should not reach this audience, change what is written there.`,
  ];
  return {
    headline: `This preview refers to ${counted(references.length, "thing")} this audience has not been granted.`,
    detail: details.filter(Boolean).join(" "),
  };
}

const travelling = ({ length }: readonly unknown[]) =>
  length === 1 ? "name that travels" : "names that travel";

/**
 * At most three names are written out: five references give three names and “, and 2 more”. Both
 * callers check first that their list is not empty.
 */
function firstOf(references: readonly ConcealedReference[]): string {
  const names = references.slice(0, 3).map(({ label }) => `“${label}”`);
  return `${names.join(", ")}${references.length > 3 ? `, and ${references.length - 3} more` : ""}`;
}
