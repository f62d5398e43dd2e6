/** The picture maker belongs to Tavro AI, a floor above. An entry's page hands it to the pickers on it. */
import { createContext, type ReactNode, useContext } from "react";

export interface PictureMakerProps {
  entryId: string;
  /** The picture is a file of the world now, at this path. */
  onKept: (path: string) => void;
  onDismiss: () => void;
}

const PictureMakerContext = createContext<((props: PictureMakerProps) => ReactNode) | null>(null);
export const PictureMakerProvider = PictureMakerContext.Provider;
export const useDrawPictureMaker = () => useContext(PictureMakerContext);
