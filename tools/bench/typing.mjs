/** From each key to the next painted frame, in milliseconds, while somebody types quickly into the focused field. */
export async function measureTyping(page, text = "and nobody counts them twice ") {
  await page.evaluate(() => {
    const delays = [];
    const onKey = (event) => {
      // A task that follows a frame's callbacks runs when that frame has been painted.
      requestAnimationFrame(() => {
        const { port1, port2 } = new MessageChannel();
        port1.onmessage = () => delays.push(performance.now() - event.timeStamp);
        port2.postMessage(null);
      });
    };
    addEventListener("keydown", onKey, true);
    window.endTypingMeasure = () => {
      removeEventListener("keydown", onKey, true);
      return delays;
    };
  });
  await page.keyboard.type(text.repeat(2), { delay: 60 });
  await page.waitForTimeout(200);
  const delays = await page.evaluate(() => window.endTypingMeasure());
  const sorted = delays.toSorted((one, other) => one - other);
  const at = (share) => sorted[Math.floor(sorted.length * share)];
  return { median: at(0.5), slowest5Percent: at(0.95) };
}
