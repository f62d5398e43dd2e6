/*
 * Tells the owner whether the pack can be published and what stands in the way. The trial export
 * is asked for once in ValidationTab; its answer is drawn by ChecksSection and also passed on when
 * the problems of single entries are asked for. The support for game systems is worked out here
 * instead, from the loaded entries, the schemas and the pack's profiles. The three parts fill in
 * on their own, so one can be on screen while another is still awaited.
 */
import { useCallback } from "react";
import { Link } from "react-router";

import { counted, inWords } from "../../../common/display-words.ts";
import { supportFor } from "../../../common/packs/game-systems.ts";
import type { PublishCheckResult, ReadyRelease } from "../../../common/studio/publishing.ts";
import { entryFactsKey, type PackSummary } from "../../../common/studio/registry.ts";
import { bridge } from "../../bridge/devadidov.ts";
import { SupportLines } from "../../packs/pack/game-system-notes.tsx";
import { useSchemasStore } from "../../store/schemas-store.ts";
import { useWorldStore } from "../../store/world-store.ts";
import { Button } from "../../widgets/button.tsx";
import { Chip } from "../../widgets/chip.tsx";
import { Facts } from "../../widgets/facts.tsx";
import { humanizeLabel } from "../../widgets/labels.ts";
import { SeverityNotice } from "../../widgets/severity-notice.tsx";
import { Spinner } from "../../widgets/spinner.tsx";
import { contentOf, memberKeyOf, membersIn, nameOfRow } from "../shared/studio-entries.ts";
import { PortionedTable, StudioSection } from "../shared/studio-parts.tsx";
import { type Answer, useAnswer, usePackAnswer } from "../shared/use-answer.ts";
import { usePackProfiles } from "../shared/use-pack-profiles.ts";
import { ReadProblem } from "../shared/use-work.tsx";
import { packPreviewRoute, studioEntryRoute } from "../studio-routes.ts";

/**
 * The callback keeps its identity while the pack stays the same; without useCallback, useAnswer
 * would be handed a new function on each render. A change of packId makes a new one, and so a new
 * question.
 */
export const usePublishChecks = (packId: string): Answer<PublishCheckResult> =>
  useAnswer(useCallback(() => bridge().packPublishChecks(packId), [packId]));

/**
 * Makes the line of contents for a release that is ready. The pick lists are passed in because
 * their number comes from the manifest, not from the release.
 */
function contentsInWords(release: ReadyRelease, pickLists: number): string {
  // Assets are left out by type, as pictures have a count of their own below.
  const entries = release.byType.filter(({ type }) => type !== "asset");
  // Types are listed with whatever count they have, while the other three are left out at zero. A
  // type labelled Spells with a count of 12 gives "12 spells"; with no pick lists and 2 pictures,
  // the pictures follow directly.
  return inWords([
    ...entries.map(({ count, label }) => `${count} ${label.toLowerCase()}`),
    ...(pickLists > 0 ? [counted(pickLists, "pick list")] : []),
    ...(release.imageCount > 0 ? [counted(release.imageCount, "picture")] : []),
    ...(release.relationshipCount > 0 ? [counted(release.relationshipCount, "relationship")] : []),
  ]);
}

/**
 * Draws the answer it is given and asks for nothing until the button reloads it, so the caller can
 * use the same answer elsewhere. Blockers are cut at 50: with 63, the first 50 are shown and the
 * note says 13 more. They are keyed by place, so two with the same text do not collide.
 */
