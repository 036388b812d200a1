import { norvane } from "#src/bridge/host.ts";
import { isRecord } from "#src/bridge/values.ts";

/**
 * Shows HTML that anybody may have written in a window of its own, held as a `ForeignFrame` holds it. What its scripts
 * send at a press of the person comes here. False where the browser opens none.
 */
export function openFrameWindow(html: string, title: string, onPress?: (data: unknown) => void): boolean {
  const address = norvane()?.content?.frameAddress?.("closed");
  // public/frame.html
  const opened = address && window.open("/frame.html", "_blank", "popup,width=960,height=720");
  if (!opened) return false;
  const listen = ({ source, data }: MessageEvent) => {
    if (opened.closed) window.removeEventListener("message", listen);
    if (source !== opened) return;
    if (data === "norvane:window-ready") opened.postMessage({ html, title, address }, location.origin);
    else if (isRecord(data)) onPress?.(data["pressed"]);
  };
  window.addEventListener("message", listen);
  return true;
}
