/*
 * Builds the elements of the file dialog once and hands them back by name, so that the dialog can
 * add listeners and change them. The list is made elsewhere and only placed here. Kind and filters
 * decide which fields start hidden.
 */
import type { DialogStart } from "#protocol/host/fileDialog.ts";
import type { FileFilter } from "#protocol/host/files.ts";
import { element, icon, type IconName } from "./elements.ts";
import type { DialogKind } from "./entries.ts";
import { placeName, texts } from "./texts.ts";

/**
 * The texts are kept as functions and called when a frame is built.
 */
const TITLES = { save: texts.saveTitle, file: texts.openTitle, folder: texts.folderTitle };

/** The dialog's parts, without what they do. */
export function createFrame(kind: DialogKind, start: DialogStart, filters: FileFilter[], list: HTMLElement) {
  // The confirm button has no type, which makes it the form's submit button, also for Enter in the
  // name field; the other buttons say "button" so that they don't submit. Its label is empty until
  // the dialog sets it.
  const parts = {
    location: element("input", { "aria-label": texts.path(), spellcheck: "false" }),
    up: toolButton("up", texts.up()),
    hidden: toolButton("hidden", texts.showHidden()),
    newFolder: toolButton("newFolder", texts.newFolder()),
    folderName: element("input", { "aria-label": texts.newFolder(), spellcheck: "false" }),
    name: element("input", { spellcheck: "false" }),
    message: element("p", { role: "alert" }),
    cancel: element("button", { type: "button", class: "secondary" }, texts.cancel()),
    confirm: element("button", { class: "primary" }),
    type: element(
      "select",
      { "aria-label": texts.fileType(), hidden: filters.length === 0 || kind === "folder" },
      ...filters.map(({ name }, index) => element("option", { value: String(index) }, name)),
    ),
    places: start.places.map((place) => ({
      path: place.path,
      button: element(
        "button",
        { type: "button", title: place.path },
        icon(place.kind),
        element("span", {}, placeName(place)),
      ),
    })),
  };
  // The label wraps its input, which names the field without an id.
  const nameField = element("label", { hidden: kind !== "save" }, texts.fileName(), parts.name);
  // Starts hidden. It lies inside the form, so the dialog has to catch Enter here before it
  // submits.
  const folderField = element("div", { class: "new", hidden: true }, icon("folder"), parts.folderName);
  const form = element(
    "form",
    {},
    element(
      "header",
      {},
      element("h2", { id: "title" }, TITLES[kind]()),
      parts.up,
      parts.location,
      parts.hidden,
      parts.newFolder,
    ),
    element("nav", { "aria-label": texts.places() }, ...parts.places.map(({ button }) => button)),
    element("main", {}, folderField, list),
    element("footer", {}, nameField, parts.message, parts.type, parts.cancel, parts.confirm),
  );
  // The id is looked up within the same shadow root, so it can't meet a "title" of the page.
  const dialog = element("dialog", { "aria-labelledby": "title" }, form);
  return { ...parts, nameField, folderField, form, dialog };
}

/**
 * The icon is hidden from screen readers, so the label is given twice: as a tooltip and as the
 * button's name.
 */
function toolButton(name: IconName, label: string): HTMLButtonElement {
  return element("button", { type: "button", class: "icon", title: label, "aria-label": label }, icon(name));
}
