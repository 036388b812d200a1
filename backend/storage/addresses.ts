import type { FileAddresses } from "#protocol/fileAddresses.ts";
import type { Backend } from "../core/backend.ts";
import { DAY, HOUR } from "../core/time.ts";
import type { FileRow } from "./schema.ts";

export type AddressUse = "read" | "upload";

/** The file's name ends its address, for people and for programs that judge by the ending. */
export const CONTENT_PATH = "/files/:id/:name";

type Query = Record<string, string | undefined>;

export type Addresses = ReturnType<typeof createAddresses>;

/** Addresses that carry their own permission: signed for one file and one use, until a given time. */
export function createAddresses({
  secrets,
  storage,
  now,
  url,
}: Pick<Backend, "secrets" | "storage" | "now" | "url">) {
  const plain = ({ id, name }: FileRow) => `${url()}/files/${id}/${encodeURIComponent(name)}`;
  const signedText = (use: AddressUse, id: string, expires: number | string) => [use, id, expires].join("\n");
  const signed = (use: AddressUse, file: FileRow, expires: number) =>
    `${plain(file)}?expires=${expires}&signature=${secrets.sign("file-address", signedText(use, file.id, expires))}`;

  /** Until when an address can be read: the same all day, so that browsers may cache what they have read. */
  const readUntil = (context: string | null) => {
    const step = storage.isConfidential(context) ? HOUR : DAY;
    return (Math.floor(now() / step) + 2) * step;
  };
  const allOf = (context: string, contextId: string) => `${context}/${contextId}`;

  const addresses = {
    toUpload: (file: FileRow, expires: number) => signed("upload", file, expires),

    toUploadPiece(id: string, number: number, expires: number) {
      const signature = secrets.sign("file-address", signedText("upload", `${id}/${number}`, expires));
      return `${url()}/files/parts/${id}/${number}?expires=${expires}&signature=${signature}`;
    },

    /** Public files have one address for good. Others get a new one each day, so that browsers may cache it. */
    toRead: (file: FileRow) =>
      file.is_public ? plain(file) : signed("read", file, readUntil(file.context_type)),

    ofAll(context: string, contextId: string): FileAddresses {
      const expires = readUntil(context);
      const pass = secrets.sign("file-addresses", signedText("read", allOf(context, contextId), expires));
      return { start: `${url()}/files/`, end: `?expires=${expires}&pass=${pass}` };
    },

    allowsToRead(file: FileRow, query: Query): boolean {
      const { expires = "", pass } = query;
      if (file.is_public || addresses.allows("read", file.id, query)) return true;
      if (!pass || !file.claimed_at || Number(expires) <= now()) return false;
      const all = allOf(file.context_type!, file.context_id!);
      return secrets.matches("file-addresses", signedText("read", all, expires), pass);
    },

    allows(use: AddressUse, id: string, query: Query): boolean {
      const { expires = "", signature = "" } = query;
      return (
        Number(expires) > now() && secrets.matches("file-address", signedText(use, id, expires), signature)
      );
    },
  };
  return addresses;
}
