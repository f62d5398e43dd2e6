/** Sends a checked pack to the Marketplace. A release of unsure outcome is looked up, never sent again. */
import { useCallback } from "react";

import { counted } from "../../../common/display-words.ts";
import type { PackRelease } from "../../../common/owner/answers.ts";
import type { PublishCheckResult, ReadyRelease } from "../../../common/studio/publishing.ts";
import { hasText } from "../../../common/unknown-values.ts";
import { useWorldStore } from "../../store/world-store.ts";
import { runOwnerOperation } from "../../account/owner-operation.ts";
import { bridge } from "../../bridge/devadidov.ts";
import type { ListingForm } from "../shared/listing-drafts.ts";
import { changeManifest } from "../shared/pack-saves.ts";
import { type Answer, useAnswer } from "../shared/use-answer.ts";
import { failure, type WorkNote } from "../shared/use-work.tsx";

/**
 * The three outcomes stay apart so that a failed lookup is not taken for a missing product. After
 * a publish of unsure outcome, releaseFirst tells the owner different things for "none" and for
 * "unknown".
 */
export type Product =
  | { kind: "found"; release: PackRelease }
  | { kind: "none" }
  | { kind: "unknown"; message: string };

/** A product has the id of the pack that it was made from. The store refuses to tell of one that it does not have. */
export async function lookUpProduct(packId: string): Promise<Product> {
  const answer = await runOwnerOperation({ op: "offers-pack-release", packUid: packId });
  if (answer.ok) return { kind: "found", release: answer.value.release };
  // One refusal code counts as "there is no product". Every other failure is "unknown" and keeps
  // its message for the owner.
  return answer.code === "offers-refused" ? { kind: "none" } : { kind: "unknown", message: answer.message };
}

/** What was found stays while the Marketplace cannot be asked again, and with it what is typed into its forms. */
export const useProduct = (packId: string): Answer<Exclude<Product, { kind: "unknown" }>> =>
  useAnswer(
    useCallback(async () => {
      const product = await lookUpProduct(packId);
      // Throwing turns "unknown" into a failed question, which is why the answer's type can leave
      // that kind out.
      if (product.kind === "unknown") throw new Error(product.message);
      return product;
    }, [packId]),
  );

/**
 * Both parts are needed: a release in the published state without a live version does not count as
 * live.
 */
export const isLive = ({ state, liveVersion }: PackRelease): boolean =>
  state === "published" && liveVersion !== null;

export const LONGEST_SUMMARY = 160;

/**
 * Gives the first problem found, or undefined when the form may go out. Title and summary are
 * measured after trimming, as they are sent, so 160 letters and two trailing spaces pass a limit
 * of 160.
 */
export function listingProblem(
  { title, short, long, notes }: ListingForm,
  longestSummary: number,
): string | undefined {
  if (!hasText(title) || !hasText(short)) return "The listing needs a title and a summary.";
  if (title.trim().length > 200) return "The title may have 200 characters at most.";
  if (short.trim().length > longestSummary)
    return `The summary may have ${counted(longestSummary, "character")} at most.`;
  // The longer of the two texts decides, measured as typed: 4,000 and 10,001 characters fail,
  // exactly 10,000 pass.
  return Math.max(long.length, notes.length) > 10_000
    ? "A text may have 10,000 characters at most."
    : undefined;
}

/**
 * The hash comes from the checks just passed and ties the request to that archive. A refusal is
 * returned, not thrown, because both callers must tell "publish-unconfirmed" from the other codes.
 */
function publish(packId: string, { sha256 }: ReadyRelease, form: ListingForm) {
  const listing = {
    name: form.title.trim(),
    summary: form.short.trim(),
    description: form.long.trim(),
    category: form.category || null,
    releaseNotes: form.notes.trim(),
  };
  return runOwnerOperation({ op: "publish-pack", packId, sha256, listing });
}

