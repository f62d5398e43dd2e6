/** The place of voice and capture on a product's screen. The frame hands the section in: it stands above the products. */
import { type ComponentType, createContext, createElement, Suspense, useContext } from "react";

import { Page } from "../widgets/page.tsx";

export type VoiceSectionProps = { product: "campaign"; campaignUid: string } | { product: "vodeziz-eviz" };

const VoiceSectionContext = createContext<ComponentType<VoiceSectionProps>>(() => null);
export const VoiceSectionProvider = VoiceSectionContext.Provider;

export function VoicePage(props: VoiceSectionProps) {
  const section = useContext(VoiceSectionContext);
  return (
    <Page>
      <Suspense>{createElement(section, props)}</Suspense>
    </Page>
  );
}
