/*
 * Shows a button in a box of the film's proportions; a click replaces it with the player's frame.
 * Without a usable address the button is disabled, so the frame is never made without one.
 */
import type { NodeViewRenderer } from "@tiptap/core";
import { youtubeEmbedAddress } from "#protocol/docs/addresses.ts";
import i18n from "#src/services/i18n.ts";

/** A film of another site: nothing of it loads before somebody wants to see it. */
export const youtubeView =
  (): NodeViewRenderer =>
  ({ node: { attrs } }) => {
    const dom = document.createElement("div");
    dom.className = "kivdoc-film";
    // Each side falls back alone: a missing, zero or unreadable height beside a width of 560 gives
    // 560 / 480.
    const [width, height] = [Number(attrs["width"]) || 640, Number(attrs["height"]) || 480];
    dom.style.aspectRatio = `${width} / ${height}`;
    dom.style.maxWidth = `${width}px`;
    const address = youtubeEmbedAddress(attrs["src"]);
    const button = document.createElement("button");
    button.type = "button";
    button.disabled = !address;
    button.textContent = i18n.t("kivdoc:film.play", "播放 YouTube 视频");
    button.addEventListener("click", () => {
      const frame = document.createElement("iframe");
      frame.src = address!;
      frame.title = button.textContent;
      frame.allow = "fullscreen; encrypted-media; picture-in-picture";
      frame.referrerPolicy = "strict-origin-when-cross-origin";
      dom.replaceChildren(frame);
    });
    dom.append(button);
    return {
      dom,
      // The editor leaves presses on the button alone, but still handles those elsewhere on the
      // box. Ignoring mutations keeps it from taking the swap to the frame for an edit and drawing
      // the block anew.
      stopEvent: ({ target }) => target === button,
      ignoreMutation: () => true,
    };
  };
