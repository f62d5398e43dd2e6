// Where each one-file object lives, and back. It imports nothing of the save engine, since every road uses it.

import { ONE_FILE_OBJECT_KINDS } from "../../common/one-file.ts";
import type { OneFileObjectAddress, OneFileObjectKind } from "../../common/one-file.ts";

const YAML_FOLDERS: Record<Exclude<OneFileObjectKind, "vocabulary">, string> = {
  edge: "relationships",
  schema: "_schemas",
  calendar: "calendars",
  enum_list: "_enums",
};

export function isOneFileObjectKind(value: unknown): value is OneFileObjectKind {
  return (ONE_FILE_OBJECT_KINDS as readonly unknown[]).includes(value);
}

/** Throws for an address that names no single file. It never guesses a kind or repairs an id. */
export function oneFileObjectPath(address: OneFileObjectAddress): string {
  const { kind, id, scope } = address;
  if (!isOneFileObjectKind(kind)) throw new Error(`'${String(kind)}' is not a one-file object family`);
  requireOneSegment(id, "object");
  if (kind !== "vocabulary") return `${YAML_FOLDERS[kind]}/${id}.yaml`;
  if (!scope) {
    throw new Error(
      "a vocabulary word needs its language id, because a word is scoped by language, and two languages may hold the same word",
    );
  }
  requireOneSegment(scope, "language");
  return `languages/${scope}/vocabulary/${id}.md`;
}

/** The address a world-relative path names. Reserved names such as `relationships/types.yaml` are the caller's to skip. */
export function oneFileAddressOfPath(relativePath: string): OneFileObjectAddress | null {
  const address = addressByShape(relativePath.split("/"));
  if (!address) return null;
  try {
    return oneFileObjectPath(address) === relativePath ? address : null;
  } catch {
    return null;
  }
}

function addressByShape(parts: string[]): OneFileObjectAddress | null {
  const [folder = "", second = "", third, fourth = ""] = parts;
  if (parts.length === 4 && folder === "languages" && third === "vocabulary" && fourth.endsWith(".md")) {
    return { kind: "vocabulary", id: fourth.slice(0, -".md".length), scope: second };
  }
  if (parts.length !== 2 || !second.endsWith(".yaml")) return null;
  for (const [kind, kindFolder] of Object.entries(YAML_FOLDERS)) {
    if (kindFolder === folder)
      return { kind: kind as OneFileObjectKind, id: second.slice(0, -".yaml".length) };
  }
  return null;
}

function requireOneSegment(value: unknown, whose: "object" | "language"): void {
  const usable = typeof value === "string" && value !== "" && value !== "." && !/\.\.|[/\\\0]/.test(value);
  if (!usable) {
    throw new Error(
      `'${String(value)}' is not a usable ${whose} id: it would not name one file inside its folder`,
    );
  }
}
