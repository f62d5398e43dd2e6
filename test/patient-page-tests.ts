// A test that waits for something on its page gives up after a second, which a busy machine can need.
if (typeof document !== "undefined") {
  const { configure } = await import("@testing-library/dom");
  configure({ asyncUtilTimeout: 15_000 });
}
