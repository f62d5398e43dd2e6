/** What a text in base64 stands for. A picture has millions of letters, hence the plain loop. */
export function bytesOfBase64(text: string): Uint8Array<ArrayBuffer> {
  const letters = decoded(text);
  const bytes = new Uint8Array(letters.length);
  for (let place = 0; place < bytes.length; place++) bytes[place] = letters.charCodeAt(place);
  return bytes;
}

function decoded(text: string): string {
  try {
    return atob(text);
  } catch {
    throw new Error("It is damaged.");
  }
}