export function ChecksSection({ pack, checks }: { pack: PackSummary; checks: Answer<PublishCheckResult> }) {
  // Empty until an answer is in. The spinner needs both this and the problem to be absent, so a
  // failed read shows its problem and no spinner. The size is rounded up, so 2049 bytes read as 3
  // kB.
  const result = checks.value;
  return (
    <StudioSection
      title="Checks"
      about="A trial export, as the Marketplace would get it."
      actions={
        <Button icon="refresh-cw" onClick={checks.reload}>
          Check again
        </Button>
      }
    >
      <ReadProblem of={[checks]} />
      {!result && !checks.problem && <Spinner>Checking…</Spinner>}
      {result?.kind === "blocked" &&
        result.blockers.slice(0, 50).map((text, place) => (
          <SeverityNotice key={place} severity="danger">
            {text}
          </SeverityNotice>
        ))}
      {result?.kind === "blocked" && result.blockers.length > 50 && (
        <p className="hvk-note">And {result.blockers.length - 50} more.</p>
      )}
      {result?.kind === "ready" && (
        <>
          <SeverityNotice
            severity="ok"
            actions={<Link to={packPreviewRoute(result.packId)}>See it as installed</Link>}
          >
            {result.title} {result.version} is ready to publish.
          </SeverityNotice>
          {result.warnings.map((text) => (
            <SeverityNotice key={text} severity="warn">
              {text}
            </SeverityNotice>
          ))}
          <Facts
            facts={[
              ["Holds", contentsInWords(result, pack.manifest?.enum_lists?.length ?? 0)],
              ...(result.samples.length > 0 ? [["Such as", result.samples.join(", ")] as const] : []),
              ["Credits", result.credits.join("; ") || "None"],
              ["Size", `${Math.ceil(result.byteSize / 1024).toLocaleString("en-GB")} kB`],
            ]}
          />
        </>
      )}
    </StudioSection>
  );
}

export function ValidationTab({ pack }: { pack: PackSummary }) {
  const checks = usePublishChecks(pack.pack_id);
  const report = usePackAnswer("packEntryChecks", pack.pack_id, checks.value).value;
  const { systems, worldSystem, otherFields, names } = usePackProfiles(pack);
  const schemas = useSchemasStore((state) => state.schemas);
  // The world's entries narrowed to those of this pack; an id whose entry is not loaded has no row
  // here.
  const members = membersIn(
    useWorldStore((world) => world.entries),
    pack.entry_ids,
  );
  // Keyed by type and entry in the form that entryFactsKey gives, because the table looks titles
  // up by that key. The two key functions must agree, or the names would fall back to ids.
  const titles = new Map(members.map((row) => [memberKeyOf(row), nameOfRow(row)]));
  // Stays empty while the report is awaited or when it is of another kind, and the section is then
  // not drawn. One entry can have several problems, which is why the row key joins the entry with
  // the message.
  const issues = report?.kind === "ok" ? report.issues : [];
  return (
    <>
      <ChecksSection pack={pack} checks={checks} />
      {issues.length > 0 && (
        <StudioSection title="Entry by entry">
          <PortionedTable
            label="Problems of entries"
            rows={issues}
            rowKey={({ entry, message }) => entryFactsKey(entry) + message}
            columns={[
              {
                key: "entry",
                head: "Entry",
                // An entry without a loaded row has no title, so its id is made readable instead.
                cell: ({ entry }) => (
                  <Link to={studioEntryRoute(pack.pack_id, entry)}>
                    {titles.get(entryFactsKey(entry)) ?? humanizeLabel(entry.id)}
                  </Link>
                ),
              },
              {
                key: "severity",
                head: "Weight",
                // Only "block" is shown as blocking; any other severity counts as a warning.
                cell: ({ severity }) =>
                  severity === "block" ? <Chip tone="danger">Blocks</Chip> : <Chip tone="warn">Warning</Chip>,
              },
              { key: "message", head: "Problem", cell: ({ message }) => message },
            ]}
          />
        </StudioSection>
      )}
      <StudioSection
        title="Game systems"
        about={
          systems.length === 0
            ? "This pack brings no statistics, and suits any system."
            : "What the Marketplace will say of each."
        }
      >
        <SupportLines
          systems={systems}
          names={names}
          support={supportFor(systems, worldSystem, members.map(contentOf), schemas, otherFields)}
        />
      </StudioSection>
    </>
  );
}
