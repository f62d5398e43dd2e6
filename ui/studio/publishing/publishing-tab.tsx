/*
 * Takes a pack from its checks to the Marketplace or into a file. PublishingTab loads the checks
 * and the product, then shares them and one work state between the form for a first release and
 * the view of a live product; the product's answer decides which of the two shows. Publishing and
 * listing changes end by reloading the product, so the view follows the Marketplace and not a
 * local guess. Unsent text is held per pack in the listing drafts, while a typed version and the
 * open dialog's copy live in LiveProduct.
 */
import { useEffect, useState } from "react";

import { worldAssetUrlFor } from "../../../common/asset-url.ts";
import type { PackRelease } from "../../../common/owner/answers.ts";
import { semverCompare } from "../../../common/packs/vocabulary.ts";
import type { PublishCheckResult } from "../../../common/studio/publishing.ts";
import type { PackSummary } from "../../../common/studio/registry.ts";
import { useOwnerTwoStepStore } from "../../account/owner-operation.ts";
import { TwoStepPanel } from "../../account/two-step-panel.tsx";
import { bridge } from "../../bridge/devadidov.ts";
import { takeInNewPicture } from "../../store/asset-manifest-store.ts";
import { Button } from "../../widgets/button.tsx";
import { Facts } from "../../widgets/facts.tsx";
import { FormDialog } from "../../widgets/form-dialog.tsx";
import { humanizeLabel } from "../../widgets/labels.ts";
import { relativeTimeText } from "../../widgets/relative-time.ts";
import { SelectField } from "../../widgets/select-field.tsx";
import { ServiceNotice } from "../../widgets/service-notice.tsx";
import { SeverityNotice } from "../../widgets/severity-notice.tsx";
import { Spinner } from "../../widgets/spinner.tsx";
import { Table } from "../../widgets/table.tsx";
import { TextAreaField } from "../../widgets/text-area-field.tsx";
import { TextField } from "../../widgets/text-field.tsx";
import { ChecksSection, usePublishChecks } from "../pack-page/validation-tab.tsx";
import {
  clearSentListing,
  LISTING_CATEGORIES,
  listingDraftOf,
  type ListingForm,
  setListingDraft,
  useListingDrafts,
} from "../shared/listing-drafts.ts";
import { packTitleOf } from "../shared/pack-saves.ts";
import { versionProblem } from "../shared/pack-words.ts";
import { StudioSection } from "../shared/studio-parts.tsx";
import type { Answer } from "../shared/use-answer.ts";
import { useWork, type Work, type WorkNote, WorkNotice } from "../shared/use-work.tsx";
import {
  exportPack,
  isLive,
  listingOf,
  listingProblem,
  LONGEST_SUMMARY,
  releaseFirst,
  releaseUpdate,
  saveCover,
  saveListing,
  setListed,
  useProduct,
} from "./releases.ts";

interface FaceProps {
  pack: PackSummary;
  checks: Answer<PublishCheckResult>;
  product: ReturnType<typeof useProduct>;
  work: Work;
}

