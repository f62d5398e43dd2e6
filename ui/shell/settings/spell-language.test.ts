/*
 * Checks that chooseSpellLanguage reports a missing dictionary only for the newest choice, and
 * that taking the language back spares other settings.
 */
import { afterEach, beforeEach, expect, test } from "vitest";

import { useNotificationStore } from "../../services/notifications.ts";
import { useSettingsStore } from "../../store/settings-store.ts";
import { installFakeBridge, type FakeBridge } from "../../store/testing/fake-bridge.ts";
import { chooseSpellLanguage } from "./spell-language.ts";

let core: FakeBridge;
beforeEach(() => {
  core = installFakeBridge();
});
afterEach(() => core.uninstall());

test("only a dictionary that cannot be had is told, and only its language goes back", async () => {
  const { update } = useSettingsStore.getState();
  const problems = () => useNotificationStore.getState().events.length;
  let endFetch!: () => void;
  const fetched = new Promise<void>((resolve) => (endFetch = resolve));
  // Each save is stored first. One for "en-CA" then waits for the fetch and falls back to "en-AU",
  // unless it also carries a textScale of 2.
  core.answer("updateAccessibility", (store) => async (next) => {
    const stored = await store(next);
    if (next.spellLanguage !== "en-CA" || next.textScale === 2) return stored;
    await fetched;
    return (core.settings.accessibility = { ...core.settings.accessibility, spellLanguage: "en-AU" });
  });

  chooseSpellLanguage("en-CA");
  chooseSpellLanguage("en-AU");
  endFetch();
  // Lets the pending promises settle, since an absent notice proves nothing before that.
  await new Promise((resolve) => setTimeout(resolve));
  expect([problems(), useSettingsStore.getState().accessibility.spellLanguage]).toEqual([0, "en-AU"]);

  chooseSpellLanguage("en-CA");
  // Changes another setting while the choice is under way; it has to survive when the language
  // goes back.
  await update({ textScale: 2 });
  await expect.poll(problems).toBe(1);
  expect(useSettingsStore.getState().accessibility).toMatchObject({ spellLanguage: "en-AU", textScale: 2 });
});
