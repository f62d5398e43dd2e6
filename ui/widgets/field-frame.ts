import { createContext, useContext, type ReactNode } from "react";

/** What a form gives the fields inside it, so that a field can offer more than its control. */
export interface FieldFrame {
  /** Whether a field is hidden from readers; undefined for one that always shows. The switch is the next one. */
  isFieldHidden?: ((fieldKey: string) => boolean | undefined) | undefined;
  toggleFieldHidden?: ((fieldKey: string) => void) | undefined;
}

const FieldFrameContext = createContext<FieldFrame>({});
export const FieldFrameProvider = FieldFrameContext.Provider;
export const useFieldFrame = () => useContext(FieldFrameContext);

/** Draws the button that writes spoken words into a text. The application hands it in: it needs a microphone. */
export type DrawDictation = (field: {
  value: string;
  onChange: (text: string) => void;
  label: string;
  /** Of a plain input or text area. The words then go to its caret. */
  controlId?: string | undefined;
  /** How the field shows the microphone while it listens. Samples run from 0 to 1, at rest 0.5. */
  drawListening?: (input: { samples: readonly number[]; level: number }) => ReactNode;
}) => ReactNode;

const DictationContext = createContext<DrawDictation | null>(null);
export const DictationProvider = DictationContext.Provider;
export const useDictation = () => useContext(DictationContext);
