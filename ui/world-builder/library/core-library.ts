/*
 * Bundles the built-in question files as raw text and assembles them into one library on the first
 * request. The result is kept in a module variable, so later callers share the same object and the
 * warnings are printed once. The file list is exported as well, which lets the tests assemble it
 * themselves and look at the problems.
 */
import { assembleQuestionLibrary } from "../../../common/world-builder/assemble-library.ts";
import type { QuestionLibrary } from "../../../common/world-builder/question.ts";
import campaign from "./questions/campaign.yaml?raw";
import characters from "./questions/characters.yaml?raw";
import conflict from "./questions/conflict.yaml?raw";
import cultures from "./questions/cultures.yaml?raw";
import economy from "./questions/economy.yaml?raw";
import factions from "./questions/factions.yaml?raw";
import foundations from "./questions/foundations.yaml?raw";
import geography from "./questions/geography.yaml?raw";
import history from "./questions/history.yaml?raw";
import items from "./questions/items.yaml?raw";
import narrative from "./questions/narrative.yaml?raw";
import nature from "./questions/nature.yaml?raw";
import politics from "./questions/politics.yaml?raw";
import religion from "./questions/religion.yaml?raw";
import species from "./questions/species.yaml?raw";
import technology from "./questions/technology.yaml?raw";

/**
 * Each key becomes a source name, as campaign becomes "campaign.yaml", so a new question file
 * needs an import and a line here.
 */
const FILES = {
  campaign,
  characters,
  conflict,
  cultures,
  economy,
  factions,
  foundations,
  geography,
  history,
  items,
  narrative,
  nature,
  politics,
  religion,
  species,
  technology,
};
export const QUESTION_FILES = Object.entries(FILES).map(([name, text]) => ({ source: `${name}.yaml`, text }));

let assembled: QuestionLibrary | undefined;

/** The questions that come with Tavro. */
export function coreQuestionLibrary(): QuestionLibrary {
  if (assembled) return assembled;
  // Problems are only logged; whatever library was assembled is still returned.
  const { library, problems } = assembleQuestionLibrary(QUESTION_FILES);
  for (const { source, question, message } of problems) {
    console.warn(`[devadidov] world builder question ${source}${question ? ` ${question}` : ""}: ${message}`);
  }
  return (assembled = library);
}
