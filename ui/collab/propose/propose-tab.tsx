/*
 * Draws the page on which a proposal is written and sent. Each edit goes through changeDraft as a
 * function over the draft of that moment, and comes back through useDesk, both keyed by the
 * world's path, so the component keeps no copy of the draft. Opening the page, or another world,
 * starts the settling of a send that was broken off and a look at earlier proposals. Pressing Send
 * calls submitDraft, whose problem or answer shows in the footer; a queued answer then follows the
 * outbox listing until it is settled or gone.
 */
import {
  type ClipboardEvent,
  type DragEvent,
  Fragment,
  type SyntheticEvent,
  useEffect,
  useState,
} from "react";

import { ROLES_THAT_MAY_PROPOSE } from "../../../common/collab/roles.ts";
import type { CollaborationStatus } from "../../../common/collab/status.ts";
import { type ProposalSubmissionOutcome, SETTLED_STATES } from "../../../common/collab/submission.ts";
import { isOneOf } from "../../../common/unknown-values.ts";
import { carriesFiles, tell } from "../../editing/assets/file-drop.ts";
import { picturesIn } from "../../editing/rich-text/pasted-pictures.ts";
import { confirmDialog } from "../../services/dialogs.tsx";
import { useWorldStore } from "../../store/world-store.ts";
import { Button } from "../../widgets/button.tsx";
import { LinkPicker } from "../../widgets/link-picker.tsx";
import { RadioList } from "../../widgets/radio-list.tsx";
import { RouteHero } from "../../widgets/route-hero.tsx";
import { SeverityNotice } from "../../widgets/severity-notice.tsx";
import { TextField } from "../../widgets/text-field.tsx";
import { DraftEntryEditor } from "./draft-entry-editor.tsx";
import {
  attachFileToDraft,
  changeDraft,
  lookAtEarlierProposals,
  settleInterruptedSend,
  submitDraft,
  uidsInDraft,
  useDesk,
} from "./draft-store.ts";
import { NewEntryDialog } from "./new-entry-dialog.tsx";
import { type DraftEntry, draftKeyOf, rowOnDisk, withEntryChanged } from "./proposal-draft.ts";
import { failureSentence, STANDING_WORDS } from "./outbox-listing.ts";
import { submitNotice } from "./submit-answers.ts";
import { useOutboxListing } from "./use-outbox.ts";
import "./propose.css";

const AI_QUESTION = "Did AI help write this change?";
/**
 * The draft holds a boolean or null, so the page translates: "yes" is true, "no" is false, and
 * null selects neither.
 */
const AI_ANSWERS = [
  { value: "no", label: "No, I wrote it myself" },
  { value: "yes", label: "Yes, AI helped" },
] as const;

/**
 * In other texts, what is pasted or dropped comes into the world on this computer. The owner would get a link to nothing.
 * Pictures that stand among words come all the same, so that the words do.
 */
const TAKES_NO_FILES = {
  // The capture phase reaches the form before the fields inside it, so a paste can be stopped
  // before an editor takes the picture in.
  onPasteCapture(event: ClipboardEvent) {
    const { alone, missing } = picturesIn(event.clipboardData);
    // Pictures without words stop the whole paste. Otherwise it goes on, and the notice appears
    // only if more pictures are missing once those among words are not counted as coming along: 0
    // missing against 1 tells the writer, 1 against 1 stays silent.
    if (alone.length > 0) turnAway(event);
    else if (picturesIn(event.clipboardData, { comeWithWords: false }).missing > missing) tell(ATTACH);
  },
  // Dragged words carry no files and go through to the field.
  onDropCapture(event: DragEvent) {
    if (carriesFiles(event)) turnAway(event);
  },
};

/**
 * Declared below its first use, which works because the handlers read it only when an event fires,
 * after the module has loaded.
 */
const ATTACH =
  "The owner gets only the pictures and files that you attach. Use the buttons below the text for that.";

/**
 * Both calls are needed: the first keeps the browser from inserting the content itself, the second
 * keeps the event from the fields' own handlers.
 */
