import { withQuery } from "#protocol/api/path.ts";
import { SLIDE, type SlideProject } from "#protocol/api/slide.ts";
import type { DrawingCommands, DrawnProject } from "#protocol/slides/drawing.ts";
import type { Presentation } from "#protocol/slides/model.ts";
import { type AssetAddress, STORED_ASSET } from "../elements/assets.ts";
import { toDataUri } from "../exchange/pptx/sources.ts";
import { findFaults } from "./faults.ts";

declare global {
  interface Window {
    /** What the backend can ask of the hidden page, once all of it is drawn. */
    drawing?: DrawingCommands;
  }
}

export const pictureAddress = (ticket: string, src: string): string =>
  `/api${withQuery(SLIDE.DRAWING_PICTURE(ticket), { src })}`;

export const drawingCommands = (
  project: DrawnProject,
  presentation: Presentation,
  addressOf: AssetAddress,
): DrawingCommands => ({
  async writePptx() {
    const { exportPresentationToPptx } = await import("../exchange/pptx/exportPresentation.ts");
    const warnings = new Array<string>();
    const file = await exportPresentationToPptx(presentation, {
      embeddedFonts: project.embedded_fonts,
      addressOf,
      extensionOf: (src) => extensionIn(project, src),
      textScaleOf,
      normalizeImageForExport: ({ src }) => readAsData(pictureAddress(project.ticket, src)),
      onWarning: ({ code, message }) => {
        // the others tell how a picture got there all the same
        if (code === "image_placeholder_fallback" || code === "media_embed_failed") warnings.push(message);
      },
    });
    return { file, warnings };
  },
  show(pageId) {
    for (const page of document.querySelectorAll<HTMLElement>("[data-page-id]"))
      page.hidden = page.dataset["pageId"] !== pageId;
  },
  mark,
  findFaults: () => findFaults(document.body, presentation),
});

const EXTENSIONS: Readonly<Record<string, string>> = {
  jpeg: "jpg",
  "svg+xml": "svg",
  quicktime: "mov",
  mpeg: "mp3",
  "x-wav": "wav",
};

/** The ending of a stored file, whose address doesn't say it. */
function extensionIn({ assets }: SlideProject, src: string): string | undefined {
  const type = src.startsWith(STORED_ASSET) ? assets[src.slice(STORED_ASSET.length)]?.type : undefined;
  const subtype = type?.split("/")[1]?.toLowerCase();
  return subtype && (EXTENSIONS[subtype] ?? subtype);
}

function textScaleOf(elementId: string): number | undefined {
  const words = document.querySelector<HTMLElement>(
    `[data-element-id="${CSS.escape(elementId)}"] .kivslide-text-content`,
  );
  const scale = /scale\(([\d.]+)\)/.exec(words?.style.transform ?? "")?.[1];
  return scale === undefined ? undefined : Number(scale);
}

async function readAsData(address: string): Promise<string | undefined> {
  const response = await fetch(address);
  if (!response.ok) return undefined;
  return toDataUri(await response.blob());
}

const MARK = "#2f6fde";
/** The size of the elements' numbers, readable also where the picture is shown a third as large. */
const NUMBER_PX = 40;

/** Numbers elements, in a layer over the page, so that nothing in it moves. */
function mark(elementIds: readonly string[]): void {
  for (const [at, id] of elementIds.entries()) {
    const element = document.querySelector(`[data-element-id="${CSS.escape(id)}"]`);
    if (!element) continue;
    const { left, top, width, height } = element.getBoundingClientRect();
    const frame = document.createElement("div");
    Object.assign(frame.style, {
      position: "absolute",
      left: `${left + scrollX - 3}px`,
      top: `${top + scrollY - 3}px`,
      width: `${width + 6}px`,
      height: `${height + 6}px`,
      boxSizing: "border-box",
      border: `3px solid ${MARK}`,
    });
    const number = document.createElement("span");
    number.textContent = String(at + 1);
    Object.assign(number.style, {
      position: "absolute",
      left: "-3px",
      // it covers the element's own words only where there is no place above
      top: top + scrollY < NUMBER_PX ? "-3px" : `${-NUMBER_PX}px`,
      minWidth: `${NUMBER_PX}px`,
      padding: "0 8px",
      boxSizing: "border-box",
      background: MARK,
      color: "#ffffff",
      font: `700 28px/${NUMBER_PX}px sans-serif`,
      textAlign: "center",
    });
    frame.append(number);
    document.body.append(frame);
  }
}
