/*
 * Tells the reader how a pack stands towards game systems, once as a plain list and once as a
 * warning. The list turns what a pack says about its support into lines through `supportLines`;
 * the warning words a check that was made elsewhere. Neither component reads a store, so the
 * caller hands in the data, the names and the buttons. Both return null when there is nothing to
 * tell, so a caller can place them without asking first.
 */
import type { ReactNode } from "react";

import type { GameSystemSupport, PackGameSystemCheck } from "../../../common/packs/game-systems.ts";
import { humanizeLabel } from "../../widgets/labels.ts";
import { SeverityNotice } from "../../widgets/severity-notice.tsx";
import { supportLines } from "../pack-words.ts";

export interface SupportLinesProps {
  systems: readonly string[];
  support: Readonly<Record<string, GameSystemSupport>>;
  names: ReadonlyMap<string, string>;
}

export function SupportLines({ systems, support, names }: SupportLinesProps) {
  const lines = supportLines(systems, support, names);
  // Without this a pack that yields no lines would leave an empty list that is still announced as
  // "Game systems".
  if (lines.length === 0) return null;
  return (
    <ul className="packs-support-lines" aria-label="Game systems" data-testid="marketplace-pack-support">
      {lines.map(({ key, mark, text, muted }) => (
        <li key={key} data-muted={muted || undefined}>
          <span aria-hidden>{mark}</span> {text}
        </li>
      ))}
    </ul>
  );
}

export function GameSystemWarning({
  check,
  actions,
}: {
  check: PackGameSystemCheck | null;
  actions?: ReactNode;
}) {
  // A check that matches is as silent as no check. Past this line `check` is known to be a
  // mismatch, which the fixed wording below relies on.
  if (!check || check.matches) return null;
  const { pack_system: id, pack_system_name: name, world_system_name: worldName } = check;
  // A template that this build does not have is known by its id alone.
  const packName = name === id ? humanizeLabel(id) : name;
  return (
    <SeverityNotice
      severity="warn"
      glyph={<span aria-hidden>◇</span>}
      live
      data-testid="pack-game-system-warning"
    >
      <strong>Made for a different template</strong>
      <p>
        {`This pack was made for ${packName}, and this world uses ${worldName}. Its texts, pictures and links work here all the same. Its statistics are kept, but not shown.`}
      </p>
      {actions && <div className="hvk-actions packs-notice-actions">{actions}</div>}
    </SeverityNotice>
  );
}
