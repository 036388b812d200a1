/** The pictures in cells: thumbnails and faces. Those that were seen last stay, small enough to paint in every frame. */
export class CellImageCache {
  private readonly cache = new Map<string, CellImage>();

  private readonly onLoaded: () => void;
  private readonly maxCacheSize: number;

  /** `onLoaded`: one that was asked for can now be painted. */
  constructor(onLoaded: () => void, maxCacheSize = 500) {
    this.onLoaded = onLoaded;
    this.maxCacheSize = maxCacheSize;
  }

  /** Loads a picture; nothing while it is on its way: a paint then shows something else in its place. */
  loadOrGetImage(url: string, { cacheKey = url, resolveUrl }: ImageOptions = {}): ImageBitmap | undefined {
    let image = this.cache.get(cacheKey);
    if (image?.failedAt && Date.now() - image.failedAt > RETRY_MS) image = undefined;
    if (!image) {
      image = { abort: new AbortController() };
      void this.load(image, resolveUrl ?? (() => Promise.resolve(url)));
    }
    // the one used last stands last
    this.cache.delete(cacheKey);
    this.cache.set(cacheKey, image);
    image.isWanted = true;
    return image.bitmap;
  }

  /** Called after each frame: what it didn't ask for has left the screen, and needn't arrive any more. */
  endFrame(): void {
    for (const [key, image] of this.cache) {
      const isLoading = !image.bitmap && !image.failedAt;
      if (!image.isWanted && (isLoading || this.cache.size > this.maxCacheSize)) {
        this.cache.delete(key);
        image.abort.abort();
        image.bitmap?.close();
      }
      image.isWanted = false;
    }
  }

  end(): void {
    for (const image of this.cache.values()) {
      image.abort.abort();
      image.bitmap?.close();
    }
    this.cache.clear();
  }

  private async load(image: CellImage, resolveUrl: () => Promise<string>): Promise<void> {
    try {
      const url = await resolveUrl();
      if (image.abort.signal.aborted) return;
      if (!url) throw new Error("Image URL resolver returned an empty URL");
      const bitmap = await smallPicture(url, image.abort.signal);
      if (image.abort.signal.aborted) bitmap.close();
      else image.bitmap = bitmap;
    } catch {
      // its cell keeps the placeholder, and asks again after a while
      image.failedAt = Date.now();
    }
    if (!image.abort.signal.aborted) this.onLoaded();
  }
}

interface CellImage {
  bitmap?: ImageBitmap;
  failedAt?: number;
  abort: AbortController;
  isWanted?: boolean;
}

export interface ImageOptions {
  /** The name by which the picture is known when its address changes. */
  cacheKey?: string;
  resolveUrl?: () => Promise<string>;
}

/** Every paint asks for a picture anew; one that can't be loaded shall not be requested sixty times a second. */
const RETRY_MS = 10_000;

/** The highest row, on a dense screen. */
const MAX_HEIGHT = 320;

async function smallPicture(url: string, signal: AbortSignal): Promise<ImageBitmap> {
  const element = new Image();
  const stop = () => (element.src = "");
  signal.addEventListener("abort", stop);
  try {
    element.src = url;
    await element.decode();
  } finally {
    signal.removeEventListener("abort", stop);
  }
  // drawings may have no size of their own
  const [width, height] = [element.naturalWidth || 64, element.naturalHeight || 64];
  const scale = Math.min(1, MAX_HEIGHT / height);
  return createImageBitmap(element, {
    resizeWidth: Math.max(1, Math.round(width * scale)),
    resizeHeight: Math.max(1, Math.round(height * scale)),
    resizeQuality: "high",
  });
}
