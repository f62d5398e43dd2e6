/**
 * Undo takes back what somebody wrote, and leaves alone what has arrived in between from another computer. The editor's
 * history would join the letters of a sentence to one step, of which it knows only where it begins and ends. So here each
 * letter stays a step of its own, and a longer step that others have written in stays as it is.
 */
import { ReplaceAroundStep, ReplaceStep, type Mapping } from "@tiptap/pm/transform";

let past: "whole" | "in part" | null = null;

/** How the last Undo or Redo went past something that had arrived since; null when nothing had. To ask forgets it. */
export function wentPastOthers(): typeof past {
  const went = past;
  past = null;
  return went;
}

ReplaceStep.prototype.merge = () => null;
// What comes back stays beside the words that it stood behind.
ReplaceStep.MAP_BIAS = -1;

// The history moves its steps only when something has arrived since.
const mapEnds = ReplaceStep.prototype.map;
ReplaceStep.prototype.map = function mapLetters(this: ReplaceStep, mapping) {
  past ??= "whole";
  const now = mapEnds.call(this, mapping) as ReplaceStep | null;
  const isWhole = now && now.to - now.from === this.to - this.from;
  if (isWhole && !isChangedInside(this, mapping as Mapping)) return now;
  past = "in part";
  // What somebody typed over comes back, also when others have changed the letter in its place: behind that, for it can be
  // the sign that hides the line.
  return now && this.to - this.from === 1 ? new ReplaceStep(now.to, now.to, this.slice) : null;
};

const mapFrame = ReplaceAroundStep.prototype.map;
ReplaceAroundStep.prototype.map = function mapWholeFrame(this: ReplaceAroundStep, mapping) {
  past ??= "whole";
  const now = mapFrame.call(this, mapping) as ReplaceAroundStep | null;
  const isWhole =
    now && now.gapFrom - now.from === this.gapFrom - this.from && now.to - now.gapTo === this.to - this.gapTo;
  if (isWhole) return now;
  past = "in part";
  return null;
};

/** Words of the same length can have taken the place of others. One's own changes since then are taken back already. */
function isChangedInside({ from, to }: ReplaceStep, mapping: Mapping): boolean {
  let [start, end] = [from, to];
  return mapping.maps.some((map, index) => {
    if (index < mapping.from || index >= mapping.to) return false;
    let isInside = false;
    map.forEach((oldStart, oldEnd) => (isInside ||= oldStart < end && oldEnd > start));
    [start, end] = [map.map(start, 1), map.map(end, -1)];
    return isInside && mapping.getMirror(index) === undefined;
  });
}
