import type { Backend } from "../core/backend.ts";
import { DAY } from "../core/time.ts";
import type { FileRow } from "./schema.ts";

export type AddressUse = "read" | "upload";

/** The file's name ends its address, for people and for programs that judge by the ending. */
export const CONTENT_PATH = "/files/:id/:name";

export type Addresses = ReturnType<typeof createAddresses>;

/** Addresses that carry their own permission: signed for one file and one use, until a given time. */
export function createAddresses({ secrets, now, url }: Pick<Backend, "secrets" | "now" | "url">) {
  const plain = ({ id, name }: FileRow) => `${url()}/files/${id}/${encodeURIComponent(name)}`;
  const signedText = (use: AddressUse, id: string, expires: number | string) => [use, id, expires].join("\n");
  const signed = (use: AddressUse, file: FileRow, expires: number) =>
    `${plain(file)}?expires=${expires}&signature=${secrets.sign("file-address", signedText(use, file.id, expires))}`;

  return {
    toUpload: (file: FileRow, expires: number) => signed("upload", file, expires),

    /** Public files have one address for good. Others get a new one each day, so that browsers may cache it. */
    toRead: (file: FileRow) =>
      file.is_public ? plain(file) : signed("read", file, (Math.floor(now() / DAY) + 2) * DAY),

    allows(use: AddressUse, id: string, query: Record<string, string>): boolean {
      const { expires = "", signature = "" } = query;
      return (
        Number(expires) > now() && secrets.matches("file-address", signedText(use, id, expires), signature)
      );
    },
  };
}
