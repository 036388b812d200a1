import { useTranslation } from "react-i18next";
import { StatusNotice } from "#src/ui/notices.tsx";
import { useInvitationLinkStore } from "../invitationLink.ts";
import { InvitationFailure, isInvitationOver } from "./answering.tsx";
import { useInvitationInfo } from "./useInvitationInfo.ts";

/** Tells who came with an invitation link where it leads. It waits until they have signed in. */
export default function InvitationSignInHint() {
  const { t } = useTranslation(["workspace", "common"]);
  const { data: offer, error } = useInvitationInfo(useInvitationLinkStore((state) => state.token));
  if (offer)
    return (
      <StatusNotice
        title={t("common:notification.invitation.receivedFromTitle", {
          organization: offer.organization_name,
        })}
        description={t("invitation.accept.afterSignIn", "登录或注册后即可加入。")}
      />
    );
  // worth knowing before an account is made for it; anything else is asked again after the sign-in
  return isInvitationOver(error) ? (
    <InvitationFailure error={error} whatFailed={t("invitation.accept.invalid")} />
  ) : null;
}
