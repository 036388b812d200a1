/*
 * Tells a person that they may not open a resource and lets them ask for the right to view or edit
 * it. The overlay reads the state of that request from useAccessRequest, and both buttons are
 * drawn from the same two roles. Whether it also mentions kept edits comes from useHasUnsent,
 * which looks for the resource's id in the local bucket of its type. That lookup runs after the
 * first render, so the hint can appear a moment later than the rest.
 */
import { Lock } from "lucide-react";
import { useEffect, useState } from "react";
import { useTranslation } from "react-i18next";
import type { ResourceType } from "#protocol/api/resource.ts";
import { listBucketItems } from "#src/services/storageBuckets.ts";
import { Button } from "#src/ui/button.tsx";
import { EmptyState } from "#src/ui/emptyState.tsx";
import { useAccessRequest } from "./askForAccess.tsx";

/**
 * The type decides two things here: which bucket is searched for kept edits, and whether editing
 * can be asked for, since a file gets the view button alone.
 */
export interface RemovedFromResourceOverlayProps {
  type: ResourceType;
  id: string;
  /** The thing's name; left out where this person never saw it. */
  resourceTitle?: string;
}

/** Where edits that the server lacks are kept. */
const UNSENT_EDITS: Partial<Record<ResourceType, string>> = {
  kivdoc: "kivdoc:offline-drafts",
  kivslide: "kivslide:offline-overflow",
  kivdata: "kivdata:offline-edits",
};

/** Covers a pane whose resource this person may not open, or no longer. It goes by itself once they may. */
export function RemovedFromResourceOverlay({ type, id, resourceTitle }: RemovedFromResourceOverlayProps) {
  const { t } = useTranslation("common");
  // A request under way disables both buttons. Once viewing has been requested, editing can still
  // be asked for; once editing has been requested, both stay disabled and the view button reads as
  // requested too, because it accepts any requested role.
  const { requestingRole, requestedRole, request } = useAccessRequest(type, id);
  const hasUnsent = useHasUnsent(type, id);
  const title = resourceTitle
    ? t("share.editor.removed.title", "您没有《{{title}}》的权限", { title: resourceTitle })
    : t("share.editor.removed.titleGeneric", "你没有权限打开此内容");
  return (
    <div
      role="alertdialog"
      aria-label={title}
      data-testid="resource-removed-overlay"
      className="absolute inset-0 z-10 flex bg-surface"
    >
      <EmptyState
        className="m-auto"
        icon={<Lock size={24} />}
        title={title}
        description={
          hasUnsent && t("share.editor.removed.hint", "你最近的编辑已保留在本地,但不再上传到服务器。")
        }
        action={
          <div className="flex gap-2">
            <Button
              disabled={requestedRole !== null || requestingRole !== null}
              onClick={() => void request("viewer")}
            >
              {requestingRole === "viewer"
                ? t("share.editor.removed.requesting", "申请中…")
                : requestedRole
                  ? t("share.editor.removed.viewRequested", "已申请查看")
                  : t("share.editor.removed.requestView", "申请查看")}
            </Button>
            {type !== "file" && (
              <Button
                disabled={requestedRole === "editor" || requestingRole !== null}
                onClick={() => void request("editor")}
              >
                {requestingRole === "editor"
                  ? t("share.editor.removed.requesting", "申请中…")
                  : requestedRole === "editor"
                    ? t("share.editor.removed.editRequested", "已申请编辑")
                    : t("share.editor.removed.requestEdit", "申请编辑")}
              </Button>
            )}
          </div>
        }
      />
    </div>
  );
}

/** Whether this computer keeps edits of it that the server lacks. */
export function useHasUnsent(type: ResourceType, id: string, isAsked = true): boolean {
  const [hasUnsent, setHasUnsent] = useState(false);
  useEffect(() => {
    // A type without a bucket, such as "file", is not looked up. For "kivdoc" and id "d1" the
    // result turns true when the bucket lists an item whose id is "d1".
    const bucket = UNSENT_EDITS[type];
    if (!bucket || !isAsked) return;
    // The second handler swallows a failed read, so the state stays as it was and no unhandled
    // rejection arises.
    listBucketItems(bucket).then(
      (items) => setHasUnsent(items.some((item) => item.id === id)),
      () => undefined,
    );
  }, [type, id, isAsked]);
  return hasUnsent;
}
