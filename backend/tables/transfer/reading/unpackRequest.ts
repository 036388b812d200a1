import { readFile, writeFile } from "node:fs/promises";
import { type RequestBody, unpackForm } from "../../../core/unpackForm.ts";
import { isObject, parseJson } from "./json.ts";
import { UnreadFile } from "./rows.ts";

export interface RequestToUnpack extends RequestBody {
  /** The path where the file is laid that the request carries. */
  filePath: string;
}

export interface UnpackedRequest {
  /** Everything beside the file; of forms as text. */
  members: Record<string, unknown>;
  /** The file's name in the form. */
  fileName: string;
  hasFile: boolean;
}

const TEXTS = { csv_content: "table.csv", json_content: "table.json" };

/** Takes a request apart that may be very long: a form with a file, or JSON that holds the file's text. */
export async function unpackRequest({
  path,
  contentType,
  filePath,
}: RequestToUnpack): Promise<UnpackedRequest> {
  if (!contentType.startsWith("multipart/")) {
    const members = parseJson(await readFile(path, "utf8"));
    if (!isObject(members)) throw new UnreadFile("FILE_KIND_UNSUPPORTED");
    for (const [name, fileName] of Object.entries(TEXTS)) {
      const { [name]: content, ...others } = members;
      if (typeof content !== "string") continue;
      await writeFile(filePath, content);
      return { members: others, fileName, hasFile: true };
    }
    return { members, fileName: "", hasFile: false };
  }
  const { members, fileName } = await unpackForm({ path, contentType }, filePath);
  return { members, fileName: fileName ?? "", hasFile: fileName !== undefined };
}
