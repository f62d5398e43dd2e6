/** Style sheets are imported for their effect; the build bundles them. */
declare module "*.css";

/** The build and the tests both hand over such a file as its text. */
declare module "*?raw" {
  const text: string;
  export default text;
}
