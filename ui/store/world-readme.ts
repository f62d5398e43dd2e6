/** Written once into a world's folder, for whoever finds it without the application. */
export const WORLD_README = `# This folder is a Tavro world

Everything you write in Tavro is kept here as plain files that belong to you.

- Each entry is one Markdown file in the folder of its type, such as \`characters\` or \`places\`. The lines between
  the two \`---\` at its head hold its fields; your text follows below them.
- Links between entries look like \`[[file-name]]\`.
- Folders that begin with \`_\` or \`.\` hold the world's settings and its history. Leave them in place.

To open the world, choose this folder in Tavro. To keep a copy, copy the whole folder.
`;
