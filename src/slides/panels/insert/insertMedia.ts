/*
 * Uploads films and sounds and puts elements that refer to them onto the page that was open at the
 * start. Each film is first read in the browser for its size and a still, which is uploaded as its
 * poster. The elements are added together once all uploads have ended, and the store is read again
 * then, as the deck may have changed meanwhile. Without an upload function nothing is inserted.
 */
import { createElementId } from "#protocol/slides/ids.ts";
import type { SlideAudioElement, SlideElement, SlideVideoElement } from "#protocol/slides/model.ts";
import { withTimeout } from "#src/services/flow.ts";
import { validateUploadFile } from "#src/services/uploadRules.ts";
import type { SlideImageOptions } from "../../canvas/images/insertImages.ts";
import type { Deck } from "../../store/deck.ts";
import { editInStep } from "../../store/editInStep.ts";
import { placeFor } from "./newElements.ts";

interface Size {
  width: number;
  height: number;
}
/** The size of a film that this browser can't read. */
const USUAL: Size = { width: 640, height: 360 };
const SOUND: Size = { width: 320, height: 96 };
const SHARE = 0.6;
const MOST_WAIT_MS = 5_000;

/** Puts films and sounds onto the page, all of them as one step to undo. Decks hold none of their bytes. */
export async function insertMedia(
  deck: Deck,
  files: readonly File[],
  { onUploadImage: upload, onError }: SlideImageOptions,
): Promise<void> {
  // Kept as an id, as pages may be moved or left during the uploads. If the page is gone by then,
  // the search gives -1 and nothing is added.
  const pageId = deck.store.getState().currentPage()?.id;
  const accepted = files.filter((file) => {
    const verdict = validateUploadFile(file, "MEDIA");
    if (!verdict.valid) onError?.("validation", verdict.reason);
    return verdict.valid;
  });
  if (!upload || accepted.length === 0) return;
  // The results keep the order of the files, whichever upload ends first.
  const made = await Promise.all(
    accepted.map(async (file) => {
      if (!file.type.startsWith("video/")) return mediaElement(file, await upload(file));
      const { size, still } = await readFilm(file);
      const poster = still && (await upload(still));
      return { ...mediaElement(file, await upload(file), size), ...(poster && { poster }) };
    }),
  );
  const { presentation } = deck.store.getState();
  const pageIndex = presentation?.pages.findIndex(({ id }) => id === pageId) ?? -1;
  if (!presentation || pageIndex < 0) return;
  // A copy that each placed element joins, so that the next one is placed with it in view and the
  // page in the store stays untouched.
  const others: SlideElement[] = [...presentation.pages[pageIndex]!.elements];
  const placed = made.map((element) => {
    const { width, height } = fitted(element, presentation);
    const sized = { ...element, width, height };
    const there = { ...sized, ...placeFor(sized, presentation, others) };
    others.push(there);
    return there;
  });
  editInStep(deck, ({ addElements }) => addElements(placed, pageIndex));
}

function mediaElement(file: File, src: string, size?: Size): SlideVideoElement | SlideAudioElement {
  // Clip.MP4 gives mp4; a name without an ending leaves the field out.
  const ext = /\.(\w+)$/.exec(file.name)?.[1]?.toLowerCase();
  const common = {
    id: createElementId(),
    x: 0,
    y: 0,
    rotate: 0,
    opacity: 1,
    locked: false,
    src,
    autoplay: false,
    ...(ext && { ext }),
  };
  return size
    ? { ...common, type: "video", ...size }
    : { ...common, type: "audio", ...SOUND, color: "#666666", fixedRatio: true, loop: false };
}

function fitted(
  { type, width, height }: SlideElement,
  page: { canvasWidth: number; canvasHeight: number },
): Size {
  if (type === "audio") return { width, height };
  // The smaller ratio keeps the film's shape within both limits. On a page of 1280 by 720 these
  // are 768 and 432, so 640 by 360 is scaled by 1.2 to fill them: small films grow, too.
  const scale = Math.min((page.canvasWidth * SHARE) / width, (page.canvasHeight * SHARE) / height);
  return { width: Math.round(width * scale), height: Math.round(height * scale) };
}

/**
 * Reads a film's size, and a picture of it for all places where films don't play: small copies, paper, and what others
 * see before it starts.
 */
async function readFilm(file: File): Promise<{ size: Size; still?: File | undefined }> {
  const film = document.createElement("video");
  const address = URL.createObjectURL(file);
  // Has to be called before the step that sets off the event, or the event could pass unheard. An
  // error of the film rejects the promise.
  const heard = (event: string) =>
    new Promise((resolve, reject) => {
      film.addEventListener(event, resolve, { once: true });
      film.addEventListener("error", reject, { once: true });
    });
  // Set from inside read, so the real size survives when the seek or the still fails later.
  let size = USUAL;
  const read = async () => {
    const loaded = heard("loadeddata");
    Object.assign(film, { muted: true, preload: "auto", src: address });
    await loaded;
    // Without a picture in the file the usual size stays, and there is no still.
    if (film.videoWidth === 0) return undefined;
    size = { width: film.videoWidth, height: film.videoHeight };
    const there = heard("seeked");
    // many begin in the dark
    film.currentTime = Math.min(1, film.duration / 2 || 0);
    await there;
    return stillOf(film, file.name);
  };
  // A film that fails to load or to be drawn is inserted all the same, without a poster.
  const still = await withTimeout(read(), MOST_WAIT_MS, undefined).catch(() => undefined);
  film.removeAttribute("src");
  URL.revokeObjectURL(address);
  return { size, still };
}

const STILL_PX = 1280;

async function stillOf(film: HTMLVideoElement, name: string): Promise<File> {
  // Scales down, never up: 3840 by 2160 becomes 1280 by 720, while 640 by 360 stays.
  const scale = Math.min(1, STILL_PX / Math.max(film.videoWidth, film.videoHeight));
  const canvas = new OffscreenCanvas(film.videoWidth * scale, film.videoHeight * scale);
  canvas.getContext("2d")!.drawImage(film, 0, 0, canvas.width, canvas.height);
  const picture = await canvas.convertToBlob({ type: "image/jpeg", quality: 0.85 });
  return new File([picture], `${name}.jpg`, { type: picture.type });
}
