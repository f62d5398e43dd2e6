/*
 * Renders the headings of a document as buttons that jump to their place, or a hint if there are
 * none. It keeps no state: the parent supplies the headings, says which is current and carries out
 * the jump.
 */
import { memo, type CSSProperties } from "react";

export interface OutlineHeading {
  /** 1 for a chapter or a scene, 2 for a section. */
  level: number;
  text: string;
  /**
   * Serves as React key, as the value compared with current and as the argument of onJump, so it
   * must be unique in the list.
   */
  index: number;
}

interface OutlinePanelProps {
  headings: readonly OutlineHeading[];
  /** The index of the heading under which the person is. */
  current: number;
  onJump: (index: number) => void;
  hint?: string | undefined;
}

const PROSE_HINT =
  "Headings you write become the outline. Start a line with # for a chapter, ## for a section.";

/**
 * The memo skips a render only while headings and onJump keep their identity; a new array or
 * function each time defeats it.
 */
export const OutlinePanel = memo(function OutlinePanel({
  headings,
  current,
  onJump,
  hint = PROSE_HINT,
}: OutlinePanelProps) {
  return (
    <nav className="hvk-stack hvk-stack--tight" aria-label="Document outline">
      <div className="hvk-pane__head">
        <h2 className="hvk-eyebrow">Outline</h2>
      </div>
      {headings.length === 0 && <p className="hvk-note">{hint}</p>}
      <div className="desk-outline">
        {headings.map(({ level, text, index }) => (
          <button
            key={index}
            type="button"
            className="hvk-outline"
            style={{ "--level": level } as CSSProperties}
            title={text}
            aria-current={index === current || undefined}
            onClick={() => onJump(index)}
          >
            <span className="hvk-clip">{text}</span>
          </button>
        ))}
      </div>
    </nav>
  );
});
