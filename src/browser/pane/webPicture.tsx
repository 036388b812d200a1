/*
 * Shows a page on a canvas and passes what a person does to it on through `onInput`. An invisible
 * textarea holds the focus, so keys, input-method words and clipboard events arrive there, while
 * `usePointer` hears the mouse and the wheel on the box around both. A mouse press joins the two,
 * as it moves the textarea under the pointer and focuses it. The textarea is only a passage: its
 * text is sent on and then cleared, so the next event carries nothing old.
 */
import { type RefObject, useEffect, useEffectEvent, useId, useRef } from "react";
import { useTranslation } from "react-i18next";
import type { WebPageInput } from "#protocol/host/browserView.ts";
import { belongsToPage, toKeyInput, toMouseInput, toWheelInput } from "./typing.ts";

export interface WebPictureProps {
  canvasRef: RefObject<HTMLCanvasElement | null>;
  /** Where the person types. */
  fieldRef: RefObject<HTMLTextAreaElement | null>;
  /**
   * Names the textarea for screen readers, since the canvas is hidden from them.
   */
  title: string;
  cursor: string;
  onInput: (input: WebPageInput) => void;
  /** Takes a key; true when it was one of ours. */
  onKey: (event: KeyboardEvent) => boolean;
  /**
   * 1 when the wheel turns up with Ctrl held, -1 otherwise.
   */
  onZoom: (step: 1 | -1) => void;
  /** The marked text, for the clipboard. */
  onCopy: () => void;
}

/** The page as its browser draws it, with all that a person does to it. */
export function WebPicture(props: WebPictureProps) {
  const { canvasRef, fieldRef, title, cursor, onInput } = props;
  const { t } = useTranslation("crawl");
  const hintId = useId();
  const boxRef = useRef<HTMLDivElement>(null);
  usePointer(boxRef, fieldRef, props);

  return (
    <div ref={boxRef} style={{ cursor }} className="absolute inset-0 touch-none overflow-hidden">
      <span id={hintId} className="sr-only">
        {t("page.typing", "网页以画面显示。按 Ctrl+L 离开网页，回到地址栏。")}
      </span>
      <canvas ref={canvasRef} aria-hidden className="size-full object-contain object-left-top" />
      <textarea
        ref={fieldRef}
        aria-label={title}
        aria-describedby={hintId}
        autoCapitalize="off"
        autoComplete="off"
        autoCorrect="off"
        spellCheck={false}
        className="pointer-events-none absolute top-0 left-0 h-5 w-px resize-none overflow-hidden border-0 p-0 opacity-0 outline-none"
        onKeyDown={(event) => {
          const { nativeEvent } = event;
          // the key belongs to the input method
          if (nativeEvent.isComposing || nativeEvent.keyCode === 229) return;
          // Our own keys are asked for first, so a shortcut that `onKey` takes isn't pressed in
          // the page as well.
          if (props.onKey(nativeEvent)) return event.preventDefault();
          // what comes of these tells the clipboard's own event
          if (!belongsToPage(nativeEvent)) return;
          // Without this the key would also type into the textarea, and `onInput` below would send
          // the same letter a second time.
          event.preventDefault();
          event.stopPropagation();
          onInput(toKeyInput(nativeEvent));
        }}
        onKeyUp={({ nativeEvent }) => {
          if (!nativeEvent.isComposing && belongsToPage(nativeEvent)) onInput(toKeyInput(nativeEvent));
        }}
        onCompositionUpdate={({ data }) => onInput({ kind: "composition", text: data })}
        onCompositionEnd={({ data, currentTarget }) => {
          // An end without words means the person gave them up; the empty composition then
          // replaces the last one that was sent.
          onInput(data ? { kind: "text", text: data } : { kind: "composition", text: "" });
          currentTarget.value = "";
        }}
        onInput={({ nativeEvent, currentTarget }) => {
          // emoji and dictation come without a key
          if ((nativeEvent as InputEvent).isComposing) return;
          // The whole value can go out because each earlier text was cleared.
          if (currentTarget.value) onInput({ kind: "text", text: currentTarget.value });
          currentTarget.value = "";
        }}
        onPaste={(event) => {
          event.preventDefault();
          const text = event.clipboardData.getData("text/plain");
          if (text) onInput({ kind: "text", text });
        }}
        onCopy={(event) => {
          event.preventDefault();
          props.onCopy();
        }}
        onCut={(event) => {
          event.preventDefault();
          props.onCopy();
          // The copy is asked for first, while the marked text is still there; then the page gets
          // an X pressed and released, to do its own part of the cut.
          const cut = {
            kind: "key",
            key: "x",
            code: "KeyX",
            keyCode: 88,
            location: 0,
            isRepeat: false,
          } as const;
          for (const type of ["down", "up"] as const) onInput({ ...cut, type, modifiers: 2 });
        }}
      />
    </div>
  );
}

function usePointer(
  boxRef: RefObject<HTMLDivElement | null>,
  fieldRef: RefObject<HTMLTextAreaElement | null>,
  { onInput, onZoom }: Pick<WebPictureProps, "onInput" | "onZoom">,
) {
  // Effect events call the newest callbacks without being dependencies, so a new `onInput` doesn't
  // tear down the listeners and drop a waiting move.
  const send = useEffectEvent(onInput);
  const zoom = useEffectEvent(onZoom);
  useEffect(() => {
    const box = boxRef.current!;
    const place = () => box.getBoundingClientRect();
    let moved: MouseEvent | undefined;
    let frame = 0;
    /** The page hears of one place in each frame. */
    const flush = () => {
      // A press or release also calls this ahead of the frame, so the frame still waiting is
      // called off. With 0 this does nothing.
      cancelAnimationFrame(frame);
      frame = 0;
      if (moved) send(toMouseInput(moved, "move", place()));
      moved = undefined;
    };
    const listeners: { [Name in keyof HTMLElementEventMap]?: (event: HTMLElementEventMap[Name]) => void } = {
      // who marks a text may leave the picture on the way
      pointerdown: (event) => box.setPointerCapture(event.pointerId),
      mousemove(event) {
        moved = event;
        // Asks for a frame only when none is waiting: three moves before it leave one request, and
        // the last of them is sent.
        frame ||= requestAnimationFrame(flush);
      },
      mousedown(event) {
        event.preventDefault();
        // The waiting move has to go before the press, or the page would hear of an older place
        // after the button went down.
        flush();
        const { left, top } = place();
        const field = fieldRef.current!;
        // the input method shows its words there
        field.style.left = `${event.clientX - left}px`;
        field.style.top = `${event.clientY - top}px`;
        field.focus({ preventScroll: true });
        send(toMouseInput(event, "down", place()));
      },
      mouseup(event) {
        flush();
        send(toMouseInput(event, "up", place()));
      },
      contextmenu: (event) => event.preventDefault(),
      wheel(event) {
        event.preventDefault();
        // Browsers also report a trackpad pinch as a wheel with `ctrlKey` set.
        if (event.ctrlKey) zoom(event.deltaY < 0 ? 1 : -1);
        else send(toWheelInput(event, place()));
      },
    };
    const added = Object.entries(listeners) as [string, (event: Event) => void][];
    // A passive listener couldn't prevent the default, and the window itself would scroll or zoom.
    for (const [name, listener] of added) box.addEventListener(name, listener, { passive: false });
    return () => {
      cancelAnimationFrame(frame);
      for (const [name, listener] of added) box.removeEventListener(name, listener);
    };
  }, [boxRef, fieldRef]);
}
