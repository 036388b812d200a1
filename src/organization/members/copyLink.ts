/*
 * Builds the link for an invitation token and copies it, with translated words for success and for
 * failure.
 */
import { createInviteLink } from "#src/services/apiConfig.ts";
import i18n from "#src/services/i18n.ts";
import { copyText } from "#src/ui/copy.tsx";

export async function copyInvitationLink(token: string): Promise<void> {
  await copyText(createInviteLink(token), {
    done: i18n.t("organization:members.linkInvitationCopied"),
    failed: i18n.t("organization:members.errors.copyInvitationLinkFailed"),
  });
}
