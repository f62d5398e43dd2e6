import { useEffect } from "react";

import { bridgeIfPresent } from "../bridge/devadidov.ts";
import { entryAddress } from "../store/entry-address.ts";

/**
 * Sends links within the window through the router. Left to the browser, a link would move on before anybody could be
 * asked about unsaved changes.
 */
export function useInAppLinks(navigate: (route: string) => unknown): void {
  useEffect(() => {
    const follow = (event: MouseEvent) => {
      if (event.defaultPrevented || event.button !== 0 || !(event.target instanceof Element)) return;
      const address = event.target.closest("a[href]")?.getAttribute("href");
      if (!address?.startsWith("#/")) return;
      event.preventDefault();
      navigate(address.slice(1));
    };
    document.addEventListener("click", follow);
    return () => document.removeEventListener("click", follow);
  }, [navigate]);
}

/** Opens the entries that links outside the application name. One that started it has waited for this. */
export function useEntryLinksFromOutside(navigate: (route: string) => unknown): void {
  useEffect(() => {
    const core = bridgeIfPresent();
    const stop = core?.onOpenEntryLink((id) => navigate(entryAddress(id)));
    core
      ?.openEntryLinkReady()
      .catch((error: unknown) => console.warn("[devadidov] links to entries are not heard:", error));
    return stop;
  }, [navigate]);
}
