/** The picture maker belongs to Tavro AI, a floor above. An entry's page hands it to the pickers on it. */
import { createContext, type ReactNode, useContext } from "react";

import type { LoadedEntry } from "../../store/loaded-entry.ts";

export interface PictureMakerProps {
  entryId: string;
  /** The entry as it is saved, where a portrait is wanted. */
  owner: LoadedEntry | undefined;
  /** The picture is a file of the world now, at this path. `isListed`: also among the entry's own. */
  onKept: (path: string, isListed?: boolean) => void;
  onDismiss: () => void;
}

const PictureMakerContext = createContext<((props: PictureMakerProps) => ReactNode) | null>(null);
export const PictureMakerProvider = PictureMakerContext.Provider;
export const useDrawPictureMaker = () => useContext(PictureMakerContext);
