import { Image } from "@tiptap/extension-image";

/** A stored picture has a `fileId` and no address, which its view asks for. */
export const DocumentImage = Image.extend({
  addAttributes() {
    return {
      ...this.parent?.(),
      fileId: {
        default: null,
        parseHTML: (element) => element.getAttribute("data-file-id")?.trim() || null,
        renderHTML: ({ fileId }) => {
          const id = typeof fileId === "string" ? fileId.trim() : "";
          return id ? { "data-file-id": id } : {};
        },
      },
      width: size("width"),
      height: size("height"),
    };
  },
  parseHTML: () => [{ tag: "img[src], img[data-file-id]" }],
}).configure({ inline: true });

function size(side: "width" | "height") {
  return {
    default: null,
    parseHTML: (element: HTMLElement) =>
      readSize(element.getAttribute(side)) ?? readSize(element.style[side]),
    renderHTML: ({ [side]: value }: Record<string, unknown>) => {
      const pixels = readSize(value);
      return pixels === null ? {} : { [side]: String(pixels) };
    },
  };
}

/** A size in whole pixels; other units mean nothing outside the page that they come from. */
function readSize(value: unknown): number | null {
  const [, digits] = /^\s*(\d+(?:\.\d+)?)(?:px)?\s*$/.exec(String(value ?? "")) ?? [];
  return Math.round(Number(digits)) || null;
}
