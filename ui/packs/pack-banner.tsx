import type { ReactNode } from "react";

import { Cover } from "./cover.tsx";

/** The words stand on a pack's cover, as a library's stand on its plate. */
export function PackBanner({ art, children }: { art: string; children: ReactNode }) {
  return (
    <div className="hvk-hero packs-banner">
      <Cover art={art} />
      <div className="hvk-hero__fade" />
      {children}
    </div>
  );
}
