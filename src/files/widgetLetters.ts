import INTER_URL from "@fontsource-variable/inter/files/inter-latin-wght-normal.woff2?url";
import { useEffect } from "react";
import { create } from "zustand";
import { toBase64 } from "#src/services/base64.ts";
import { createLogger } from "#src/services/log.ts";

const log = createLogger("Widget");

/**
 * The window's letters as a style, for what agents draw: it stands in frames and pictures that load nothing, and its
 * words would be wider or narrower on every system. Undefined until they have come, empty where they can't.
 */
const useLetters = create<{ style: string | undefined }>(() => ({ style: undefined }));

export const widgetLetterStyle = (): string => useLetters.getState().style ?? "";

/** Whether they are here. Whoever asks is drawn again when they come. */
export function useWidgetLetters(): boolean {
  useEffect(() => void (loading ??= load()), []);
  return useLetters(({ style }) => style !== undefined);
}

let loading: Promise<void> | undefined;

async function load(): Promise<void> {
  let style = "";
  try {
    const font = new Uint8Array(await (await fetch(INTER_URL)).arrayBuffer());
    const source = `url(data:font/woff2;base64,${toBase64(font)})`;
    style = `@font-face { font-family: Inter; font-weight: 100 900; src: ${source} format("woff2"); }`;
  } catch (error) {
    log.warn("widgets get the system's letters:", error);
  }
  useLetters.setState({ style });
}
