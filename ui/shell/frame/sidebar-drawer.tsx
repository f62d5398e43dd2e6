import { useEffect } from "react";
import { useLocation } from "react-router";

import { useUiStore } from "../../services/frame-state.ts";

/** Only where the sidebar has no place of its own is there a button that opens it. */
const hasOwnPlace = () => !document.querySelector<HTMLElement>(".shell-drawer-button")?.offsetParent;

/** Keeps a sidebar without a place of its own over the page while it is open, and closes it when it is done with. */
export function SidebarDrawer() {
  const isOpen = useUiStore((state) => state.sidebarDrawerOpen);
  const close = useUiStore((state) => state.closeSidebarDrawer);
  const { pathname, search } = useLocation();
  useEffect(close, [close, pathname, search]);

  useEffect(() => {
    if (!isOpen) return;
    if (hasOwnPlace()) return close();
    const closeWhenWide = () => hasOwnPlace() && close();
    addEventListener("resize", closeWhenWide);

    const { style } = document.body;
    const overflow = style.overflow;
    style.overflow = "hidden";
    // The keyboard stays in the drawer too.
    const page = document.getElementById("main");
    page?.toggleAttribute("inert", true);
    const cameFrom = document.activeElement;
    document.querySelector<HTMLElement>(".hvk-sidebar a, .hvk-sidebar button")?.focus();
    return () => {
      removeEventListener("resize", closeWhenWide);
      style.overflow = overflow;
      page?.toggleAttribute("inert", false);
      if (cameFrom instanceof HTMLElement) cameFrom.focus();
    };
  }, [isOpen, close]);

  // Escape does the same for the keyboard.
  return isOpen && <div className="shell-drawer-scrim" aria-hidden onClick={close} />;
}
