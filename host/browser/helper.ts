/**
 * What stands in each page beside its own scripts, in a world that they don't see: it tells what a picture can't show,
 * and takes the place of what browsers draw outside of pages.
 */
export const HELPER_WORLD = "norvane";
/**
 * The function that the script calls on globalThis, with one JSON text for each event. Where it is
 * absent, the optional call drops the event without an error.
 */
export const TELL = "tellNorvane";

/**
 * Messages are told apart by kind. A title message carries no text and only says that
 * document.title has changed. In a menu, link is there only for an http or https link. A choice
 * holds at most 2000 options with labels cut to 200 characters, in the order of the select, whose
 * index norvaneChoose takes back.
 */
export type Told =
  | { kind: "cursor"; cursor: string }
  | { kind: "title" }
  | { kind: "menu"; link?: string; hasText: boolean }
  | { kind: "choice"; options: { label: string; isChosen: boolean; isDisabled: boolean; group?: string }[] };

/**
 * A second run in the same world returns at once, because norvaneChoose, set at the end, doubles
 * as the mark of the first. A cursor with a picture is reduced to its last fallback: url(a.png),
 * grab becomes grab. For a select with a single choice, preventDefault keeps the browser's own
 * list shut, so the answer has to come through norvaneChoose. That sets the index on the select
 * opened last and fires input and change itself, since setting selectedIndex fires neither. A
 * context menu that the page has cancelled isn't told, and only the top frame follows the title.
 */
export const HELPER = `(() => {
  if (globalThis.norvaneChoose) return;
  const tell = (told) => globalThis.${TELL}?.(JSON.stringify(told));
  let cursor = "";
  addEventListener("mousemove", ({ target }) => {
    if (!(target instanceof Element)) return;
    let next = getComputedStyle(target).cursor;
    if (next === "auto") {
      const isText = target.matches("input:not([type=button],[type=submit],[type=checkbox],[type=radio],[type=range],[type=file]), textarea, [contenteditable]:not([contenteditable=false]) *");
      next = target.closest("a[href]") ? "pointer" : isText || holdsText(target) ? "text" : "default";
    }
    if (/url\\(/.test(next)) next = next.split(",").at(-1).trim();
    if (next !== cursor) tell({ kind: "cursor", cursor: (cursor = next) });
  }, { capture: true, passive: true });
  const holdsText = (element) => [...element.childNodes].some((node) => node.nodeType === 3 && node.data.trim());

  addEventListener("contextmenu", (event) => {
    if (event.defaultPrevented) return;
    const link = event.composedPath().find((each) => each instanceof HTMLAnchorElement && /^https?:$/.test(each.protocol));
    tell({ kind: "menu", hasText: getSelection()?.isCollapsed === false, ...(link && { link: link.href }) });
  });

  // the browser says so only when the page changes as a whole
  const followTitle = () => {
    let { title } = document;
    new MutationObserver(() => title !== document.title && ((title = document.title), tell({ kind: "title" })))
      .observe(document.head ?? document, { subtree: true, childList: true, characterData: true });
  };
  if (top === self) document.readyState === "loading" ? addEventListener("DOMContentLoaded", followTitle) : followTitle();

  let field;
  const open = (event, select) => {
    if (!select || select.disabled || select.multiple || select.size > 1) return;
    event.preventDefault();
    select.focus();
    field = select;
    tell({ kind: "choice", options: [...select.options].slice(0, 2000).map((option) => ({
      label: option.label.slice(0, 200),
      isChosen: option.selected,
      isDisabled: option.disabled || option.parentElement.disabled === true,
      ...(option.parentElement.label && { group: option.parentElement.label }),
    })) });
  };
  addEventListener("mousedown", (event) => {
    if (event.button === 0) open(event, event.composedPath().find((each) => each instanceof HTMLSelectElement));
  }, true);
  addEventListener("keydown", (event) => {
    const opens = event.key === " " || event.key === "Enter" || (event.altKey && event.key === "ArrowDown");
    if (opens && event.target instanceof HTMLSelectElement) open(event, event.target);
  }, true);
  globalThis.norvaneChoose = (index) => {
    if (!field || field.selectedIndex === index || !field.options[index]) return;
    field.selectedIndex = index;
    for (const type of ["input", "change"]) field.dispatchEvent(new Event(type, { bubbles: true }));
  };
})()`;

/** The marked text, also in a field, whose selection the page itself doesn't know. */
export const MARKED_TEXT = `(() => {
  let { activeElement: active } = document;
  while (active?.shadowRoot?.activeElement) active = active.shadowRoot.activeElement;
  const { selectionStart: start, selectionEnd: end, value, type } = active ?? {};
  if (typeof start === "number" && end > start && type !== "password") return value.slice(start, end);
  return String(getSelection());
})()`;
