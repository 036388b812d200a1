type Clipboard = Pick<DataTransfer, "types" | "getData"> & { files: ArrayLike<File> };

/**
 * The files of a paste. Programs that copy text with its looks, such as a spreadsheet, put a picture of it beside: then
 * the text is meant.
 */
export function pastedFiles(clipboard: Clipboard): File[] {
  const files = Array.from(clipboard.files);
  const isPictureOfText =
    files.length === 1 &&
    files[0]!.name === "image.png" &&
    clipboard.types.includes("text/html") &&
    clipboard.getData("text/plain").trim() !== "";
  return isPictureOfText ? [] : files;
}
