/*
 * Opens the lightbox with one picture, at the address it is already drawn from. The file id goes
 * along only when it is the server's; for a waiting picture the address tells the entry apart.
 */
import type { Editor } from "@tiptap/core";
import type { Attrs } from "@tiptap/pm/model";
import { useResourceLightboxStore } from "#src/files/useResourceLightboxStore.ts";
import { scopeOf } from "../documentScope.ts";
import { isWaiting } from "./waitingPictures.ts";

/** Shows a picture of the text as large as the window. */
export function openImage(editor: Editor, { fileId, alt }: Attrs, url: string): void {
  const stored = isWaiting(fileId) ? undefined : (fileId as string | null);
  useResourceLightboxStore.getState().open([
    {
      id: `kivdoc-image:${scopeOf(editor)?.documentId}:${stored ?? url}`,
      kind: "image",
      url,
      name: alt || "image",
      ...(stored && { fileId: stored }),
    },
  ]);
}
