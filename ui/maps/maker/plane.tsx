/**
 * A plane is painted once and then only slid about, so panning paints nothing and a change in one plane leaves the
 * others alone. While the wheel turns it is stretched; when the zoom has settled it is painted sharp again.
 */
import {
  createContext,
  useContext,
  useLayoutEffect,
  useRef,
  type CSSProperties,
  type ReactNode,
} from "react";

import { useMapEditor } from "./session-context.ts";

export const SettledZoom = createContext(1);

/** Its children are laid out at `zoom` screen pixels a sheet pixel. */
export function ScreenPlane({
  zoom,
  opacity,
  children,
}: {
  zoom: number;
  opacity?: number | undefined;
  children: ReactNode;
}) {
  const { store } = useMapEditor();
  const plane = useRef<HTMLDivElement>(null);
  useLayoutEffect(() => {
    function follow(): void {
      const { x, y, zoom: now } = store.getState().viewport;
      plane.current?.style.setProperty(
        "transform",
        `translate(${Math.round(x)}px, ${Math.round(y)}px) scale(${now / zoom})`,
      );
    }
    follow();
    return store.subscribe(({ viewport }, before) => viewport !== before.viewport && follow());
  }, [store, zoom]);
  return (
    <div ref={plane} className="map-plane" style={{ opacity }}>
      {children}
    </div>
  );
}

/** Its children are laid out in sheet pixels. */
export function SheetPlane({ opacity, children }: { opacity?: number; children: ReactNode }) {
  const zoom = useContext(SettledZoom);
  return (
    <ScreenPlane zoom={zoom} opacity={opacity}>
      <div className="hvk-map__sheet" style={{ scale: zoom, "--zoom": zoom } as CSSProperties}>
        {children}
      </div>
    </ScreenPlane>
  );
}
