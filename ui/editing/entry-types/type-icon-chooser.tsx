/*
 * Draws a button with the current icon of an entry type and, behind it, a popover with a fixed set
 * of drawings to pick from. The parent holds the choice: a pick goes out through `onChange`, and
 * the button changes once the parent passes the new name back as `icon`. Only whether the popover
 * is open is kept here. The names are filtered by `isIconName`, so one that the application does
 * not know drops out of the grid.
 */
import { useState } from "react";

import { entryTypeIcon } from "../../widgets/entry-types.ts";
import { Icon, isIconName, type IconName } from "../../widgets/icon.tsx";
import { Popover } from "../../widgets/popover.tsx";

/** Drawings that suit things of a world, out of all that the application has. */
const TYPE_ICONS: readonly IconName[] = [
  ..."user-round users baby crown skull ghost hand heart smile drama paw-print cat dog feather leaf".split(
    " ",
  ),
  ..."tree-pine trees mountain waves droplet flame snowflake wind sun moon star cloud".split(" "),
  ..."map map-pin compass signpost milestone route globe house castle church landmark store tent door-open".split(
    " ",
  ),
  ..."ship rocket anchor swords shield flag handshake medal trophy gem coins key gift lamp".split(" "),
  ..."package shopping-bag hourglass clock calendar scroll scroll-text book-open library quote music".split(
    " ",
  ),
  ..."theater dices wand-sparkles sparkles zap wrench scissors chef-hat amphora languages network shapes".split(
    " ",
  ),
].filter(isIconName);

export interface TypeIconChooserProps {
  typeId: string;
  icon: string;
  onChange: (icon: string) => void;
}

export function TypeIconChooser({ typeId, icon, onChange }: TypeIconChooserProps) {
  const [isOpen, setOpen] = useState(false);
  // A text that is no known icon name gives way to the drawing that belongs to `typeId`. That
  // fallback is then also the one marked as pressed in the grid, although the parent still holds
  // the other text.
  const shown = isIconName(icon) ? icon : entryTypeIcon(typeId);
  return (
    <Popover
      label="Icon"
      open={isOpen}
      onOpenChange={setOpen}
      trigger={
        <button
          type="button"
          className="hvk-button hvk-button--icon entry-types__icon"
          aria-label="Choose an icon"
        >
          <span className="hvk-type-icon" data-entry-type={typeId}>
            <Icon name={shown} size={20} />
          </span>
        </button>
      }
    >
      <div className="entry-types__icons">
        {TYPE_ICONS.map((name) => (
          <button
            key={name}
            type="button"
            className="hvk-button hvk-button--quiet hvk-button--icon"
            aria-label={name.replaceAll("-", " ")}
            aria-pressed={name === shown}
            onClick={() => {
              // Picking the icon that is shown already calls `onChange` too.
              onChange(name);
              setOpen(false);
            }}
          >
            <Icon name={name} />
          </button>
        ))}
      </div>
    </Popover>
  );
}
