import { createContext, useContext, type ReactNode } from "react";

/** What a form gives the fields inside it, so that a field can offer more than its control. */
export interface FieldFrame {
  /** Whether the field is hidden from readers, and the switch for it; for fields that have a key. */
  isFieldHidden?: ((fieldKey: string) => boolean) | undefined;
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
}) => ReactNode;

const DictationContext = createContext<DrawDictation | null>(null);
export const DictationProvider = DictationContext.Provider;
export const useDictation = () => useContext(DictationContext);
