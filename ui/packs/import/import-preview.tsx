/*
 * Shows what a pack file would do to this world and lets the person decide before it is imported.
 * The preview's conflicts are sorted into groups by classification; those in the way call for one
 * shared action, and a support plan, if there is one, for answers of its own. Both choices are
 * local state until the import button hands them to the store's commit. "Not now" calls the
 * store's putAway instead.
 */
import { useState } from "react";

import { counted } from "../../../common/display-words.ts";
import type {
  PackImportAction,
  PackImportClassification,
  PackImportConflict,
  PackImportPreview,
} from "../../../common/packs/import.ts";
import { LONGEST_NAME } from "../../../common/markdown-text.ts";
import { hasText, isMapping } from "../../../common/unknown-values.ts";
import { Button } from "../../widgets/button.tsx";
import { humanizeLabel, packDisplayName } from "../../widgets/labels.ts";
import { Page } from "../../widgets/page.tsx";
import { RadioList } from "../../widgets/radio-list.tsx";
import { RouteHero } from "../../widgets/route-hero.tsx";
import { CollapsibleSection } from "../../widgets/section.tsx";
import { SeverityNotice } from "../../widgets/severity-notice.tsx";
import { countedEntries } from "../pack-words.ts";
import { GameSystemWarning } from "../pack/game-system-notes.tsx";
import { NamesakeNotice } from "../pack/namesake-notice.tsx";
import { useTypeNames } from "../pack/pack-contents.tsx";
import { KEEP_EVERYTHING, supportChoicesOf } from "../review/support-answers.ts";
import { SupportChoices } from "../review/support-choices.tsx";
import { useHiddenNames } from "../use-hidden-names.ts";
import { usePackImportStore } from "./import-store.ts";

/** A longer list begins folded. */
const FEW_ENTRIES = 12;

/**
 * The sections appear in this order, and an entry is drawn only if its classification is listed.
 * isInTheWay marks the groups that the chosen action is about; it also decides whether the choice
 * is offered at all.
 */
const GROUPS: readonly { of: PackImportClassification; title: string; note?: string; isInTheWay?: true }[] = [
  {
    of: "cross-pack-collision",
    title: "File name already taken",
    note: "Your world has another entry under each of these file names.",
    isInTheWay: true,
  },
  {
    of: "same-pack-modified",
    title: "Changed",
    note: "These came from this pack before, and differ from the ones in this file.",
    isInTheWay: true,
  },
  { of: "clean-install", title: "New" },
  { of: "content-equal", title: "Already here", note: "They are the same, and stay as they are." },
];

/**
 * One action applies to every entry in the way; there is no choice entry by entry. "as const"
 * keeps the values as literals, so that the list's choice fits setAction.
 */
const ACTIONS = [
  {
    value: "rename-all",
    label: "Keep both",
    note: "The pack’s entries get other file names and land beside yours.",
  },
  { value: "skip-all", label: "Keep mine", note: "The pack’s entries of these names are left out." },
  {
    value: "overwrite-all",
    label: "Replace mine",
    note: "The pack’s entries take their place. The Bin keeps what yours say now.",
  },
] as const;

/**
 * Manifest fields arrive as unknown values. Anything without text becomes undefined here, so that
 * ?? can fall through to the next source.
 */
const text = (value: unknown) => (hasText(value) ? value : undefined);

