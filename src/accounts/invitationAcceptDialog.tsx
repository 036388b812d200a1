/*
 * Leads a person from an invitation link to membership in an organisation. The host mounts the
 * dialog only for a signed-in user, and only while the link store holds a token or asks for one.
 * The token from the store, or else the one typed into the form, goes to `useInvitationInfo`, and
 * its result decides between offer, spinner, failure and form. Accepting, closing and going to the
 * organisation all end in the store's `close`, which clears the token and takes the parameter out
 * of the page's address.
 */
import { useState } from "react";
import { useTranslation } from "react-i18next";
import { createLogger } from "#src/services/log.ts";
import { Button } from "#src/ui/button.tsx";
import { Dialog, DialogContent, DialogFooter, DialogHeader, DialogTitle, focusBox } from "#src/ui/dialog.tsx";
import { useKitTexts } from "#src/ui/kitTexts.ts";
import { StatusNotice } from "#src/ui/notices.tsx";
import { Spinner } from "#src/ui/progress.tsx";
import { selectIsSignedIn, useAuthStore } from "./authStore.ts";
import { type InvitationInfo, OrganizationInvitationApi } from "./invitationApi.ts";
import { useInvitationLinkStore } from "./invitationLink.ts";
import { InvitationFailure, isInvitationOver, useAnswer } from "./invitations/answering.tsx";
import { JoinForm } from "./invitations/joinForm.tsx";
import { LinkForm } from "./invitations/linkForm.tsx";
import { InvitationOffer } from "./invitations/offer.tsx";
import { useInvitationInfo } from "./invitations/useInvitationInfo.ts";
import { openOrganization } from "./openOrganization.ts";

const log = createLogger("InvitationAcceptDialog");

/** Shows the invitation whose link leads into this window, or asks for one. It waits for the sign-in. */
export function InvitationLinkHost() {
  const isSignedIn = useAuthStore(selectIsSignedIn);
  const { token, isAsking, close } = useInvitationLinkStore();
  if (!isSignedIn || !(token || isAsking)) return null;
  // The key mounts a fresh dialog for another token, so neither an entered token nor a failed
  // answer carries over from the previous link.
  return <InvitationAcceptDialog key={token} token={token} onClose={close} />;
}

interface InvitationAcceptDialogProps {
  /** The token of an invitation link; without it the dialog asks for one. */
  token: string | null;
  /**
   * Must make the owner unmount the dialog: `open` is constantly true, so the dialog can't
   * disappear by itself.
   */
  onClose: () => void;
}

function InvitationAcceptDialog({ token: given, onClose }: InvitationAcceptDialogProps) {
  // The last token submitted in the form. Submitting the same one again would change no state and
  // so load nothing, which is why the form's handler calls `refetch` in that case.
  const [entered, setEntered] = useState<string | null>(null);
  const token = given ?? entered;
  // An error from the previous try is held back while `isFetching` is true, so a retry shows as
  // reading and not as the old failure.
  const { data: offer, error, isFetching, refetch } = useInvitationInfo(token);
  return (
    <Dialog open onOpenChange={onClose}>
      <DialogContent className="max-w-[440px]" onOpenAutoFocus={given ? focusBox : undefined}>
        {token && offer ? (
          <Offer token={token} offer={offer} onClose={onClose} />
        ) : given ? (
          <Reading error={isFetching ? null : error} onRetry={refetch} onClose={onClose} />
        ) : (
          <LinkForm
            isReading={isFetching}
            error={isFetching ? null : error}
            onSubmit={(next) => (next === entered ? void refetch() : setEntered(next))}
            onClose={onClose}
          />
        )}
      </DialogContent>
    </Dialog>
  );
}

interface OfferProps {
  token: string;
  offer: InvitationInfo;
  onClose: () => void;
}

/**
 * Someone who already belongs to the organisation gets a way into it; others get the form to join.
 * Declining here only closes the dialog and sends nothing to the server.
 */
function Offer({ token, offer, onClose }: OfferProps) {
  const { t } = useTranslation(["workspace", "common"]);
  const kitTexts = useKitTexts();
  // The state of the answer lives here and is handed to the form, which gets the progress and the
  // last failure from it.
  const answer = useAnswer(log);
  const { organization_id: organizationId } = offer;
  return (
    <>
      <InvitationOffer
        organizationId={organizationId}
        organizationName={offer.organization_name}
        organizationIcon={offer.organization_icon}
        inviter={offer.invited_by_name}
        role={offer.role}
        expiresAt={offer.expires_at}
      />
      {offer.already_member ? (
        <>
          <StatusNotice description={t("common:apiErrors.ALREADY_MEMBER")} />
          <DialogFooter>
            <Button
              variant="primary"
              onClick={() => {
                // Closing comes first, since opening the organisation is asynchronous and is not
                // awaited.
                onClose();
                void openOrganization(organizationId);
              }}
            >
              {t("invitation.accept.goToOrganization")}
            </Button>
          </DialogFooter>
        </>
      ) : (
        <JoinForm
          organizationId={organizationId}
          answer={answer}
          accept={(join) => OrganizationInvitationApi.acceptInvitation(token, join)}
          refusal={{ label: kitTexts("common.cancel"), run: async () => onClose() }}
          onDone={onClose}
        />
      )}
    </>
  );
}

interface ReadingProps {
  /**
   * Null as long as a fetch runs or nothing has failed; both show the spinner.
   */
  error: unknown;
  onRetry: () => void;
  onClose: () => void;
}

/** Shows until it is known where the link leads, or why nowhere. */
function Reading({ error, onRetry, onClose }: ReadingProps) {
  const { t } = useTranslation(["workspace", "common"]);
  const kitTexts = useKitTexts();
  // Trying again is offered only where it can help: INVITATION_EXPIRED leaves just the close
  // button, while a failure without a code, such as a lost connection, gets both.
  return (
    <>
      <DialogHeader>
        <DialogTitle>{t("invitation.accept.title")}</DialogTitle>
      </DialogHeader>
      {error ? (
        <>
          <InvitationFailure error={error} whatFailed={t("invitation.accept.invalid")} />
          <DialogFooter>
            <Button onClick={onClose}>{kitTexts("common.close")}</Button>
            {!isInvitationOver(error) && (
              <Button variant="primary" onClick={onRetry}>
                {t("common:retry")}
              </Button>
            )}
          </DialogFooter>
        </>
      ) : (
        <div className="flex h-20 items-center justify-center text-muted">
          <Spinner label={t("invitation.accept.reading", "正在读取邀请…")} />
        </div>
      )}
    </>
  );
}
