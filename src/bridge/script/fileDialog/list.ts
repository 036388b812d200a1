/*
 * Draws folder entries as a listbox and keeps which one is active and which are selected, both as
 * positions in the entries shown. Keys and clicks change that state through moveTo(), toggle() or
 * findTyped(), and each ends in showState(), which updates the rows and reports the selection. The
 * focus stays on the list itself, so its owner passes keys to handleKey(). Calling show() replaces
 * the content and starts afresh.
 */
import type { FolderEntry } from "#protocol/host/fileDialog.ts";
import { type Attributes, element, icon } from "./elements.ts";
import { describeSize } from "./entries.ts";
import { language, texts } from "./texts.ts";

export interface ListOptions {
  /** Whether several entries can be chosen at once. */
  multiple: boolean;
  /** Whether an entry can be chosen; the others only show, after these. */
  isChoosable: (entry: FolderEntry) => boolean;
  onOpen: (entry: FolderEntry) => void;
  /**
   * Also called with an empty array after each show(), not just when the user selects.
   */
  onSelect: (selected: FolderEntry[]) => void;
}

/** How soon after each other typed letters belong to one name. */
const TYPING_PAUSE_MS = 700;

/** The folder's content: one entry has the focus, one or several are selected. */
export function createList({ multiple, isChoosable, onOpen, onSelect }: ListOptions) {
  const list = element("div", {
    class: "list",
    role: "listbox",
    tabindex: "0",
    "aria-label": texts.files(),
    "aria-multiselectable": String(multiple),
  });
  const dates = new Intl.DateTimeFormat(language(), { dateStyle: "medium" });
  let entries: FolderEntry[] = [];
  // Each row stands at the position of its entry; showState() relies on that.
  let rows: HTMLElement[] = [];
  /** Marked for the keys; selected only once the user moves to it. */
  let active = 0;
  let selected = new Set<number>();
  let typed = "";
  let typedAt = 0;
  /** What was typed last names nothing here: Enter must not open something else. */
  let isUnknown = false;

  return {
    element: list,
    // In the order of selecting, not of the list, so the first one is what was selected earliest.
    selected: () => [...selected].flatMap((index) => entries[index] ?? []),

    show(next: FolderEntry[], hint: string) {
      // Entries that can't be chosen are kept out of this array, so neither keys nor typed letters
      // can reach them.
      entries = next.filter(isChoosable);
      rows = entries.map(drawChoice);
      // These rows get no id and no listeners.
      const others = next.filter((entry) => !isChoosable(entry)).map((entry) => drawRow(entry, {}));
      active = 0;
      isUnknown = false;
      selected = new Set();
      list.replaceChildren(
        ...(next.length > 0 ? [...rows, ...others] : [element("p", { class: "hint" }, hint)]),
      );
      list.scrollTop = 0;
      showState();
    },

    /** Whether the key meant the list. */
    handleKey(event: KeyboardEvent): boolean {
      const target = targetOf(event.key);
      const entry = entries[active];
      // Clamped to the list: PageDown near the end stops at the last entry. In an empty list this
      // gives 0, where moveTo() finds nothing and returns.
      if (target !== undefined) moveTo(Math.max(0, Math.min(target, entries.length - 1)), event.shiftKey);
      else if (event.key === "Enter" && entry && !isUnknown) onOpen(entry);
      else if (event.key === " " && multiple && !typed) toggle(active);
      else if (event.key.length === 1 && !event.ctrlKey && !event.metaKey && !event.altKey) findTyped(event);
      else return false;
      return true;
    },
  };

  function targetOf(key: string): number | undefined {
    // One row less than fits, so a row stays in view as a landmark: 280 pixels with rows of 28
    // make 9. Without rows the divisor is 1, which avoids dividing by zero.
    const page = Math.floor(list.clientHeight / (rows[0]?.offsetHeight || 1)) - 1;
    const targets: Record<string, number> = {
      ArrowDown: selected.size > 0 ? active + 1 : active,
      ArrowUp: active - 1,
      PageDown: active + page,
      PageUp: active - page,
      Home: 0,
      End: entries.length - 1,
    };
    return targets[key];
  }

  /** Moves to an entry. With `extend`, everything on the way is selected too. */
  function moveTo(index: number, extend = false) {
    if (!entries[index]) return;
    if (!multiple || !extend) selected = new Set();
    // Going from 3 to 5 with extend adds 3, 4 and 5 to what is already selected; otherwise the
    // range is the one entry.
    const [from, to] =
      multiple && extend ? [Math.min(active, index), Math.max(active, index)] : [index, index];
    for (let step = Math.max(from, 0); step <= to; step++) selected.add(step);
    active = index;
    isUnknown = false;
    showState();
  }

  function toggle(index: number) {
    // delete() answers false when the entry wasn't selected, and then it is added.
    if (!selected.delete(index)) selected.add(index);
    active = index;
    showState();
  }

  function findTyped({ key, timeStamp }: KeyboardEvent) {
    // "r" and then "e" within the pause look for "re"; after a longer wait "e" starts a new name.
    typed = timeStamp - typedAt < TYPING_PAUSE_MS ? typed + key : key;
    typedAt = timeStamp;
    const start = typed.toLocaleLowerCase();
    const found = entries.findIndex(({ name }) => name.toLocaleLowerCase().startsWith(start));
    if (found >= 0) return moveTo(found);
    isUnknown = true;
    // Nothing stays selected, so confirming can't take an entry that the typed name didn't mean.
    selected = new Set();
    showState();
  }

  function showState() {
    rows.forEach((row, index) => {
      row.setAttribute("aria-selected", String(selected.has(index)));
      row.classList.toggle("active", index === active);
    });
    rows[active]?.scrollIntoView({ block: "nearest" });
    // Tells screen readers which row is active, since no row has the focus itself. An empty list
    // has no such row.
    list.setAttribute("aria-activedescendant", rows[active]?.id ?? "");
    onSelect([...selected].flatMap((index) => entries[index] ?? []));
  }

  function drawChoice(entry: FolderEntry, index: number): HTMLElement {
    return drawRow(entry, {
      id: `entry-${index}`,
      "aria-selected": "false",
      onclick: (event) => {
        // Ctrl or Cmd switches one entry, Shift extends from the active one, and a plain click
        // selects this entry alone.
        const { ctrlKey, metaKey, shiftKey } = event as MouseEvent;
        if (multiple && (ctrlKey || metaKey)) toggle(index);
        else moveTo(index, shiftKey);
      },
      ondblclick: () => onOpen(entry),
    });
  }

  function drawRow(entry: FolderEntry, more: Attributes): HTMLElement {
    const picture = icon(entry.isFolder ? "folder" : "file");
    if (entry.isFolder) picture.classList.add("folder");
    // The attributes passed in come last and so win over the ones set here.
    return element(
      "div",
      {
        class: entry.hidden || !isChoosable(entry) ? "row off" : "row",
        role: "option",
        "aria-disabled": String(!isChoosable(entry)),
        ...more,
      },
      picture,
      element("span", { title: entry.name }, entry.name),
      element("span", { class: "detail" }, dates.format(entry.modified)),
      element("span", { class: "detail" }, entry.isFolder ? "" : describeSize(entry.size, language())),
    );
  }
}