/**
 * Makes a handler for catch that replaces the cause with a plain sentence. Its return type is
 * never, so the awaited value keeps the type of the successful call.
 */
const orFail = (sentence: string) => (): never => {
  throw new Error(`${sentence} Nothing was published.`);
};

async function giveIdentities(packId: string): Promise<void> {
  await bridge().packIdentifyEntries(packId);
  // Comes second so that the store takes in what the call before it has changed.
  await useWorldStore.getState().takeInChanges();
}

type OnChecks = (checks: PublishCheckResult) => void;

/** The archive of an earlier check lacks whatever was imported, drafted or changed since. */
async function passChecks(packId: string, onChecks: OnChecks): Promise<ReadyRelease> {
  await giveIdentities(packId).catch(orFail("Its entries could not be prepared."));
  const checks = await bridge().packPublishChecks(packId).catch(orFail("The checks could not run."));
  // Reported before the verdict is looked at, so the caller gets the blockers even though the
  // function then throws.
  onChecks(checks);
  if (checks.kind === "ready") return checks;
  // One blocker reads "a blocker" and "it"; three read "3 blockers" and "them".
  const [found, them] =
    checks.blockers.length === 1 ? ["a blocker", "it"] : [`${checks.blockers.length} blockers`, "them"];
  throw new Error(`The checks found ${found}. Nothing was published. Open validation to see ${them}.`);
}

/**
 * Checks, publishes once, and looks the product up only when the outcome is unsure. It resolves to
 * the sentence for the owner and throws in every other case.
 */
export async function releaseFirst(packId: string, form: ListingForm, onChecks: OnChecks): Promise<string> {
  const checks = await passChecks(packId, onChecks);
  const live = (version: string) => `${form.title.trim()} ${version} is live in the Marketplace.`;
  const answer = await publish(packId, checks, form);
  if (answer.ok) return live(answer.value.version);
  if (answer.code !== "publish-unconfirmed") throw new Error(answer.message);
  const product = await lookUpProduct(packId);
  // A product that is found but not live falls through to the same "not live" sentence as no
  // product at all.
  if (product.kind === "found" && isLive(product.release))
    return `${live(checks.version)} (Tavro could not confirm it at first, then found it live.)`;
  throw new Error(
    product.kind === "unknown"
      ? `${answer.message} Tavro could not check the Marketplace either. Open the Publishing tab again in a moment to see whether it is live before publishing again.`
      : `${answer.message} Tavro checked: it is not live, so nothing is visible to customers. Publish again when you are ready.`,
  );
}

/**
 * Turns a release back into a form. The form has room for one category, so the first is taken, and
 * the notes start empty because each version brings its own.
 */
export const listingOf = ({ name, summary, description, categories }: PackRelease): ListingForm => ({
  title: name,
  short: summary,
  long: description ?? "",
  category: categories[0] ?? "",
  notes: "",
});

/**
 * The version goes into the manifest before the checks run, so that the checked archive carries
 * it. It stays there if the checks then find blockers, and the next try with the same version
 * skips that write.
 */
export async function releaseUpdate(
  packId: string,
  release: PackRelease,
  { version, notes, onChecks }: { version: string; notes: string; onChecks: OnChecks },
): Promise<string> {
  const notSaved = orFail("The new version could not be saved into the pack.");
  // A failed read and an absent manifest get different sentences. The last pair of brackets calls
  // the thrower at once, so the manifest is certain to exist below.
  const manifest =
    (await bridge().packManifestRead(packId).catch(notSaved)) ??
    orFail("This pack has no manifest to publish from.")();
  if (manifest.pack_version !== version)
    await changeManifest(packId, (now) => ({ ...now, pack_version: version })).catch(notSaved);
  const checks = await passChecks(packId, onChecks);
  const live = (now: string) => `${now} is live. Owners will see an update prompt.`;
  // The listing is taken from the release, with new notes. A stored summary of 200 characters goes
  // out as its first 160.
  const answer = await publish(packId, checks, {
    ...listingOf(release),
    short: release.summary.slice(0, LONGEST_SUMMARY),
    notes,
  });
  if (answer.ok) return live(answer.value.version);
  if (answer.code !== "publish-unconfirmed") throw new Error(answer.message);
  const product = await lookUpProduct(packId);
  if (product.kind !== "found") {
    throw new Error(
      `${answer.message} Tavro could not check the Marketplace either. Look at the version history in a moment before publishing again.`,
    );
  }
  // The version itself is compared, since isLive would also hold for the previous one: with 1.2.0
  // live and 1.3.0 unconfirmed, it says nothing about 1.3.0.
  if (product.release.liveVersion === version) return live(version);
  throw new Error(
    `${answer.message} Tavro checked: ${version} is not live, so customers still have the version before it.`,
  );
}

