import { directUpload } from "#src/services/directUpload.ts";
import { validateUploadFile } from "#src/services/uploadRules.ts";
import { STORED_ASSET } from "../assets.ts";

/** Keeps a picture for one deck alone, and answers what its elements name. Fails as uploads do. */
export async function storePicture(deckId: string, file: File): Promise<string> {
  const verdict = validateUploadFile(file, "IMAGE");
  if (!verdict.valid) throw new Error(verdict.reason);
  const { fileId } = await directUpload(file, file.name, {
    folder: "kivslide/images",
    module: "kivslide",
    contextType: "slide",
    contextId: deckId,
    isPublic: false,
  });
  if (!fileId) throw new Error("The picture was stored without an id");
  return STORED_ASSET + fileId;
}
