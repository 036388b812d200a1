/*
 * Sends a request for a role on a resource and reports the outcome in a toast. The hook holds the
 * state of one request for the component that calls it, and the button draws its label, spinner
 * and disabled state from that.
 */
import { useState } from "react";
import { useTranslation } from "react-i18next";
import { ACCESS_REQUEST, type ResourceType, type SharedRole } from "#protocol/api/resource.ts";
import { apiService } from "#src/services/api.ts";
import { failureText } from "#src/services/failureText.ts";
import { Button } from "#src/ui/button.tsx";
import { toast } from "#src/ui/toast.tsx";

/** Asks whoever owns it. Once they have said yes, panes that show it hear of it by themselves. */
export function useAccessRequest(type: ResourceType, id: string, { isReading = false } = {}) {
  const { t } = useTranslation("common");
  // The role under way and the role asked for are kept apart: a failure clears the first and never
  // sets the second, so the person can try again.
  const [requestingRole, setRequestingRole] = useState<SharedRole | null>(null);
  const [requestedRole, setRequestedRole] = useState<SharedRole | null>(null);
  const request = async (role: SharedRole) => {
    setRequestingRole(role);
    try {
      const body = { resource_type: type, resource_id: id, role };
      await apiService.call(ACCESS_REQUEST.CREATE, { body });
      setRequestedRole(role);
      toast.success(t("share.editor.removed.requestSubmitted", "已提交编辑申请"), {
        description: isReading
          ? t("share.editor.askedToEdit", "已通知所有者，批准后即可在此编辑")
          : t("share.editor.removed.requestSubmittedDesc", "已通知资源所有者，通过后即可重新打开"),
      });
    } catch (error) {
      toast.error(failureText(error, t("share.editor.removed.requestFailed", "申请失败")));
    }
    // Reached after success and failure alike, since the catch keeps the error. `request`
    // therefore doesn't reject when the call fails, and callers may leave it unawaited.
    setRequestingRole(null);
  };
  return { requestingRole, requestedRole, request };
}

/** Lets those ask for more who may only read, where they read that. */
export function AskToEdit({ type, id }: { type: ResourceType; id: string }) {
  const { t } = useTranslation("common");
  const { requestingRole, requestedRole, request } = useAccessRequest(type, id, { isReading: true });
  return (
    <Button
      size="small"
      disabled={requestedRole !== null}
      loading={requestingRole !== null}
      onClick={() => void request("editor")}
    >
      {requestedRole
        ? t("share.editor.removed.editRequested", "已申请编辑")
        : t("share.editor.removed.requestEdit", "申请编辑")}
    </Button>
  );
}
