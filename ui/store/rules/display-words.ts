export { inWords } from "../../../common/display-words.ts";
