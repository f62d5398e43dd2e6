import type { ReactNode } from "react";
import { classNames } from "./class-names.ts";

export interface RouteHeroProps {
  title: string;
  eyebrow?: string | undefined;
  /** Drawn whenever it is given, even empty: the line then keeps its height. */
  subtitle?: string | undefined;
  /** Stand at the right of the title, the main button last. */
  actions?: ReactNode;
  size?: "standard" | "large" | undefined;
  eyebrowColor?: string | undefined;
  titleColor?: string | undefined;
  subtitleColor?: string | undefined;
  titleShadow?: string | undefined;
  className?: string | undefined;
  "data-testid"?: string | undefined;
}

/** The head of every screen that is neither a canvas nor an entry. */
export function RouteHero(props: RouteHeroProps) {
  const { title, eyebrow, subtitle, size = "standard", "data-testid": testId = "route-hero" } = props;
  return (
    <header
      className={classNames(
        "hvk-route-hero",
        Boolean(props.actions) && "hvk-route-hero--actions",
        props.className,
      )}
      data-testid={testId}
      data-route-hero-size={size}
    >
      {eyebrow && (
        <p className="hvk-eyebrow" data-testid={`${testId}-eyebrow`} style={{ color: props.eyebrowColor }}>
          {eyebrow}
        </p>
      )}
      <h1
        className={classNames("hvk-title", size === "large" && "hvk-title--large")}
        data-testid={`${testId}-title`}
        style={{ color: props.titleColor, textShadow: props.titleShadow }}
      >
        {title}
      </h1>
      {subtitle !== undefined && (
        <p className="hvk-subtitle" data-testid={`${testId}-subtitle`} style={{ color: props.subtitleColor }}>
          {subtitle}
        </p>
      )}
      {props.actions && (
        <div className="hvk-actions" data-testid={`${testId}-actions`}>
          {props.actions}
        </div>
      )}
    </header>
  );
}
