import { DOCUMENT } from "#protocol/api/document.ts";
import { HARMLESS } from "#machine/servedFile.ts";
import type { Backend } from "../core/backend.ts";
import { failure } from "../core/failure.ts";
import { answer, pathId, route } from "../core/http.ts";
import { DAY, SECOND } from "../core/time.ts";
import { admitToDocument } from "./catalog/admit.ts";
import { assetsOf } from "./catalog/records.ts";
import { measurePicture } from "./content/pictures.ts";
import { FILE_CONTEXT } from "./schema.ts";

/** How long addresses of the storage last at least. */
const ADDRESS_LIFE = DAY;

/** What stands in a document beside its text: pictures and pages, which nobody else's document can name. */
export function files(backend: Backend) {
  const { api, storage } = backend;

  api.get(route(DOCUMENT.IMAGE_ASSET, "id", "fileId"), async (c) => {
    const { document } = admitToDocument(backend, c, "viewer");
    const fileId = pathId(c, "fileId");
    // one that was just put in may not have been measured yet
    await measurePicture(backend, document.id, fileId);
    const asset = assetsOf(backend, document.id)[fileId];
    if (!asset) throw failure("NOT_FOUND");
    return answer<typeof DOCUMENT.IMAGE_ASSET>(c, { ...asset, expires_in: ADDRESS_LIFE / SECOND });
  });

  api.get(route(DOCUMENT.HTML_ARTIFACT, "id", "fileId"), async (c) => {
    const { document } = admitToDocument(backend, c, "viewer");
    const content = await storage.contentOf(pathId(c, "fileId"), FILE_CONTEXT, document.id);
    if (!content) throw failure("NOT_FOUND");
    return c.body(content as Uint8Array<ArrayBuffer>, 200, { ...HARMLESS, "Content-Type": "text/html" });
  });
}
