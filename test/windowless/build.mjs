/* Bundles the windowless core into a folder the way the real one is bundled, so that it starts as quickly. */
import { buildCore } from "../../tools/build-core.mjs";

await buildCore(process.argv[2], {
  bundle: true,
  logLevel: "error",
  entryPoints: ["test/windowless/core-process.ts"],
});
