import { join } from "node:path";
import type { Context } from "hono";
import { saveBody } from "../../core/saveBody.ts";
import type { FileReader } from "./fileReader.ts";
import type { UnpackedRequest } from "./reading/unpackRequest.ts";

const MOST_BYTES = 150 * 1024 * 1024;

export interface ReceivedFile extends UnpackedRequest {
  path: string;
}

/** Lays a request's body down unread, and has a thread take it apart: parsing it here would hold everybody up. */
export async function receiveRequest(c: Context, reader: FileReader, folder: string): Promise<ReceivedFile> {
  const [path, filePath] = [join(folder, "request"), join(folder, "file")];
  await saveBody(c, path, MOST_BYTES);
  const contentType = c.req.header("Content-Type") ?? "";
  const unpacked = await reader.ask("unpack", { path, contentType, filePath }, c.req.raw.signal);
  return { ...unpacked, path: filePath };
}

/** A body that is the file itself. */
export async function receiveFile(c: Context, folder: string): Promise<string> {
  const path = join(folder, "file");
  await saveBody(c, path, MOST_BYTES);
  return path;
}
