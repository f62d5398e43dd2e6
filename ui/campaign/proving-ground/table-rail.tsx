/** Beside the saga: the board, the cards, who plays by which rules, and what it has cost. */
import type { ProvingGroundLedgerEntry } from "../../../common/campaign/proving-ground/ledger.ts";
import type { ProvingGroundSession } from "../../../common/campaign/proving-ground/session.ts";
import { counted } from "../../../common/display-words.ts";
import { Button } from "../../widgets/button.tsx";
import { Table, type TableColumn } from "../../widgets/table.tsx";
import { CampaignSection } from "../section-card.tsx";
import { BoardPicture } from "./board-picture.tsx";
import { useProvingGroundLedgerStore } from "./ledger-store.ts";
import { useLiveTableStore } from "./live-table-store.ts";
import { useProvingGroundSetupStore } from "./setup-store.ts";
import { useRulesInForce } from "./use-rules-in-force.ts";

/**
 * A player sees the same rail as its owner, minus the Change buttons and the ledger, and with the
 * rules the host sent along instead of ones resolved here.
 */
export function TableRail({ session, isRunning }: { session: ProvingGroundSession; isRunning: boolean }) {
  // A session may come without cards, so they default to an empty list, and the length checks and
  // map below need no guard. The board has no default and is tested before it is drawn.
  const { board, cards = [], durableState } = session;
  const { seats, activeRuleIds, standingNotes } = durableState;
  const { mode, hostRules } = useLiveTableStore();
  const { jump, setBoardEditorOpen } = useProvingGroundSetupStore();
  // Any mode but "player" counts as one's own table, so a host and someone playing without guests
  // are treated alike here.
  const isOwn = mode !== "player";
  // Called for a player too, since hooks must run in the same order on each render. The next line
  // then drops the result in favour of `hostRules`.
  const ownRules = useRulesInForce(activeRuleIds);
  const rules = isOwn ? ownRules : hostRules;
  // The Set matches `resolveRules`, which reads a repeated id once. With ids a, a, b and b hidden
  // this gives 2 - 1 = 1; counting the raw list would report 2. A player's `hostRules` are not
  // resolved from these ids here, so no difference is taken.
  const leftOut = isOwn ? new Set(activeRuleIds).size - rules.length : 0;
  // Gives false for a player, which React draws as nothing. The label is read aloud because the
  // visible word is the same in each section. Seats, rules and notes pass `disabled` during a
  // turn; the board does not, as `persistTurnResult` takes the board and cards from the table at
  // hand when it saves.
  const edit = (label: string, onClick: () => void, { disabled = false } = {}) =>
    isOwn && (
      <Button look="quiet" size="small" aria-label={label} disabled={disabled} onClick={onClick}>
        Change
      </Button>
    );

  // One's own table keeps the board section even when it is empty, or there would be no button to
  // add the first board or card. Cards, seats and rules are keyed by position, so two with the
  // same name do not clash.
  return (
    <aside className="proving-column" aria-label="The table">
      {(isOwn || board || cards.length > 0) && (
        <CampaignSection
          title="Board and cards"
          actions={edit("Change the board and cards", () => setBoardEditorOpen(true))}
        >
          {board && <BoardPicture board={board} canMove={isOwn} />}
          {!board && cards.length === 0 && <p className="hvk-note">This table is played in words alone.</p>}
          {cards.map(({ title, values, description }, place) => (
            <div key={place} className="proving-card">
              <b>{title || "Untitled card"}</b>
              {values.map(
                ({ label, value }, line) =>
                  label + value !== "" && (
                    <p key={line} className="proving-pair">
                      <span>{label}</span> <span>{value}</span>
                    </p>
                  ),
              )}
              {description && <p className="hvk-note proving-words">{description}</p>}
            </div>
          ))}
        </CampaignSection>
      )}
      <CampaignSection
        title="Seats"
        actions={edit("Change the seats", () => jump("seats"), { disabled: isRunning })}
      >
        <ul>
          {seats.map(({ name, controller }, place) => (
            <li key={place} className="proving-pair">
              <span>{name}</span>{" "}
              <span className="hvk-note">{controller === "ai" ? "The AI" : "A person"}</span>
            </li>
          ))}
        </ul>
      </CampaignSection>
      <CampaignSection
        title="Rules in force"
        actions={edit("Change the rules", () => jump("rules"), { disabled: isRunning })}
      >
        {rules.length > 0 ? (
          <ul>
            {rules.map(({ name }, place) => (
              <li key={place} className="proving-pair">
                {name}
              </li>
            ))}
          </ul>
        ) : (
          <p className="hvk-note">None.</p>
        )}
        {leftOut > 0 && (
          <p className="hvk-note">
            The Warden does not read {counted(leftOut, "rule")}:{" "}
            {mode === "host" ? "not public" : "hidden by your spoiler filter"}, or no longer in your world.
          </p>
        )}
      </CampaignSection>
      {standingNotes.trim() !== "" && (
        <CampaignSection
          title="Standing notes"
          actions={edit("Change the notes", () => jump("notes"), { disabled: isRunning })}
        >
          <p className="proving-words">{standingNotes}</p>
        </CampaignSection>
      )}
      {isOwn && <LedgerSummary sessionId={durableState.session_id} />}
    </aside>
  );
}

