/** Forgets the project's own modules, and with them whatever state an earlier test file left in them. */
import { vi } from "vitest";

vi.resetModules();
// The stand-in for the core that an earlier file has left may lack what this one needs.
globalThis.devadidov = undefined;