function turnAway(event: SyntheticEvent): void {
  event.preventDefault();
  event.stopPropagation();
  tell(ATTACH);
}

/** Writing a proposal and sending it. */
export function ProposeTab({ status }: { status?: CollaborationStatus }) {
  const world = useWorldStore((state) => state.path) ?? "";
  const { draft, earlier, waitingAsNew, isKept, problem, isSending, answer } = useDesk(world);
  // Joined to one string, the ids compare by value, so the lookup below runs again only when they
  // differ. An array built anew each time would count as a change each time.
  const uids = useWorldStore(({ entries }) => uidsInDraft(draft, entries).join(" "));
  const [isNaming, setNaming] = useState(false);
  useEffect(() => void settleInterruptedSend(world), [world]);
  useEffect(() => void lookAtEarlierProposals(world), [world, uids]);
  // Only an active status with a role outside the list blocks sending. With no status yet, or
  // another state, the button stays usable.
  const mayNotPropose = status?.state === "active" && !ROLES_THAT_MAY_PROPOSE.includes(status.role);

  const add = (entry: DraftEntry) =>
    changeDraft(world, (now) => {
      // Read when the change is applied, not taken from the last render, so the comparison uses
      // the entries as they are now.
      const { entries } = useWorldStore.getState();
      const row = rowOnDisk(entry, entries);
      // The key alone misses a renamed file: a draft entry "mira" with an object_uid still finds
      // its row after the file became "mira-vane", and picking "mira-vane" gives another key but
      // the same row. The check on row matters too, since two new entries both have none and would
      // otherwise count as the same.
      const isInDraft = now.entries.some(
        (other) => draftKeyOf(other) === draftKeyOf(entry) || (row && rowOnDisk(other, entries) === row),
      );
      return isInDraft ? now : { ...now, entries: [...now.entries, entry] };
    });
  // Handing over a draft with this one entry gives its ids alone, so the warning stands under the
  // entry it is about and not under its neighbours.
  const isWaitingAsNew = (entry: DraftEntry) =>
    waitingAsNew.length > 0 &&
    uidsInDraft({ ...draft, entries: [entry] }, useWorldStore.getState().entries).some((uid) =>
      waitingAsNew.includes(uid),
    );
  async function remove(entry: DraftEntry): Promise<void> {
    // An emptied text or a field set to null counts as written, because only undefined and a
    // missing key mean untouched. An entry that was just picked goes without a question.
    const isWritten = entry.body !== undefined || Object.keys(entry.fields).length > 0;
    const question = {
      title: "Take this entry out?",
      okLabel: "Take it out",
      cancelLabel: "Keep it",
      danger: true,
    };
    if (isWritten && !(await confirmDialog("What you wrote about it in this proposal is lost.", question)))
      return;
    // The draft may have changed while the question stood open, so the entry is filtered out of
    // the current one by its key.
    changeDraft(world, (now) => ({
      ...now,
      entries: now.entries.filter((other) => draftKeyOf(other) !== draftKeyOf(entry)),
    }));
  }

  // The form is inert during a send, so nothing typed can slip in after the request was built. The
  // entry keys contain the world, so editors are not carried over to another one. The picker's key
  // is the number of entries: going from 1 to 2 mounts a fresh, empty picker.
  return (
    <div className="propose-page" data-testid="propose-change">
      <RouteHero
        title="Propose a change"
        subtitle="Write your change here, not in the entry itself: the owner sees what differs from your saved copy. Your draft is kept on this computer until you send it."
      />
      {mayNotPropose && (
        <SeverityNotice severity="info">
          Your role in this world does not allow proposing changes. The owner can make you an editor.
        </SeverityNotice>
      )}
      <div className="propose-form" inert={isSending} {...TAKES_NO_FILES}>
        <TextField
          label="What is this change for?"
          placeholder="Square the dates with the chronicle"
          value={draft.intent}
          onChange={(intent) => changeDraft(world, (now) => ({ ...now, intent }))}
          data-testid="propose-intent"
        />
        {draft.entries.map((entry) => (
          <Fragment key={`${world}|${draftKeyOf(entry)}`}>
            <DraftEntryEditor
              entry={entry}
              earlier={earlier}
              onChange={(change) =>
                changeDraft(world, (now) => withEntryChanged(now, draftKeyOf(entry), change))
              }
              onAttach={(kind) => void attachFileToDraft(world, draftKeyOf(entry), kind)}
              onRemove={() => void remove(entry)}
            />
            {isWaitingAsNew(entry) && (
              <SeverityNotice severity="warn" data-testid="propose-waiting-as-new">
                You have sent this new entry before, and the owner has not decided on it yet. This would reach
                them as a second new entry. Wait for their answer, or ask them to take this one instead.
              </SeverityNotice>
            )}
          </Fragment>
        ))}
        <div className="propose-add">
          <LinkPicker
            key={draft.entries.length}
            label="Add an entry to change"
            placeholder="Search by name"
            value={null}
            onChange={(chosen) =>
              chosen &&
              add({ entryType: chosen.type, entryId: chosen.id, fields: {}, attachments: [], create: false })
            }
            data-testid="propose-add-entry"
          />
          <Button icon="plus" onClick={() => setNaming(true)}>
            New entry…
          </Button>
        </div>
        <div className="propose-ai">
          <h3 className="hvk-heading hvk-heading--small">{AI_QUESTION}</h3>
          <RadioList
            label={AI_QUESTION}
            value={draft.aiAssisted === null ? null : draft.aiAssisted ? "yes" : "no"}
            onChange={(said) => changeDraft(world, (now) => ({ ...now, aiAssisted: said === "yes" }))}
            options={AI_ANSWERS}
          />
        </div>
      </div>
      <footer className="propose-foot">
        {!isKept && (
          <SeverityNotice severity="warn">
            This draft could not be kept on this computer. Send it before you close Tavro.
          </SeverityNotice>
        )}
        {problem && (
          <SeverityNotice severity="danger" live data-testid="propose-problem">
            {problem}
          </SeverityNotice>
        )}
        {answer?.outcome === "queued" ? (
          <AnswerFromOutbox answer={answer} />
        ) : (
          answer && <Answer answer={answer} />
        )}
        <div className="hvk-actions">
          <Button
            look="primary"
            icon="send"
            busy={isSending}
            busyLabel="Sending…"
            disabled={mayNotPropose}
            onClick={() => void submitDraft(world)}
            data-testid="propose-send"
          >
            Send to the owner
          </Button>
        </div>
      </footer>
      {isNaming && <NewEntryDialog onAdd={add} onDismiss={() => setNaming(false)} />}
    </div>
  );
}

