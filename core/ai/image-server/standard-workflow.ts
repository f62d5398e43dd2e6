/**
 * What the image server runs for one candidate: it paints 1024 pixels square, enlarges four times, and goes over the
 * result lightly. An input such as `["1", 2]` is the third output of node 1. The person installs the two models.
 */
const SDXL_CHECKPOINT_NAME = "sd_xl_base_1.0.safetensors";
const UPSCALE_MODEL_NAME = "RealESRGAN_x4plus.pth";

export interface WorkflowInputs {
  positive: string;
  negative: string;
  seed: number;
  filenamePrefix: string;
}

export function buildStandardSdxl4kWorkflow({ positive, negative, seed, filenamePrefix }: WorkflowInputs) {
  const node = (class_type: string, inputs: Record<string, unknown>) => ({ class_type, inputs });
  const sampler = {
    seed,
    cfg: 7,
    sampler_name: "dpmpp_2m",
    scheduler: "karras",
    model: ["1", 0],
    positive: ["2", 0],
    negative: ["3", 0],
  };
  return {
    1: node("CheckpointLoaderSimple", { ckpt_name: SDXL_CHECKPOINT_NAME }),
    2: node("CLIPTextEncode", { text: positive, clip: ["1", 1] }),
    3: node("CLIPTextEncode", { text: negative, clip: ["1", 1] }),
    4: node("EmptyLatentImage", { width: 1024, height: 1024, batch_size: 1 }),
    5: node("KSampler", { ...sampler, steps: 30, denoise: 1, latent_image: ["4", 0] }),
    6: node("VAEDecode", { samples: ["5", 0], vae: ["1", 2] }),
    7: node("UpscaleModelLoader", { model_name: UPSCALE_MODEL_NAME }),
    8: node("ImageUpscaleWithModel", { upscale_model: ["7", 0], image: ["6", 0] }),
    9: node("VAEEncode", { pixels: ["8", 0], vae: ["1", 2] }),
    10: node("KSampler", { ...sampler, steps: 15, denoise: 0.3, latent_image: ["9", 0] }),
    11: node("VAEDecode", { samples: ["10", 0], vae: ["1", 2] }),
    12: node("SaveImage", { images: ["11", 0], filename_prefix: filenamePrefix }),
  };
}
