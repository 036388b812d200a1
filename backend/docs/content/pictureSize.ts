interface Size {
  width: number;
  height: number;
}

/**
 * How large a picture shows, by the first bytes of its file; nothing for kinds without a size and for anything that only
 * looks like a picture.
 */
export function pictureSize(bytes: Uint8Array): Size | undefined {
  const view = new DataView(bytes.buffer, bytes.byteOffset, bytes.byteLength);
  const startsWith = (text: string, at = 0) =>
    [...text].every((letter, index) => bytes[at + index] === letter.charCodeAt(0));
  try {
    const size = startsWith("\x89PNG\r\n\x1a\n")
      ? { width: view.getUint32(16), height: view.getUint32(20) }
      : startsWith("GIF8")
        ? { width: view.getUint16(6, true), height: view.getUint16(8, true) }
        : startsWith("BM")
          ? { width: view.getInt32(18, true), height: Math.abs(view.getInt32(22, true)) }
          : startsWith("RIFF") && startsWith("WEBP", 8)
            ? webpSize(view, startsWith)
            : startsWith("\xff\xd8")
              ? jpegSize(view)
              : undefined;
    return size && size.width > 0 && size.height > 0 ? size : undefined;
  } catch {
    // it ends before its size
    return undefined;
  }
}

function webpSize(view: DataView, startsWith: (text: string, at: number) => boolean): Size | undefined {
  const uint24 = (at: number) => view.getUint16(at, true) + view.getUint8(at + 2) * 0x10000;
  if (startsWith("VP8X", 12)) return { width: uint24(24) + 1, height: uint24(27) + 1 };
  if (startsWith("VP8L", 12)) {
    const bits = view.getUint32(21, true);
    return { width: (bits & 0x3fff) + 1, height: ((bits >> 14) & 0x3fff) + 1 };
  }
  if (!startsWith("VP8 ", 12)) return undefined;
  return { width: view.getUint16(26, true) & 0x3fff, height: view.getUint16(28, true) & 0x3fff };
}

/**
 * The size of a JPEG picture. Its parts follow each other, each with its length. Cameras note in one of them how they
 * were held.
 */
function jpegSize(view: DataView): Size | undefined {
  let isTurned = false;
  for (let at = 2; ; at += 2 + view.getUint16(at + 2)) {
    const marker = view.getUint16(at);
    if (marker < 0xffc0 || marker === 0xffda) return undefined;
    if (marker === 0xffe1) isTurned ||= isTurnedBy(view, at + 4);
    const isFrame = marker <= 0xffcf && ![0xffc4, 0xffc8, 0xffcc].includes(marker);
    if (!isFrame) continue;
    const [height, width] = [view.getUint16(at + 5), view.getUint16(at + 7)];
    return isTurned ? { width: height, height: width } : { width, height };
  }
}

/** Whether these notes say that the picture lies on its side. */
function isTurnedBy(view: DataView, start: number): boolean {
  if (view.getUint32(start) !== 0x45786966) return false; // "Exif"
  const base = start + 6;
  const isLittle = view.getUint16(base) === 0x4949;
  const first = base + view.getUint32(base + 4, isLittle);
  const count = view.getUint16(first, isLittle);
  for (let entry = first + 2; entry < first + 2 + count * 12; entry += 12)
    if (view.getUint16(entry, isLittle) === 0x0112) return view.getUint16(entry + 8, isLittle) >= 5;
  return false;
}
