/*
 * Draws the two pages that an invitation link can show: the offer, and the refusal. Each picks the
 * texts of the reader's language and hands a title and a body to drawPage. The html tag escapes
 * the plain strings put into it, such as names, and leaves nested html pieces as they are.
 */
import { html } from "hono/html";
import type { Language } from "#protocol/language.ts";
import { drawPage } from "../../core/quietPage.ts";
import { PAGE_TEXTS, type PageTexts } from "./texts.ts";

export interface Offer {
  inviter: string;
  organization: string;
  icon: string;
  role: keyof PageTexts["roles"];
  expiresAt: string;
  /** The address of this page. */
  link: string;
  openPath: string;
  /** Whether the button was pressed. */
  isOpened: boolean;
}

export function drawOffer(language: Language, offer: Offer) {
  const t = PAGE_TEXTS[language];
  const { inviter, organization, icon, role, link, openPath, isOpened } = offer;
  // The texts are keyed by language tags, so the same value also chooses the date format.
  const expires = new Date(offer.expiresAt).toLocaleString(language, {
    dateStyle: "long",
    timeStyle: "short",
  });
  const title = t.invites(inviter, organization);
  return drawPage({
    language,
    title,
    body: html`${icon && html`<img class="icon" src="${icon}" alt="" />`}
      <h1>${title}</h1>
      <p>${t.role(t.roles[role])}</p>
      <p class="faint">${t.expires(expires)}</p>
      ${isOpened && html`<p class="done" role="status">${t.opened}</p>`}
      <form method="post" action="${openPath}"><button class="primary">${t.open}</button></form>
      <section>
        <p>${t.otherwise}</p>
        <div class="link">
          <input readonly aria-label="${t.link}" value="${link}" />
          <button type="button" hidden data-copied="${t.copied}">${t.copy}</button>
        </div>
      </section>`,
  });
}

/**
 * Takes a plain string, hence the widened lookup: a code without a sentence of its own gets that
 * of INVITATION_NOT_FOUND.
 */
export function drawRefusal(language: Language, code: string) {
  const t = PAGE_TEXTS[language];
  const reason = (t.reasons as Partial<Record<string, string>>)[code];
  return drawPage({
    language,
    title: t.over,
    body: html`<h1>${t.over}</h1>
      <p>${reason ?? t.reasons.INVITATION_NOT_FOUND}</p>
      <p>${t.askAgain}</p>`,
  });
}
