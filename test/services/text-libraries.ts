/** The three public text libraries. One server answers for all; the first part of a path is the host that was meant. */
import type { Reply, StandInServer } from "./frame/server.ts";
import type { StandIn } from "./frame/stand-ins.ts";

/**
 * A file without `text` still appears in the item's metadata, but downloading it answers 404.
 */
export interface ArchiveItem {
  metadata: unknown;
  files: { name: string; format?: string; text?: string }[];
}

export interface TextLibraries {
  server: StandInServer;
  /** Whole text files, by the ebook's number. */
  ebooks: Map<string, string>;
  /**
   * By page title. Without a `displaytitle`, the parse reply wraps the title in a span.
   */
  pages: Map<string, { extract: string; displaytitle?: string; categories?: string[] }>;
  items: Map<string, ArchiveItem>;
}

export const MILL_TEXT = "The miller kept a lantern in the loft, and every dusk it lit itself.";

/**
 * Puts the text between the START and END markers, with the header before and small print after
 * them, so a reader has to cut out the middle. The parts are separated by blank lines with CRLF
 * endings.
 */
export function ebookFile(header: string, body = MILL_TEXT): string {
  const marker = (end: string) => `*** ${end} OF THE PROJECT GUTENBERG EBOOK TALES ***`;
  return [header, marker("START"), body, marker("END"), "The small print."].join("\r\n\r\n");
}

const NOT_FOUND: Reply = { status: 404, body: "Not found" };

export const textLibrariesStandIn: StandIn<TextLibraries> = async (standIns) => {
  const server = await standIns.server("text-libraries");
  standIns.env["HALVEK_TEXT_LIBRARIES_URL"] = server.url;
  const libraries: TextLibraries = {
    server,
    ebooks: new Map([
      ["101", ebookFile("Title: Tales of the Old Mill\r\nAuthor: Élise Marr\r\nRelease date: May 1, 1998")],
    ]),
    pages: new Map([["The Ferry/Chapter 1", { extract: "The ferry left at dawn.", categories: ["PD-old"] }]]),
    items: new Map([
      [
        "riverlore",
        {
          metadata: { title: "River Lore", creator: ["T. Wren"], date: "[1887?]" },
          files: [{ name: "River Lore_djvu.txt", format: "DjVuTXT", text: "Of weirs and eels." }],
        },
      ],
    ]),
  };

  server.route("GET /www.gutenberg.org/cache/epub/:id/:file", ({ params: { id = "", file } }) => {
    const body = libraries.ebooks.get(id);
    // The number has to appear twice, as in `101/pg101.txt`. Comparing with undefined lets an
    // ebook with an empty text be served as a file.
    return body !== undefined && file === `pg${id}.txt` ? { body } : NOT_FOUND;
  });

  server.route("GET /en.wikisource.org/w/api.php", ({ query, headers }) => {
    // Checked before anything else, so a client that does not name itself gets no page, whether or
    // not the title exists.
    if (!headers["user-agent"]?.startsWith("Halvek/"))
      return { status: 403, body: "Please set a user agent." };
    // One route serves both kinds of request: the title may come as `titles` or as `page`, and
    // `titles` wins if both are there.
    const title = query.get("titles") ?? query.get("page") ?? "";
    const page = libraries.pages.get(title);
    // An unknown title is not an HTTP error in either case: a query lists the page as `missing`,
    // and other actions answer with an error code in the JSON.
    if (query.get("action") === "query")
      return {
        json: { query: { pages: [page ? { title, extract: page.extract } : { title, missing: true }] } },
      };
    if (!page) return { json: { error: { code: "missingtitle" } } };
    return {
      json: {
        parse: {
          displaytitle: page.displaytitle ?? `<span>${title}</span>`,
          categories: page.categories?.map((category) => ({ category })),
        },
      },
    };
  });

  // An unknown id gets an empty object instead of a 404. The file list is copied without `text`,
  // so the contents can be had only by downloading.
  server.route("GET /archive.org/metadata/:id", ({ params: { id = "" } }) => {
    const item = libraries.items.get(id);
    return {
      json: item
        ? { metadata: item.metadata, files: item.files.map(({ name, format }) => ({ name, format })) }
        : {},
    };
  });
  // As the real one does, it hands a download on to one of its storage hosts.
  server.route("GET /archive.org/download/:id/:file", ({ path }) => ({
    status: 302,
    headers: { location: path.replace("/archive.org/download", "https://ia800.us.archive.org/items") },
  }));
  // Where the redirect above leads. Its address names the storage host, which has to become the
  // first part of the path again for the request to arrive here.
  server.route("GET /ia800.us.archive.org/items/:id/:file", ({ params: { id = "", file } }) => {
    // A missing item, a missing file and a file without text all end in the same 404; an empty
    // text is still served.
    const body = libraries.items.get(id)?.files.find(({ name }) => name === file)?.text;
    return body === undefined ? NOT_FOUND : { body };
  });
  return libraries;
};