export function PublishingTab({ pack }: { pack: PackSummary }) {
  const checks = usePublishChecks(pack.pack_id);
  const product = useProduct(pack.pack_id);
  // Two separate works, so an export neither blocks publishing nor replaces its notice.
  const [work, exporting] = [useWork(), useWork()];
  const needsSecondStep = useOwnerTwoStepStore((state) => state.required);
  const found = product.value;
  // A release that was found stays on screen beside a problem. The form for a first release is
  // stricter: it needs the answer none and no problem, so it is not offered while the state of the
  // Marketplace is in doubt.
  const release = found?.kind === "found" ? found.release : undefined;
  const props = { pack, checks, product, work };
  return (
    <>
      {needsSecondStep && <TwoStepPanel onDone={product.reload} />}
      <ChecksSection pack={pack} checks={checks} />
      <WorkNotice work={work} />
      {!found && !product.problem && <Spinner>Looking at the Marketplace…</Spinner>}
      {product.problem && (
        <ServiceNotice
          why="unreachable"
          stillWorks="You can still export the pack as a file."
          onRetry={product.reload}
        >
          {product.problem}
        </ServiceNotice>
      )}
      {found?.kind === "none" && !product.problem && <FirstRelease {...props} />}
      {release && <LiveProduct {...props} release={release} />}
      <Cover pack={pack} release={release} onChanged={checks.reload} />
      <StudioSection
        title="As a file"
        about="For a tester, or to keep. Nothing goes to the Marketplace."
        actions={
          <Button
            icon="file-archive"
            busy={exporting.isBusy}
            busyLabel="Exporting…"
            onClick={() => exporting.start(() => exportPack(pack.pack_id))}
          >
            Export pack…
          </Button>
        }
      >
        <WorkNotice work={exporting} />
      </StudioSection>
    </>
  );
}

/**
 * Serves both the first release and the listing dialog. It keeps nothing itself: each field passes
 * up only the part that changed, and the caller merges it.
 */
function ListingFields({
  form,
  isSending,
  onChange,
}: {
  form: ListingForm;
  isSending?: boolean;
  onChange: (part: Partial<ListingForm>) => void;
}) {
  // Adds the form's own category, so that one outside LISTING_CATEGORIES can still be shown and
  // kept. The Set drops it if it is listed already, and the filter removes the empty string, which
  // the select offers as None.
  const categories = [...new Set([...LISTING_CATEGORIES, form.category])].filter(Boolean);
  return (
    <>
      <TextField label="Title" value={form.title} onChange={(title) => onChange({ title })} />
      <SelectField
        label="Category"
        allowEmpty
        emptyLabel="None"
        disabled={isSending}
        value={form.category}
        options={categories}
        onChange={(category = "") => onChange({ category })}
      />
      <TextField
        wide
        label="Summary"
        value={form.short}
        onChange={(short) => onChange({ short })}
        hint="One line, shown on the pack’s card."
      />
      <TextAreaField
        wide
        optional
        label="Description"
        rows={3}
        value={form.long}
        onChange={(long) => onChange({ long })}
      />
    </>
  );
}

function FirstRelease({ pack, checks, product, work }: FaceProps) {
  const packId = pack.pack_id;
  // Holds only what was typed, so untouched fields go on following the manifest.
  const typed = useListingDrafts((drafts) => listingDraftOf(packId, drafts));
  const description = pack.manifest?.pack_description ?? "";
  // Typed parts are spread last and win over the defaults, even when emptied: a cleared title
  // stays empty instead of springing back to the pack's title.
  const form = {
    title: packTitleOf(pack),
    short: description.slice(0, LONGEST_SUMMARY),
    long: description,
    category: "",
    notes: "",
    ...typed,
  };
  const isReady = checks.value?.kind === "ready";
  // A fault in the listing is told before the state of the checks. Checks that have not answered
  // yet count as not ready.
  const problem =
    listingProblem(form, LONGEST_SUMMARY) ?? (isReady ? undefined : "The checks must pass first.");
  // Clearing comes after the await, so a failed release leaves the typed text for another try,
  // while the product is reloaded either way. form belongs to the render in which the button was
  // pressed, so clearSentListing is given what was sent and not what was typed later.
  async function release(): Promise<string> {
    const ending = await releaseFirst(packId, form, checks.take).finally(product.reload);
    clearSentListing(packId, form);
    return ending;
  }
  return (
    <StudioSection title="First release" about="This is what people read in the Marketplace.">
      <div className="hvk-fields">
        <ListingFields
          form={form}
          isSending={work.isBusy}
          onChange={(part) => setListingDraft(packId, part)}
        />
        <TextAreaField
          wide
          optional
          label="Release notes"
          rows={2}
          value={form.notes}
          onChange={(notes) => setListingDraft(packId, { notes })}
        />
      </div>
      <div className="hvk-actions">
        <Button
          look="primary"
          disabled={problem !== undefined}
          busy={work.isBusy}
          busyLabel="Publishing…"
          onClick={() => work.start(release)}
        >
          Publish to the Marketplace
        </Button>
        <span className="hvk-note">{problem}</span>
      </div>
    </StudioSection>
  );
}

