/*
 * The page that lists the world's campaigns and opens, creates, renames, copies, exports or
 * deletes them. A survey of the campaigns folder decides what is shown: cards, an invitation to
 * make the first campaign, or a notice of what went wrong. Opening reads the file and hands it to
 * the held campaign, while most other actions put a question into state, which FileDialog then
 * asks. The survey runs again when campaign files are reported changed, the world's identity
 * changes, the world is loaded anew, or the window regains the focus.
 */
import { useEffect, useState } from "react";

import { counted } from "../../../common/display-words.ts";
import { CampaignsStay } from "../../account/sync/campaigns-stay.tsx";
import { bridge } from "../../bridge/devadidov.ts";
import { useIsSignedIn } from "../../community/model/session-reset.ts";
import { newestInWorld, useNewestQuestion } from "../../services/newest-question.ts";
import { notifyCampaignFilesChanged, useCampaignFilesSignal } from "../../store/campaign-files-signal.ts";
import { useWorldManifestStore } from "../../store/world-identity-store.ts";
import { useWorldStore } from "../../store/world-store.ts";
import { Button } from "../../widgets/button.tsx";
import { EmptyState } from "../../widgets/empty-state.tsx";
import { IconButton } from "../../widgets/icon-button.tsx";
import { Icon } from "../../widgets/icon.tsx";
import { Menu } from "../../widgets/menu.tsx";
import { Page } from "../../widgets/page.tsx";
import { RouteHero } from "../../widgets/route-hero.tsx";
import { SeverityNotice } from "../../widgets/severity-notice.tsx";
import { useLiveCampaignUid } from "../campaign-panels.tsx";
import { heldCampaign, holdCampaign } from "../held-campaign.ts";
import { Seen } from "../section-card.tsx";
import { firstFive } from "../words.ts";
import { type CampaignCard, openCampaignFile, type Survey, surveyCampaigns } from "./campaign-files.ts";
import { exportCampaign, FileDialog, type FileQuestion } from "./file-dialogs.tsx";

/**
 * Null until the first answer. Later the old survey stays on screen while a new one is under way,
 * so the page does not flash empty each time the window gets the focus.
 */
function useSurvey(): Survey | null {
  const [survey, setSurvey] = useState<Survey | null>(null);
  const changes = useCampaignFilesSignal((signal) => signal.changes);
  const identity = useWorldManifestStore((state) => state.resolution);
  const loadGeneration = useWorldStore((world) => world.loadGeneration);
  useEffect(() => {
    // Surveys may finish out of order. Only the one for the latest changes may set the state, and
    // none may after the page has gone.
    let isCurrent = true;
    void surveyCampaigns(bridge()).then((answer) => isCurrent && setSurvey(answer));
    return () => {
      isCurrent = false;
    };
  }, [changes, identity, loadGeneration]);
  useEffect(() => {
    // Whoever brings some from another computer comes back to see them.
    window.addEventListener("focus", notifyCampaignFilesChanged);
    // It has to be the very same function that was added, or the listener would outlive the page.
    return () => window.removeEventListener("focus", notifyCampaignFilesChanged);
  }, []);
  return survey;
}

