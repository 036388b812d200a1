import { createInviteLink } from "#src/services/apiConfig.ts";
import i18n from "#src/services/i18n.ts";
import { createLogger } from "#src/services/log.ts";
import { toast } from "#src/ui/toast.tsx";

const log = createLogger("Members");

export async function copyInvitationLink(token: string): Promise<void> {
  try {
    await navigator.clipboard.writeText(createInviteLink(token));
    toast.success(i18n.t("organization:members.linkInvitationCopied"));
  } catch (error) {
    log.warn("the link was not copied:", error);
    toast.error(i18n.t("organization:members.errors.copyInvitationLinkFailed"));
  }
}
