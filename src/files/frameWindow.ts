import { norvane } from "#src/bridge/host.ts";

/**
 * Shows HTML that anybody may have written in a window of its own, held as a `ForeignFrame` holds it. False where the
 * browser opens none.
 */
export function openFrameWindow(html: string, title: string): boolean {
  const address = norvane()?.content?.frameAddress?.("closed");
  // public/frame.html
  const opened = address && window.open("/frame.html", "_blank", "popup,width=960,height=720");
  if (!opened) return false;
  const give = ({ source, data }: MessageEvent) => {
    if (source !== opened || data !== "norvane:window-ready") return;
    window.removeEventListener("message", give);
    opened.postMessage({ html, title, address }, location.origin);
  };
  window.addEventListener("message", give);
  return true;
}
