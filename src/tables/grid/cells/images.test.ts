/*
 * Runs the picture cache against a fake `Image` and `createImageBitmap`, so no test needs a
 * network or a real decoder. `requested` records each address that a load sets, and `arrive` holds
 * one callback per decode, which lets a test decide when a picture comes or breaks. Loads begin
 * after an awaited resolver, so tests wait for `requested` before they let anything arrive.
 */
import { beforeEach, expect, it, vi } from "vitest";
import { CellImageCache } from "./images.ts";

const requested: string[] = [];
let arrive: (() => void)[] = [];

beforeEach(() => {
  requested.length = 0;
  arrive = [];
  vi.stubGlobal(
    "Image",
    class {
      naturalWidth = 10;
      naturalHeight = 10;
      url = "";
      set src(url: string) {
        this.url = url;
        // Aborting a load sets `src` to an empty string, which must not count as a request.
        if (url) requested.push(url);
      }
      decode() {
        return new Promise<void>((resolve, reject) =>
          arrive.push(() => (this.url.includes("broken") ? reject(new Error("broken")) : resolve())),
        );
      }
    },
  );
  vi.stubGlobal("createImageBitmap", async () => ({ close: vi.fn() }));
  return () => {
    vi.useRealTimers();
    vi.unstubAllGlobals();
  };
});

async function letArrive() {
  for (const one of arrive.splice(0)) one();
  await vi.waitFor(() => expect(arrive).toEqual([]));
  // The rest of a load runs in promise callbacks; they are done before `setImmediate` fires, so
  // `onLoaded` can be checked right after.
  await new Promise((done) => setImmediate(done));
}

it("loads a picture once for all the cells and frames that show it", async () => {
  const onLoaded = vi.fn();
  const images = new CellImageCache(onLoaded);
  const frame = () => {
    const shown = [images.loadOrGetImage("a"), images.loadOrGetImage("a")];
    images.endFrame();
    return shown.map(Boolean);
  };
  expect(frame()).toEqual([false, false]);
  await vi.waitFor(() => expect(requested).toEqual(["a"]));
  expect(frame()).toEqual([false, false]);
  await letArrive();
  expect(onLoaded).toHaveBeenCalledOnce();
  expect(frame()).toEqual([true, true]);
  expect(requested).toEqual(["a"]);
});

it("doesn't ask for a broken picture in every frame, but does again later", async () => {
  const images = new CellImageCache(() => {});
  images.loadOrGetImage("broken");
  await vi.waitFor(() => expect(requested).toHaveLength(1));
  await letArrive();
  for (let frame = 0; frame < 10; frame++) {
    images.loadOrGetImage("broken");
    images.endFrame();
  }
  expect(requested).toHaveLength(1);
  // A minute is well beyond the ten seconds for which a failure blocks new requests.
  vi.spyOn(Date, "now").mockReturnValue(Date.now() + 60_000);
  images.loadOrGetImage("broken");
  await vi.waitFor(() => expect(requested).toHaveLength(2));
});

it("lets go of what was scrolled away before it came, and of the oldest beyond its size", async () => {
  const onLoaded = vi.fn();
  const images = new CellImageCache(onLoaded, 2);
  images.loadOrGetImage("gone");
  await vi.waitFor(() => expect(requested).toEqual(["gone"]));
  // The first call only clears the mark that "gone" was wanted; the second finds it unwanted and
  // still loading, and aborts it.
  images.endFrame();
  images.endFrame();
  await letArrive();
  expect(onLoaded).not.toHaveBeenCalled();

  // With room for two, the frame that shows "3" finds three entries and drops "1", the one used
  // longest ago.
  for (const url of ["1", "2", "3"]) {
    images.loadOrGetImage(url);
    await vi.waitFor(() => expect(requested.at(-1)).toBe(url));
    await letArrive();
    images.endFrame();
  }
  images.loadOrGetImage("3");
  images.endFrame();
  expect(
    [images.loadOrGetImage("3"), images.loadOrGetImage("2"), images.loadOrGetImage("1")].map(Boolean),
  ).toEqual([true, true, false]);
});
