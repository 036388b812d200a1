import { pathToFileURL } from "node:url";
import { bytesOfName, encodeName } from "#protocol/diskNames.ts";

/** A path as the functions for files take it. Only Linux has names that are no text. */
export const onDisk = (path: string): string | Buffer =>
  process.platform !== "linux" || path.isWellFormed() ? path : toBytes(path);

/** The address of a file, for programs to which Node can hand over nothing but text. */
export const fileUrlOf = (path: string): string =>
  typeof onDisk(path) === "string"
    ? pathToFileURL(path).href
    : `file://${path.split("/").map(encodeName).join("/")}`;

/** File names in the bytes that they have on disk, for programs that read names from their input. */
export const toBytes = (names: string): Buffer => Buffer.from(bytesOfName(names).buffer);
