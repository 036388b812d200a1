import type { LocalNotice } from "#protocol/api/notice.ts";
import { selectIsSignedIn, useAuthStore } from "#src/accounts/authStore.ts";
import { CODE_NOTICE_ID } from "#src/accounts/codeNotice.ts";
import { useInvitationLinkStore } from "#src/accounts/invitationLink.ts";
import { norvane } from "#src/bridge/host.ts";
import i18n from "#src/services/i18n.ts";
import { copyText } from "#src/ui/copy.tsx";
import { message, toast } from "#src/ui/toast.tsx";

/**
 * Shows what the host has to say, such as a verification code that the local backend cannot send by mail. It stays
 * until somebody closes it, or has signed in with the code.
 */
export function followHostNotices(): () => void {
  const endNotices = norvane()?.notification?.onNotice?.(showNotice);
  const endAuth = useAuthStore.subscribe(({ authPhase }, before) => {
    if (authPhase !== "authenticated" || before.authPhase === authPhase) return;
    message.destroy(CODE_NOTICE_ID);
    if (waiting) void openOnceSignedIn(waiting);
  });
  return () => {
    endNotices?.();
    endAuth();
  };
}

function showNotice({ title, body, code, invitation, resource }: LocalNotice): void {
  if (invitation) return useInvitationLinkStore.getState().open(invitation);
  if (resource) return void openOnceSignedIn(resource);
  toast({
    id: code && CODE_NOTICE_ID,
    title,
    description: body,
    duration: 0,
    action: code
      ? { label: i18n.t("common:notice.copyCode", "复制"), onClick: () => void copy(code) }
      : undefined,
  });
}

/** What waits behind a sign-in, the last link of them all. */
let waiting: LocalNotice["resource"];

async function openOnceSignedIn(resource: LocalNotice["resource"]): Promise<void> {
  waiting = resource;
  if (!selectIsSignedIn(useAuthStore.getState())) return;
  const { openResourceLinkFromDeepLink } = await import("../drive/openFromOutside.ts");
  const link = waiting;
  waiting = undefined;
  if (link) await openResourceLinkFromDeepLink(link);
}

/** The toast closes with the press: a code that did not reach the clipboard has to be read off another one. */
async function copy(code: string): Promise<void> {
  // where it will be pasted
  document.querySelector<HTMLElement>("[autocomplete=one-time-code]")?.focus();
  const hasWorked = await copyText(code, { failed: false });
  if (!hasWorked)
    toast.error(code, { title: i18n.t("common:errors.copyFailedTitle", "复制失败"), duration: 0 });
}
