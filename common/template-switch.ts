/** What moving a world to another game-system template would change, and how it ended. */
import type { NamedType, TemplateSummary } from "./schemas.ts";

/** For a type that the person edited: their version stays, or the template's takes its place. */
export type TemplateSwitchChoice = "keep" | "theirs";

/** A type that the switch replaces, with the labels of the fields that come and go. */
export interface ChangedType extends NamedType {
  fieldsAdded: string[];
  fieldsRemoved: string[];
}

export interface EditedType extends ChangedType {
  /** One sentence on what the person changed. */
  yourChanges: string;
}

export interface TemplateSwitchPreview {
  status: "ready";
  /** All null, with the problem, when the world's record names a template that does not load. */
  from:
    | { id: string; name: string; version: number }
    | { id: null; name: null; version: null; problem: string };
  to: TemplateSummary;
  added: NamedType[];
  changed: ChangedType[];
  edited: EditedType[];
  /** Types of the old template that go to the Bin. */
  removed: NamedType[];
  /** Types of the old template that stay, with how many entries they have. */
  keptOld: (NamedType & { entries: number })[];
  /** Entries with values in fields that the template's version does not list. The values stay where they are. */
  stranded: (NamedType & { fields: string[]; entries: number; onlyIfTheirs: boolean })[];
  /** Entries with values in fields that the template's version defines otherwise. */
  reinterpreted: (NamedType & {
    fields: { label: string; was: string; now: string }[];
    entries: number;
    onlyIfTheirs: boolean;
  })[];
  enums: { added: string[]; replaced: string[]; keptYours: string[] };
  /** World-relative paths. */
  unreadable: string[];
  attribution: "none" | "keep" | "write";
  backup: "git" | "no-history";
  /** Stands for all that the preview was made from. */
  token: string;
}

export interface TemplateSwitchRefusal {
  status: "refused";
  reason:
    | "lineage-active"
    | "unknown-template"
    | "invalid-template"
    | "same-template"
    | "unreadable-world"
    | "stale"
    | "choices-missing"
    | "backup-failed"
    | "write-failed";
  detail: string;
}

export type TemplateSwitchPlan = TemplateSwitchPreview | TemplateSwitchRefusal;

export type TemplateSwitchOutcome =
  | TemplateSwitchRefusal
  /** The types landed, and the world's record of its template did not. Switching again finishes it. */
  | { status: "incomplete"; backupCommit: string | null; detail: string }
  | {
      status: "switched";
      template: string;
      template_version: number;
      backupCommit: string | null;
      schemasWritten: string[];
      schemasRemoved: string[];
      enumsWritten: string[];
      paths: string[];
      notice?: string;
    };

/** The types on which the person must decide before a switch. */
export function typesToDecide(preview: TemplateSwitchPreview): NamedType[] {
  const reinterpreted = preview.reinterpreted.filter((type) => !type.onlyIfTheirs);
  return [...preview.edited, ...reinterpreted].map(({ id, name }) => ({ id, name }));
}
