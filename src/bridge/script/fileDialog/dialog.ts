/*
 * Draws a file dialog in a closed shadow root and answers the chosen paths through one promise,
 * which finish() settles. Moving goes through goTo(): it asks the host for a listing, takes over
 * folder, parent and entries, then redraws the list, which reports its selection back to
 * takeSelection(). Submitting the form leads to confirm(), which differs by kind; keys arrive
 * through handleKey(). say() writes the message line and also withdraws an open question about
 * replacing a file, so its place among other calls matters.
 */
import type { DialogStart, FileDialogOperations, FolderEntry } from "#protocol/host/fileDialog.ts";
import type { FileFilter } from "#protocol/host/files.ts";
import { element } from "./elements.ts";
import { completeName, type DialogKind, visibleEntries } from "./entries.ts";
import { createFrame } from "./frame.ts";
import { keepToOneself } from "./keepToOneself.ts";
import { createList } from "./list.ts";
import { STYLES } from "./styles.ts";
import { texts } from "./texts.ts";

export interface DialogRequest {
  kind: DialogKind;
  multiple: boolean;
  /**
   * The position in this array is the value of the type's option; an empty array shows files of
   * every type.
   */
  filters: FileFilter[];
}

const ACTIONS = { save: texts.save, file: texts.open, folder: texts.chooseFolder };