function LiveProduct({ pack, checks, product, work, release }: FaceProps & { release: PackRelease }) {
  // null means that the dialog is closed. Opening it copies the release's listing and lays the
  // unsent parts over it; typing then changes this copy only.
  const [listing, setListing] = useState<ListingForm | null>(null);
  const live = release.liveVersion;
  // null means that nothing was typed, so the version is derived afresh at each render.
  const [typedVersion, setVersion] = useState<string | null>(null);
  // Raises the last number: 1.4.9 gives 1.4.10. Without a live version it is undefined.
  const next = live?.replace(/\d+$/, (last) => String(Number(last) + 1));
  const own = pack.manifest?.pack_version ?? "";
  // The author may have chosen a higher one under Details.
  const isAhead = live !== null && semverCompare(own, live) > 0;
  // Typed text wins, even when empty. With 1.4.2 live, an own version of 1.5.0 is offered as it
  // is, while 1.4.2 or lower gives 1.4.3. Without a live version it is the manifest's own.
  const version = typedVersion ?? (isAhead ? own : next) ?? own;
  // They outlive the way to the tab where a blocker is mended.
  const typed = useListingDrafts((drafts) => listingDraftOf(pack.pack_id, drafts));
  // Whoever wrote on while the first version was being published meant the listing.
  const { notes = "", category: _known, ...unsent } = typed ?? {};
  // The notes share the pack's draft but go out with an update, not with the listing, which is why
  // they are split off from unsent.
  const setNotes = (text: string) => setListingDraft(pack.pack_id, { notes: text });
  // The answer to the release that brought it there may have been lost.
  useEffect(() => clearSentListing(pack.pack_id, listingOf(release)), [pack.pack_id, release]);
  // An equal version is refused as well, hence <=. The comparison runs only on text that
  // versionProblem accepts, so malformed input gets that function's message instead.
  const isOlder = live !== null && !versionProblem(version) && semverCompare(version.trim(), live) <= 0;
  const problem = isOlder ? `It must be higher than ${live}.` : versionProblem(version);
  async function update(): Promise<string> {
    // The version is trimmed as it was for the comparison, so what was judged is what is sent.
    // checks.take belongs to the same checks that the section at the top of the tab shows.
    const ending = await releaseUpdate(pack.pack_id, release, {
      version: version.trim(),
      notes,
      onChecks: checks.take,
    }).finally(product.reload);
    // Goes back to the derived version only if the field still holds what was sent; one typed
    // while the release ran is kept.
    setVersion((typed) => (typed === version ? null : typed));
    clearSentListing(pack.pack_id, { notes });
    return ending;
  }
  // If saving fails, the lines after the await do not run: the dialog stays open with its text,
  // and the draft is not cleared.
  async function save(form: ListingForm): Promise<void> {
    // Also after a failure: it may have been the answer alone that was lost.
    await saveListing(release.packUid, form).finally(product.reload);
    clearSentListing(pack.pack_id, unsent);
    setListing(null);
    work.setNote({ severity: "ok", text: "Listing updated." });
  }
  // Drives the button's label, the value that is sent and the State row, so the three agree.
  const isListed = isLive(release);
  return (
    <>
      <StudioSection
        title="In the Marketplace"
        actions={
          <>
            <Button
              disabled={work.isBusy}
              onClick={() =>
                work.start(() => setListed(release.packUid, { listed: !isListed }).finally(product.reload))
              }
            >
              {isListed ? "Unlist" : "List it again"}
            </Button>
            <Button onClick={() => setListing({ ...listingOf(release), ...unsent })}>Edit listing…</Button>
          </>
        }
      >
        {Object.keys(unsent).length > 0 && (
          <SeverityNotice
            severity="info"
            actions={
              <Button size="small" onClick={() => clearSentListing(pack.pack_id, unsent)}>
                Discard
              </Button>
            }
          >
            The Marketplace does not have what you last wrote for the listing. It waits under Edit listing.
          </SeverityNotice>
        )}
        <Facts
          facts={[
            ["Title", release.name],
            ["Summary", release.summary],
            ["Category", release.categories.join(", ") || "None"],
            ["State", isListed ? `${live} is live` : "Unlisted"],
          ]}
        />
        <Table
          label="Version history"
          rows={release.versions}
          rowKey={(row) => row.version}
          columns={[
            { key: "version", head: "Version", cell: (row) => row.version },
            {
              key: "when",
              head: "Released",
              // A version without a release time shows its state in words instead.
              cell: ({ releasedAt, state }) =>
                releasedAt ? relativeTimeText(releasedAt) : humanizeLabel(state),
            },
            { key: "notes", head: "Notes", width: "60%", cell: ({ releaseNotes }) => releaseNotes },
          ]}
        />
      </StudioSection>
      <StudioSection title="Publish an update" about="The checks run again before anything is sent.">
        <div className="hvk-fields">
          <TextField label="New version" value={version} onChange={setVersion} error={problem} />
          <TextAreaField wide optional label="Release notes" rows={2} value={notes} onChange={setNotes} />
        </div>
        <div>
          <Button
            look="primary"
            disabled={problem !== undefined}
            busy={work.isBusy}
            busyLabel="Publishing…"
            onClick={() => work.start(update)}
          >
            Publish update
          </Button>
        </div>
      </StudioSection>
      {listing && (
        <FormDialog
          title="Edit the listing"
          actLabel="Save listing"
          busyLabel="Saving…"
          canAct={!listingProblem(listing, 1000)}
          onAct={() => save(listing)}
          onDismiss={() => setListing(null)}
          testId="cs-listing"
        >
          <ListingFields form={listing} onChange={(part) => setListing({ ...listing, ...part })} />
          <p className="hvk-note">{listingProblem(listing, 1000)}</p>
        </FormDialog>
      )}
    </>
  );
}

