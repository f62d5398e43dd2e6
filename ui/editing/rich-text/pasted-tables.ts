import { wikiLink } from "../../store/rules/wiki-links.ts";
import { literalBlock } from "./markdown-in.ts";

/**
 * The editor has no tables, and would run the words of a pasted one together. It gets them as the markdown that they are
 * stored as. A table of one column only arranges its page, so its contents are taken as they are.
 */
export function withMarkdownTables(html: string): string {
  if (!/<table/i.test(html)) return html;
  const { body } = new DOMParser().parseFromString(html, "text/html");
  for (const table of body.querySelectorAll("table")) {
    // One inside another table went with it.
    if (!body.contains(table)) continue;
    const rows = [...table.rows].map((row) => [...row.cells]).filter((cells) => cells.length > 0);
    const width = Math.max(0, ...rows.map((cells) => cells.length));
    if (width > 1) {
      // Its text holds none.
      table.after(
        ...[...table.querySelectorAll("img")].filter((image) => !image.closest("[data-wiki-link]")),
      );
      table.outerHTML = literalBlock(markdownTable(rows.map((cells) => cells.map(cellText))));
    } else {
      table.replaceWith(...rows.flat().flatMap((cell) => [...cell.childNodes, document.createElement("br")]));
    }
  }
  return body.innerHTML;
}

/** The first row becomes the head, which every markdown table has. */
function markdownTable(rows: readonly (readonly string[])[]): string {
  const width = Math.max(...rows.map((cells) => cells.length));
  const line = (cells: readonly string[]) =>
    `| ${Array.from({ length: width }, (_, column) => cells[column] ?? "").join(" | ")} |`;
  const [head = [], ...others] = rows;
  return [line(head), line(Array.from({ length: width }, () => "---")), ...others.map(line)].join("\n");
}

/** On one line, with the links to entries as they are written. */
function cellText(cell: Element): string {
  for (const link of cell.querySelectorAll<HTMLElement>("[data-wiki-link]")) {
    link.textContent = wikiLink(link.dataset["slug"] ?? "", link.dataset["display"]);
  }
  for (const line of cell.querySelectorAll("br, p, div, li")) line.after(" ");
  return (cell.textContent ?? "").replace(/\s+/g, " ").trim().replaceAll("|", "\\|");
}