/** It may leave, or be refused, while this page is open. */
function AnswerFromOutbox({ answer }: { answer: Extract<ProposalSubmissionOutcome, { outcome: "queued" }> }) {
  const { listing } = useOutboxListing();
  // Until the listing has loaded, or when it cannot be read, the answer from the send is the best
  // there is.
  if (listing?.outcome !== "ok") return <Answer answer={answer} />;
  const item = listing.items.find(({ changesetUid }) => changesetUid === answer.changesetUid);
  // A readable listing without the item means that it has left the outbox, so "waiting" would no
  // longer be true and nothing is shown.
  if (!item) return null;
  if (!isOneOf(SETTLED_STATES, item.standing)) return <Answer answer={answer} />;
  // Only settled states get here. Their words replace the first answer, and a neutral tone is
  // shown as info.
  const { tone, sentence } = STANDING_WORDS[item.standing];
  return (
    <SeverityNotice severity={tone === "neutral" ? "info" : tone} live data-testid="propose-answer">
      {sentence} {failureSentence(item)}
    </SeverityNotice>
  );
}

function Answer({ answer }: { answer: ProposalSubmissionOutcome }) {
  const { severity, title, text } = submitNotice(answer);
  return (
    <SeverityNotice severity={severity} live data-testid="propose-answer">
      <strong>{title}.</strong> {text}
    </SeverityNotice>
  );
}
