/** The banners under the campaign's tabs: all that concerns the table as a whole. */
import { Avatar } from "../../widgets/avatar.tsx";
import { Button } from "../../widgets/button.tsx";
import { LinkButton } from "../../widgets/link-button.tsx";
import { SeverityNotice } from "../../widgets/severity-notice.tsx";
import { useCampaignTab } from "../campaign-tabs.ts";
import { useCampaign } from "../held-campaign.ts";
import { useSceneTab } from "../scenes/use-scene.ts";
import { saysItIsOver } from "./answer-reading.ts";
import { rereadRoster, useTableChairs } from "./chairs/table-chairs.ts";
import { refreshLiveState, useTableState } from "./live-state-watch.ts";
import { dismissRequest, keepOpen, useSessionActions } from "./session-actions.ts";
import { StageNotice } from "./stage-notice.tsx";
import { tableCallMessage, UNREADABLE_SENTENCE } from "./table-messages.ts";
import { TableNotice } from "./table-notice.tsx";
import { useClosing, useLiveSession } from "./use-closing.ts";

/**
 * Stacks trouble with the table above the notices about its closing. The stage notice is shown
 * plainly on every tab but the Scene's; there it appears only in run mode, inside a wrapper class
 * for narrow layouts.
 */
export function ClosingStrip() {
  const [tab] = useCampaignTab();
  const isRunning = useSceneTab(({ mode }) => mode === "run");
  return (
    <>
      <TableTrouble />
      <Closing />
      {tab !== "scene" && <StageNotice banner />}
      {tab === "scene" && isRunning && (
        <div className="table-when-narrow">
          <StageNotice banner />
        </div>
      )}
    </>
  );
}

/** One at a time, the most particular first. */
function TableTrouble() {
  const { campaign_uid } = useCampaign();
  const isLive = useLiveSession() !== null;
  const trouble = useTableChairs((chairs) => chairs.trouble);
  // A table that could not be opened is no trouble any more once it is taken up again, nor one that could not be ended
  // once it is over.
  const failure = useSessionActions(({ failure: last }) => {
    // A failed opening counts as settled once a session is live, and a failed ending once the last
    // roster reading says the table is over. A failure of any other action stays until it is
    // dismissed or replaced. With no failure at all the comparisons come out false and the
    // selector returns null.
    const isSettled = last?.action === "open" ? isLive : last?.action === "end" && saysItIsOver(trouble);
    // The store keeps one failure, whichever campaign it came from, so one that belongs to another
    // campaign is hidden here.
    return last?.campaignUid === campaign_uid && !isSettled ? last : null;
  });
  const unreadable = useTableState((table) => table.unreadable);
  // The failed action comes first because it answers something the person did, and its retry
  // repeats that very action. The two cases below it are failures of reading, and their retries
  // merely read again.
  if (failure)
    return (
      <TableNotice banner note={failure.note} onRetry={failure.again}>
        {failure.note.needsSignIn && (
          <LinkButton
            size="small"
            href="#/account"
            onClick={() => useSessionActions.setState({ failure: null })}
          >
            Sign in
          </LinkButton>
        )}
        <Button look="quiet" size="small" onClick={() => useSessionActions.setState({ failure: null })}>
          Dismiss
        </Button>
      </TableNotice>
    );
  if (unreadable) {
    const headline = "Tavro could not read the state of your table.";
    return (
      <TableNotice
        banner
        note={{ tone: "warn", headline, detail: UNREADABLE_SENTENCE, retryable: true }}
        onRetry={refreshLiveState}
      />
    );
  }
  // A lost line and a table that is over are deliberately passed over, so neither raises a banner
  // here. The chairs panel can still show either as its own notice.
  const note =
    trouble && trouble.outcome !== "unreachable" && !saysItIsOver(trouble) && tableCallMessage(trouble);
  return note && <TableNotice banner note={note} onRetry={() => rereadRoster()} />;
}

/**
 * Maps a strip's phase to the severity of its banner. A phase added to ClosingView needs an entry
 * here before the lookup compiles.
 */
const STRIP_TONES = { kept: "ok", warn: "warn", urgent: "danger" } as const;

/**
 * Shows either the expired message alone or the strip and the request to keep the table open.
 * Strip and request can stand together in the "warn" phase; once it is urgent, closingView folds
 * the askers into the strip, and no separate request appears.
 */
function Closing() {
  const { view, warning, expiresAtIso } = useClosing();
  const { strip, request } = view;
  const isKeeping = useSessionActions(({ doing }) => doing === "keep");
  // Returns before any button is built, so a table that has ended offers neither keeping open nor
  // dismissing.
  if (warning.level === "expired")
    return (
      <SeverityNotice severity={warning.severity} variant="banner" live>
        {warning.message}
      </SeverityNotice>
    );

  const keep = (
    <Button size="small" busy={isKeeping} onClick={() => void keepOpen()}>
      Keep it open
    </Button>
  );
  const dismiss = (onClick: () => void) => (
    <Button look="quiet" size="small" onClick={onClick}>
      Dismiss
    </Button>
  );
  // What is put away depends on the phase. Dismissing the confirmation clears keptAtIso, so a
  // warning that is due can take its place. Dismissing a warning records the closing time it was
  // about, which closingView compares with the current one.
  const putAway = () =>
    useSessionActions.setState(
      strip?.phase === "kept" ? { keptAtIso: null } : { dismissedFor: expiresAtIso },
    );
  return (
    <>
      {/* Spoken when its words change, and not with each second of the countdown. */}
      {warning.announcement && (
        <span className="hvk-hidden" role="status">
          {warning.announcement}
        </span>
      )}
      {strip && (
        <SeverityNotice
          severity={STRIP_TONES[strip.phase]}
          variant="banner"
          live={strip.phase === "kept"}
          title={strip.announcement}
          actions={
            <>
              {strip.phase !== "kept" && keep}
              {strip.dismissable && dismiss(putAway)}
            </>
          }
        >
          {strip.clock && <span className="table-countdown">{strip.clock}</span>}
          <b>{strip.headline}</b> {strip.detail}{" "}
          {strip.askedTag && <span className="hvk-tag">{strip.askedTag}</span>}
        </SeverityNotice>
      )}
      {request && (
        <SeverityNotice
          severity="info"
          variant="banner"
          live
          className="table-request"
          glyph={<Avatar name={request.firstAsker} />}
          actions={
            <>
              {keep}
              {dismiss(() => void dismissRequest())}
            </>
          }
        >
          {request.headline}
        </SeverityNotice>
      )}
    </>
  );
}
