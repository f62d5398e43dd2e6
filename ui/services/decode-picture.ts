/** What a browser decodes and draws on any machine. */
export const LONGEST_SIDE_PX = 16_384;

interface Size {
  width: number;
  height: number;
}

export class PictureTooLargeError extends Error {
  readonly width: number;
  readonly height: number;

  constructor({ width, height }: Size) {
    super(`a picture of ${width} by ${height} pixels is too large`);
    this.width = width;
    this.height = height;
  }
}

/** Its size is known before it is decoded, and a file of a few kilobytes can stand for gigabytes. Rejects for what is no picture. */
export async function decodePicture(file: Blob): Promise<ImageBitmap> {
  const size = await measure(file);
  if (Math.max(size.width, size.height) > LONGEST_SIDE_PX) throw new PictureTooLargeError(size);
  return createImageBitmap(file);
}

async function measure(file: Blob): Promise<Size> {
  const address = URL.createObjectURL(file);
  try {
    const picture = new Image();
    await new Promise((resolve, reject) => {
      picture.onload = resolve;
      picture.onerror = () => reject(new Error("this is no picture"));
      picture.src = address;
    });
    return { width: picture.naturalWidth, height: picture.naturalHeight };
  } finally {
    URL.revokeObjectURL(address);
  }
}
