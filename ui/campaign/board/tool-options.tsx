/** What the tool in hand needs to know, or has found out. Nothing for a tool that needs nothing. */
import { cellLabel, isSameCell } from "../../../common/campaign/board/cells.ts";
import { counted, inWords } from "../../../common/display-words.ts";
import { Segments } from "../../widgets/segments.tsx";
import { TextField } from "../../widgets/text-field.tsx";
import { CampaignSection } from "../section-card.tsx";
import { TOKEN_SIDES } from "../store/battle-maps.ts";
import { firstFive } from "../words.ts";
import { distanceSentence } from "./board-narration.ts";
import { NEW_ITEM_DEFAULTS } from "./map-edits.ts";
import { TOKEN_SIDE_LABELS, tokenLabel } from "./map-labels.ts";
import { newItemDefaultsSentence } from "./map-lists.ts";
import { NumberBox } from "./number-box.tsx";
import type { OpenBoard } from "./use-board.ts";

/**
 * `as const` keeps each value as its own literal type, so what the buttons hand back can go into
 * the template's `kind` without a check.
 */
const SHAPES = [
  { value: "circle", label: "Circle" },
  { value: "square", label: "Square" },
  { value: "cone", label: "Cone" },
  { value: "line", label: "Line" },
] as const;

/**
 * Shared with the token editor, so that a new token and an existing one offer the same sides in
 * the same order.
 */
export const SIDE_CHOICES = TOKEN_SIDES.map((value) => ({ value, label: TOKEN_SIDE_LABELS[value] }));

/**
 * Draws the fields for one tool at a time. What is typed lives in the board's `form` and not here,
 * and each change copies the form and replaces one field, so a marker's note is still there after
 * a token's name was typed.
 */
export function ToolOptions({ board }: { board: OpenBoard }) {
  const { tool, form, setForm, interaction, grid } = board;
  const { measureFrom, measureTo } = interaction;
  const defaults = newItemDefaultsSentence(NEW_ITEM_DEFAULTS);
  // Made once for the two tools that put something new on the map. The short sentence is on the
  // page, and the detail shows as its title.
  const arrival = (
    <p className="hvk-note" title={defaults.detail}>
      {defaults.headline}
    </p>
  );
  // There is no default case. Tools without options are named at the end and give null, and a new
  // tool needs a case of its own, or the function would end without a value.
  switch (tool) {
    case "token":
      return (
        <CampaignSection title="The next token">
          <TextField
            label="Name"
            value={form.tokenName}
            onChange={(tokenName) => setForm({ ...form, tokenName })}
          />
          <Segments
            label="Side"
            options={SIDE_CHOICES}
            value={form.tokenSide}
            onChange={(tokenSide) => setForm({ ...form, tokenSide })}
          />
          {arrival}
        </CampaignSection>
      );
    case "marker":
      return (
        <CampaignSection title="The next marker">
          <TextField
            label="Note"
            value={form.markerNote}
            onChange={(markerNote) => setForm({ ...form, markerNote })}
          />
          {arrival}
        </CampaignSection>
      );
    // Both ends are needed for a distance; until the second one is there, the hint stands in its
    // place.
    case "measure":
      return (
        <CampaignSection title="How far is it?">
          <p>
            {measureFrom && measureTo
              ? distanceSentence(measureFrom, measureTo, grid.feetPerCell)
              : "Drag from one cell to another."}
          </p>
        </CampaignSection>
      );
    case "template":
      return <TemplateOptions board={board} />;
    case "select":
    case "move":
    case "wall":
    case "fog":
    case "fog-cover":
      return null;
  }
}

function TemplateOptions({ board: { template, setTemplate, covered, drawn, grid } }: { board: OpenBoard }) {
  // Merges one change into the template and keeps the rest. A cone's spread of 60 therefore stays
  // in the template while the shape is a line, and shows again when the cone comes back.
  const set = (change: Partial<typeof template>) => setTemplate({ ...template, ...change });
  // A token counts as caught when its `initialCell` in `drawn` is one of the covered cells. With
  // no cell covered, nothing is caught.
  const caught = drawn.tokens.filter((token) => covered.some((cell) => isSameCell(cell, token.initialCell)));
  // These defaults fill the boxes and are not written to the template until somebody changes the
  // box. They stand in for a missing value only, so a spread of 0 stays 0. A line without a width
  // shows that of one cell: 5 where a cell is 5 feet.
  const { kind, sizeFt, rotationDeg = 0, apertureDeg = 45, widthFt = grid.feetPerCell } = template;
  // One stored number, `sizeFt`, is read in three ways, so the label has to follow the shape. A
  // change of shape leaves the number as it is: 20 feet of radius becomes 20 feet of length for a
  // cone.
  const reach = kind === "circle" ? "Radius" : kind === "square" ? "Centre to edge" : "Length";
  // A circle has no turn, only a cone has a spread, and only a line has a width. The count covers
  // all the cells, but at most six are labelled and passed on: with 40 covered it says 40 and
  // labels the first six.
  return (
    <CampaignSection title="What does the shape cover?">
      <Segments label="Shape" options={SHAPES} value={kind} onChange={(next) => set({ kind: next })} />
      <div className="board-numbers">
        <NumberBox
          label={`${reach}, feet`}
          min={0}
          value={sizeFt}
          onChange={(next) => set({ sizeFt: next })}
        />
        {kind !== "circle" && (
          <NumberBox
            label="Turn, degrees"
            value={rotationDeg}
            onChange={(next) => set({ rotationDeg: next })}
          />
        )}
        {kind === "cone" && (
          <NumberBox
            label="Spread, degrees"
            min={0}
            max={360}
            value={apertureDeg}
            onChange={(next) => set({ apertureDeg: next })}
          />
        )}
        {kind === "line" && (
          <NumberBox
            label="Width, feet"
            min={0}
            value={widthFt}
            onChange={(next) => set({ widthFt: next })}
          />
        )}
      </div>
      <p>
        {covered.length === 0
          ? "Choose the cell that it starts from."
          : `${counted(covered.length, "cell")}: ${firstFive(covered.slice(0, 6).map(cellLabel))}`}
      </p>
      {covered.length > 0 && (
        <>
          <p>
            {caught.length === 0 ? "No token stands in it." : `In it: ${inWords(caught.map(tokenLabel))}.`}
          </p>
          <p className="hvk-note">Escape takes it off the board.</p>
        </>
      )}
    </CampaignSection>
  );
}
