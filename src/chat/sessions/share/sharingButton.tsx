/*
 * Draws a button that opens sharing for a task and, once it is shared, names the people on its
 * face and in its tooltip. Whether the session can be shared decides both if the shares are wanted
 * and if the button appears.
 */
import { UserRoundPlus, UsersRound } from "lucide-react";
import { useTranslation } from "react-i18next";
import type { ChatSession } from "#protocol/api/chat.ts";
import { Button } from "#src/ui/button.tsx";
import { openShareSession, useCanShareSession } from "../shareSession.tsx";
import { useSessionShares } from "../useSessionShares.ts";
import { listed } from "#src/services/phrases.ts";

/** Shows above a task who else follows it, and the way to share it. */
export function SharingButton({ session }: { session: ChatSession }) {
  const { t } = useTranslation("kivchat");
  const canShare = useCanShareSession(session);
  // Hooks have to run before the early return below, so `isWanted` tells this one when the shares
  // aren't needed.
  const { data: shares = [] } = useSessionShares({ session_id: session.id }, { isWanted: canShare });
  if (!canShare) return null;
  // Pending shares count, revoked ones don't. With Ann pending and Ben revoked the button reads
  // "Ann"; with Ben alone it offers sharing as if nobody had the task.
  const names = shares
    .filter(({ status }) => status !== "revoked")
    .map(({ grantee_display_name: name }) => name);
  const isShared = names.length > 0;
  return (
    <Button
      variant="quiet"
      size="small"
      icon={isShared ? <UsersRound size={14} aria-hidden /> : <UserRoundPlus size={14} aria-hidden />}
      title={
        isShared
          ? t("sessionSharePickerRowSharedWith", "已共享给 {{names}}", { names: listed(names) })
          : t("shareSession", "共享任务")
      }
      onClick={() => openShareSession(session)}
      className="max-w-40 shrink-0 text-sm"
    >
      <span className="truncate">{isShared ? listed(names) : t("sessionShareConfirm", "共享")}</span>
    </Button>
  );
}
