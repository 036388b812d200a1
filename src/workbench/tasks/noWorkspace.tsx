/*
 * Goes through the possible reasons in a fixed order and returns at the first that fits: access
 * blocked, loading failed, still loading or being entered, and at last an organisation that really
 * has no workspace. Only the last case offers to create a workspace or start a group chat. The
 * order matters, because each later case relies on the earlier ones being ruled out.
 */
import { useState } from "react";
import { useTranslation } from "react-i18next";
import { useOrganizationStore } from "#src/accounts/organizationStore.ts";
import { useHasRole } from "#src/accounts/ownRole.ts";
import { NewGroupDialog } from "#src/im/newGroupDialog.tsx";
import { useConnectionStateStore } from "#src/realtime/connectionState.ts";
import { useIsWorkspaceOnItsWay } from "#src/spaces/localWorkspace.ts";
import { useCreateSpaceDialogStore } from "#src/spaces/useCreateSpaceDialogStore.ts";
import { useSpaceStore, workspacesOf } from "#src/spaces/useSpaceStore.ts";
import { Button } from "#src/ui/button.tsx";
import { EmptyState } from "#src/ui/emptyState.tsx";
import { Spinner } from "#src/ui/progress.tsx";

/** Stands in a task's place while the window is in no workspace: says why, and what helps. */
export function NoWorkspace() {
  const { t } = useTranslation("organization");
  const organization = useOrganizationStore((state) => state.getEffectiveOrganization());
  const organizationId = organization?.id;
  const isOwner = useHasRole("owner");
  const isOnItsWay = useIsWorkspaceOnItsWay(organizationId);
  const blockedId = useConnectionStateStore((state) => state.organizationAccessBlockedId);
  const blockedName = useConnectionStateStore((state) => state.organizationAccessBlockedName);
  // Taken without a selector, so any change in the space store renders this again.
  const { spaces, loadedOrganizationIds, loadErrorByOrganizationId, loadSpaces } = useSpaceStore();
  const openCreate = useCreateSpaceDialogStore((state) => state.openCreate);
  // Only the group dialog is kept and mounted here; the one for a new workspace opens through its
  // own store.
  const [isGrouping, setGrouping] = useState(false);

  // A block counts if it concerns the current organisation or if there is none. With "a" blocked
  // and "b" current, the check lets "b" pass on to its own state.
  if (blockedId && (!organizationId || blockedId === organizationId))
    return (
      <EmptyState
        className="m-auto"
        title={t("welcome.organizationBlockedTitle", "无法访问当前组织")}
        description={t("welcome.organizationBlockedDesc", {
          name: blockedName,
          defaultValue: "组织「{{name}}」已不存在或你已无访问权限，请在左侧选择其他组织",
        })}
      />
    );
  // The key alone decides, whatever error is stored under it. This has to come before the spinner:
  // an organisation that failed and isn't in the loaded list would otherwise seem to load forever.
  if (organizationId && organizationId in loadErrorByOrganizationId)
    return (
      <EmptyState
        className="m-auto"
        title={t("welcome.loadFailed", "工作空间没有加载出来")}
        description={t("chat:messageList.loadFailedHint", "请检查网络后重试")}
        action={
          <Button onClick={() => void loadSpaces(organizationId)}>
            {t("chat:messageList.retryLoad", "重试")}
          </Button>
        }
      />
    );
  // Without an organisation this is false, so the spinner shows, unless the block above applied.
  // An empty list of spaces proves nothing until the organisation's id is among the loaded ones.
  const isLoaded = organizationId !== undefined && loadedOrganizationIds.includes(organizationId);
  // the first one is made by itself; until then, and while the window enters one, it only takes a moment
  if (!isLoaded || isOnItsWay || workspacesOf(spaces, organizationId).length > 0)
    return (
      <Spinner
        late
        size={20}
        label={t("welcome.loadingTitle", "正在加载工作空间…")}
        className="m-auto text-muted"
      />
    );
  // True for anyone in a team but its owner, admins included; owners and personal accounts get the
  // general welcome. The test for a team also assures the compiler that organization exists where
  // its name is used below.
  const isJoined = organization?.type === "team" && !isOwner;
  return (
    <EmptyState
      className="m-auto"
      title={
        isJoined
          ? t("welcome.joinedTeamTitle", { name: organization.name, defaultValue: "已加入「{{name}}」" })
          : t("welcome.readyTitle", "准备好了！")
      }
      description={
        isJoined
          ? t(
              "welcome.joinedTeamDesc",
              "你已经是这个组织的成员。这个组织还没有可打开的 Space，可在这里创建一个 Space，或从左侧切换到其他组织。",
            )
          : t("welcome.readyDesc", "创建你的第一个工作空间开始工作。")
      }
      action={
        <div className="flex flex-col items-center gap-3">
          <Button data-testid="welcome-create-first-workspace" onClick={() => openCreate()}>
            {isJoined
              ? t("welcome.createTeamSpace", "在此组织创建 Space")
              : t("welcome.createFirstAgent", "创建第一个工作空间")}
          </Button>
          <span className="text-muted">{t("welcome.orCollaborate", "或者，与他人协作")}</span>
          <Button variant="quiet" onClick={() => setGrouping(true)}>
            {t("createGroup", "发起群聊")}
          </Button>
          {isGrouping && (
            <NewGroupDialog organizationId={organizationId} onClose={() => setGrouping(false)} />
          )}
        </div>
      }
    />
  );
}
