/** An answer that is read whole could fill the memory. This one's body fails once it is longer than that. */
export function boundedAnswer(answer: Response, mostBytes: number): Response {
  if (!answer.body) return answer;
  let received = 0;
  const counted = new TransformStream<Uint8Array, Uint8Array>({
    transform(chunk, body) {
      received += chunk.length;
      if (received > mostBytes) throw new RangeError(`an answer of more than ${mostBytes} bytes`);
      body.enqueue(chunk);
    },
  });
  return new Response(answer.body.pipeThrough(counted), answer);
}
