/*
 * Lays out the sheet in which a resource's access is managed: a title, a scrolling body and a
 * footer. WhoHasAccess loads the collaborators once and hands that result to CollaboratorsSection,
 * then uses the role in it to decide whether PublicLinkSection appears too. The footer hands the
 * resource to the sender, if there is one that takes its type.
 */
import { Send } from "lucide-react";
import { useTranslation } from "react-i18next";
import type { ResourceType } from "#protocol/api/resource.ts";
import { Button } from "#src/ui/button.tsx";
import {
  DialogClose,
  DialogDescription,
  DialogFooter,
  DialogHeader,
  DialogScrollBody,
  DialogTitle,
} from "#src/ui/dialog.tsx";
import { Sheet, SheetContent } from "#src/ui/sheet.tsx";
import { CollaboratorsSection } from "./collaboratorsSection.tsx";
import { LINK_SCOPES } from "./linkSettings.ts";
import type { ResourceSender } from "../shareDialogHost.tsx";
import { PublicLinkSection } from "./publicLinkSection.tsx";
import { useCollaborators } from "./useCollaborators.ts";

export interface SharedResource {
  resourceType: ResourceType;
  resourceId: string;
  resourceTitle: string;
  organizationId: string;
  /** Whether this person manages the resource: only managers change who may see it. */
  canManage: boolean;
}

/**
 * The resource and the open state both come from the caller; the sheet only reports a wish to open
 * or close through onOpenChange.
 */
export interface ShareDialogProps extends SharedResource {
  open: boolean;
  onOpenChange: (open: boolean) => void;
  /**
   * Without a sender, or when canSend refuses the resource's type, the footer holds the close
   * button alone.
   */
  sender?: ResourceSender | undefined;
}

/** The dialog for sharing, beside the work, which goes on: a press elsewhere leaves it open. */
export function ShareDialog({ open, onOpenChange, sender, resourceTitle, ...resource }: ShareDialogProps) {
  const { t } = useTranslation(["common", "kivchat"]);
  // The rest object lacks the title, which the access sections don't take; send gets it put back
  // as it came, so an empty one stays empty there and only the heading shows the placeholder.
  const { resourceType } = resource;
  return (
    <Sheet open={open} onOpenChange={onOpenChange} modal={false}>
      <SheetContent container={null} onInteractOutside={(event) => event.preventDefault()}>
        <DialogHeader>
          <DialogTitle className="truncate">
            {t("share.dialog.title", "分享《{{title}}》", {
              title: resourceTitle || t("share.dialog.untitled", "未命名"),
            })}
          </DialogTitle>
          <DialogDescription className="sr-only">
            {resourceType === "file"
              ? t("share.dialog.fileDescription", "管理可查看和下载此文件的成员。")
              : t("share.dialog.description", "管理协作者和公开链接。")}
          </DialogDescription>
        </DialogHeader>
        <DialogScrollBody className="flex flex-col gap-6">
          <WhoHasAccess {...resource} />
        </DialogScrollBody>
        <DialogFooter>
          {sender?.canSend(resourceType) && (
            <Button icon={<Send size={14} />} onClick={() => sender.send({ ...resource, resourceTitle })}>
              {t("kivchat:shareToConversation", "分享到会话")}
            </Button>
          )}
          <DialogClose>
            <Button>{t("share.dialog.close", "关闭")}</Button>
          </DialogClose>
        </DialogFooter>
      </SheetContent>
    </Sheet>
  );
}

/** A hit of the search, and a dialog that has been open for long, may be wrong about what the person may do. */
function WhoHasAccess(resource: Omit<SharedResource, "resourceTitle">) {
  const { resourceType, resourceId } = resource;
  const access = useCollaborators(resourceType, resourceId);
  // The loaded list outranks what the opener passed in. Opened with canManage false, the dialog
  // gains the link section once current_user_role arrives as "manager"; any other role takes it
  // away. Until the list is there, the passed value holds.
  const canManage = access.people ? access.people.current_user_role === "manager" : resource.canManage;
  return (
    <>
      <CollaboratorsSection {...resource} canManage={canManage} access={access} />
      {canManage && LINK_SCOPES[resourceType].length > 0 && <PublicLinkSection {...resource} />}
    </>
  );
}
