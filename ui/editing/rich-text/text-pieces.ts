/**
 * Lays out a long text in pieces of some blocks each. At every key the browser goes through all neighbours of the block
 * that changed: it places them, looks for the one under the pointer, and asks which came into sight. Among thousands of
 * blocks that takes longer than a frame. Here it goes through the pieces, and lays out only those that are near.
 *
 * The editor wants its blocks side by side in one element. So the pieces are slots in a shadow tree of that element. They
 * stand in no element of their own there: the browser would let no selection grow by keys from one piece into the next.
 */
import { Extension } from "@tiptap/core";
import { Plugin } from "@tiptap/pm/state";
import type { EditorView } from "@tiptap/pm/view";

/** In blocks. A shorter text is quick as it is. */
const LONG_TEXT = 150;
const PIECE = 50;
const LETTERS_IN_LINE = 70;

interface Piece {
  slot: HTMLSlotElement;
  blocks: readonly Element[];
}

export const textPieces = Extension.create({
  name: "textPieces",
  addProseMirrorPlugins() {
    let pieces: TextPieces | null = null;
    return [
      new Plugin({
        // Called anew whenever another plugin joins the editor.
        view(editor) {
          if (pieces?.text !== editor.dom) pieces = new TextPieces(editor.dom);
          const follow = (view: EditorView) => pieces!.follow(view);
          follow(editor);
          return { update: follow };
        },
      }),
    ];
  },
});

class TextPieces {
  readonly text: HTMLElement;
  readonly #changes = new MutationObserver(() => this.#arrange());
  /** In their order, by the block that each begins with. */
  #pieces = new Map<Element, Piece>();
  #atCaret: HTMLSlotElement | null = null;

  constructor(text: HTMLElement) {
    this.text = text;
    this.#changes.observe(text, { childList: true });
    this.#arrange();
  }

  /** The editor calls this before it scrolls to the caret, so that a new block has its place by then. */
  follow(view: EditorView): void {
    // A long text is filled in many steps before it is shown, and nobody writes in it yet.
    if (!this.text.isConnected) return;
    if (this.#changes.takeRecords().length > 0) this.#arrange();
    const { $head } = view.state.selection;
    const block = $head.depth > 0 ? view.nodeDOM($head.before(1)) : null;
    const slot = block instanceof Element ? block.assignedSlot : null;
    if (slot === this.#atCaret) return;
    this.#atCaret = slot;
    this.#chooseLaidOut();
    checkSpellingAgain();
  }

  #arrange(): void {
    const { text } = this;
    if (!text.shadowRoot && text.childElementCount < LONG_TEXT) return;
    const root = text.shadowRoot ?? text.attachShadow({ mode: "open", slotAssignment: "manual" });

    const before = this.#pieces;
    this.#pieces = new Map(
      this.#groups().map((blocks) => [blocks[0]!, withBlocks(before.get(blocks[0]!) ?? newPiece(), blocks)]),
    );
    for (const [first, { slot }] of before) if (!this.#pieces.has(first)) slot.remove();
    let next = root.firstChild;
    for (const { slot } of this.#pieces.values()) {
      if (slot === next) next = slot.nextSibling;
      else root.insertBefore(slot, next);
    }
    this.#chooseLaidOut();
  }

  /** A piece keeps the block that it begins with, so that a new block in one leaves the others as they are. */
  #groups(): Element[][] {
    const groups: Element[][] = [];
    for (const block of this.text.children) {
      if (groups.length === 0 || this.#pieces.has(block)) groups.push([block]);
      else groups.at(-1)!.push(block);
    }
    return groups.flatMap((blocks) =>
      blocks.length <= 2 * PIECE
        ? [blocks]
        : Array.from({ length: Math.ceil(blocks.length / PIECE) }, (_, index) =>
            blocks.slice(index * PIECE, (index + 1) * PIECE),
          ),
    );
  }

  /**
   * What is far waits until it comes near. Both ends do not, for Ctrl+Home and Ctrl+End must find their place, and nor does
   * the piece with the caret: the browser would leave the caret in front of the letter that was just typed.
   */
  #chooseLaidOut(): void {
    const slots = [...this.#pieces.values()].map(({ slot }) => slot);
    for (const slot of slots) {
      const isAlways = slot === slots[0] || slot === slots.at(-1) || slot === this.#atCaret;
      slot.style.contentVisibility = isAlways ? "visible" : "auto";
    }
  }
}

function newPiece(): Piece {
  const slot = document.createElement("slot");
  // What stands in the margin of the text is drawn too.
  slot.style.cssText = "display: flow-root; overflow-clip-margin: 24px";
  slot.addEventListener("contentvisibilityautostatechange", checkSpellingAgain);
  return { slot, blocks: [] };
}

function withBlocks(piece: Piece, blocks: readonly Element[]): Piece {
  const isSame =
    blocks.length === piece.blocks.length && blocks.every((block, index) => block === piece.blocks[index]);
  if (isSame) return piece;
  piece.slot.assign(...blocks);
  // For as long as nobody saw the piece, the scroll bar goes by this.
  const lines = blocks.reduce((sum, { textContent }) => sum + 1 + textContent.length / LETTERS_IN_LINE, 0);
  piece.slot.style.containIntrinsicBlockSize = `auto ${Math.round(lines)}lh`;
  return { ...piece, blocks };
}

interface Checked {
  readonly spellCheckCustomDictionary?: { readonly removeWords: (words: readonly string[]) => void };
}

/**
 * The browser checks a text once, and passes over what is not laid out by then. It does so anew, and leaves the marks that
 * are there, when a page takes back a word that it taught: this one nobody did.
 */
function checkSpellingAgain(): void {
  (document as Checked).spellCheckCustomDictionary?.removeWords(["-"]);
}