/**
 * Has a work of its own, so a change of cover shows its notice here and does not lock the
 * publishing buttons.
 */
function Cover({
  pack,
  release,
  onChanged,
}: {
  pack: PackSummary;
  release: PackRelease | undefined;
  onChanged: () => void;
}) {
  const work = useWork();
  const cover = pack.manifest?.cover_image;
  // The prepared archive holds the old cover until the checks have run again.
  const save = (path: string | null) => saveCover(pack.pack_id, path, release).finally(onChanged);
  // The steps depend on their order: the import yields the path, takeInNewPicture follows, and
  // only then is the path saved with the pack. If no source is chosen it ends with nothing
  // changed, and a failed import leaves the present cover, as save is not reached.
  async function choose(): Promise<WorkNote | string | undefined> {
    const source = await bridge().assetsChooseImportSource("image");
    if (!source) return undefined;
    const path = await bridge().packCoverImport(source.sourcePath);
    await takeInNewPicture();
    return save(path);
  }
  return (
    <StudioSection
      title="Cover"
      about={cover ? "Shown on the pack’s card and page." : "The pack has no cover yet."}
      actions={
        <>
          {cover && (
            <Button look="quiet" disabled={work.isBusy} onClick={() => work.start(() => save(null))}>
              Remove cover
            </Button>
          )}
          <Button icon="image" disabled={work.isBusy} onClick={() => work.start(choose)}>
            Choose cover…
          </Button>
        </>
      }
    >
      {cover && <img className="studio-picture" alt="The pack’s cover" src={worldAssetUrlFor(cover)} />}
      <WorkNotice work={work} />
    </StudioSection>
  );
}
