import { openAsBlob } from "node:fs";
import { writeFile } from "node:fs/promises";

export interface RequestBody {
  /** Where the request's body was laid. */
  path: string;
  contentType: string;
}

export interface UnpackedForm {
  /** The form's fields beside the file. */
  members: Record<string, string>;
  /** The file's name; undefined when there is none. */
  fileName: string | undefined;
}

/** Takes a form with a file apart, which goes to `filePath`. For threads: on the way it would hold everybody up. */
export async function unpackForm(
  { path, contentType }: RequestBody,
  filePath: string,
): Promise<UnpackedForm> {
  const body = new Response(await openAsBlob(path), { headers: { "Content-Type": contentType } });
  // one that isn't what it says holds no file
  const form = await body.formData().catch(() => new FormData());
  const members: Record<string, string> = {};
  let fileName: string | undefined;
  for (const [name, value] of form)
    if (typeof value === "string") members[name] = value;
    else if (name === "file") {
      fileName = value.name;
      await writeFile(filePath, value.stream());
    }
  return { members, fileName };
}
