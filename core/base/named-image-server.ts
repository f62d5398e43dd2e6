/**
 * The image server that a person runs and names in the environment; empty without one. Where none was named when Tavro
 * started, nothing offers to paint with it.
 */
export const namedImageServer = (): string => process.env["DEVADIDOV_COMFY_HOST"]?.trim() ?? "";
