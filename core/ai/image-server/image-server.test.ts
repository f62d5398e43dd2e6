import { readdir, readFile } from "node:fs/promises";
import { join } from "node:path";
import { expect, test } from "vitest";

import { startStandIns } from "../../../test/services/frame/stand-ins.ts";
import { imageServerStandIn, paintedPicture } from "../../../test/services/image-server.ts";
import { generateCandidates } from "./generate-candidates.ts";
import { checkHealth, downloadImage, pollResult, submitPrompt } from "./image-server-client.ts";

/**
 * Gives a running painter and options for a small batch. The host has lost its scheme and gained
 * two slashes, so every use of it also checks how the client completes an address. Polling does
 * not pause, which keeps the tests quick.
 */
async function started() {
  const standIns = await startStandIns();
  const painter = await standIns.use(imageServerStandIn);
  const host = `${painter.server.url.replace("http://", "")}//`;
  const outputDir = join(standIns.folder, "batch");
  const options = {
    description: "",
    presetId: "classical_high_fantasy",
    outputDir,
    host,
    batchSize: 2,
    pollIntervalMs: 0,
  };
  // Lets a test write `await using`, which closes the servers even when an expectation fails.
  return { painter, options, [Symbol.asyncDispose]: () => standIns[Symbol.asyncDispose]() };
}

test("a batch is painted one by one, with seeds that can be had again", async () => {
  await using run = await started();
  const { painter, options } = run;
  painter.pollsUntilDone = 2;
  // Three cases of links: with a label, without one, and with an empty label, which is no link and
  // stays as text.
  const description = "[[old-mill|the Old Mill]] at [[dusk]] [[a|]]";
  // The base -1 wraps to the highest 32-bit seed, so the second picture gets 0. The id is trimmed
  // to `b`.
  expect(await generateCandidates({ ...options, description, baseSeed: -1, batchId: " b " })).toMatchObject({
    seeds: [4_294_967_295, 0],
    promptUsed: expect.stringMatching(/palette, the Old Mill at dusk \[\[a\|\]\]$/),
  });
  // The second workflow, at index 1, carries the wrapped seed in both nodes that take one.
  expect(painter.workflows[1]).toMatchObject({
    5: { inputs: { seed: 0 } },
    10: { inputs: { seed: 0 } },
    12: { inputs: { filename_prefix: "b_candidate_01" } },
  });
  // No `.tmp` file is left beside the finished pictures.
  expect(await readdir(options.outputDir)).toEqual(["candidate-00.png", "candidate-01.png"]);
  // The text "7" is no number, so the seeds come from the hash of the empty description, which is
  // 5381.
  expect(await generateCandidates({ ...options, baseSeed: "7" })).toMatchObject({ seeds: [5381, 5382] });
});

test("a candidate does not hold the prompt, and a file that is no PNG is kept as it came", async () => {
  await using run = await started();
  const { server } = run.painter;
  // Paints a single picture and reads back what reached the disk, not what the server sent.
  const candidate = async (host: string) => {
    await generateCandidates({ ...run.options, host, batchSize: 1, batchId: "b" });
    return readFile(join(run.options.outputDir, "candidate-00.png"));
  };
  expect(await candidate(server.url)).toEqual(paintedPicture("b_candidate_00.png"));

  await using standIns = await startStandIns();
  const other = await standIns.server("other");
  // The record has only a file name, so the client has to fill in the subfolder and type.
  const outputs = { 12: { images: [{ filename: "a.webp" }] } };
  // The bytes after `RIFF` look like a PNG text chunk: a length of 4, then `tEXt`. They must stay,
  // because the file does not begin with the PNG signature.
  const file = Buffer.from("RIFF\0\0\0\x04tEXt");
  other.route("POST /prompt", () => ({ json: { prompt_id: "a" } }));
  other.route("GET /history/:id", () => ({ json: { a: { outputs } } }));
  other.route("GET /view", () => ({ body: file }));
  expect(await candidate(other.url)).toEqual(file);
});