/**
 * Differs from publish in its shape: an empty description goes as null, and the category as a list
 * of one or none.
 */
export async function saveListing(packUid: string, form: ListingForm): Promise<void> {
  const texts = {
    name: form.title.trim(),
    summary: form.short.trim(),
    description: form.long.trim() || null,
  };
  const answer = await runOwnerOperation({
    op: "offers-save-pack-listing",
    packUid,
    ...texts,
    categories: form.category ? [form.category] : [],
  });
  if (!answer.ok) throw new Error(answer.message);
}

export async function setListed(packUid: string, { listed }: { listed: boolean }): Promise<string> {
  const answer = await runOwnerOperation({ op: "offers-set-pack-listed", packUid, listed });
  if (!answer.ok) throw new Error(answer.message);
  return listed ? "It is listed in the Marketplace again." : "It is unlisted; its owners keep it.";
}

/** Saves the cover with the pack (null removes it), and sends it on when the pack has a product. */
export async function saveCover(
  packId: string,
  path: string | null,
  release: PackRelease | undefined,
): Promise<WorkNote | string> {
  // The old cover is taken out first, so a null path leaves the manifest without the key.
  await changeManifest(packId, ({ cover_image: _old, ...manifest }) =>
    path === null ? manifest : { ...manifest, cover_image: path },
  );
  if (!release) return path === null ? "Cover removed." : "Cover saved with the pack.";
  // The request names the pack and no picture path, so the manifest has to be saved before it.
  const answer = await runOwnerOperation({
    op: "offers-set-pack-cover",
    packUid: release.packUid,
    packId,
    clear: path === null,
  });
  if (answer.ok)
    return path === null
      ? "Cover removed from the Marketplace."
      : "Cover saved. The Marketplace shows it now.";
  // Returned as a note, not thrown, because the change to the pack itself has succeeded.
  return failure(
    `Cover saved with the pack, but the Marketplace did not take it. It ships with the next version. ${answer.message}`,
  );
}

export async function exportPack(packId: string): Promise<WorkNote | undefined> {
  const destination = await bridge().packExportPickDestination(packId);
  // A cancelled choice ends here, before the entries are given identities, so the pack is
  // untouched.
  if (destination === null) return undefined;
  await giveIdentities(packId);
  const result = await bridge().packExportRun(destination, packId);
  // At most three validation errors follow the message, to keep the note short.
  if (!result.ok)
    return failure(
      [result.message, ...(result.validation?.errors.slice(0, 3).map(({ message }) => message) ?? [])].join(
        " ",
      ),
    );
  const done = `${counted(result.entryCount, "entry", "entries")} and ${counted(result.imageCount, "picture")} exported to ${result.destination}.`;
  const unapproved = result.unapprovedArtworkCount;
  const path = result.destination;
  // Unapproved pictures do not stop an export. They only turn the note into a warning, and the
  // path is given either way.
  return unapproved === 0
    ? { severity: "ok", text: done, path }
    : {
        severity: "warn",
        text: `${done} ${counted(unapproved, "picture is", "pictures are")} not approved yet.`,
        path,
      };
}