/**
 * A row carries the ledger entries themselves, not totals, so each column works out its figure
 * from the same list.
 */
interface LedgerRow {
  label: string;
  calls: ProvingGroundLedgerEntry[];
}

/**
 * The starting 0 matters: `reduce` without one throws on an empty list, and a new table has no
 * calls yet.
 */
const sum = (numbers: number[]) => numbers.reduce((total, number) => total + number, 0);
/**
 * The four counts are taken as separate, so cached tokens are added to the rest: 100 in, 20 out,
 * 300 read from cache and 0 written to it make 420.
 */
const tokensOf = ({ usage }: ProvingGroundLedgerEntry) =>
  usage.input_tokens + usage.output_tokens + usage.cache_read_tokens + usage.cache_creation_tokens;

const LEDGER_COLUMNS: TableColumn<LedgerRow>[] = [
  { key: "label", head: "For", cell: ({ label }) => label },
  { key: "calls", head: "Calls", number: true, cell: ({ calls }) => calls.length },
  {
    key: "tokens",
    head: "Tokens",
    number: true,
    // The locale is fixed, so 1234567 reads 1,234,567 whatever language the browser is set to.
    cell: ({ calls }) => sum(calls.map(tokensOf)).toLocaleString("en-GB"),
  },
  {
    key: "cost",
    head: "Cost",
    number: true,
    // Rounded after adding, not before: three calls at 0.00004 come to $0.0001, where rounding
    // each first would show $0.0000.
    cell: ({ calls }) => `$${sum(calls.map((call) => call.cost_usd)).toFixed(4)}`,
  },
];

/**
 * Nothing here starts the first load; `load` is called only from Try again. Any status other than
 * "error" draws the table with whatever entries the store holds, so it can show zeros for a time.
 */
function LedgerSummary({ sessionId }: { sessionId: string }) {
  const { status, entries, load } = useProvingGroundLedgerStore();
  const own = entries.filter((entry) => entry.session_id === sessionId);
  // The first two rows cover this session, the last one the whole ledger including them, so the
  // rows must not be added up. A call of some other kind shows only in the last. Labels double as
  // row keys and must differ.
  const rows = [
    { label: "Turns", calls: own.filter(({ kind }) => kind === "turn") },
    { label: "Recaps", calls: own.filter(({ kind }) => kind === "summarisation") },
    { label: "All tables", calls: entries },
  ];
  return (
    <CampaignSection title="Ledger">
      {status === "error" ? (
        <p className="hvk-note">
          The ledger could not be read.{" "}
          <Button look="link" onClick={() => void load()}>
            Try again
          </Button>
        </p>
      ) : (
        <>
          <Table label="AI calls" columns={LEDGER_COLUMNS} rows={rows} rowKey={({ label }) => label} />
          <p className="hvk-note">In US dollars, at the model’s list price.</p>
        </>
      )}
    </CampaignSection>
  );
}