test("a batch ends with its first failure", async () => {
  await using run = await started();
  const { painter, options } = run;
  // A success gives `true`, which equals no reason, so a batch that wrongly succeeds fails the
  // test.
  const reasonOf = async (changes: object) => {
    const result = await generateCandidates({ ...options, ...changes });
    return result.ok || result.reason;
  };
  // Every plain object inherits `constructor`, so a careless lookup would find a preset of that
  // name.
  expect(await reasonOf({ presetId: "constructor" })).toBe("unsupported-preset");
  expect(await reasonOf({ resolution: "2k" })).toBe("unsupported-resolution");
  expect(await reasonOf({ batchSize: "3" })).toBe("invalid-options");
  // From here on each step changes the painter for good, so the order matters: first it never
  // finishes, then it has no models, and at last it is closed.
  painter.pollsUntilDone = Infinity;
  expect(await reasonOf({ maxPollMs: 1 })).toBe("poll-timeout");
  painter.models.clear();
  expect(await reasonOf({})).toBe("model-missing");
  await painter.server.close();
  // `localhost` can stand for several addresses. When all of them refuse, the error's cause may
  // have only a code, and the reason must still be `offline`.
  expect(await reasonOf({ host: painter.server.url.replace("127.0.0.1", "localhost") })).toBe("offline");
});

test("an odd or silent server is a failure with a sentence", async () => {
  await using standIns = await startStandIns();
  const server = await standIns.server("odd");
  const host = { host: server.url };
  // Only the details tell that a model is missing, for the message beside them names none.
  const details = "ckpt_name: 'sdxl.safetensors' not in []";
  const node_errors = { 1: { errors: [{ message: "Value not in list", details }] } };
  // The replies are used up in this order by the four submits below, so the two lists must be
  // changed together.
  const replies = [
    { json: [] },
    { status: 400, body: "<html>" },
    { status: 400, json: { node_errors } },
    { body: "<html>" },
  ];
  server.route("POST /prompt", () => replies.shift()!);
  // `a` is no record at all, and `b` has images without a file name. The first is a failure, the
  // second only pending.
  server.route("GET /history/:id", () => ({ json: { a: 3, b: { outputs: { 9: { images: [{}, null] } } } } }));
  server.route("GET /view", () => ({ body: "" }));
  // This answer never comes, so only the time limit of 5 ms can end the health check.
  server.route("GET /system_stats", () => new Promise(() => {}));
  expect([
    await submitPrompt({}, host),
    await submitPrompt({}, host),
    await submitPrompt({}, host),
    await submitPrompt({}, host),
    await pollResult("a", host),
    await pollResult("b", host),
    await pollResult("constructor", host),
    await downloadImage({ filename: "a", subfolder: "", type: "output" }, host),
    await checkHealth({ ...host, timeoutMs: 5 }),
  ]).toMatchObject([
    { message: "ComfyUI response did not include a prompt_id." },
    { message: "ComfyUI rejected the workflow.", detail: "HTTP 400" },
    { reason: "model-missing", detail: expect.stringContaining("sdxl") },
    { message: "ComfyUI returned a non-JSON body on prompt submit." },
    { message: "ComfyUI history entry was not an object." },
    { status: "pending" },
    { status: "pending" },
    { message: "ComfyUI returned an empty image body." },
    { reason: "timeout", detail: "exceeded 5ms" },
  ]);
});

test("a picture's description goes to no other host, and no answer fills the memory", async () => {
  await using standIns = await startStandIns();
  const server = await standIns.server("odd");
  const other = await standIns.server("other");
  const host = { host: server.url };
  // A 307 asks for the same method and body at the new address, so following it would hand the
  // description to the other server.
  server.route("POST /prompt", () => ({ status: 307, headers: { location: `${other.url}/prompt` } }));
  // One mebibyte more than the client's limit of 64.
  server.route("GET /view", () => ({ body: Buffer.alloc(65 * 1024 * 1024) }));
  expect(await submitPrompt({ text: "secret" }, host)).toMatchObject({ detail: "HTTP 307" });
  // The other server was not asked at all, which the status in the detail alone would not prove.
  expect(other.received).toEqual([]);
  const picture = { filename: "a", subfolder: "", type: "output" };
  expect(await downloadImage(picture, host)).toMatchObject({ detail: expect.stringContaining("more than") });
});
