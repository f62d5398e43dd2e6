/** A payload in words. It is handed nothing else, so it cannot show what its audience would not receive. */
import type {
  PublicationPayload,
  SharedCharacter,
  SharedEntry,
} from "../../../common/campaign/shared-payload.ts";
import { counted } from "../../../common/display-words.ts";
import { Facts } from "../../widgets/facts.tsx";
import { humanizeLabel } from "../../widgets/labels.ts";
import { fieldValueText } from "../companion/pages/lore.ts";
import { SharedProse } from "../companion/pages/shared-prose.tsx";

/**
 * Both an undefined entry and an entry with no `name` field end at the same phrase. PayloadView
 * relies on the first case: a relation may point at an entry that the payload does not hold.
 */
const nameOf = (entry: SharedEntry | undefined) =>
  fieldValueText(entry?.fields["name"] ?? "An entry without a name");

/**
 * The defaults turn each absent list into an empty one, so a sheet that lacks a section needs no
 * check of its own. `classes` has no default and must be present.
 */
function sheetFacts({
  classes,
  stats = [],
  heldValues = [],
  heldEntries = [],
  progression = [],
  choices = [],
  requests = [],
  raised,
}: SharedCharacter) {
  // Rows keep the order written here. A class "Wizard" at level 3 reads "Wizard 3"; without a
  // level, the trim leaves plain "Wizard". In a choice, `candidates` wins over `values` whenever
  // it is present, even when it is an empty list.
  const facts: [string, string][] = [
    ["Classes", classes.map(({ className, level = "" }) => `${className} ${level}`.trim()).join(" / ")],
    ["Raised to", raised ? `${raised.className} ${raised.level}` : ""],
    ...stats.map(({ label, value }): [string, string] => [label, value]),
    ...heldValues.map(({ label, values }): [string, string] => [label, values.join(", ")]),
    ["Has", heldEntries.map(({ name }) => name).join(", ")],
    ...progression.flatMap(({ className, levels }) =>
      levels.map(({ level, features }): [string, string] => [
        `${className} ${level}`,
        features.map(({ label, detail }) => (detail ? `${label}: ${detail}` : label)).join("; "),
      ]),
    ),
    ...choices.map(({ label, candidates, values = [] }): [string, string] => [
      label,
      (candidates?.map(({ name }) => name) ?? values).join(", "),
    ]),
    ["Asked for", requests.map(({ name = "an entry", status }) => `${name} (${status})`).join(", ")],
  ];
  // Joining an empty list gives "", so this one test drops "Classes", "Has" and "Asked for" when
  // there is nothing to list, and "Raised to" when there was no raise.
  return facts.filter(([, value]) => value !== "");
}

function Box({
  title,
  facts = [],
  text,
  prose,
}: {
  title: string;
  facts?: readonly (readonly [string, string])[];
  text?: string | undefined;
  /** Text that the players read with its headings and emphasis. */
  prose?: string | undefined;
}) {
  // The length is compared with 0 because React would draw a bare 0 as text. An empty `text` or
  // `prose` draws nothing.
  return (
    <article className="campaign-box" aria-label={title}>
      <h3 className="hvk-heading">{title}</h3>
      {facts.length > 0 && <Facts facts={facts} />}
      {text && <p className="campaign-told">{text}</p>}
      {prose && <SharedProse markdown={prose} />}
    </article>
  );
}

export function PayloadView({ payload }: { payload: PublicationPayload }) {
  const { entries, recaps = [], ledger, material, character, progress, encounter } = payload;
  // A relative is named only from entries in this same payload, matched on `projectionUid`.
  const relatives = ({ kin = [] }: SharedEntry) =>
    kin.map(
      ({ relation, to }) =>
        [humanizeLabel(relation), nameOf(entries.find(({ projectionUid }) => projectionUid === to))] as const,
    );
  // The name is skipped because it is already the title of the box. The pair sits in a second
  // array because flatMap opens one level and would otherwise split label from value.
  const details = ({ fields }: SharedEntry) =>
    Object.entries(fields).flatMap(([key, value]) =>
      key === "name" ? [] : [[humanizeLabel(key), fieldValueText(value)] as const],
    );
  return (
    <>
      {entries.map((entry) => (
        <Box
          key={entry.projectionUid}
          title={nameOf(entry)}
          facts={[...details(entry), ...relatives(entry)]}
          prose={entry.body}
        />
      ))}
      {character && <Box title={`Their sheet: ${character.name}`} facts={sheetFacts(character)} />}
      {progress && (
        <Box
          title="Progress"
          text={`${progress.xp.toLocaleString("en-GB")} XP · ${counted(progress.milestones, "milestone")}`}
        />
      )}
      {encounter && (
        <Box
          title={`The fight, round ${encounter.round}`}
          text={encounter.order.map(({ shownName }) => shownName).join(", ")}
        />
      )}
      {recaps.map(({ session, text }, index) => (
        <Box key={index} title={`Recap of session ${session}`} prose={text} />
      ))}
      {ledger && <Box title="The party’s ledger" facts={ledger.map(({ by, text }) => [by, text])} />}
      {material && <Box title="What they sent you" text={material.map(({ text }) => text).join("\n")} />}
    </>
  );
}
