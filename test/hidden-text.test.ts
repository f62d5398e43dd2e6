/** What leaves the world as a file, in a prompt or for players, with the spoiler level at public. */
import { expect, test } from "vitest";

import { NO_USAGE } from "../common/ai/ai-call.ts";
import { EVERYONE } from "../common/campaign/audiences.ts";
import { worldContext } from "../core/ai/assistant/world-context.ts";
import { runLoreReviewScan } from "../core/ai/reviews/lore-review-scan.ts";
import { runRuleContradictionScan } from "../core/ai/reviews/rule-contradiction-scan.ts";
import { languageLoaderFor, wordLoaderFor } from "../core/languages/language-context.ts";
import { translate } from "../core/languages/translate.ts";
import { loadAllEntries } from "../core/formats/entry-file-format.ts";
import { buildSchemaFolderMaps } from "../core/schemas/schema-folder-maps.ts";
import { payloadForAudience } from "../ui/campaign/audience/audience-payload.ts";
import { grantAccess } from "../ui/campaign/audience/grants.ts";
import { createProjectionRegistry } from "../ui/campaign/audience/projection-registry.ts";
import { buildShareSource } from "../ui/campaign/audience/share-source.ts";
import { buildCampaignWorld } from "../ui/campaign/campaign-world.ts";
import { newCampaign } from "../ui/campaign/store/campaign-record.ts";
import { setThreshold } from "../ui/campaign/store/disclosures.ts";
import { buildExportBundle } from "../ui/documents/export/build-bundle.ts";
import { engineFiles } from "../ui/documents/export/engine-files.ts";
import { buildContextExport } from "../ui/documents/export/world-brief.ts";
import { planExport } from "../ui/documents/manuscript/export-plan.ts";
import { manuscriptPageHtml, markdownForPrint } from "../ui/documents/manuscript/manuscript-page.ts";
import { buildManuscript, manuscriptMarkdown } from "../ui/documents/manuscript/manuscript.ts";
import { useSchemasStore } from "../ui/store/schemas-store.ts";
import { toLoadedEntry } from "../ui/store/loaded-entry.ts";
import { planAiQuestionRequest } from "../ui/world-builder/ai/question-request.ts";
import { worldBuilderSnapshot } from "../ui/world-builder/snapshot.ts";
import type { SpoilerThreshold } from "../common/settings.ts";
import { scriptedModel } from "./language-samples.ts";
import { MARKER, markedWorld, TYPES } from "./marked-world.ts";
import { worldOnDisk } from "./world-on-disk.ts";

async function writtenAt(root: string, threshold: SpoilerThreshold): Promise<Record<string, string>> {
  const { folderToType } = await buildSchemaFolderMaps(root);
  const entries = (await loadAllEntries(root, folderToType))
    .map((parsed, index) => ({
      ...parsed,
      frontmatter: { ...parsed.frontmatter, object_uid: `uid-${index}` },
    }))
    .map(toLoadedEntry);

  useSchemasStore.setState({ schemas: TYPES });
  const bundle = buildExportBundle(entries, threshold, "all");
  const choices = { json: true, csv: true, plain: true, pictures: true };
  const brief = { entries, threshold, worldFilter: "all", wrapperInstructions: "", worldFolderName: "w" };
  const document = entries.find(({ entry }) => entry.id === "open-document")!;
  const plan = planExport({ document, entries }, "document", threshold);
  const sheet = { ...plan, scope: "document", byline: "", titlePage: true } as const;

  const manuscript = buildManuscript(plan.document, plan.book, plan.chapters, sheet);
  const snapshot = worldBuilderSnapshot({
    rows: entries,
    schemas: TYPES,
    relationshipTypes: [],
    edges: [],
    threshold,
  });
  const model = scriptedModel({ translation: "Veth." });
  await translate({
    sourceLanguage: "english",
    targetLanguage: "open-language",
    input: "Hello.",
    worldRoot: root,
    loadLanguage: languageLoaderFor(threshold),
    listVocabulary: wordLoaderFor(threshold),
    ...model,
  });

  const prompts: string[] = [];
  const send = ({ system }: { system: string }) => {
    prompts.push(system);
    return Promise.resolve({ ok: true as const, content: '{"findings": []}', model: "m", usage: NO_USAGE });
  };
  for (const { type, entry } of entries) {
    await runLoreReviewScan(root, entry.id, { threshold, send });
    if (type !== "rule") await runRuleContradictionScan(root, "open-rule", entry.id, { threshold, send });
  }
  const campaign = entries.reduce(
    (before, { entry }) => {
      const objectUid = String(entry["object_uid"]);
      const when = { atIso: "2026-01-01", sessionUid: null };
      return grantAccess(before, { audience: EVERYONE, objectUid, capability: "view", ...when }).campaign;
    },
    setThreshold(newCampaign("c", ""), EVERYONE, threshold),
  );
  const { inputs, facts } = buildCampaignWorld(entries);
  const share = buildShareSource(inputs, campaign);
  return {
    "what players are sent": JSON.stringify(
      payloadForAudience(
        { campaign, share, facts, conditionNames: [] },
        EVERYONE,
        createProjectionRegistry(),
      ),
    ),
    bundle: JSON.stringify([bundle.entries, bundle.imagesToCopy]),
    "engine files": JSON.stringify(await engineFiles(bundle, choices, async () => {})),
    "world brief": buildContextExport(brief).content,
    manuscript: manuscriptMarkdown(manuscript),
    "printed manuscript": manuscriptPageHtml(manuscript, markdownForPrint, "a4"),
    "questions of the World Builder": JSON.stringify(planAiQuestionRequest({ kind: "world" }, snapshot)),
    "what the translator is told": JSON.stringify(model.calls),
    "questions to Tavro AI": JSON.stringify(
      await (
        await worldContext(root, threshold)
      ).loadAllEntriesImpl!(),
    ),
    "what Highscribe reads": prompts.join("\n"),
  };
}

const HIDDEN_IDS = new RegExp(TYPES.map(({ id }) => `hidden-${id}\\b`).join("|"));

test("no export and no prompt holds what is hidden, and all of them hold it when everything is shown", async () => {
  await using home = await worldOnDisk(markedWorld());
  const holding = async (threshold: SpoilerThreshold) =>
    Object.entries(await writtenAt(home.world, threshold)).flatMap(([what, text]) =>
      text.includes(MARKER) || HIDDEN_IDS.test(text) ? [what] : [],
    );
  expect(await holding("public")).toEqual([]);
  expect(await holding("all")).toHaveLength(10);
});