/** Shows the dialog until the user has chosen; cancelling answers no path. */
export function askForPaths(
  host: FileDialogOperations,
  start: DialogStart,
  { kind, multiple, filters }: DialogRequest,
): Promise<string[]> {
  const list = createList({
    multiple,
    // by its files people know a folder, though they can't choose them
    isChoosable: ({ isFolder }) => isFolder || kind !== "folder",
    onOpen: openEntry,
    onSelect: takeSelection,
  });
  const frame = createFrame(kind, start, filters, list.element);
  const { promise, resolve } = Promise.withResolvers<string[]>();

  let folder = start.folder;
  // Null where there is no way up: the button is disabled then, and the keys for it do nothing.
  let parent: string | null = null;
  let entries: FolderEntry[] = [];
  let showHidden = false;
  // Numbers the calls of goTo(), so that a slow answer for a folder already left can't replace a
  // newer one.
  let latestVisit = 0;
  /** The file that the user was asked about: confirming once more replaces it. */
  let toReplace: string | null = null;
  let confirming: Promise<void> | undefined;

  frame.form.addEventListener("submit", (event) => {
    event.preventDefault();
    confirm();
  });
  frame.cancel.addEventListener("click", leaveStep);
  frame.up.addEventListener("click", () => parent !== null && goTo(parent));
  frame.hidden.addEventListener("click", toggleHidden);
  frame.newFolder.addEventListener("click", () => showFolderField(true));
  frame.type.addEventListener("change", showEntries);
  frame.name.addEventListener("input", () => say(""));
  for (const { path, button } of frame.places) button.addEventListener("click", () => goTo(path));

  const shell = element("div");
  shell.attachShadow({ mode: "closed" }).append(element("style", {}, STYLES), frame.dialog);
  document.documentElement.append(shell);
  const endKeeping = keepToOneself(shell, handleKey);
  frame.dialog.showModal();
  frame.name.value = start.fileName;
  // Even with no text this is needed at the start: it labels the confirm button, which the frame
  // leaves empty.
  say("");
  focusFirst();
  void goTo(folder);
  return promise;

  // The page has its keys back and the shell is gone before the caller hears of the paths.
  function finish(paths: string[]) {
    frame.dialog.close();
    endKeeping();
    resolve(paths);
  }

  // When saving, the name is selected without its ending, ready to be typed over: "report.txt"
  // selects the first 6 letters. A dot at position 0, as in ".env", begins no ending, so the whole
  // name is selected.
  function focusFirst() {
    if (kind !== "save") return list.element.focus();
    frame.name.focus();
    const ending = frame.name.value.lastIndexOf(".");
    frame.name.setSelectionRange(0, ending > 0 ? ending : frame.name.value.length);
  }

  async function goTo(path: string) {
    const visit = ++latestVisit;
    say("");
    try {
      const listing = await host.list(path);
      if (visit !== latestVisit) return;
      // Must come before showEntries(): redrawing reports an empty selection, and takeSelection()
      // then names this folder as the target.
      ({ path: folder, parent, entries } = listing);
      showFolderField(false);
      showEntries();
    } catch {
      if (visit === latestVisit) say(texts.unreadable(), "problem");
    }
    // After a failed listing the folder is still the old one, so a mistyped path in the field
    // gives way to it.
    frame.location.value = folder;
    frame.up.disabled = parent === null;
    for (const { path, button } of frame.places) button.toggleAttribute("aria-current", path === folder);
  }

  /** Goes to a path that was typed. It may also name a file, which is chosen by it. */
  async function goToTyped(path: string) {
    const name = path.slice(path.lastIndexOf(start.separator) + 1);
    // "/home/a/b.txt" is split into "b.txt" and "/home/a/", and the second is listed. An empty
    // name has to stop here, since a slice to -0 would give an empty path instead of the folder.
    const around =
      kind === "file" && name && (await host.list(path.slice(0, -name.length)).catch(() => null));
    const file = around && around.entries.find((entry) => entry.name === name && !entry.isFolder);
    if (!file) return goTo(path);
    // pathOf() builds on the current folder, so this is set before the name is joined to it.
    folder = around.path;
    finish([pathOf(name)]);
  }

  function showEntries() {
    list.show(visibleEntries(entries, { filter: currentFilter(), showHidden }), texts.empty());
  }

  function currentFilter(): FileFilter | undefined {
    // Without filters the select is empty and its value "" counts as 0, which finds nothing: no
    // filter applies.
    return filters[Number(frame.type.value)];
  }

  function toggleHidden() {
    showHidden = !showHidden;
    frame.hidden.setAttribute("aria-pressed", String(showHidden));
    showEntries();
  }

  function openEntry(entry: FolderEntry) {
    if (entry.isFolder) void goTo(pathOf(entry.name));
    else confirm();
  }

  function takeSelection(selected: FolderEntry[]) {
    const [entry] = selected;
    // A chosen file lends its name to the field; a chosen folder leaves what was typed.
    if (kind === "save" && entry && !entry.isFolder) frame.name.value = entry.name;
    if (kind === "folder") say(entry ? pathOf(entry.name) : folder, "target");
    else if (entry) say("");
  }

  function confirm() {
    if (kind === "save") return confirmNameOnce();
    const selected = list.selected();
    const [first] = selected;
    // With nothing selected, the folder that is open is itself the answer.
    if (kind === "folder") return finish(first ? selected.map(({ name }) => pathOf(name)) : [folder]);
    if (first?.isFolder) return void goTo(pathOf(first.name));
    // Folders selected along with files are left out. With no selection nothing happens and the
    // dialog stays open.
    if (first) finish(selected.filter(({ isFolder }) => !isFolder).map(({ name }) => pathOf(name)));
  }

  /** Confirms the choice. Pressing twice asks once. */
  function confirmNameOnce() {
    confirming ??= confirmName()
      .catch(() => say(texts.unreadable(), "problem"))
      .finally(() => (confirming = undefined));
  }

  async function confirmName() {
    const typed = frame.name.value.trim();
    if (!typed) return frame.name.focus();
    // Both slashes are refused on every platform, so the field can hold a name but no path.
    if (/[/\\]/.test(typed)) return say(texts.badName(), "problem");
    const name = completeName(typed, currentFilter());
    const { path, found } = await host.lookUp(folder, name);
    if (found === "folder") return goTo(path);
    // A free path is taken at once. An existing file needs a second confirmation for the very same
    // path, so another name or folder asks anew.
    if (found === null || toReplace === path) return finish([path]);

    // Comes first, because say() clears toReplace and resets the button's label, both of which are
    // set below.
    say(texts.replaceQuestion(name), "question");
    toReplace = path;
    frame.confirm.textContent = texts.replace();
    // a second Enter, pressed by habit, must not replace anything
    frame.cancel.focus();
  }

  function showFolderField(isShown: boolean) {
    frame.folderField.hidden = !isShown;
    frame.folderName.value = "";
    if (isShown) frame.folderName.focus();
  }

  async function createFolder() {
    const name = frame.folderName.value.trim();
    if (!name) return showFolderField(false);
    try {
      // Entering the new folder also hides its field, as every successful visit does.
      await goTo(await host.createFolder(folder, name));
      list.element.focus();
    } catch {
      say(texts.folderNotCreated(), "problem");
    }
  }

  /** A question takes the place of the name field; whatever is said next gives it back. */
  function say(text: string, tone: "" | "question" | "problem" | "target" = "") {
    toReplace = null;
    frame.message.textContent = text;
    frame.message.className = tone;
    // When saving, an empty message makes room for the name field; the other kinds keep it in the
    // footer.
    frame.message.hidden = !text && kind === "save";
    frame.nameField.hidden = kind !== "save" || tone === "question";
    frame.confirm.textContent = ACTIONS[kind]();
  }

  function handleKey(event: KeyboardEvent) {
    // Keys that compose a letter belong to the input method: Enter there accepts a letter, not the
    // dialog.
    if (event.isComposing) return;
    // Asked of the shadow root, since the document names just the shell around it as the focused
    // element.
    const at = (frame.dialog.getRootNode() as ShadowRoot).activeElement;
    if (event.key === "Escape") leaveStep();
    else if (event.key === "ArrowUp" && event.altKey) {
      if (parent !== null) void goTo(parent);
    } else if (event.key === "Enter" && at === frame.location) void goToTyped(frame.location.value);
    else if (event.key === "Enter" && at === frame.folderName) void createFolder();
    else if (at === list.element && event.key === "Backspace") {
      if (parent !== null) void goTo(parent);
    } else if (at === list.element && event.key === start.separator) {
      // no name begins with it: somebody writes a path
      frame.location.value = start.separator;
      frame.location.focus();
    } else if (at !== list.element || !list.handleKey(event)) return;
    // Reached when a branch above took the key. The others have returned, so typing works and
    // Enter in the name field still submits the form.
    event.preventDefault();
  }

  /** Cancelling ends what was begun last: the new folder, the question, then the dialog. */
  function leaveStep() {
    if (!frame.folderField.hidden) showFolderField(false);
    else if (toReplace === null) finish([]);
    else {
      say("");
      frame.name.focus();
    }
  }

  function pathOf(name: string): string {
    // A root already ends with the separator: "/" and "a" give "/a", not "//a".
    return folder.endsWith(start.separator) ? folder + name : folder + start.separator + name;
  }
}
