import { useUiStore } from "../../services/frame-state.ts";
import { LIBRARY_ROUTE } from "../../widgets/routes.ts";
import { keysText } from "../../services/shortcuts-keys.ts";

export interface TourChoice {
  label: string;
  /** What happens once the tour is over. */
  run?: () => void;
}

export interface TourStep {
  title: string;
  body: string;
  /** The screen that the step shows; without one it stays where the person is. */
  route?: string;
  /** The section of the sidebar that what it points at lies in. */
  openSection?: string;
  /** Selectors of what the step points at; the first that is on screen counts. */
  targets?: readonly string[];
  /** Keys that do what the step speaks of. */
  press?: string;
  /** Answers in place of Next. */
  choices?: readonly TourChoice[];
}

interface ListedStep extends TourStep {
  part: "tour" | "tools" | "market" | "end";
}

/** The steps of the main tour, in their order. */
export const mainTourSteps = (): ListedStep[] => [
  {
    part: "tour",
    title: "This is your world",
    body: "Every person, place and legend you write gathers here. Each is an entry, and each entry is a plain file in your own folder.",
    route: LIBRARY_ROUTE,
  },
  {
    part: "tour",
    title: "Begin with anything",
    body: "Choose what it is and give it a name. The rest can wait: nothing in an entry has to be filled in.",
    route: LIBRARY_ROUTE,
    targets: ['[data-testid="new-entry-button"]'],
    press: keysText("N"),
  },
  {
    part: "tour",
    title: "Find it again",
    body: "From any screen, a few letters of a name are enough to get there.",
    targets: [".hvk-jump"],
    press: keysText("K"),
  },
  {
    part: "tools",
    title: "Make yourself at home",
    body: "Ten themes, the reading typeface and the size of the text are in the settings.",
    targets: ['[data-testid="sidebar-settings"]'],
  },
  {
    part: "tools",
    title: "More than one world",
    body: "The world’s name opens your other worlds, and this tour whenever you want it back.",
    targets: ['[data-testid="world-menu"]'],
  },
  {
    part: "market",
    title: "You need not invent everything",
    body: "The Marketplace, under Tools, has packs of places, peoples and creatures. Installed, they are entries like your own, and an update never replaces your edits unasked.",
    openSection: "Tools",
    targets: ['[data-testid="sidebar-marketplace"]'],
  },
  {
    part: "end",
    title: "That is all you need",
    body: "Your world saves to your own computer, and it is yours. Under Settings, World, Tavro can also keep earlier versions of what you write.",
    choices: [
      { label: "Look around" },
      { label: "Begin writing", run: () => useUiStore.getState().startNewEntry() },
    ],
  },
];
