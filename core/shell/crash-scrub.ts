/**
 * What may leave the computer with a crash report. Each event is built anew from the few fields named here,
 * and the free text that remains is cleaned of everything a person may have written or named.
 */
import type { ErrorEvent } from "@sentry/core";

import { isMapping } from "../../common/unknown-values.ts";

type Loose = Readonly<Record<string, unknown>>;

const ALLOWED_FIELDS = [
  "event_id",
  "timestamp",
  "start_timestamp",
  "level",
  "platform",
  "release",
  "dist",
  "environment",
  "message",
  "exception",
  "contexts",
  "tags",
  "sdk",
  "type",
  "fingerprint",
  "logger",
];

const ALLOWED_TAGS = ["event.process", "event.origin", "event_type", "level"];

const ALLOWED_CONTEXTS: Readonly<Record<string, readonly string[]>> = {
  os: ["name", "version", "kernel_version", "build"],
  runtime: ["name", "version"],
  app: ["app_name", "app_version", "app_start_time"],
  desktop: ["crashed_process", "crashed_url_redacted"],
  chromium: ["name", "version"],
  node: ["name", "version"],
  device: ["arch", "family", "processor_count", "memory_size", "free_memory", "screen_resolution"],
};

const MAX_MESSAGE = 240;
const MAX_NAME = 120;

/** The event to send, or null: rather nothing than something that could not be cleaned. */
export function scrubCrashEvent(event: ErrorEvent): ErrorEvent | null {
  try {
    const input = event as unknown as Loose;
    const output: Record<string, unknown> = pick(input, ALLOWED_FIELDS, isPresent);
    if ("message" in output) {
      const message = messageText(output["message"]);
      if (message === undefined) delete output["message"];
      else output["message"] = scrubMessage(message);
    }
    const { exception } = input;
    if (isMapping(exception) && Array.isArray(exception["values"]))
      output["exception"] = { values: exception["values"].map(scrubException) };
    // Any other form cannot be cleaned.
    else delete output["exception"];
    output["contexts"] = scrubContexts(input["contexts"]);
    output["tags"] = isMapping(input["tags"]) ? pick(input["tags"], ALLOWED_TAGS, isPlain) : {};
    return output as unknown as ErrorEvent;
  } catch {
    return null;
  }
}

function messageText(message: unknown): string | undefined {
  const candidates = isMapping(message) ? [message["formatted"], message["message"]] : [message];
  return candidates.find((text) => typeof text === "string");
}

function scrubContexts(contexts: unknown): Loose {
  const cleaned: Record<string, Loose> = {};
  if (!isMapping(contexts)) return cleaned;
  for (const [name, fields] of Object.entries(ALLOWED_CONTEXTS)) {
    const context = contexts[name];
    const kept = isMapping(context) ? pick(context, fields, isPlain) : {};
    if (Object.keys(kept).length > 0) cleaned[name] = kept;
  }
  return cleaned;
}

function scrubException(exception: Loose): Loose {
  const { type, value, mechanism, stacktrace } = exception;
  return {
    ...(typeof type === "string" && { type: type.slice(0, MAX_NAME) }),
    ...(typeof value === "string" && { value: scrubMessage(value) }),
    ...(isMapping(mechanism) && { mechanism: pick(mechanism, ["type", "handled"], isPresent) }),
    ...(isMapping(stacktrace) &&
      Array.isArray(stacktrace["frames"]) && {
        stacktrace: { frames: stacktrace["frames"].map(scrubFrame) },
      }),
  };
}

function scrubFrame(frame: Loose): Loose {
  const { function: name, module, filename, abs_path: wholePath } = frame;
  const path = scrubFramePath((filename ?? wholePath) as string | undefined);
  return {
    ...(typeof name === "string" && { function: name.slice(0, MAX_NAME) }),
    ...(typeof module === "string" && { module: scrubFramePath(module) }),
    ...(path && { filename: path, abs_path: path }),
    ...pick(frame, ["lineno", "colno"], (value) => typeof value === "number"),
    ...pick(frame, ["in_app"], (value) => typeof value === "boolean"),
  };
}

/** Where the program's own files begin in a path, the surest mark first. */
const PROGRAM_MARKERS = [
  // The folder that an installer puts the program in.
  "tavro-app/",
  "build/core/",
  // The window's files, on the disk and as the window itself names them.
  "build/ui/",
  "tavro.localhost/",
  "node_modules/",
  "build/runtime/",
  "node:",
];

/** The part of a path that lies in the program. What lies elsewhere is named after a person, or by one. */
export function scrubFramePath<Path extends string | undefined>(path: Path): Path | string {
  if (!path) return path;
  const slashed = path.replaceAll("\\", "/");
  for (const marker of PROGRAM_MARKERS) {
    const start = slashed.lastIndexOf(marker);
    if (start >= 0) return `app:///${slashed.slice(start)}`;
  }
  if (slashed.startsWith("app:///")) return path;
  const bundle = slashed.lastIndexOf("/assets/");
  if (bundle >= 0) return `app:///${slashed.slice(bundle + 1)}`;
  if (/^(?:internal|native|<anonymous>)/.test(slashed)) return path;
  return "<external>";
}

const QUOTES = /"[^"\r\n]*"|'[^'\r\n]*'|`[^`\r\n]*`|“[^”\r\n]*”|‘[^’\r\n]*’/g;
/** What follows a scheme; the scheme itself stays. It is looked for only behind its mark, or a long text would take minutes. */
const ADDRESSES = /:\/\/(?<=[a-z][a-z0-9+.-]*:\/\/)[^\s)]*/gi;
const PATHS = [
  // C:\Users\…
  /(?<!\w)[a-z]:[\\/][^\s:)]*/gi,
  // \\server\…
  /\\\\[^\s:)]*/g,
  // /home/anna/…; a single name after a slash may be anything
  /(?<=^|[\s(=])\/(?:[^/\s:)]+\/)+[^\s:)]*/g,
  // ~/…
  /~[\\/][^\s:)]*/g,
];
const EMAILS = /(?<![^\s@])[^\s@]+@[^\s@]+\.[^\s@]+/g;
const LONG_TAIL = 60;

export function scrubMessage(message: string): string {
  let text = message.replaceAll(QUOTES, '"…"').replaceAll(ADDRESSES, "://…");
  for (const path of PATHS) text = text.replaceAll(path, "<path>");
  text = text.replaceAll(EMAILS, "<email>");
  const tailStart = text.lastIndexOf(":") + 1;
  const tail = text.slice(tailStart);
  // So long a text after a colon is prose, not a reason.
  if (tailStart > 0 && /^\s/.test(tail) && tail.length > LONG_TAIL) text = `${text.slice(0, tailStart)} …`;
  return text.length > MAX_MESSAGE ? `${text.slice(0, MAX_MESSAGE)}…` : text;
}

function pick(source: Loose, names: readonly string[], accepts: (value: unknown) => boolean) {
  return Object.fromEntries(
    names.filter((name) => accepts(source[name])).map((name) => [name, source[name]]),
  );
}

function isPresent(value: unknown): boolean {
  return value !== undefined;
}

function isPlain(value: unknown): boolean {
  return ["string", "number", "boolean"].includes(typeof value);
}