export function ImportPreview({ preview, isBusy }: { preview: PackImportPreview; isBusy: boolean }) {
  const { manifest, validation, support, replaced_image_count: replacedPictures } = preview;
  // The hook is called once and returns the function that maps each conflict; it is not called per
  // row. The groups and the namesake notice both use the mapped rows.
  const conflicts = preview.conflicts.map(useHiddenNames());
  // Only the actions are taken from the store, so no subscription is needed. What changes arrives
  // as props from the import screen.
  const { commit, putAway } = usePackImportStore.getState();
  // Starts on "Keep both", so replacing the world's entries always takes a deliberate choice.
  const [action, setAction] = useState<PackImportAction>("rename-all");
  const [answers, setAnswers] = useState(KEEP_EVERYTHING);
  const typeName = useTypeNames(support);
  // Groups without rows are dropped, so no empty section is drawn.
  const groups = GROUPS.map((group) => ({
    ...group,
    rows: conflicts.filter(({ classification }) => classification === group.of),
  })).filter(({ rows }) => rows.length > 0);
  // With 3 names taken, 2 changed and 10 new entries this is 5. The heading and the replacing
  // button both show this count.
  const inTheWay = groups.flatMap(({ isInTheWay, rows }) => (isInTheWay ? rows : [])).length;
  // Gives the button its danger look and names the number to be replaced. With nothing in the way
  // it stays an ordinary import.
  const replaces = inTheWay > 0 && action === "overwrite-all";

  // Errors in the validation disable the import, whereas warnings are only shown. Without a
  // support plan, commit receives undefined instead of choices. During an import "Not now" is
  // disabled, and the sections with choices are inert, so the answers cannot drift from what was
  // sent.
  const foot = (
    <>
      <Button look="quiet" disabled={isBusy} onClick={putAway}>
        Not now
      </Button>
      <Button
        look={replaces ? "danger-primary" : "primary"}
        disabled={validation.errors.length > 0}
        busy={isBusy}
        busyLabel="Importing…"
        onClick={() => void commit(action, support ? supportChoicesOf(support, answers) : undefined)}
        data-testid="pack-import-commit"
      >
        {replaces ? `Import and replace ${countedEntries(inTheWay)}` : "Import into this world"}
      </Button>
    </>
  );
  // The title falls back from pack_title, cut to LONGEST_NAME because the file may hold a text of
  // any length, to a name made from pack_id. A section starts open with up to 12 rows and folded
  // from 13 on; entries that are already here start folded however few they are.
  return (
    <Page narrow foot={foot} className="packs-stack" data-testid="pack-import-preview">
      <div>
        <RouteHero
          eyebrow="Import a pack file"
          title={
            text(manifest["pack_title"])?.slice(0, LONGEST_NAME) ??
            packDisplayName(text(manifest["pack_id"]) ?? "")
          }
          subtitle={text(manifest["pack_description"])}
        />
        <p className="hvk-note packs-byline">{bylineOf(preview)}</p>
      </div>
      {validation.errors.length > 0 && (
        <SeverityNotice severity="danger" data-testid="pack-import-errors">
          <strong>This pack cannot be imported. Its author has to mend it first.</strong>
          {validation.errors.map(({ message }, place) => (
            <p key={place}>{message}</p>
          ))}
        </SeverityNotice>
      )}
      {validation.warnings.map(({ message }, place) => (
        <SeverityNotice key={place} severity="warn">
          {message}
        </SeverityNotice>
      ))}
      <GameSystemWarning check={preview.game_system} />
      <NamesakeNotice conflicts={conflicts} />
      {replacedPictures > 0 && (
        <SeverityNotice severity="warn" data-testid="pack-import-replaced-pictures">
          {`This file replaces ${counted(replacedPictures, "picture")} that came from this pack before, also in entries that you keep. To keep what you have, press “Not now”.`}
        </SeverityNotice>
      )}
      {inTheWay > 0 && (
        <section className="packs-stack packs-stack--close" inert={isBusy}>
          <h2 className="hvk-heading">{`${countedEntries(inTheWay)} in the way`}</h2>
          <RadioList label="What becomes of them" value={action} onChange={setAction} options={ACTIONS} />
        </section>
      )}
      <div>
        {groups.map(({ of, title, note, rows }) => (
          <CollapsibleSection
            key={of}
            title={title}
            description={note}
            defaultOpen={of !== "content-equal" && rows.length <= FEW_ENTRIES}
            aside={<span className="hvk-count">{rows.length.toLocaleString("en-GB")}</span>}
            data-testid={`pack-import-${of}`}
          >
            <ul className="packs-entries">
              {rows.map((row) => (
                <EntryLine
                  key={`${row.entry_type}/${row.entry_id}`}
                  row={row}
                  typeName={typeName(row.entry_type)}
                />
              ))}
            </ul>
          </CollapsibleSection>
        ))}
      </div>
      {support && (
        <div className="packs-stack" inert={isBusy}>
          <SupportChoices plan={support} answers={answers} onChange={setAnswers} />
        </div>
      )}
    </Page>
  );
}

function bylineOf({ manifest, conflicts, image_count }: PackImportPreview): string {
  const { pack_author: author, pack_version: version, pack_license: licence } = manifest;
  // The author has to be a mapping before its name can be read. The conflicts include new and
  // unchanged entries as well, so their number is that of all entries previewed, not just of those
  // in the way.
  const parts = [
    isMapping(author) && text(author["name"]),
    hasText(version) && `v${version}`,
    text(licence),
    countedEntries(conflicts.length),
    image_count > 0 && counted(image_count, "picture"),
  ];
  // Missing parts are false or undefined and fall out here, so no separator is left dangling. A
  // file with only version "1.2" and its entries reads "v1.2 · " and then the entry count.
  return parts.filter(Boolean).join(" · ");
}

function EntryLine({ row, typeName }: { row: PackImportConflict; typeName: string }) {
  // Another pack is named only where the file name is taken. If the entry there has no pack id,
  // the line shows just the type, as it does for the other groups.
  const owner = row.classification === "cross-pack-collision" ? row.existing_pack_id : undefined;
  return (
    <li data-entry-type={row.entry_type}>
      <span className="hvk-dot" />
      {row.name ?? humanizeLabel(row.entry_id)}
      <span className="hvk-note">{owner ? `${typeName}, taken by ${packDisplayName(owner)}` : typeName}</span>
    </li>
  );
}
