/** Stands in for the image server that a person runs on their own machine. It checks a workflow, and paints one colour. */
import { createHash } from "node:crypto";
import { crc32, deflateSync } from "node:zlib";

import { isMapping } from "../../common/unknown-values.ts";
import type { StandInServer } from "./frame/server.ts";
import type { StandIn } from "./frame/stand-ins.ts";

/**
 * Queues a workflow by checking it, noting the files it would save and painting one only when it
 * is fetched. A prompt goes in by POST, is asked about through its history, and its pictures are
 * then read by name. The routes share the controls object with the caller, so a change to its
 * models or its poll count takes effect at the next request.
 */
type Workflow = Record<string, { class_type: string; inputs: Record<string, unknown> }>;

export interface ImageServer {
  readonly server: StandInServer;
  /** Those that it accepted, in order. */
  readonly workflows: Workflow[];
  readonly models: Set<string>;
  /** How often a prompt is asked about before it is finished. */
  pollsUntilDone: number;
}

const SIDE = 1024;

/** A real PNG of one colour, which follows from its name. */
export function paintedPicture(filename: string, prompt?: string): Buffer {
  // A chunk is its length, type, data and CRC. The CRC covers type and data but not the length, so
  // frame holds the two numbers and is cut in half around the body.
  const chunk = (type: string, data: Uint8Array) => {
    const frame = Buffer.alloc(8);
    frame.writeUInt32BE(data.length);
    const body = Buffer.concat([Buffer.from(type), data]);
    frame.writeUInt32BE(crc32(body), 4);
    return Buffer.concat([frame.subarray(0, 4), body, frame.subarray(4)]);
  };
  // One bit a pixel, from a palette with a single colour.
  const header = Buffer.from([0, 0, 0, 0, 0, 0, 0, 0, 1, 3, 0, 0, 0]);
  // Width and height fill the first eight bytes, and must be written before chunk copies the
  // header.
  header.writeUInt32BE(SIDE);
  header.writeUInt32BE(SIDE, 4);
  // PLTE has to come before IDAT. Each row is one filter byte and 1024 / 8 = 128 bytes of pixels,
  // so 129 * 1024 = 132,096 zero bytes point every pixel at palette entry 0.
  return Buffer.concat([
    Buffer.from("\x89PNG\r\n\x1a\n", "latin1"),
    chunk("IHDR", header),
    ...(prompt ? [chunk("tEXt", Buffer.from(`prompt\0${prompt}`))] : []),
    chunk("PLTE", createHash("sha256").update(filename).digest().subarray(0, 3)),
    chunk("IDAT", deflateSync(Buffer.alloc(SIDE * (1 + SIDE / 8)))),
    chunk("IEND", Buffer.alloc(0)),
  ]);
}

export const imageServerStandIn: StandIn<ImageServer> = async (standIns) => {
  const server = await standIns.server("image-server");
  const controls: ImageServer = {
    server,
    workflows: [],
    models: new Set(["sd_xl_base_1.0.safetensors", "RealESRGAN_x4plus.pth"]),
    pollsUntilDone: 0,
  };
  const prompts = new Map<
    string,
    { polls: number; outputs: Record<string, { images: { filename: string }[] }> }
  >();
  const saved = new Set<string>();

  server.route("GET /system_stats", () => ({ json: { devices: [] } }));
  server.route("POST /prompt", ({ json }) => {
    if (!isMapping(json) || !isMapping(json["prompt"])) return { status: 400, json: { error: "no prompt" } };
    const workflow = json["prompt"] as Workflow;
    const faults = Object.entries(workflow).flatMap(([id, { inputs }]) => {
      const message = faultOf(inputs, workflow, controls.models);
      return message ? [[id, { errors: [{ message }] }] as const] : [];
    });
    if (faults.length > 0) return { status: 400, json: { node_errors: Object.fromEntries(faults) } };
    // push returns the new length, so the first accepted workflow is "prompt 1". Refused ones have
    // returned above and use up no number.
    const promptId = `prompt ${controls.workflows.push(workflow)}`;
    const outputs = Object.entries(workflow)
      .filter(([, node]) => node.class_type === "SaveImage")
      .map(([id, { inputs }]) => {
        const filename = `${inputs["filename_prefix"] as string}.png`;
        saved.add(filename);
        return [id, { images: [{ filename }] }] as const;
      });
    prompts.set(promptId, { polls: 0, outputs: Object.fromEntries(outputs) as never });
    return { json: { prompt_id: promptId } };
  });
  server.route("GET /history/:id", ({ params: { id = "" } }) => {
    const prompt = prompts.get(id);
    // The count is compared before it grows: with pollsUntilDone at 2, the first two requests get
    // an empty object and the third gets the outputs. An unknown id also gets an empty object.
    const isDone = prompt && prompt.polls++ >= controls.pollsUntilDone;
    return { json: isDone ? { [id]: { outputs: prompt.outputs } } : {} };
  });
  server.route("GET /view", ({ query }) => {
    const filename = query.get("filename") ?? "";
    return saved.has(filename) && query.get("type") === "output"
      ? { body: paintedPicture(filename, JSON.stringify(controls.workflows.at(-1))) }
      : { status: 404 };
  });

  standIns.env["DEVADIDOV_COMFY_HOST"] = server.url;
  return controls;
};

function faultOf(
  inputs: Record<string, unknown>,
  workflow: Workflow,
  models: ReadonlySet<string>,
): string | undefined {
  const model = inputs["ckpt_name"] ?? inputs["model_name"];
  if (typeof model === "string" && !models.has(model)) return `Model not found: ${model}`;
  // A link is an array that starts with a node's id, such as ["4", 0]. String lets a numeric 4
  // match the key "4" too.
  const isLoose = Object.values(inputs).some(
    (input) => Array.isArray(input) && !Object.hasOwn(workflow, String(input[0])),
  );
  return isLoose ? "A link leads to no node" : undefined;
}
