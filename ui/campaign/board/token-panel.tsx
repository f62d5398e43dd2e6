/** The tokens of a map: their list, the chosen one, and what it can see. */
import { useMemo } from "react";
import { isOneOf } from "../../../common/unknown-values.ts";
import { IconButton } from "../../widgets/icon-button.tsx";
import { Icon } from "../../widgets/icon.tsx";
import { Segments } from "../../widgets/segments.tsx";
import { SelectField } from "../../widgets/select-field.tsx";
import { TextField } from "../../widgets/text-field.tsx";
import { TickBox } from "../../widgets/tick.tsx";
import { playerName } from "../audience/audience-choices.ts";
import { useCampaignWorld } from "../campaign-world.ts";
import { EntryChooser } from "../entry-chooser.tsx";
import { useCampaign } from "../held-campaign.ts";
import { CampaignSection } from "../section-card.tsx";
import { TOKEN_PRESENTATIONS, type MapPiece } from "../store/battle-maps.ts";
import type { Patch } from "../../store/rules/patched-record.ts";
import { changeToken, removeFromMap } from "./map-edits.ts";
import { PRESENTATION_LABELS, tokenLabel, visibilityLabel } from "./map-labels.ts";
import { NO_OWNER, tokenRows } from "./map-lists.ts";
import { MediaField } from "./media-field.tsx";
import { sightLines, sightSummary } from "./sight-lines.ts";
import { SIDE_CHOICES } from "./tool-options.tsx";
import type { OpenBoard } from "./use-board.ts";

/**
 * Pressing the chosen row again passes null to `select`, so one button both chooses and lets go. A
 * row says "now" and the live cell when the token has one, and otherwise the cell from the map.
 */
export function TokenList({ board }: { board: OpenBoard }) {
  // The rows are made from the map itself together with the live cells, so they need both: the map
  // for what a token is, the live cells for where it stands at the moment.
  const rows = tokenRows(board.map, useCampaign(), board.live.cells);
  return (
    <CampaignSection title="Tokens">
      {rows.length === 0 && <p className="hvk-note">None yet. Pick the Token tool and choose a cell.</p>}
      <div className="hvk-stack hvk-stack--tight board-list">
        {rows.map((row) => (
          <button
            key={row.id}
            type="button"
            className="hvk-cue"
            data-seen={row.hiddenFromPlayers ? "gm" : "players"}
            aria-current={row.id === board.selected?.id || undefined}
            title={`${row.visibilityLabel}. Owner: ${row.ownerLabel}.`}
            onClick={() => board.select(row.id === board.selected?.id ? null : row.id)}
          >
            <Icon name={row.hiddenFromPlayers ? "eye-off" : "eye"} />
            <b className="hvk-clip hvk-cue__text">{row.nameLabel}</b>
            <span className="hvk-hidden">{row.visibilityLabel}</span>
            <span className="hvk-note">
              {row.sideLabel} · {row.liveCellLabel ? `now ${row.liveCellLabel}` : row.cellLabel}
            </span>
          </button>
        ))}
      </div>
    </CampaignSection>
  );
}

/**
 * The tick is the reverse of what is stored: ticked means that `initiallyHidden` is false. The
 * label stays the wording for a visible token in both states, so the tick alone tells which one
 * holds. Turning the label with the state would say it twice, and wrongly when the tick is off.
 */
export function TokenVisibility({ board, token }: { board: OpenBoard; token: MapPiece }) {
  return (
    <TickBox
      checked={!token.initiallyHidden}
      onChange={(isVisible) =>
        board.edit((map) => changeToken(map, token.id, { initiallyHidden: !isVisible }))
      }
    >
      {visibilityLabel({ isHidden: false })}
    </TickBox>
  );
}

/**
 * Which fields appear depends on the token: the owner is asked for only on the party's side, and a
 * portrait only when the token is drawn as one. Choosing an entry fills in the name only if that
 * is blank. A token called "Guard" keeps its name, while one called "  " takes the entry's, or an
 * empty name if the entry is not known. The value of the presentation list is checked against the
 * known ones before it goes into a patch.
 */
export function TokenEditor({ board, token }: { board: OpenBoard; token: MapPiece }) {
  const campaign = useCampaign();
  const { objectNames } = useCampaignWorld();
  // The edit is given as a function of the map, so the token is looked up by its id in the map
  // that `edit` passes in, and not in the one that this drawing was made from. A patch names only
  // the fields that change: a new side sends the side and says nothing of the owner.
  const change = (patch: Patch<MapPiece>) => board.edit((map) => changeToken(map, token.id, patch));
  // The uid is what is stored as `ownerPlayerId`; the name is only for reading, so two players of
  // the same name remain distinct choices.
  const owners = campaign.players.map(({ playerUid }) => ({
    value: playerUid,
    label: playerName(campaign, playerUid),
  }));
  // Tokens are one of the lists that a map holds, so the list has to be named along with the id.
  const remove = () => board.edit((map) => removeFromMap(map, "tokens", token.id));
  return (
    <CampaignSection
      title={tokenLabel(token)}
      actions={<IconButton small look="quiet" icon="trash-2" label="Remove this token" onClick={remove} />}
    >
      <TokenVisibility board={board} token={token} />
      <TextField label="Token name" value={token.name} onChange={(name) => change({ name })} />
      <Segments
        label="Side"
        options={SIDE_CHOICES}
        value={token.side}
        onChange={(side) => change({ side })}
      />
      {token.side === "party" && (
        <SelectField
          label="Who may move it"
          allowEmpty
          emptyLabel={NO_OWNER}
          options={owners}
          value={token.ownerPlayerId}
          onChange={(ownerPlayerId) => change({ ownerPlayerId })}
        />
      )}
      <EntryChooser
        label="Stands for"
        hint="Only players who know this entry are told the token’s name."
        value={token.entryRef}
        onChoose={(uid) =>
          change({
            entryRef: uid || undefined,
            name: token.name.trim() ? token.name : (objectNames.get(uid) ?? ""),
          })
        }
      />
      <SelectField
        label="Drawn for players as"
        options={TOKEN_PRESENTATIONS.map((value) => ({ value, label: PRESENTATION_LABELS[value] }))}
        value={token.presentation}
        onChange={(presentation) => isOneOf(TOKEN_PRESENTATIONS, presentation) && change({ presentation })}
      />
      {token.presentation === "portrait" && (
        <MediaField
          label="Portrait"
          kind="image"
          path={token.art?.path}
          onChange={(path) => change({ art: path ? { path } : undefined })}
        />
      )}
    </CampaignSection>
  );
}

/**
 * Works on `drawn`, unlike the list above, which reads the map and the live cells apart. The
 * sentences are listed only if there is at least one wall. The summary is shown in any case, and
 * is given the number of walls and the selection, which may be missing.
 */
export function SightPanel({ board: { drawn, selected } }: { board: OpenBoard }) {
  // The lines are worked out again only when `drawn` or `selected` is another object than before,
  // so a drawing for some other reason costs nothing here. With no token chosen there are no
  // lines.
  const lines = useMemo(() => (selected ? sightLines(drawn, selected.id) : []), [drawn, selected]);
  return (
    <CampaignSection title="What can it see?">
      <p className="hvk-note">{sightSummary(lines, selected, drawn.walls.length)}</p>
      {drawn.walls.length > 0 && (
        <ul className="hvk-stack hvk-stack--tight board-list">
          {lines.map(({ tokenId, sentence }) => (
            <li key={tokenId}>{sentence}</li>
          ))}
        </ul>
      )}
    </CampaignSection>
  );
}
