const MIN_WIDTH = 48;

interface WidthHandleOptions {
  picture: HTMLImageElement;
  /** Called with the new width, once for each drag. */
  onCommit(width: number): void;
}

/** A handle at the right edge of a picture, to drag it wider or narrower. It never gets wider than the text. */
export function widthHandle({ picture, onCommit }: WidthHandleOptions): HTMLElement {
  const handle = document.createElement("span");
  handle.className = "kivdoc-image-handle";
  let drag: { startX: number; startWidth: number; room: number } | undefined;

  handle.addEventListener("pointerdown", (event) => {
    if (event.button !== 0) return;
    event.preventDefault();
    handle.setPointerCapture(event.pointerId);
    const room = handle.closest("p, li, td, th, h1, h2, h3, .kivdoc-text")?.clientWidth ?? Infinity;
    drag = { startX: event.clientX, startWidth: picture.offsetWidth, room };
  });
  handle.addEventListener("pointermove", ({ clientX }) => {
    if (!drag) return;
    const wanted = drag.startWidth + clientX - drag.startX;
    picture.style.width = `${Math.round(Math.max(MIN_WIDTH, Math.min(wanted, drag.room)))}px`;
    picture.style.aspectRatio = "";
  });
  handle.addEventListener("lostpointercapture", () => {
    const { startWidth } = drag ?? {};
    drag = undefined;
    if (picture.offsetWidth !== startWidth) onCommit(picture.offsetWidth);
  });
  return handle;
}
