/** The questions around a campaign as a whole, asked alike from its card and from its own menu. */
import { useEffect, useState } from "react";

import { counted } from "../../../common/display-words.ts";
import { bridge } from "../../bridge/devadidov.ts";
import { alertDialog } from "../../services/dialogs.tsx";
import { markWorld } from "../../services/newest-question.ts";
import { notifyCampaignFilesChanged } from "../../store/campaign-files-signal.ts";
import { useWorldManifestStore } from "../../store/world-identity-store.ts";
import { useWorldStore } from "../../store/world-store.ts";
import { Button } from "../../widgets/button.tsx";
import { AppDialog } from "../../widgets/app-dialog.tsx";
import { FormDialog } from "../../widgets/form-dialog.tsx";
import { SeverityNotice } from "../../widgets/severity-notice.tsx";
import { TextField } from "../../widgets/text-field.tsx";
import { useAttempt } from "../../widgets/use-attempt.ts";
import { useLiveCampaignUid } from "../campaign-panels.tsx";
import {
  campaignSaved,
  changeIfHeld,
  heldCampaign,
  holdCampaign,
  releaseCampaign,
} from "../held-campaign.ts";
import { CampaignSection } from "../section-card.tsx";
import type { Unavailable } from "../store/campaign-store.ts";
import {
  binCampaignFile,
  copyCampaignFile,
  copyName,
  createCampaignFile,
  exportCampaignToFolder,
  leftOutSentence,
  openCampaignFile,
  renameCampaignFile,
  renamed,
  surveyCampaigns,
} from "./campaign-files.ts";
import { describeCampaignDeletion } from "./deletion-summary.ts";

/**
 * The label is carried along so that the dialog has its title or starting name before any file is
 * read.
 */
export type FileQuestion =
  | { kind: "create" }
  | { kind: "rename" | "copy" | "delete"; campaignUid: string; label: string };

const NOT_SAVED = "Your latest changes to this campaign are not saved yet. See to that first.";

/**
 * Turns an unavailable answer into a thrown error carrying its sentence, so the code after it runs
 * only on success. The casts are needed because the generic Answer cannot be narrowed by its
 * outcome.
 */
function succeeded<Answer extends { outcome: string }>(answer: Answer | Unavailable): Answer {
  if (answer.outcome === "unavailable") throw new Error((answer as Unavailable).detail);
  return answer as Answer;
}

/** A campaign is stamped with its world, and an older world gets its identity with the first one. */
async function identifyWorld(): Promise<void> {
  const { resolution, adopt } = useWorldManifestStore.getState();
  // Only a world found to have no manifest is given one. While the resolution is still unknown,
  // nothing is done.
  if (resolution?.state !== "no-manifest") return;
  await adopt();
  // The state is fetched anew, since the values taken before adopt() are a snapshot from then. A
  // failure shows up in the store's error.
  const { error } = useWorldManifestStore.getState();
  if (error !== null) throw new Error(error);
}

/**
 * A rename leaves the open campaign as it is, while creating and copying replace it with the new
 * one. That is why only those two wait for the save and watch for a change of world.
 */
async function answerWithName(question: FileQuestion, name: string): Promise<void> {
  if (question.kind === "rename") {
    // The open campaign is renamed through its one writer. Its file is touched directly only when
    // the campaign is not held, or two writers would compete for it.
    const held = await changeIfHeld(question.campaignUid, (campaign) => renamed(campaign, name));
    if (held === "not-held") succeeded(await renameCampaignFile(bridge(), question.campaignUid, name));
    return;
  }
  // Taken before the first await, so that a world opened during any of the waits below is noticed.
  const isSameWorld = markWorld();
  // holdCampaign below puts another campaign in place of the held one, so unsaved changes have to
  // be on disk first.
  if (!(await campaignSaved())) throw new Error(NOT_SAVED);
  if (question.kind === "create") await identifyWorld();
  // It would be made in the world that was opened meanwhile.
  if (!isSameWorld()) return;
  const made = await (question.kind === "create"
    ? createCampaignFile(bridge(), name)
    : copyCampaignFile(bridge(), question.campaignUid, name));
  // The file may have been made by now, but it belongs to the earlier world and must not be opened
  // in this one. Its failure is not reported here either.
  if (!isSameWorld()) return;
  if (made.outcome !== "opened") throw new Error(made.detail);
  holdCampaign(made.handle, made.campaign);
}

/**
 * There is no entry for deletion, because FileDialog hands that question on before it looks here.
 */
const NAME_WORDS = {
  create: { title: "New campaign", actLabel: "Create campaign", busyLabel: "Creating…" },
  rename: { title: "Rename this campaign", actLabel: "Rename", busyLabel: "Renaming…" },
  copy: { title: "Make a copy", actLabel: "Make the copy", busyLabel: "Copying…" },
};

export function FileDialog({ question, onClose }: { question: FileQuestion; onClose: () => void }) {
  // The starting name is taken once, when the dialog mounts. A copy starts from the label with its
  // suffix, a rename from the label alone.
  const [name, setName] = useState(
    question.kind === "create" ? "" : question.kind === "copy" ? copyName(question.label) : question.label,
  );
  if (question.kind === "delete") return <DeleteDialog {...question} onClose={onClose} />;
  // If answering throws, the two lines after it are skipped, so the dialog is not closed and the
  // typed name is kept.
  async function act(): Promise<void> {
    await answerWithName(question, name);
    notifyCampaignFilesChanged();
    onClose();
  }
  return (
    <FormDialog {...NAME_WORDS[question.kind]} onAct={act} onDismiss={onClose} testId="campaign-name">
      <TextField label="Name" value={name} onChange={setName} placeholder="New campaign" autoFocus voice />
    </FormDialog>
  );
}

