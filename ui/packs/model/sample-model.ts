/** What the front page shows while the store is away. The screens say that these are samples, and none can be downloaded. */
import { brandPlatePath } from "../../widgets/brand-art.ts";
import { barePack, type MarketplaceModel, modelOf } from "./marketplace-model.ts";

/**
 * The ids begin with "sample:", and the rail below finds its packs by them, so each must be
 * unique.
 */
const SAMPLES = [
  {
    packUid: "sample:town",
    name: "A town to arrive in",
    summary: "A pack of places brings streets, the people in them and their quarrels, already linked.",
    categories: ["Places"],
    art: brandPlatePath("place.webp"),
    entryCount: 40,
  },
  {
    packUid: "sample:bestiary",
    name: "A forest’s creatures",
    summary: "A bestiary brings species with their haunts, their habits and their pictures.",
    categories: ["Bestiaries"],
    art: brandPlatePath("species.webp"),
    entryCount: 24,
  },
  {
    packUid: "sample:people",
    name: "A people and its feasts",
    summary: "A pack about a culture brings customs, names and a calendar to keep them by.",
    categories: ["Cultures"],
    art: brandPlatePath("culture.webp"),
    entryCount: 32,
  },
];

/**
 * Builds a new model on each call, in the same shape as the catalogue's, so the screens need no
 * second way to draw it.
 */
export function sampleModel(): MarketplaceModel {
  // The order of the spreads matters: barePack gives the defaults, and the sample's own fields
  // replace them.
  const packs = SAMPLES.map((sample) => ({ ...barePack(sample.packUid), ...sample, publisher: "A sample" }));
  const hint = "They show what a pack is like, and cannot be downloaded";
  // The rails and updatePreview come after the spread so that they win over modelOf's. The
  // preview's numbers are fixed here and not counted from the samples.
  return {
    ...modelOf(packs, []),
    rails: [{ id: "samples", label: "Samples", hint, packUids: packs.map(({ packUid }) => packUid) }],
    updatePreview: { unchanged: 18, safelyUpdated: 4, userModified: 1, needsDecision: 1 },
  };
}
