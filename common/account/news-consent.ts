/** The service stores the version with each choice, so other words need another version. */
export const MARKETING_CONSENT_VERSION = "halvek-news-2026-10-11";

export const MARKETING_CONSENT_WORDING = {
  label: "Email me news about Tavro",
  description:
    "New features and content, now and then. You can turn this off at any time on your account page.",
} as const;

export interface MarketingConsentState {
  readonly optedIn: boolean;
  readonly version: string | null;
  readonly consentedAt: string | null;
  readonly withdrawnAt: string | null;
}
