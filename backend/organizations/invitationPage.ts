/*
 * Serves the web page behind an invitation link and the button on it. Showing the page only reads
 * the invitation; pressing the button posts to a second route, which sends a notice with the token
 * and redirects back to the page. Both routes look the token up through the same helper, which
 * turns an expected failure into a value, so that a browser gets a drawn page with the matching
 * status.
 */
import { INVITATION_PAGE } from "#protocol/api/organization.ts";
import { languageFrom } from "#protocol/language.ts";
import type { Backend } from "../core/backend.ts";
import { ApiFailure } from "../core/failure.ts";
import { pathId, route } from "../core/http.ts";
import { PAGE_HEADERS } from "../core/quietPage.ts";
import { drawOffer, drawRefusal } from "./invitationPage/page.ts";
import type { InvitationRow, InvitationStore } from "./invitationStore.ts";

/** Where an invitation link leads in a browser: who invites into what, and the way into Norvane's window. */
export function invitationPage({ app, notices, url }: Backend, store: InvitationStore) {
  const path = route(INVITATION_PAGE, "token");

  app.get(path, (c) => {
    const token = pathId(c, "token");
    const language = languageFrom(c.req.header("Accept-Language"));
    const found = read(token);
    // Tells the two results apart by their key, so a row must never have a column called refusal.
    if ("refusal" in found)
      return c.html(drawRefusal(language, found.refusal.code), found.refusal.text.status, PAGE_HEADERS);

    const { inviter_name, organization_name, organization_icon, role, expires_at } = found;
    const page = drawOffer(language, {
      inviter: inviter_name,
      organization: organization_name,
      icon: organization_icon,
      role,
      expiresAt: expires_at,
      link: url() + INVITATION_PAGE(token),
      openPath: `${INVITATION_PAGE(token)}/open`,
      isOpened: c.req.query("opened") !== undefined,
    });
    return c.html(page, 200, PAGE_HEADERS);
  });

  // this browser may not open the window's pages, but their host listens to us
  app.post(`${path}/open`, (c) => {
    const token = pathId(c, "token");
    const found = read(token);
    // The page reads the invitation again after this redirect and shows the refusal itself.
    if ("refusal" in found) return c.redirect(INVITATION_PAGE(token), 303);
    notices.send(undefined, { title: found.organization_name, body: found.inviter_name, invitation: token });
    // Status 303 makes the browser follow with GET, so reloading the page sends no second notice.
    // The page tests "opened" against undefined because the parameter comes without a value.
    return c.redirect(`${INVITATION_PAGE(token)}?opened`, 303);
  });

  // Only an ApiFailure becomes a page; other errors are thrown on.
  function read(token: string): InvitationRow | { refusal: ApiFailure } {
    try {
      return store.findOpen({ token });
    } catch (error) {
      if (error instanceof ApiFailure) return { refusal: error };
      throw error;
    }
  }
}
