/*
 * Ties the vocabulary and translator paths to their screens. Each `load` imports its module when
 * called and hands over the one named component, so a screen's code is not fetched merely by
 * listing it here.
 */
import "./languages.css";
import type { Screen } from "../services/screen.ts";
import { TRANSLATOR_ROUTE, VOCABULARY_ROUTE } from "./routes.ts";

export const LANGUAGES_SCREENS: readonly Screen[] = [
  {
    path: VOCABULARY_ROUTE,
    title: "Vocabulary",
    load: () => import("./vocabulary/vocabulary-home.tsx").then((screen) => screen.VocabularyHome),
  },
  {
    path: `${VOCABULARY_ROUTE}/:language`,
    title: "Vocabulary",
    back: true,
    load: () => import("./vocabulary/vocabulary-browser.tsx").then((screen) => screen.VocabularyBrowser),
  },
  {
    path: TRANSLATOR_ROUTE,
    title: "Translator",
    load: () => import("./translator/translator-screen.tsx").then((screen) => screen.TranslatorScreen),
  },
];
