/** The text of a markdown file; the build bundles it. */
declare module "*.md?raw" {
  const text: string;
  export default text;
}
