/*
 * Leads a switch of template through its steps and keeps the current one in a single state, whose
 * kind decides what can be shown. compare asks the bridge for a plan, decide collects choices on
 * it, and change carries it out and reads the world again. A failure keeps the plan and the
 * choices, so that retry can ask for a fresh plan and compare it with the old one. Bridge errors
 * become steps and do not reach the caller.
 */
import { dequal } from "dequal";

import type { TemplateSwitchChoice, TemplateSwitchPreview } from "../../../common/template-switch.ts";
import { withReason } from "../../../common/display-words.ts";
import { messageOf } from "../../../common/unknown-values.ts";
import { bridge } from "../../bridge/devadidov.ts";
import { useEnumListsStore } from "../../store/enum-lists-store.ts";
import { useWorldStore } from "../../store/world-store.ts";
import { notifyGameSystemChanged } from "../../store/game-system-signal.ts";
import { keptState } from "../../store/kept-state.ts";
import { sayIfElsewhere, useNotificationStore } from "../../services/notifications.ts";
import { settingsTopicRoute } from "./settings-topics.ts";

/**
 * Keyed by the id that decide receives. An id without an entry has not been decided yet.
 */
export type SwitchChoices = Readonly<Record<string, TemplateSwitchChoice>>;

/**
 * Each step carries just what it needs: plan and choices exist from the preview on, and
 * "switching" drops the choices because they can no longer be changed.
 */
export type TemplateSwitchStep =
  | { kind: "card" }
  | { kind: "choosing"; problem?: string }
  | { kind: "comparing" }
  | { kind: "preview"; plan: TemplateSwitchPreview; choices: SwitchChoices }
  | { kind: "switching"; plan: TemplateSwitchPreview }
  | { kind: "failed"; message: string; plan: TemplateSwitchPreview; choices: SwitchChoices };

const TEMPLATE_PLACE = settingsTopicRoute("world");
const useStep = keptState<TemplateSwitchStep>({ kind: "card" });

/** The way from one game-system template to another: choose, see what changes, decide, switch. */
export function useTemplateSwitch() {
  const [step, setStep] = useStep();
  // Sets the step before the notice goes out, so whoever follows the notice finds the failure with
  // its plan and choices.
  const fail = (message: string, plan: TemplateSwitchPreview, choices: SwitchChoices): void => {
    setStep({ kind: "failed", message, plan, choices });
    sayIfElsewhere({
      kind: "problem",
      message: withReason("The template was not switched.", message),
      to: TEMPLATE_PLACE,
    });
  };

  const compare = async (templateId: string): Promise<void> => {
    setStep({ kind: "comparing" });
    try {
      const plan = await bridge().gameSystemPlanSwitch(templateId);
      // A new plan starts with no choices, since earlier ones may name things it does not contain.
      // Any status but "ready" leads back to choosing, with the reason.
      setStep(
        plan.status === "ready"
          ? { kind: "preview", plan, choices: {} }
          : { kind: "choosing", problem: plan.detail },
      );
    } catch (error) {
      setStep({ kind: "choosing", problem: messageOf(error) });
    }
  };

  const change = async (plan: TemplateSwitchPreview, choices: SwitchChoices): Promise<void> => {
    setStep({ kind: "switching", plan });
    try {
      const outcome = await bridge().gameSystemSwitch(plan.to.id, choices, plan.token);
      // Even an unfinished switch has changed the world's types.
      if (outcome.status !== "refused") await readWorldAgain();
      // Comes after the reading above, so that an unfinished switch is reported over a world that
      // is already up to date.
      if (outcome.status !== "switched") return fail(outcome.detail, plan, choices);
      // A notice goes with a switch that did succeed, so the steps still end at the card.
      if (outcome.notice) useNotificationStore.getState().push({ kind: "problem", message: outcome.notice });
      setStep({ kind: "card" });
      const message = `The template was switched to ${plan.to.name}.`;
      sayIfElsewhere({ kind: "product", message, to: TEMPLATE_PLACE });
    } catch (error) {
      fail(messageOf(error), plan, choices);
    }
  };

  return {
    step,
    choose: () => setStep({ kind: "choosing" }),
    cancel: () => setStep({ kind: "card" }),
    compare,
    // Works on the step as it is at that moment, so quick decisions do not overwrite one another.
    // Outside the preview a decision is ignored.
    decide: (id: string, choice: TemplateSwitchChoice) =>
      setStep((before) =>
        before.kind === "preview" ? { ...before, choices: { ...before.choices, [id]: choice } } : before,
      ),
    change,
    /** Goes on at once when nothing else would happen than the person has agreed to; otherwise shows it anew. */
    retry: async (plan: TemplateSwitchPreview, choices: SwitchChoices): Promise<void> => {
      setStep({ kind: "comparing" });
      try {
        // The token is left out of the comparison below, since it may differ between two plans
        // with the same effect. When the rest is equal, change gets the fresh plan and thus the
        // fresh token; otherwise the old choices go along into the new preview.
        const fresh = await bridge().gameSystemPlanSwitch(plan.to.id);
        if (fresh.status === "refused") {
          fail(fresh.detail, plan, choices);
        } else if (dequal({ ...fresh, token: "" }, { ...plan, token: "" })) await change(fresh, choices);
        else setStep({ kind: "preview", plan: fresh, choices });
      } catch (error) {
        fail(messageOf(error), plan, choices);
      }
    },
  };
}

export type TemplateSwitching = ReturnType<typeof useTemplateSwitch>;

async function readWorldAgain(): Promise<void> {
  // Listeners hear of the change first; then both stores are read side by side, and the promise
  // rejects if either reading fails.
  notifyGameSystemChanged();
  await Promise.all([useWorldStore.getState().reload(), useEnumListsStore.getState().refresh()]);
}
