import { settingsCalls } from "../../common/bridge/settings.ts";
import type { Spellcheck } from "../shell/spelling/spellcheck.ts";
import type { BridgeRegistry } from "./registry.ts";

/** The checker may not have started; the page is told so and goes on without it. */
export function registerSpellcheckIpc(
  registry: BridgeRegistry,
  spellcheck: () => Spellcheck | undefined,
): void {
  registry.handle(settingsCalls.spellStatus, () => spellcheck()?.status() ?? null);
  registry.handle(
    settingsCalls.spellLearnWords,
    (words) => spellcheck()?.learnWords(words) ?? { added: 0, total: 0 },
  );
}
