/** Asks the person for files of this computer; to be called right after a press. */
export function chooseFiles(accept: string, take: (files: File[]) => void): void {
  const field = document.createElement("input");
  field.type = "file";
  field.accept = accept;
  field.multiple = true;
  field.addEventListener("change", () => take([...(field.files ?? [])]));
  field.click();
}
