import { useEffect, useEffectEvent } from "react";
import type { CanvasTools } from "../canvasTools.ts";
import { insertImages, isImageFile, type SlideImageOptions } from "../images/insertImages.ts";
import { isCanvasUsed, isWriting } from "../keys/isCanvasUsed.ts";
import { useSlidePageClipboard } from "../../store/clipboard.ts";
import type { Deck } from "../../store/deck.ts";
import { editInStep } from "../../store/editInStep.ts";
import {
  packClipboard,
  packPage,
  slideClipboard,
  unpackClipboard,
  unpackPage,
  useSlideClipboardStore,
} from "./elementClipboard.ts";
import { htmlOf, wordsOf } from "./forOthers.ts";
import { pasteText } from "./pasteText.ts";
import { picturesIn, readPictures } from "./storedPictures.ts";

/**
 * Copying, cutting and pasting on the canvas, all by the events of the clipboard: only so it is sure what the person has
 * copied last, here or in another program.
 */
export function useSlidePaste(
  tools: CanvasTools,
  { isReadOnly = false, ...options }: SlideImageOptions & { isReadOnly?: boolean },
) {
  const pasteData = useEffectEvent((event: ClipboardEvent) => {
    const data = event.clipboardData;
    if (!data) return;
    const [text, html] = [data.getData("text/plain"), data.getData("text/html")];
    const file = Array.from(data.files).find(isImageFile);
    if (pasteOwn(tools.deck, html)) return event.preventDefault();
    // office programs add a picture of the words that somebody has copied
    if (file && !text.trim()) void once(tools, () => insertImages(tools, [file], options));
    else if (html || text) pasteContent(tools, options, { html, text });
    else return;
    event.preventDefault();
  });

  useEffect(() => {
    const isMeant = (event: ClipboardEvent) => {
      if (event.defaultPrevented) return false;
      // who works within a table or writes copies that, not the element
      const isWithin = tools.deck.store.getState().editingElementId !== null || isWriting();
      return asked ? asked.tools === tools : isCanvasUsed(tools) && !isWithin;
    };
    const onCopy = (event: ClipboardEvent) => {
      const { clipboardData: data, type } = event;
      if (!data || !isMeant(event)) return;
      const isPage = asked ? asked.what === "page" : document.activeElement?.matches("[data-page-button]");
      const how = type === "cut" ? "cut" : "copy";
      if (isReadOnly && (how === "cut" || !isPage)) return;
      const copied = isPage ? takePage(tools.deck, how) : takeSelection(tools.deck, how);
      if (!copied) return;
      event.preventDefault();
      data.setData("text/plain", copied.words);
      data.setData("text/html", copied.html);
    };
    const onPaste = (event: ClipboardEvent) => !isReadOnly && isMeant(event) && pasteData(event);
    document.addEventListener("copy", onCopy);
    document.addEventListener("cut", onCopy);
    document.addEventListener("paste", onPaste);
    return () => {
      document.removeEventListener("copy", onCopy);
      document.removeEventListener("cut", onCopy);
      document.removeEventListener("paste", onPaste);
    };
  }, [tools, isReadOnly]);

  const tryPasteClipboardImage = async () => {
    const file = await readClipboardImageFile();
    return file ? once(tools, () => insertImages(tools, [file], options)) : false;
  };
  const tryPasteClipboardText = async () => {
    const { html, text } = await readClipboardText();
    return pasteContent(tools, options, { html, text });
  };
  return {
    tryPasteClipboardImage,
    tryPasteClipboardText,
    /** Pastes from a menu what was copied last, here or elsewhere. */
    async paste() {
      const { items } = useSlideClipboardStore.getState();
      const { html, text } = await readClipboardText();
      if (pasteOwn(tools.deck, html)) return;
      const isOurs =
        items.length > 0 && text === wordsOf(items) && (text || !(await readClipboardImageFile()));
      const isPasted =
        !isOurs && (text.trim() ? await tryPasteClipboardText() : await tryPasteClipboardImage());
      if (!isPasted) slideClipboard(tools.deck).paste();
    },
  };
}

