import { Tabs as Base } from "@base-ui/react/tabs";
import { type ReactNode, useLayoutEffect, useRef } from "react";
import { classNames } from "./class-names.ts";
import { Icon, type IconName } from "./icon.tsx";

export interface TabItem<Value extends string> {
  value: Value;
  label: ReactNode;
  icon?: IconName | undefined;
  disabled?: boolean | undefined;
  "data-testid"?: string | undefined;
}

export interface TabsProps<Value extends string> {
  label: string;
  value: Value;
  onChange: (value: Value) => void;
  tabs: readonly TabItem<Value>[];
  /** The tabs stand in a column, as in the settings. */
  side?: boolean | undefined;
  /** The content of the current tab. */
  children?: ReactNode;
  className?: string | undefined;
}

export function Tabs<Value extends string>(props: TabsProps<Value>) {
  const { label, value, onChange, tabs, side = false, children, className } = props;
  const list = useRef<HTMLDivElement>(null);
  // Where the tabs are scrolled, a link may lead to one that is out of sight. Only the row moves, never the page.
  useLayoutEffect(() => {
    const row = list.current;
    const tab = row?.querySelector("[aria-selected=true]");
    if (!row || !tab || row.scrollWidth <= row.clientWidth) return;
    const [around, own] = [row.getBoundingClientRect(), tab.getBoundingClientRect()];
    row.scrollLeft += own.left + own.width / 2 - (around.left + around.width / 2);
  }, [value]);
  return (
    <Base.Root
      value={value}
      onValueChange={(chosen, { event }) => {
        if (!event.type.startsWith("focus") || isMoveBetweenTabs(event)) onChange(chosen as Value);
      }}
      orientation={side ? "vertical" : "horizontal"}
      className={className}
    >
      <Base.List
        ref={list}
        activateOnFocus
        aria-label={label}
        className={classNames("hvk-tabs", side && "hvk-tabs--side")}
      >
        {tabs.map(({ value: own, label: words, icon, ...rest }) => (
          <Base.Tab key={own} value={own} className="hvk-tab" {...rest}>
            {icon && <Icon name={icon} />}
            {words}
          </Base.Tab>
        ))}
      </Base.List>
      {children !== undefined && (
        <Base.Panel key={value} value={value} className="hvk-tab-panel">
          {children}
        </Base.Panel>
      )}
    </Base.Root>
  );
}

/**
 * An arrow key moves the focus from one tab to the next. Any other focus chooses nothing: a window that is looked at again
 * gives it back to the tab that had it last, and a press of the mouse is followed by its click.
 */
function isMoveBetweenTabs({ target, relatedTarget: from }: Event & { relatedTarget?: unknown }): boolean {
  if (!(target instanceof Element) || !(from instanceof Element)) return false;
  const list = target.closest("[role=tablist]");
  return list !== null && list.contains(from) && target.matches(":focus-visible");
}
