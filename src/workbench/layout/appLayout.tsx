import { useEffect } from "react";
import { useAuthStore } from "#src/accounts/authStore.ts";
import { useInvitationLinkStore } from "#src/accounts/invitationLink.ts";
import { late } from "#src/ui/late.ts";
import { LateParts } from "#src/ui/lateParts.tsx";
import { preloadLater } from "#src/ui/preloadable.tsx";
import { Spinner } from "#src/ui/progress.tsx";
import { TooltipProvider } from "#src/ui/tooltip.tsx";
import { limitBrowserMenu } from "./browserMenu.ts";
import { SignedInFrame, SignedOutFrame } from "./frame.ts";
import { followHostNotices } from "./hostNotices.ts";
import { refuseStrayDrops } from "./strayDrops.ts";

const InvitationLinkHost = late(async () => ({
  default: (await import("#src/accounts/invitationAcceptDialog.tsx")).InvitationLinkHost,
}));

/** The window's frame: who is signed in decides which. */
export default function AppLayout() {
  const phase = useAuthStore((state) => state.authPhase);
  const hasInvitationLink = useInvitationLinkStore(({ token, isAsking }) => token !== null || isAsking);
  useEffect(followHostNotices, []);
  useEffect(limitBrowserMenu, []);
  useEffect(refuseStrayDrops, []);
  useEffect(() => {
    // signing in then shows the frame at once
    if (phase === "unauthenticated") preloadLater(SignedInFrame);
  }, [phase]);
  return (
    <TooltipProvider>
      {phase === "restoring" && (
        <Spinner size={20} className="flex h-full items-center justify-center text-muted" />
      )}
      <LateParts>
        {phase === "unauthenticated" && <SignedOutFrame />}
        {phase === "authenticated" && <SignedInFrame />}
        {hasInvitationLink && <InvitationLinkHost />}
      </LateParts>
    </TooltipProvider>
  );
}
