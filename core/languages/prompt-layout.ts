/** How the parts of a prompt stand together. A part that is empty or false is left out. */

type Part = string | false | null | undefined;

export const paragraphs = (...parts: Part[]): string => parts.filter(Boolean).join("\n\n");

export const lines = (...parts: Part[]): string => parts.filter(Boolean).join("\n");

/** Nothing at all when it has no content. */
export function section(heading: string, content: string, introduction?: string): string {
  return content === "" ? "" : paragraphs(`## ${heading}`, introduction, content);
}

export const bullets = (items: readonly string[]): string => items.map((item) => `- ${item}`).join("\n");
