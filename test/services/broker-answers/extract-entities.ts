/*
 * Uses the shared `plainEntities` unchanged as the answer to this call.
 */
import { plainEntities } from "../broker-passages.ts";
import type { PlainAnswer } from "../broker.ts";

export default plainEntities satisfies PlainAnswer;