type Summary = ReturnType<typeof describeCampaignDeletion>;

/**
 * Gives the summary, or a sentence saying why there is none. It waits for the save so that the
 * counts include the latest changes, but ignores a failed one; moveToBin checks that again.
 */
async function readSummary(campaignUid: string): Promise<Summary | string> {
  await campaignSaved();
  const [opened, survey] = await Promise.all([
    openCampaignFile(bridge(), campaignUid, "preview"),
    surveyCampaigns(bridge()),
  ]);
  if (opened.outcome !== "opened") return opened.detail;
  // A failed survey costs only the names of the other campaigns. Unnamed and damaged ones are left
  // out, as their labels are not names anybody gave them.
  const others = (survey.outcome === "surveyed" ? survey.cards : []).filter(
    (card) => card.campaignUid !== campaignUid && card.state === "readable" && card.named,
  );
  // Splits on both kinds of slash, so "/worlds/ash" and "C:\worlds\ash" both give "ash". A
  // trailing slash gives an empty name, which the summary words as "your world".
  const worldName = useWorldStore.getState().path?.split(/[/\\]/).at(-1) ?? null;
  return describeCampaignDeletion(
    opened.campaign,
    others.map(({ label }) => label),
    worldName,
  );
}

function DeleteDialog({
  campaignUid,
  label,
  onClose,
}: {
  campaignUid: string;
  label: string;
  onClose: () => void;
}) {
  // Null while reading, a string when reading failed, an object once there is a summary.
  const [summary, setSummary] = useState<Summary | string | null>(null);
  const { isBusy, problem, attempt } = useAttempt();
  const isLive = useLiveCampaignUid() === campaignUid;
  // The void keeps the promise from being returned, as React takes an effect's return value for
  // its clean-up function.
  useEffect(() => void readSummary(campaignUid).then(setSummary), [campaignUid]);
  // typeof null is "object" too, so both waiting and failure end up as null here.
  const read = typeof summary === "object" ? summary : null;

  // The order matters: changes are saved first, and the campaign is released only after its file
  // has gone to the Bin. A failure earlier on leaves it open as it was.
  async function moveToBin(): Promise<void> {
    if (!(await campaignSaved())) throw new Error(NOT_SAVED);
    succeeded(await binCampaignFile(bridge(), campaignUid));
    if (heldCampaign()?.campaign_uid === campaignUid) releaseCampaign();
    notifyCampaignFilesChanged();
    onClose();
  }

  // During a live table the button is missing altogether. Otherwise it stays disabled until the
  // summary is there, so nobody deletes before seeing what goes.
  const actions = (
    <>
      <Button look="quiet" disabled={isBusy} onClick={onClose}>
        Keep it
      </Button>
      {!isLive && (
        <Button
          look="danger-primary"
          disabled={!read}
          busy={isBusy}
          busyLabel="Moving…"
          onClick={() => void attempt(moveToBin)}
        >
          Move to the Bin
        </Button>
      )}
    </>
  );
  // While the move is running no close handler is passed, just as "Keep it" is disabled.
  return (
    <AppDialog title={`Delete “${label}”?`} wide onClose={isBusy ? undefined : onClose} actions={actions}>
      {isLive && (
        <SeverityNotice severity="warn">
          A table is live for this campaign right now. End the session before deleting the campaign.
        </SeverityNotice>
      )}
      {read && (
        <>
          <ul className="campaign-points">
            {Object.values(read.bullets).map((sentence) => (
              <li key={sentence}>{sentence}</li>
            ))}
            <li>Transcripts of its sessions go with it: you can read them again once it is back.</li>
          </ul>
          <div className="campaign-numbers">
            <Rows title="What goes" rows={read.goes} />
            <Rows title="What stays" rows={read.stays} />
          </div>
        </>
      )}
      {(problem || typeof summary === "string") && (
        <SeverityNotice severity="danger" live>
          {problem || (summary as string)}
        </SeverityNotice>
      )}
    </AppDialog>
  );
}

/**
 * The label serves as the key, so labels within one list must differ.
 */
function Rows({ title, rows }: { title: string; rows: Summary["goes"] }) {
  return (
    <div>
      <CampaignSection title={title}>
        {rows.map(([label, detail]) => (
          <p key={label}>
            {label}
            <br />
            <span className="hvk-note">{detail}</span>
          </p>
        ))}
      </CampaignSection>
    </div>
  );
}

/**
 * The export reads the file on disk, so the open campaign has to be saved first. A cancelled
 * export passes both checks without a message.
 */
export async function exportCampaign(campaignUid: string): Promise<void> {
  const result = (await campaignSaved())
    ? await exportCampaignToFolder(bridge(), campaignUid)
    : ({ outcome: "not-exported", detail: NOT_SAVED } as const);
  if (result.outcome === "not-exported")
    await alertDialog(result.detail, { title: "The campaign was not exported" });
  if (result.outcome !== "exported") return;
  const copied = `The campaign and ${counted(result.mediaCopied, "media file")} are in ${result.folder}. The world’s entries stay in your world folder.`;
  // The filter drops the null that leftOutSentence gives when every file was copied.
  await alertDialog([copied, leftOutSentence(result.leftOut)].filter(Boolean).join(" "), {
    title: "Campaign exported",
  });
}
