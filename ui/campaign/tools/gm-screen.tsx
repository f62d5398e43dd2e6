/*
 * Draws the game master's drawer of note cards, pinned entries, timers and ambience. GmScreen
 * reads the tools from the held campaign and hands the parts down as props; cards and pins write
 * back through changeTools, and the changed lists come down again as props. Cards and pins are
 * mounted only while the drawer is open, whereas timers and ambience stay mounted so that closing
 * does not cut them off.
 */
import { useEffect, useRef, useState } from "react";

import { EntryBody } from "../../entries/entry-body.tsx";
import { entryRoute } from "../../store/entry-route.ts";
import { Button } from "../../widgets/button.tsx";
import { IconButton } from "../../widgets/icon-button.tsx";
import { LinkButton } from "../../widgets/link-button.tsx";
import { objectLabel } from "../audience/audience-choices.ts";
import { useCampaignWorld } from "../campaign-world.ts";
import { EntryChooser } from "../entry-chooser.tsx";
import { useCampaign } from "../held-campaign.ts";
import { confirmDialog } from "../../services/dialogs.tsx";
import { QuickAdd } from "../quick-add.tsx";
import { CampaignSection, SecretText, Seen } from "../section-card.tsx";
import { type NoteCard, TOOL_SENTENCES, toolsOf } from "../store/table-tools.ts";
import { mintUid } from "../store/uids.ts";
import { Ambience } from "./ambience.tsx";
import { changeTools } from "./change-tools.ts";
import { Timers } from "./timers.tsx";

/** Closed, it is only hidden: its timers go on chiming and its sounds go on playing. */
export function GmScreen({
  isOpen,
  onOpenChange,
}: {
  isOpen: boolean;
  onOpenChange: (isOpen: boolean) => void;
}) {
  const tools = toolsOf(useCampaign());
  const drawer = useRef<HTMLElement>(null);
  // Opening remembers what had the focus and moves it to the drawer, which can take it because of
  // its tabIndex of -1. The cleanup gives the focus back when the drawer closes or unmounts.
  useEffect(() => {
    if (!isOpen) return undefined;
    const opener = document.activeElement;
    drawer.current?.focus();
    return () => {
      if (opener instanceof HTMLElement) opener.focus();
    };
  }, [isOpen]);
  return (
    <aside
      ref={drawer}
      className="hvk-pane campaign-drawer"
      aria-label="GM screen"
      hidden={!isOpen}
      tabIndex={-1}
      onKeyDown={(event) => {
        // Escape counts only if nothing inside has dealt with it already. React passes events up
        // through portals too, so the contains check ignores a key pressed in something drawn from
        // here but placed elsewhere in the page.
        if (
          event.key !== "Escape" ||
          event.defaultPrevented ||
          !event.currentTarget.contains(event.target as Node)
        )
          return;
        // Without this the same key press would go on to handlers further up, and might close more
        // than the drawer.
        event.stopPropagation();
        onOpenChange(false);
      }}
    >
      <div className="hvk-pane__head">
        <h2 className="hvk-heading">GM screen</h2>
        <Seen by="gm">Only you see this</Seen>
        <IconButton icon="x" label="Close the GM screen" onClick={() => onOpenChange(false)} />
      </div>
      {isOpen && <Cards cards={tools.cards} />}
      {isOpen && <Pins uids={tools.pinnedEntryUids} />}
      <Timers tools={tools} />
      <Ambience ambience={tools.ambience} />
    </aside>
  );
}

async function removeCard({ cardUid, title, body }: NoteCard): Promise<void> {
  const words = {
    title: `Remove “${title}”?`,
    okLabel: "Remove the card",
    cancelLabel: "Keep",
    danger: true,
  };
  // A card with a blank body goes at once, since the left side of the test already holds and no
  // dialog opens. Otherwise the removal waits for the answer.
  if (body.trim() === "" || (await confirmDialog("What you wrote on it goes with it.", words))) {
    // The list may have changed while the dialog was open, so the card is looked for by uid in the
    // current list, not in one captured earlier.
    changeTools("cards", (all) => all.filter((card) => card.cardUid !== cardUid));
  }
}

function Cards({ cards }: { cards: readonly NoteCard[] }) {
  // Maps the current list and replaces one card by uid, so the order and the other cards' text
  // stay as they are.
  const write = (cardUid: string, body: string) =>
    changeTools("cards", (all) => all.map((card) => (card.cardUid === cardUid ? { ...card, body } : card)));
  // Uid of the card added last, whose text box takes the focus as it mounts. It is forgotten when
  // the drawer closes, because Cards unmounts then.
  const [newest, setNewest] = useState("");
  function add(title: string): string | void {
    // A returned sentence tells QuickAdd why there is no new card; returning nothing means that
    // the card was added.
    if (title === "") return TOOL_SENTENCES["no-title"];
    const cardUid = mintUid();
    changeTools("cards", (all) => [...all, { cardUid, title, body: "" }]);
    setNewest(cardUid);
  }
  return (
    <CampaignSection title="Cards">
      {cards.map((card) => (
        <div key={card.cardUid} className="hvk-secret" data-seen="gm">
          <span className="hvk-seen">
            {card.title}
            <IconButton
              className="hvk-end"
              icon="x"
              small
              label={`Remove ${card.title}`}
              onClick={() => void removeCard(card)}
            />
          </span>
          <SecretText
            aria-label={card.title}
            value={card.body}
            autoFocus={card.cardUid === newest}
            onChange={(body) => write(card.cardUid, body)}
          />
        </div>
      ))}
      <QuickAdd label="Title of a new card" onAdd={add} />
    </CampaignSection>
  );
}

/**
 * Pins are kept as uids and looked up in the world at each drawing. Choosing an entry that is
 * already pinned changes nothing visible, as the Set drops the repeat: a, b and then a again gives
 * a, b.
 */
function Pins({ uids }: { uids: readonly string[] }) {
  const { rowsByUid, objectNames } = useCampaignWorld();
  return (
    <CampaignSection title="Pinned entries">
      {uids.map((uid) => {
        // A pinned uid may have no row in the world. The pin then still shows a label and can be
        // unpinned, but has no text and no link to open.
        const row = rowsByUid.get(uid);
        return (
          <details key={uid} className="hvk-fold">
            <summary>{objectLabel(objectNames, uid)}</summary>
            {row && <EntryBody text={row.body} />}
            <div className="hvk-actions">
              {row && (
                <LinkButton size="small" href={`#${entryRoute(row.entry.id, row.type)}`}>
                  Open
                </LinkButton>
              )}
              <Button
                size="small"
                look="quiet"
                icon="pin-off"
                onClick={() => changeTools("pinnedEntryUids", (all) => all.filter((other) => other !== uid))}
              >
                Unpin
              </Button>
            </div>
          </details>
        );
      })}
      <EntryChooser
        label="Pin an entry"
        value={null}
        onChoose={(uid) => uid && changeTools("pinnedEntryUids", (all) => [...new Set([...all, uid])])}
      />
    </CampaignSection>
  );
}