export function CampaignChooser() {
  const survey = useSurvey();
  const ask = useNewestQuestion(newestInWorld);
  const [question, setQuestion] = useState<FileQuestion | null>(null);
  const [problem, setProblem] = useState<string | null>(null);
  const { resolution, error: identityProblem, adopt } = useWorldManifestStore();
  // Null while the survey is unknown or failed, and an empty array when there are no campaigns.
  // "No campaigns yet" must not show for the former, so the checks below ask for a length of
  // exactly 0.
  const cards = survey?.outcome === "surveyed" ? survey.cards : null;
  // A world without an identity file that is merely new is no failure: it gets the invitation to
  // make a first campaign instead of the red notice. Both stores have to agree on it. A lost
  // identity has its own reason, and there the notice offers a new one.
  const lacksIdentity =
    survey?.outcome === "unavailable" &&
    survey.because === "world-unidentified" &&
    resolution?.state === "no-manifest";
  const isSignedIn = useIsSignedIn();
  const create = () => setQuestion({ kind: "create" });

  // Reads the file first and holds the campaign only if the answer is still wanted, since another
  // card may have been pressed or another world loaded in the meantime.
  async function open(campaignUid: string): Promise<void> {
    // Taken before the reading starts, so that it marks this press and can be compared with later
    // ones.
    const isWanted = ask();
    const opened = await openCampaignFile(bridge(), campaignUid);
    // A double press opens it once, or what was changed in between would be set back.
    if (!isWanted() || heldCampaign()) return;
    // The handle and the campaign come from the same reading and are handed over together.
    if (opened.outcome === "opened") return holdCampaign(opened.handle, opened.campaign);
    setProblem(opened.detail);
    // The file was not as the card showed it, perhaps damaged or removed since, so the folder is
    // surveyed again and the cards follow.
    notifyCampaignFilesChanged();
  }

  // A problem with opening takes the place of one with the identity; the two are not shown
  // together. Files that are not recognised are counted in full, but named only through firstFive.
  return (
    <Page>
      <RouteHero
        title="Campaigns"
        subtitle="Prepare Scenes, maps and fights for your players, and run them at the table."
        actions={
          cards?.length ? (
            <Button look="primary" icon="plus" onClick={create}>
              New campaign
            </Button>
          ) : undefined
        }
      />
      {(problem ?? identityProblem) && (
        <SeverityNotice severity="danger" live>
          {problem ?? identityProblem}
        </SeverityNotice>
      )}
      {survey?.outcome === "unavailable" && !lacksIdentity && (
        <SeverityNotice
          severity="danger"
          actions={
            survey.because === "identity-lost" ? (
              <Button size="small" onClick={() => void adopt()}>
                Give it a new identity
              </Button>
            ) : (
              <Button size="small" onClick={notifyCampaignFilesChanged}>
                Try again
              </Button>
            )
          }
        >
          {survey.detail}
        </SeverityNotice>
      )}
      {(lacksIdentity || cards?.length === 0) && (
        <EmptyState
          icon="tent"
          title="No campaigns yet"
          body={`A campaign keeps your players, what each of them knows, and everything you prepare. ${
            lacksIdentity
              ? "With the first one, Tavro adds a small file to your world’s folder, which tells this world from all others."
              : "It lies in your world’s folder, and needs no network."
          }`}
          action={{ label: "New campaign", onClick: create }}
        />
      )}
      {cards?.length === 0 && isSignedIn && (
        <div className="campaign-elsewhere">
          <CampaignsStay />
        </div>
      )}
      <ul className="campaign-cards">
        {cards?.map((card) => (
          <Card
            key={card.campaignUid}
            card={card}
            onOpen={() => void open(card.campaignUid)}
            onAsk={setQuestion}
          />
        ))}
      </ul>
      {survey?.outcome === "surveyed" && survey.unrecognisedFiles.length > 0 && (
        <p className="hvk-note">
          The campaigns folder also holds {counted(survey.unrecognisedFiles.length, "file")} that Tavro does
          not recognise and leaves alone: {firstFive(survey.unrecognisedFiles)}
        </p>
      )}
      {question && <FileDialog question={question} onClose={() => setQuestion(null)} />}
    </Page>
  );
}

/**
 * One campaign in the list, in one of two forms. A damaged one has neither a button to open it nor
 * a menu, just the reason and the name of its file, so that the person can find it in the folder.
 */
function Card({
  card,
  onOpen,
  onAsk,
}: {
  card: CampaignCard;
  onOpen: () => void;
  onAsk: (question: FileQuestion) => void;
}) {
  const { campaignUid, label } = card;
  // A live campaign is marked as such, and its menu leaves out deletion together with the line
  // that sets it apart.
  const isLive = useLiveCampaignUid() === campaignUid;
  if (card.state === "damaged") {
    return (
      <li className="campaign-card">
        <Icon name="triangle-alert" />
        <div>
          <h2 className="hvk-heading">{label}</h2>
          <p className="hvk-note">
            {card.detail} The file is untouched: {campaignUid}.json
          </p>
        </div>
      </li>
    );
  }
  // Takes the kind now and gives back the handler for the menu. The label goes along, so the
  // dialog can name the campaign without reading its file. Exporting asks nothing here and starts
  // at once.
  const ask = (kind: "rename" | "copy" | "delete") => () => onAsk({ kind, campaignUid, label });
  return (
    <li className="campaign-card">
      <Icon name="tent" />
      <div>
        <button type="button" className="hvk-heading" onClick={onOpen}>
          {label}
        </button>
        <p className="hvk-note">
          {counted(card.players, "player")} · {counted(card.scenes, "Scene")}
        </p>
        {isLive && <Seen by="players">Live now</Seen>}
      </div>
      <Menu
        align="end"
        trigger={<IconButton icon="ellipsis" label={`More for ${label}`} small />}
        lines={[
          { label: "Rename…", onSelect: ask("rename") },
          { label: "Make a copy…", title: `Make a copy of ${label}`, onSelect: ask("copy") },
          { label: "Export…", onSelect: () => void exportCampaign(campaignUid) },
          ...(isLive
            ? []
            : [{ kind: "rule" as const }, { label: "Delete…", danger: true, onSelect: ask("delete") }]),
        ]}
      />
    </li>
  );
}
