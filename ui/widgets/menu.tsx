import { ContextMenu as BaseContext } from "@base-ui/react/context-menu";
import { Menu as Base } from "@base-ui/react/menu";
import type { ReactElement, ReactNode } from "react";
import { classNames } from "./class-names.ts";
import { handBack } from "./hand-back.ts";
import { Icon, type IconName } from "./icon.tsx";
import { isSecondPress } from "./second-press.ts";

/** One line of a menu. Dangerous lines come last, below a rule. */
export type MenuLine =
  | {
      kind?: undefined;
      label: string;
      icon?: IconName | undefined;
      /** Begins with the type's dot, or gives the icon its colour. */
      entryType?: string | undefined;
      /** Keys that do the same, or a short note. */
      shortcut?: string | undefined;
      /** Shown under the pointer. */
      title?: string | undefined;
      danger?: boolean | undefined;
      disabled?: boolean | undefined;
      /** For lines that are on or off; the menu then stays open. */
      checked?: boolean | undefined;
      onSelect: () => void;
      "data-testid"?: string | undefined;
      "data-schema-custom"?: boolean | undefined;
    }
  | { kind: "rule" }
  | { kind: "heading"; label: string };

interface MenuContent {
  lines: readonly MenuLine[];
  /** What the menu is about, at its top. */
  heading?: string | undefined;
  "data-testid"?: string | undefined;
}

export interface MenuProps extends MenuContent {
  /** The button that opens the menu. */
  trigger: ReactElement;
  align?: "start" | "center" | "end" | undefined;
  side?: "bottom" | "top" | undefined;
  open?: boolean | undefined;
  onOpenChange?: ((open: boolean) => void) | undefined;
}

export function Menu({
  trigger,
  align = "start",
  side = "bottom",
  open,
  onOpenChange,
  ...content
}: MenuProps) {
  return (
    <Base.Root
      open={open}
      onOpenChange={(opens, details) => {
        if (!opens && isSecondPress(details)) details.cancel();
        else onOpenChange?.(opens);
      }}
      modal={false}
    >
      <Base.Trigger render={trigger} />
      <Base.Portal>
        <Base.Positioner className="hvk-float" align={align} side={side} sideOffset={4} collisionPadding={8}>
          <MenuSheet {...content} />
        </Base.Positioner>
      </Base.Portal>
    </Base.Root>
  );
}

export interface ContextMenuProps extends MenuContent {
  /** The element that answers to the right mouse button and the menu key. */
  children: ReactElement;
  onOpenChange?: ((open: boolean) => void) | undefined;
  /** Where the keyboard goes on, when a line may have put something else in the place of what had the focus. */
  focusAfter?: (() => HTMLElement | null) | undefined;
}

export function ContextMenu({ children, onOpenChange, ...content }: ContextMenuProps) {
  return (
    <BaseContext.Root onOpenChange={onOpenChange}>
      <BaseContext.Trigger render={children} />
      <BaseContext.Portal>
        <BaseContext.Positioner className="hvk-float" collisionPadding={8}>
          <MenuSheet {...content} />
        </BaseContext.Positioner>
      </BaseContext.Portal>
    </BaseContext.Root>
  );
}

function MenuSheet(props: MenuContent & Pick<ContextMenuProps, "focusAfter">) {
  const { lines, heading, focusAfter, "data-testid": testId } = props;
  return (
    <Base.Popup
      className="hvk-menu"
      data-testid={testId}
      aria-label={heading}
      finalFocus={focusAfter && (() => handBack(focusAfter()))}
    >
      {heading && (
        <p className="hvk-menu__head hvk-clip" title={heading}>
          {heading}
        </p>
      )}
      {lines.map((line, position) => drawLine(line, position))}
    </Base.Popup>
  );
}

function drawLine(line: MenuLine, position: number): ReactNode {
  if (line.kind === "rule") return <Base.Separator key={position} className="hvk-menu__rule" />;
  if (line.kind === "heading") {
    return (
      <p key={position} className="hvk-menu__head">
        {line.label}
      </p>
    );
  }
  const { label, icon, entryType, shortcut, danger, disabled, checked, onSelect, kind: _, ...data } = line;
  const common = {
    ...data,
    label,
    disabled: disabled ?? false,
    className: classNames("hvk-menu__item", danger && "hvk-menu__item--danger"),
    "data-entry-type": entryType,
  };
  const inside = (
    <>
      {entryType !== undefined && !icon && <span className="hvk-dot hvk-dot--in-menu" />}
      {icon && <Icon name={icon} />}
      {/* Lines that are on or off keep the tick's place free, so that their words stand in one column. */}
      {(icon ?? entryType) === undefined && checked !== undefined && (
        <Icon name="check" className={checked ? undefined : "hvk-menu__off"} />
      )}
      <span className="hvk-clip">{label}</span>
      {shortcut && <span className="hvk-key">{shortcut}</span>}
      {checked && (icon ?? entryType) !== undefined && <Icon name="check" className="hvk-end" />}
    </>
  );
  return checked === undefined ? (
    <Base.Item key={position} {...common} onClick={onSelect}>
      {inside}
    </Base.Item>
  ) : (
    <Base.CheckboxItem key={position} {...common} checked={checked} onCheckedChange={() => onSelect()}>
      {inside}
    </Base.CheckboxItem>
  );
}
