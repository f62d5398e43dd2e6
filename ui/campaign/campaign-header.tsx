/*
 * Draws the bar of the held campaign and sends it through a portal to the place that the frame's
 * store names, so nothing of the bar shows until that place exists. Some menu lines act at once.
 * Renaming, copying and deleting put a question into state, and FileDialog stays open until that
 * is cleared. The dialog is rendered beside the portal and does not depend on the bar's place.
 */
import { useState } from "react";
import { createPortal } from "react-dom";

import { counted } from "../../common/display-words.ts";
import { useUiStore } from "../services/frame-state.ts";
import { IconButton } from "../widgets/icon-button.tsx";
import { Menu } from "../widgets/menu.tsx";
import { campaignLabel } from "./files/campaign-files.ts";
import { exportCampaign, FileDialog, type FileQuestion } from "./files/file-dialogs.tsx";
import { mayLeaveCampaign, releaseCampaign, useCampaign } from "./held-campaign.ts";
import { useDateStatus } from "./journal/date-section.tsx";
import type { Campaign } from "./store/campaign-record.ts";
import { openSession } from "./store/sessions.ts";
import { dateLabel } from "./words.ts";

/**
 * An open session comes first and is dated by the world, or by its own start when no world date is
 * set. Otherwise the last session in the list gives the date, and an empty list reads "not played
 * yet".
 */
function subtitleOf(campaign: Campaign, worldDate: string | null): string {
  const open = openSession(campaign);
  if (open) return `Session ${open.number} · ${worldDate ?? dateLabel(open.startedAtIso)}`;
  const last = campaign.sessions.at(-1);
  return `${counted(campaign.players.length, "player")} · ${last ? `last played ${dateLabel(last.startedAtIso)}` : "not played yet"}`;
}

/**
 * The campaign is let go after mayLeaveCampaign has answered yes; on a no it stays open as it was.
 */
async function changeToAnother(): Promise<void> {
  if (await mayLeaveCampaign()) releaseCampaign();
}

/** The campaign's name and menu, in the frame's top bar. */
export function CampaignHeader() {
  const campaign = useCampaign();
  const place = useUiStore((state) => state.barPlace);
  const date = useDateStatus();
  const [question, setQuestion] = useState<FileQuestion | null>(null);
  const campaignUid = campaign.campaign_uid;
  const label = campaignLabel(campaign);
  // Returns a handler for a menu line. The uid and name are copied into the question when the line
  // is chosen, so an open dialog keeps the campaign it was asked about.
  const ask = (kind: "rename" | "copy" | "delete") => () => setQuestion({ kind, campaignUid, label });
  const bar = (
    <div className="campaign-bar">
      <span className="hvk-eyebrow">Campaign</span>
      <h1 className="hvk-heading hvk-clip">{label}</h1>
      <Menu
        trigger={<IconButton icon="chevron-down" label="Campaign menu" small />}
        lines={[
          { label: "All campaigns", onSelect: () => void changeToAnother() },
          { label: "Rename…", onSelect: ask("rename") },
          { label: "Make a copy…", onSelect: ask("copy") },
          { label: "Export…", onSelect: () => void exportCampaign(campaignUid) },
          { kind: "rule" },
          { label: "Delete this campaign…", danger: true, onSelect: ask("delete") },
        ]}
      />
      <span className="hvk-note hvk-clip">
        {subtitleOf(campaign, date.kind === "set" ? date.words : null)}
      </span>
    </div>
  );
  return (
    <>
      {place && createPortal(bar, place)}
      {question && <FileDialog question={question} onClose={() => setQuestion(null)} />}
    </>
  );
}
