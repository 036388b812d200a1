import { isInField } from "./browserMenu.ts";

/**
 * A file or an address from another program that is let go beside its place would be opened in the place of Norvane.
 * Called once a window.
 */
export function refuseStrayDrops(): () => void {
  const refuse = (event: DragEvent) => {
    const { dataTransfer, target, defaultPrevented } = event;
    if (!dataTransfer || defaultPrevented) return;
    // a field takes an address as text
    const isAddress = dataTransfer.types.includes("text/uri-list") && !isInField(target);
    if (!isAddress && !dataTransfer.types.includes("Files")) return;
    event.preventDefault();
    dataTransfer.dropEffect = "none";
  };
  window.addEventListener("dragover", refuse);
  window.addEventListener("drop", refuse);
  return () => {
    window.removeEventListener("dragover", refuse);
    window.removeEventListener("drop", refuse);
  };
}
