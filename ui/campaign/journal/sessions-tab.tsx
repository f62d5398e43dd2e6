/*
 * Stacks the local session strip, the campaign's date, tonight's journal and a card for each
 * session with its recap. recapRows works out the labels and counts of a card, and SessionRow adds
 * what it reads from elsewhere: the world's calendar, whether a table is live and what players
 * sent. A recap is absent, a draft or shared, and each change of it goes through `save` into the
 * campaign. The cards keep no text of their own, so what the field shows is what the campaign
 * holds.
 */
import { counted } from "../../../common/display-words.ts";
import { formatCalendarDate } from "../../store/rules/calendar.ts";
import { Button } from "../../widgets/button.tsx";
import { TextAreaField } from "../../widgets/text-area-field.tsx";
import { playerName } from "../audience/audience-choices.ts";
import { LocalSessionStrip } from "../campaign-panels.tsx";
import { firstPress } from "../first-press.ts";
import { changeCampaign, useCampaign, useSessionInView } from "../held-campaign.ts";
import { visibleText } from "../hosted/postbox-rows.ts";
import { useLiveSession } from "../hosted/use-closing.ts";
import { CampaignSection, Seen } from "../section-card.tsx";
import { fitsCalendar } from "../store/campaign-date.ts";
import { type Recap, setRecap } from "../store/sessions.ts";
import { DateSection, useDateStatus } from "./date-section.tsx";
import { newestFirst, recapRows, recapSeed } from "./journal-views.ts";
import { JournalLines, TonightSoFar } from "./tonight-so-far.tsx";

/**
 * Tonight's journal is drawn during a session and before the first one. With three finished
 * sessions and none running it is left out, because each card below folds out its own journal.
 */
export function SessionsTab() {
  const campaign = useCampaign();
  const isPlaying = useSessionInView() !== null;
  return (
    <div className="hvk-room">
      <div className="hvk-room__work campaign-work campaign-work--column">
        <LocalSessionStrip />
        <DateSection />
        {(isPlaying || campaign.sessions.length === 0) && <TonightSoFar />}
        {recapRows(campaign).map((row) => (
          <SessionRow key={row.session.sessionUid} row={row} />
        ))}
      </div>
    </div>
  );
}

/**
 * The recap can be written to while it is a draft. Once shared, its field is read-only until the
 * recap is taken back.
 */
function SessionRow({ row }: { row: ReturnType<typeof recapRows>[number] }) {
  const campaign = useCampaign();
  const date = useDateStatus();
  const isTableLive = useLiveSession() !== null;
  const { sessionUid, recap, activity } = row.session;
  const text = recap?.text ?? "";
  // Worked out even when a recap exists, because the button below needs to know whether the
  // journal has anything to offer.
  const seed = recapSeed(row.session);
  // Sets the recap on the campaign as it is when the change is made, not on the one this card was
  // drawn from. Undefined stands for a session without a recap.
  const save = (next: Recap | undefined) => changeCampaign((current) => setRecap(current, sessionUid, next));
  // Whatever is written becomes an unshared draft without a sharing time. Taking a shared recap
  // back is therefore the same call with the text unchanged.
  const write = (next: string) => save(next === "" ? undefined : { text: next, shared: false });

  // Looks for the world days noted for this session; the clock, its marks and this session's mark
  // may each be missing.
  const mark = campaign.worldClock?.marks?.find((one) => one.sessionUid === sessionUid);
  // A day is left out when it was never marked, when the campaign has no date set, or when the
  // calendar in use has no such day. An empty array inside flatMap adds nothing, so no gap is left
  // in the list.
  const worldDays = [mark?.began, mark?.ended].flatMap((day) =>
    day && date.kind === "set" && fitsCalendar(day, date.calendar)
      ? formatCalendarDate(day, date.calendar)
      : [],
  );
  // Each Set folds equal labels into one, so a session that began and ended on the same day shows
  // that day once and not “to” itself. Without world days the second fact is an empty text, which
  // the filter further down removes together with its separator.
  const facts = [
    row.endedLabel === null
      ? `${row.startedLabel}, still running`
      : [...new Set([row.startedLabel, row.endedLabel])].join(" to "),
    [...new Set(worldDays)].join(" to "),
    `${counted(row.scenesPlayed, "Scene")} played`,
    `${counted(row.disclosures, "thing")} told`,
  ];
  // Matched by session, so the notes stay with the card of the evening they were sent in, after
  // its table has closed too.
  const material = campaign.relayedMaterial.filter((one) => one.sessionUid === sessionUid);
  // Shared, draft or nothing: without a recap this is undefined and the card has no mark.
  const standing = recap?.shared ? (
    <Seen by="players">Recap shared {row.sharedLabel}</Seen>
  ) : (
    recap && <Seen by="gm">Draft</Seen>
  );

  return (
    <CampaignSection title={row.numberLabel} actions={standing}>
      <p className="hvk-note">{facts.filter(Boolean).join(" · ")}</p>
      {/* Every key of a shared recap would travel to a live table before its sentence was finished. */}
      <TextAreaField
        label={`Recap of session ${row.session.number}`}
        value={text}
        onChange={write}
        readOnly={recap?.shared}
        rows={3}
        prose
      />
      <div className="campaign-row">
        {text === "" && seed !== "" && (
          <Button
            size="small"
            onClick={({ currentTarget }) => {
              // The button goes, and what it wrote is there to be written on.
              currentTarget.closest("section")?.querySelector("textarea")?.focus();
              // Comes after the focus has moved: once there is text the button is no longer drawn,
              // and the search for the field starts from the button.
              write(seed);
            }}
          >
            Start from the journal
          </Button>
        )}
        {recap?.shared ? (
          <Button size="small" onClick={firstPress(() => write(text))}>
            Take it back to edit
          </Button>
        ) : (
          <Button
            size="small"
            icon="eye"
            disabled={text.trim() === ""}
            onClick={firstPress(() => save({ text, shared: true, sharedAtIso: new Date().toISOString() }))}
          >
            Share with the players
          </Button>
        )}
      </div>
      {recap?.shared && !isTableLive && (
        <p className="hvk-note">
          Your table is not live. Players who have not read this recap yet can when you go live again.
        </p>
      )}
      {row.endedLabel !== null && activity.length > 0 && (
        <details className="hvk-fold">
          <summary>Journal, {counted(activity.length, "line")}</summary>
          <JournalLines lines={newestFirst(activity)} />
        </details>
      )}
      {material.length > 0 && (
        <details className="hvk-fold">
          <summary>From the players, {counted(material.length, "note")}</summary>
          <JournalLines
            lines={material.map((one) => ({
              lineUid: one.materialUid,
              atIso: one.receivedAtIso,
              text: `${playerName(campaign, one.fromPlayerUid, "A player")}${one.kind === "ledger" ? ", in the party’s ledger" : ""}: ${visibleText(one.text)}`,
            }))}
          />
        </details>
      )}
    </CampaignSection>
  );
}
