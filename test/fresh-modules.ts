/** Forgets the project's own modules with their state, and takes back what an earlier test file has stubbed. */
import { vi } from "vitest";

vi.resetModules();
vi.unstubAllGlobals();
vi.unstubAllEnvs();
// The stand-in for the core that an earlier file has left may lack what this one needs.
globalThis.devadidov = undefined;
