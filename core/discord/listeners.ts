export * from "../../common/listeners.ts";
