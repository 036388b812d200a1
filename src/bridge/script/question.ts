import { element } from "./fileDialog/elements.ts";
import { keepToOneself } from "./fileDialog/keepToOneself.ts";
import { STYLES } from "./fileDialog/styles.ts";

export interface Question {
  title(): string;
  about(): string;
  /** What the question is about, as it stands on the disk. */
  content: HTMLElement;
  allow(): string;
  refuse(): string;
}

/** Longer than between two letters. */
const PAUSE_MS = 700;
let writtenAt = -Infinity;
const noteLetter = ({ key }: KeyboardEvent) => {
  if (key.length === 1) writtenAt = performance.now();
};
globalThis.addEventListener?.("keydown", noteLetter, true);

/**
 * Asks where no page can answer for the person by mistake. Nothing when they left it open. It may come by itself, and waits
 * until nobody is in the middle of a word.
 */
export async function askPerson({ title, about, content, ...texts }: Question): Promise<boolean | undefined> {
  for (let left; (left = writtenAt + PAUSE_MS - performance.now()) > 0;)
    await new Promise((resolve) => setTimeout(resolve, left));
  const { promise, resolve } = Promise.withResolvers<boolean | undefined>();
  const refuse = element("button", { type: "button", class: "secondary" }, texts.refuse());
  const allow = element("button", { type: "button", class: "primary" }, texts.allow());
  const dialog = element(
    "dialog",
    { class: "question", tabindex: "-1", "aria-labelledby": "title", "aria-describedby": "about" },
    element("h2", { id: "title" }, title()),
    element("p", { id: "about" }, about()),
    content,
    element("footer", {}, refuse, allow),
  );
  const shell = element("div");
  shell.attachShadow({ mode: "closed" }).append(element("style", {}, STYLES), dialog);
  document.documentElement.append(shell);

  const finish = (answer?: boolean) => {
    dialog.close();
    endKeeping();
    resolve(answer);
  };
  const endKeeping = keepToOneself(shell, (event) => {
    if (event.key !== "Escape") return;
    event.preventDefault();
    finish();
  });
  refuse.addEventListener("click", () => finish(false));
  allow.addEventListener("click", () => finish(true));
  dialog.showModal();
  // an Enter or blank that was meant for the page answers nothing
  dialog.focus();
  return promise;
}
