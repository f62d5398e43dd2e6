/** Forgets the project's own modules and their state, and what else an earlier test file has left in the process. */
import { vi } from "vitest";

vi.resetModules();
vi.unstubAllGlobals();
vi.unstubAllEnvs();
// The stand-in for the core that an earlier file has left may lack what this one needs.
globalThis.devadidov = undefined;
