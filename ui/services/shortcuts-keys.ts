const isMac = /Mac/.test(globalThis.navigator?.platform ?? "");

/** Keys that go with the modifier, as this computer writes them: "Ctrl K", "⌘ K". */
export const keysText = (keys: string): string => `${isMac ? "⌘" : "Ctrl"} ${keys.replace("+", " ")}`;
