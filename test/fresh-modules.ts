/** Forgets the project's own modules, and with them whatever state an earlier test file left in them. */
import { vi } from "vitest";

vi.resetModules();
