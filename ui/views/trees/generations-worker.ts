/** A thread that lays out large families: the window would stand still meanwhile. */
import { inGenerations, type FamilyTies } from "./generations.ts";

addEventListener("message", ({ data }: MessageEvent<FamilyTies>) => postMessage(inGenerations(data)));
