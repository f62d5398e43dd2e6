/**
 * The page's stores on the real core and a temporary world, without a screen: quicker than `pageOnCore`.
 *
 *   await using tavro = await worldOnCore({ "places/mill.md": entryText({ name: "Mill" }, "It turns.") });
 */
import { dump } from "../common/yaml.ts";
import { useWorldStore } from "../ui/store/world-store.ts";
import { startWindowlessCore, type WindowlessCore } from "./windowless-core.ts";
import { type WorldOnDisk, worldOnDisk } from "./world-on-disk.ts";

export const entryText = (fields: object, body = "") => `---\n${dump(fields)}---\n${body}\n`;

export async function worldOnCore(
  files: Readonly<Record<string, string>>,
): Promise<WorldOnDisk & WindowlessCore> {
  const home = await worldOnDisk(files);
  const core = await startWindowlessCore({ dataFolder: home.dataFolder });
  const before = globalThis.devadidov;
  globalThis.devadidov = core.bridge;
  await useWorldStore.getState().loadInto(home.world);
  return {
    ...home,
    ...core,
    async [Symbol.asyncDispose]() {
      await useWorldStore.getState().closeWorld();
      globalThis.devadidov = before;
      await core.kill();
      await home[Symbol.asyncDispose]();
    },
  };
}
