import type { SlidePage } from "#protocol/slides/model.ts";
import { toLocalFileUrl } from "#src/files/localFileUrl.ts";

const STORED = /norvane-file:\/\/asset\/[\w-]+(?![\w:-])/g;

/** Reads the pictures of all pages ahead: where people speak, the network may fail. */
export function loadPictures(pages: readonly SlidePage[]): void {
  // films are read as they play
  const text = JSON.stringify(pages, (_, value: { type?: unknown; poster?: unknown } | null) =>
    value?.type === "video" || value?.type === "audio" ? value.poster : value,
  );
  for (const file of new Set(text.match(STORED))) {
    const address = toLocalFileUrl(file);
    if (address) new Image().src = address;
  }
}
