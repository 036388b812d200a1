/** Services read no more of a picture than this, and every further request carries it again. */
const MAX_SIDE = 1_568;
const MAX_BYTES = 300_000;

export interface FitPicture {
  mediaType: "image/jpeg" | "image/png";
  data: Uint8Array;
  width?: number;
  height?: number;
}

/** A picture as every model that sees takes it; nothing for what is no picture, or a damaged one. */
export async function fitPicture(bytes: Uint8Array): Promise<FitPicture | null> {
  const { default: sharp } = await import("sharp");
  try {
    const picture = sharp(bytes).autoOrient();
    const { format, width, height, hasAlpha, orientation = 1 } = await picture.metadata();
    const isUpright = orientation === 1;
    const isSmall = isUpright && bytes.length <= MAX_BYTES && Math.max(width, height) <= MAX_SIDE;
    const size = { width: MAX_SIDE, height: MAX_SIDE, fit: "inside", withoutEnlargement: true } as const;
    const fitting = picture.resize(size);
    if (isSmall && (format === "png" || format === "jpeg")) {
      // a damaged one would be refused, and with it the whole conversation
      await fitting.clone().stats();
      return { ...asFit(bytes), width, height };
    }
    const whole = { resolveWithObject: true } as const;
    if (hasAlpha) {
      const png = await fitting.clone().png().toBuffer(whole);
      if (png.data.length <= MAX_BYTES) return withSize(png);
    }
    return withSize(await fitting.flatten({ background: "white" }).jpeg({ quality: 80 }).toBuffer(whole));
  } catch {
    return null;
  }
}

const withSize = ({ data, info }: { data: Buffer; info: { width: number; height: number } }): FitPicture => ({
  ...asFit(data),
  width: info.width,
  height: info.height,
});

/** A picture that was made to fit before, with its type read from its first byte. */
export const asFit = (data: Uint8Array): FitPicture => ({
  mediaType: data[0] === 0x89 ? "image/png" : "image/jpeg",
  data,
});
