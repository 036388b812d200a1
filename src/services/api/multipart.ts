import type { MultipartEntry } from "#protocol/host/http.ts";
import { toBase64 } from "../base64.ts";

/** A form in the shape in which the host takes it; files of unknown type get `fallbackType`. */
export function toMultipartEntries(form: FormData, fallbackType?: string): Promise<MultipartEntry[]> {
  return Promise.all(
    [...form].map(async ([name, value]) => {
      if (typeof value === "string") return { name, base64: toBase64(new TextEncoder().encode(value)) };
      const contentType = value.type || fallbackType;
      return {
        name,
        filename: value.name,
        ...(contentType && { contentType }),
        bytes: new Uint8Array(await value.arrayBuffer()),
      };
    }),
  );
}
