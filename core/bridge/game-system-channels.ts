/** What the page asks to move the open world to another game system. */
import { schemaCalls } from "../../common/bridge/schemas.ts";
import { planTemplateSwitch, switchTemplate } from "../schemas/template-switch.ts";
import { requireWorldRoot } from "./world-helpers.ts";
import { choicesAmong } from "./argument-checks.ts";
import type { BridgeRegistry } from "./registry.ts";

/**
 * Registers two calls that follow each other: the plan shows what a switch would do, and the
 * switch itself needs the token of such a preview.
 */
export function registerGameSystemSwitchChannels(registry: BridgeRegistry): void {
  registry.handle(schemaCalls.gameSystemPlanSwitch, (templateId) => {
    const root = requireWorldRoot();
    // A missing id is answered in the same refused shape as an unknown template, so the page has
    // one kind of refusal to handle.
    if (typeof templateId !== "string") {
      return { status: "refused", reason: "unknown-template", detail: "a template id is required" };
    }
    return planTemplateSwitch(root, templateId);
  });

  registry.handle(schemaCalls.gameSystemSwitch, (templateId, choices, token) => {
    const root = requireWorldRoot();
    if (typeof templateId !== "string" || typeof token !== "string") {
      const detail = "a template id and a preview are required";
      return { status: "refused", reason: "unknown-template", detail };
    }
    // Choices are narrowed to keep and theirs before they are passed on, so the switch meets no
    // other word.
    return switchTemplate(root, templateId, choicesAmong(choices, ["keep", "theirs"]), token);
  });
}
