/** A copy that becomes a world of its own looks as before: what this computer keeps under its old identity goes along. */
export async function takeArrangementsAlong(from: string, to: string): Promise<void> {
  try {
    (await import("../../ai/ask/cloned-worlds.ts")).rememberClonedWorld(from, to);
    await (await import("../../views/trees/use-tree-layout.ts")).copyWorldLayouts(from, to);
  } catch (error) {
    console.warn("[devadidov] the arrangement of a copied world stayed behind:", error);
  }
}
