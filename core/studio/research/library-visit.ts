/**
 * The requests of one scrape. They go over HTTPS to one public text library and nowhere else, whatever it answers, and
 * neither a silent nor an endless answer can hold them.
 */
import type { ScrapeErrorKind, ScrapeMetadata } from "../../../common/studio/research.ts";
import { messageOf } from "../../../common/unknown-values.ts";
import { testSwitch } from "../../base/development-switches.ts";

/** Many times the longest novel. */
const MAX_BODY_BYTES = 64 * 1024 * 1024;
const MAX_REDIRECTS = 5;

export class ScrapeFailure extends Error {
  override readonly name = "ScrapeFailure";
  readonly kind: ScrapeErrorKind;

  constructor(kind: ScrapeErrorKind, message: string) {
    super(message);
    this.kind = kind;
  }
}

export interface LibraryVisit {
  /** `name` and `failed` begin the sentences for a request that took too long and for one that could not be made. */
  get(address: string, words: { name: string; failed: string }, accept?: string): Promise<Response>;
  /** While pieces of it arrive, a slow download is never cut. */
  text(response: Response): Promise<string>;
}

/** Throws `ScrapeFailure`. */
export type Scraper = (
  pasted: string,
  visit: LibraryVisit,
) => Promise<{ rawText: string; metadata: ScrapeMetadata }>;

export async function visitLibrary<Result>(
  { domain, userAgent, timeoutMs }: { domain: string; userAgent: string; timeoutMs: number },
  work: (visit: LibraryVisit) => Promise<Result>,
): Promise<Result> {
  const line = new AbortController();
  const timer = setTimeout(() => line.abort(new Error(`nothing arrived for ${timeoutMs}ms`)), timeoutMs);

  async function follow(address: string, headers: Record<string, string>): Promise<Response> {
    let url = new URL(address);
    for (let redirects = 0; redirects <= MAX_REDIRECTS; redirects++) {
      const isLibrary = url.protocol === "https:" && `.${url.host}`.endsWith(`.${domain}`);
      if (!isLibrary) throw new Error("it sent Tavro on to another site");
      const response = await fetch(reachedAt(url), { headers, redirect: "manual", signal: line.signal });
      const next = response.headers.get("location");
      if (response.status < 300 || response.status >= 400 || next === null) return response;
      await response.body?.cancel();
      url = new URL(next, url);
    }
    throw new Error("it sent Tavro on too many times");
  }

  try {
    return await work({
      async get(address, { name, failed }, accept) {
        try {
          return await follow(address, { "User-Agent": userAgent, ...(accept && { Accept: accept }) });
        } catch (error) {
          if (line.signal.aborted)
            throw new ScrapeFailure("timeout", `${name} timed out after ${timeoutMs}ms`);
          throw new ScrapeFailure("fetch-failed", `${failed}: ${messageOf(error)}`);
        }
      },
      async text({ body }) {
        const pieces: Uint8Array[] = [];
        let size = 0;
        timer.refresh();
        for await (const piece of (body ?? []) as AsyncIterable<Uint8Array>) {
          timer.refresh();
          size += piece.length;
          if (size > MAX_BODY_BYTES) throw new Error("it is larger than any book");
          pieces.push(piece);
        }
        return new TextDecoder().decode(Buffer.concat(pieces));
      },
    });
  } finally {
    clearTimeout(timer);
    line.abort();
  }
}

/** In development one stand-in answers for all three libraries. */
function reachedAt(url: URL): string {
  const standIn = testSwitch("HALVEK_TEXT_LIBRARIES_URL");
  return standIn ? `${standIn}/${url.host}${url.pathname}${url.search}` : url.href;
}

/** For `catch`: the failure that a body which cannot be read or understood stands for. */
export const failingAs =
  (kind: ScrapeErrorKind, words: string) =>
  (error: unknown): never => {
    throw new ScrapeFailure(kind, `${words}: ${messageOf(error)}`);
  };

export const firstYearIn = (text: unknown): string | undefined =>
  typeof text === "string" ? /\d{4}/.exec(text)?.[0] : undefined;
