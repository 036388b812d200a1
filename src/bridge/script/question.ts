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

/** Asks where no page can answer for the person by mistake. Nothing when they left it open. */
export function askPerson({ title, about, content, ...texts }: Question): Promise<boolean | undefined> {
  const { promise, resolve } = Promise.withResolvers<boolean | undefined>();
  const refuse = element("button", { type: "button", class: "secondary" }, texts.refuse());
  const allow = element("button", { type: "button", class: "primary" }, texts.allow());
  const dialog = element(
    "dialog",
    { class: "question", "aria-labelledby": "title", "aria-describedby": "about" },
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
  // an Enter that was meant for the page must not allow anything
  refuse.focus();
  return promise;
}
