/** A manuscript on its way to a file. The page builds it; the core asks where it goes, prints it and writes it. */

export const MANUSCRIPT_FORMATS = {
  docx: { label: "Word document", extension: "docx" },
  pdf: { label: "PDF", extension: "pdf" },
  md: { label: "Plain text", extension: "md" },
  fdx: { label: "Final Draft", extension: "fdx" },
  fountain: { label: "Fountain", extension: "fountain" },
} as const;
export type ManuscriptFormat = keyof typeof MANUSCRIPT_FORMATS;

/** These travel as text, the others as bytes. */
export const TEXT_FORMATS: readonly ManuscriptFormat[] = ["md", "fdx", "fountain"];

/** Where the core puts the script font into a page that is to be printed. */
export const SCRIPT_FONT_PLACEHOLDER = "/*TAVRO-SCRIPT-FONTS*/";

export interface ManuscriptSaveRequest {
  /** Only proposed: the core makes it safe and puts the extension on. */
  filename: string;
  format: ManuscriptFormat;
  data: string | Uint8Array;
}

export interface ManuscriptPrintRequest {
  filename: string;
  html: string;
  scriptFonts?: boolean;
}

export type ManuscriptSaveOutcome =
  | { ok: true; path: string; bytes: number }
  | { ok: false; reason: "cancelled" }
  | {
      ok: false;
      reason: "bad-request" | "destination-refused" | "write-failed" | "print-failed";
      message: string;
    };

export type FountainOpenAnswer =
  | { ok: true; name: string; text: string }
  | { ok: false; reason: "cancelled" | "too-large" | "not-text" }
  | { ok: false; reason: "read-failed"; message: string };
