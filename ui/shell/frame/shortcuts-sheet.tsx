/*
 * Draws the dialog that lists the keyboard shortcuts, open or closed as the UI store says. General
 * keys and those for entries are written out here, while the keys for screens are derived from the
 * sidebar's rows. All three lists reach the same component as pairs of a description and its keys.
 */
import { AppDialog } from "../../widgets/app-dialog.tsx";
import { Button } from "../../widgets/button.tsx";
import { KeyHint } from "../../widgets/key-hint.tsx";
import { useUiStore } from "../../services/frame-state.ts";
import { SIDEBAR_ROWS } from "./sidebar-rows.ts";
import { keysText } from "../../services/shortcuts-keys.ts";

/**
 * These pairs are only text. A command that changes in the key handling must be changed here by
 * hand.
 */
const anywhere: readonly [string, string][] = [
  ["Jump to an entry, a screen or an action", keysText("K")],
  ["New entry", keysText("N")],
  ["Save this screen", keysText("S")],
  ["Search this screen", "/"],
  ["Find words in the text", keysText("F")],
  ["Focus mode", "F"],
  ["These shortcuts", "?"],
  ["Close what lies over the page", "Esc"],
];

const onEntries: readonly [string, string][] = [
  ["Edit", keysText("E")],
  ["Back to where you came from", "Alt ←"],
];

/** Every key that does something, as `resolveShortcut` knows them. */
export function ShortcutSheet() {
  const isOpen = useUiStore((state) => state.cheatsheetOpen);
  const close = useUiStore((state) => state.closeCheatsheet);
  if (!isOpen) return null;
  // A row without keys gives an empty array, which flatMap drops, so only screens with a shortcut
  // are listed. New sidebar rows with keys appear by themselves.
  const screens = SIDEBAR_ROWS.flatMap(({ label, keys }): [string, string][] =>
    keys ? [[label, keysText(keys)]] : [],
  );
  return (
    <AppDialog
      wide
      title="Keyboard shortcuts"
      onClose={close}
      data-testid="shortcut-sheet"
      actions={<Button onClick={close}>Close</Button>}
    >
      <div className="shell-keys">
        <KeyList title="Anywhere" keys={anywhere} />
        <div>
          <KeyList title="On an entry" keys={onEntries} />
          <KeyList title="Go to" keys={screens} />
        </div>
      </div>
    </AppDialog>
  );
}

function KeyList({ title, keys }: { title: string; keys: readonly [string, string][] }) {
  // Keeps a heading from standing over nothing, as when no sidebar row has keys. Descriptions
  // serve as React keys below, so they must differ within one list.
  if (keys.length === 0) return null;
  return (
    <section>
      <h3 className="hvk-eyebrow">{title}</h3>
      <dl>
        {keys.map(([what, press]) => (
          <div key={what}>
            <dt>{what}</dt>
            <dd>
              <KeyHint keys={press} />
            </dd>
          </div>
        ))}
      </dl>
    </section>
  );
}