/** Pastes what other programs have copied. Of a document its pictures come along, beside its words. */
function pasteContent(
  tools: CanvasTools,
  options: SlideImageOptions,
  { html, text }: { html: string; text: string },
): boolean {
  const pictures = picturesIn(html);
  if (pictures.length === 0) return pasteText(tools.deck, html, text);
  pasteText(tools.deck, html, "");
  const insert = async () => insertImages(tools, await readPictures(pictures, options.onError), options);
  void once(tools, insert);
  return true;
}

const busy = new WeakSet<CanvasTools>();

/** A second press, while the first picture is still being read, would paste it twice. */
async function once(tools: CanvasTools, paste: () => Promise<boolean>): Promise<boolean> {
  if (busy.has(tools)) return false;
  busy.add(tools);
  return paste().finally(() => busy.delete(tools));
}

/** The deck whose menu copies: that has the keyboard while the menu is open. */
let asked: { tools: CanvasTools; what: "selection" | "page" } | undefined;

/** Copies or cuts the selection from menus and the like, as the keys do it. */
export function copySelection(tools: CanvasTools, how: "copy" | "cut"): void {
  const before = useSlideClipboardStore.getState().id;
  copyAsKeysDo({ tools, what: "selection" }, how);
  // the system's clipboard may be closed to the window
  if (useSlideClipboardStore.getState().id === before) takeSelection(tools.deck, how);
}

/** The same for the page that shows. */
export function copyShownPage(tools: CanvasTools, how: "copy" | "cut"): void {
  const before = useSlidePageClipboard.getState().id;
  copyAsKeysDo({ tools, what: "page" }, how);
  if (useSlidePageClipboard.getState().id === before) takePage(tools.deck, how);
}

function copyAsKeysDo(what: NonNullable<typeof asked>, how: "copy" | "cut") {
  asked = what;
  document.execCommand(how);
  asked = undefined;
}

/** What gets into the system's clipboard; nothing where there is nothing to copy. */
interface Copied {
  words: string;
  html: string;
}

function takeSelection(deck: Deck, how: "copy" | "cut"): Copied | undefined {
  if (deck.store.getState().selectedElementIds.length === 0) return undefined;
  slideClipboard(deck)[how]();
  const { items } = useSlideClipboardStore.getState();
  return { words: wordsOf(items), html: packClipboard(htmlOf(items)) };
}

function takePage(deck: Deck, how: "copy" | "cut"): Copied | undefined {
  const { currentPageIndex: index, presentation, copyPage } = deck.store.getState();
  if (!presentation || (how === "cut" && presentation.pages.length < 2)) return undefined;
  if (how === "copy") copyPage(index);
  else editInStep(deck, ({ cutPage }) => cutPage(index));
  const { elements } = useSlidePageClipboard.getState().page!;
  return { words: wordsOf(elements), html: packPage(htmlOf(elements)) };
}

/** Elements go onto the page that shows, a page behind it; false for what comes from elsewhere. */
function pasteOwn(deck: Deck, html: string): boolean {
  const { currentPageIndex } = deck.store.getState();
  if (unpackPage(html)) editInStep(deck, ({ pastePageAfter }) => pastePageAfter(currentPageIndex));
  else if (unpackClipboard(html)) slideClipboard(deck).paste();
  else return false;
  return true;
}

/** The first picture in the system's clipboard; nothing when there is none, or when it may not be read. */
async function readClipboardImageFile(): Promise<File | undefined> {
  try {
    for (const item of await navigator.clipboard.read()) {
      const type = item.types.find((each) => each.startsWith("image/"));
      if (!type) continue;
      const ending = type.slice("image/".length).replace(/\+.*/, "");
      return new File([await item.getType(type)], `pasted-image-${Date.now()}.${ending}`, { type });
    }
  } catch {
    // the person has refused it, or the clipboard is empty
  }
  return undefined;
}

async function readClipboardText(): Promise<{ html: string; text: string }> {
  try {
    const items = await navigator.clipboard.read();
    const read = async (type: string) => {
      const item = items.find(({ types }) => types.includes(type));
      return item ? await (await item.getType(type)).text() : "";
    };
    return { html: await read("text/html"), text: await read("text/plain") };
  } catch {
    return { html: "", text: "" };
  }
}
