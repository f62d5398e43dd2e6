/** What the answers of a session would change in the world. Nothing here changes it. */
import { dequal } from "dequal";

import { slugify } from "../../../common/new-ids.ts";
import { findEntryById, freeEntryId } from "../../store/entry-index.ts";
import { isEmptyValue } from "../../store/rules/stored-values.ts";
import { wikiLink } from "../../store/rules/wiki-links.ts";
import type { WorldBuilderQuestion } from "../../../common/world-builder/question.ts";
import { ownValue } from "../../../common/unknown-values.ts";
import type { Surroundings } from "../offers.ts";
import type {
  AnswerValue,
  EntryAddress,
  NamedEntry,
  WorldBuilderSession,
  WorldBuilderSubject,
} from "../session/session.ts";
import type { WorldBuilderSnapshot } from "../snapshot.ts";
import { answerSummary, answerToFieldValue } from "./answer-values.ts";
import { threadAnswerGroups } from "./session-answers.ts";

export interface EntryRef extends NamedEntry {
  /** This same review creates it. */
  isNew: boolean;
}

type Change =
  | { kind: "create-entry"; entry: EntryRef }
  | {
      kind: "set-field";
      entry: EntryRef;
      field: string;
      fieldName: string;
      value: unknown;
      replaces: boolean;
      previous: unknown;
    }
  | { kind: "add-note"; entry: EntryRef; text: string }
  | { kind: "link"; from: EntryRef; to: EntryRef; relationshipType: string };

/** The answer that a change comes from. Two subjects may have met the same question. */
export interface AnswerSource {
  thread: number;
  questionId: string;
}

export type ProposedChange = Change & { key: string; approved: boolean; source: AnswerSource | undefined };

export function proposeChanges(session: WorldBuilderSession, around: Surroundings): ProposedChange[] {
  const proposal = new Proposal(around.snapshot);
  for (const { position, subject, answered } of threadAnswerGroups(session, around)) {
    for (const { question, text, answer, stillApplies, isSaved } of answered) {
      if (stillApplies && !isSaved)
        proposal.addAnswer({ thread: position, questionId: question.id }, subject, question, text, answer);
    }
  }
  for (const { key, status, question, answer, entries } of session.ai.flatMap((run) => run.suggestions)) {
    if (status !== "open" || !answer || !entries[0]) continue;
    proposal.addNote({ thread: 0, questionId: key }, proposal.existing(entries[0]), question, answer);
  }
  return proposal.changes;
}

class Proposal {
  readonly changes: ProposedChange[] = [];
  /** By type and name, so that two answers which name one new entry create it once. */
  readonly #created = new Map<string, EntryRef>();
  readonly #snapshot: WorldBuilderSnapshot;

  constructor(snapshot: WorldBuilderSnapshot) {
    this.#snapshot = snapshot;
  }

  #add(source: AnswerSource | undefined, change: Change): void {
    // What the person wrote before is only replaced by their own tick.
    const approved = change.kind !== "set-field" || !change.replaces;
    this.changes.push({ ...change, key: `change-${this.changes.length}`, approved, source });
  }

  existing({ type, id, name }: EntryAddress & { name?: string }): EntryRef {
    return { type, id, name: this.#snapshot.nameOf(id, type) ?? name ?? id, isNew: false };
  }

  /** The entry of that name, which is created unless the world has it. */
  #named(source: AnswerSource | undefined, type: string, name: string): EntryRef {
    const { rows } = this.#snapshot;
    const slug = slugify(name);
    const there = rows.find((row) => row.type === type && (row.entry.id === slug || row.entry.name === name));
    if (there) return { type, id: there.entry.id, name, isNew: false };
    const key = `${type}/${slug || name}`;
    if (!this.#created.has(key)) {
      // A link names no type, so the file name must be free among all of them.
      const alsoTaken = [...this.#created.values()].map((other) => other.id);
      const id = freeEntryId(rows, slug || type, alsoTaken);
      const entry = { type, id, name, isNew: true };
      this.#created.set(key, entry);
      this.#add(source, { kind: "create-entry", entry });
    }
    return this.#created.get(key)!;
  }

  addNote(source: AnswerSource, entry: EntryRef, question: string, words: string): void {
    // The question may be a pack's or a model's: it stays one line of plain words.
    const text = `**${question.replace(/\s+/g, " ").replace(/[\\*_`<[\]]/g, "\\$&")}**\n\n${words}`;
    const isThere = findEntryById(this.#snapshot.rows, entry.id, entry.type)?.body.includes(text);
    if (!isThere) this.#add(source, { kind: "add-note", entry, text });
  }

  addAnswer(
    source: AnswerSource,
    subject: WorldBuilderSubject,
    question: WorldBuilderQuestion,
    asked: string,
    answer: AnswerValue,
  ): void {
    const { typeLabel, fieldsOf, find, relationshipType, edges } = this.#snapshot;
    const type = (question.answer.entry_types ?? ["character"]).find(typeLabel);
    const newNames = answer.newEntries ?? [];
    const named = [
      ...(answer.entries ?? []).map((entry) => this.existing(entry)),
      ...(type === undefined ? [] : newNames.map((name) => this.#named(source, type, name))),
    ].filter((entry, place, all) => all.findIndex(({ id }) => id === entry.id) === place);
    const noteOn = (entry: EntryRef, part: AnswerValue) =>
      this.addNote(
        source,
        entry,
        asked,
        answerSummary(part, ({ id }) => wikiLink(id)),
      );
    const whole = { ...answer, entries: named, newEntries: type === undefined ? newNames : [] };

    if (subject.kind === "world") {
      const [only, second] = named;
      // Words about one entry belong on that entry; all else is gathered by topic.
      if (only && !second && answer.text) return noteOn(only, { text: answer.text });
      return noteOn(this.#named(undefined, "document", `World notes: ${question.category}`), whole);
    }

    const entry = this.existing(subject);
    const field = fieldsOf(entry.type).find(({ id }) => id === question.effects.field);
    const value = field && answerToFieldValue(field, answer, named);
    if (field && value !== undefined) {
      const previous = ownValue(find(entry)?.fields ?? {}, field.id);
      if (!dequal(previous, value)) {
        this.#add(source, {
          kind: "set-field",
          entry,
          field: field.id,
          fieldName: field.name,
          value,
          replaces: !isEmptyValue(previous),
          previous,
        });
      }
    }
    const relationship = relationshipType(question.effects.relationship ?? "")?.id;
    for (const to of relationship ? named : []) {
      const isThere = edges.some(
        (edge) => edge.from_entry_id === entry.id && edge.to_entry_id === to.id && edge.type === relationship,
      );
      if (!isThere && to.id !== entry.id)
        this.#add(source, { kind: "link", from: entry, to, relationshipType: relationship! });
    }

    // No word of an answer is dropped: what found no field or relationship becomes a note.
    const { text, choices } = answer;
    if (value === undefined && !(relationship && named.length > 0)) noteOn(entry, whole);
    else if (text && (named.length > 0 || choices)) noteOn(entry, { text });
  }
}
