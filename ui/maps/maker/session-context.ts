/*
 * Hands the session of the map maker down the component tree. The hooks build on each other, from
 * session to editor to store, so each of them throws outside a provider.
 */
import { createContext, useContext } from "react";
import { useStore } from "zustand";

import type { MapEditor, MapMakerState } from "./map-editor.ts";
import type { MapSession } from "./map-session.ts";

export const SessionContext = createContext<MapSession | null>(null);

export function useMapSession(): MapSession {
  const session = useContext(SessionContext);
  if (!session) throw new Error("This part of the map maker stands outside of it.");
  return session;
}

export const useMapEditor = (): MapEditor => useMapSession().editor;

/**
 * Renders again only when the selected part is no longer the same by `Object.is`; a selector that
 * builds an object needs `useShallow`.
 */
export function useMapMakerStore<Part>(select: (state: MapMakerState) => Part): Part {
  return useStore(useMapEditor().store, select);
}
