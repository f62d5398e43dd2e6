import { useState } from "react";

import { assetAddressOf } from "../../common/asset-url.ts";
import { Icon } from "../widgets/icon.tsx";

/** Fills its frame. A drawing stands there when there is no cover, or when it does not load. */
export function Cover({ art }: { art: string }) {
  const [broken, setBroken] = useState<string | null>(null);
  if (art === "" || broken === art) {
    return (
      <span className="packs-cover" aria-hidden>
        <Icon name="package" size={22} />
      </span>
    );
  }
  return (
    <img
      className="packs-cover"
      src={assetAddressOf(art)}
      alt=""
      loading="lazy"
      draggable={false}
      onError={() => setBroken(art)}
    />
  );
}
