import { useEffect, useId, useRef, type ComponentPropsWithRef, type ReactNode } from "react";
import { BrandMark } from "./brand-mark.tsx";
import { classNames } from "./class-names.ts";
import { Icon, type IconName } from "./icon.tsx";

export interface SidebarFrameProps {
  /** The world's button, see `WorldButton`. */
  head?: ReactNode;
  /** Links that stay at the bottom: settings, Bin, help. */
  foot?: ReactNode;
  /** On narrow windows: whether the drawer is out. */
  open?: boolean | undefined;
  children: ReactNode;
  "data-testid"?: string | undefined;
}

export function SidebarFrame({ head, foot, open, children, "data-testid": testId }: SidebarFrameProps) {
  return (
    <aside className="hvk-sidebar" data-open={open || undefined} data-testid={testId}>
      {head}
      <nav className="hvk-sidebar__body" aria-label="Main">
        {children}
      </nav>
      {foot && <div className="hvk-sidebar__foot">{foot}</div>}
    </aside>
  );
}

/** The open world at the top of the sidebar. Give it to `Menu` as its trigger. */
export function WorldButton({ name, ...rest }: { name: string } & ComponentPropsWithRef<"button">) {
  return (
    <button type="button" {...rest} className="hvk-world">
      <BrandMark />
      <span className="hvk-clip">{name}</span>
      <Icon name="chevrons-up-down" />
    </button>
  );
}

export interface NavLinkProps extends ComponentPropsWithRef<"a"> {
  href: string;
  icon?: IconName | undefined;
  /** A number, or a `NavCount` that finds its own. */
  count?: ReactNode;
  /** This is the screen that is shown. */
  current?: boolean | undefined;
}

export function NavLink({ icon, count, current, className, children, ...rest }: NavLinkProps) {
  const link = useRef<HTMLAnchorElement>(null);
  // An open section can be longer than the window: where you are must not lie below its edge.
  useEffect(() => {
    if (current && link.current?.closest(".hvk-sidebar")) link.current.scrollIntoView?.({ block: "nearest" });
  }, [current]);
  return (
    <a
      ref={link}
      {...rest}
      className={classNames("hvk-nav", className)}
      aria-current={current ? "page" : undefined}
    >
      {icon && <Icon name={icon} />}
      <span className="hvk-clip">{children}</span>
      {typeof count === "number" ? <NavCount count={count} /> : count}
    </a>
  );
}

/** Nothing for none. */
export function NavCount({ count }: { count: number }) {
  return count > 0 && <span className="hvk-count">{count.toLocaleString("en-GB")}</span>;
}

/** A small heading over some rows of a section. */
export function NavCluster({ children }: { children: ReactNode }) {
  return <div className="hvk-nav-cluster">{children}</div>;
}

export interface NavSectionProps {
  title: string;
  count?: ReactNode;
  open: boolean;
  onToggle: (open: boolean) => void;
  children: ReactNode;
  "data-testid"?: string | undefined;
}

export function NavSection({
  title,
  count,
  open,
  onToggle,
  children,
  "data-testid": testId,
}: NavSectionProps) {
  const id = useId();
  return (
    <section className="hvk-nav-section" data-testid={testId}>
      <button type="button" aria-expanded={open} aria-controls={id} onClick={() => onToggle(!open)}>
        <Icon name="chevron-right" className="hvk-chevron" />
        <span className="hvk-eyebrow">{title}</span>
        {typeof count === "number" ? <NavCount count={count} /> : count}
      </button>
      <div id={id} hidden={!open}>
        {children}
      </div>
    </section>
  );
}
