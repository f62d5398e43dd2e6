/*
 * Layers a plate, a fade, a grain and the title block in one container, with the actions drawn
 * last. One base test id runs through the layers, and the plate and the title can each be given
 * their own instead.
 */
import type { ReactNode } from "react";
import { BrandPlate } from "./brand-plate.tsx";
import { RouteHero } from "./route-hero.tsx";

export interface HeroZoneProps {
  plateKey: string;
  title: string;
  eyebrow?: string | undefined;
  subtitle?: string | undefined;
  /**
   * Null or undefined leaves out the wrapper as well, so no empty row stands in the banner.
   */
  actions?: ReactNode;
  "data-testid"?: string | undefined;
  /**
   * Wins over the derived id: without it, the default base `hero-zone` gives `hero-zone-plate`.
   */
  plateTestId?: string | undefined;
  titleTestId?: string | undefined;
}

/** The banner of the library and its sister screens: a plate with the title on its calm left half. */
export function HeroZone(props: HeroZoneProps) {
  const { plateKey, title, eyebrow, subtitle, actions, "data-testid": testId = "hero-zone" } = props;
  return (
    <div className="hvk-hero" data-testid={testId}>
      <BrandPlate
        plateKey={plateKey}
        height="100%"
        className="hvk-hero__plate"
        data-testid={props.plateTestId ?? `${testId}-plate`}
      />
      <div className="hvk-hero__fade" data-testid={`${testId}-fade`} />
      <div className="hvk-hero__grain" data-testid={`${testId}-grain`} />
      <RouteHero
        size="large"
        title={title}
        eyebrow={eyebrow}
        subtitle={subtitle}
        data-testid={props.titleTestId ?? `${testId}-route-hero`}
      />
      {actions && (
        <div className="hvk-actions" data-testid={`${testId}-actions`}>
          {actions}
        </div>
      )}
    </div>
  );
}
