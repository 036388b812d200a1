/*
 * Lists the people who have a resource by name and lets whoever may manage it add, change or
 * remove them. The list and its changes come in through `access`, so this code holds no copy of
 * its own and shows what the caller's `useCollaborators` result says. An invitation goes through
 * the picker, which reports its own outcome, while role changes and removals pass through
 * `attempt`, which turns a failure into a toast. Files take a shorter path in each row, because
 * they have no role to choose.
 */
import { Layers, X } from "lucide-react";
import { useTranslation } from "react-i18next";
import type { Collaborator, SharedRole } from "#protocol/api/resource.ts";
import { useAuthStore } from "#src/accounts/authStore.ts";
import { failureText } from "#src/services/failureText.ts";
import { UserAvatar } from "#src/ui/avatar.tsx";
import { Badge } from "#src/ui/badge.tsx";
import { Button, IconButton } from "#src/ui/button.tsx";
import { EmptyState } from "#src/ui/emptyState.tsx";
import { Select } from "#src/ui/select.tsx";
import { ListRowsSkeleton } from "#src/ui/skeleton.tsx";
import { toast } from "#src/ui/toast.tsx";
import { MemberPicker } from "./memberPicker.tsx";
import type { SharedResource } from "./shareDialog.tsx";
import { useCollaborators } from "./useCollaborators.ts";
import { usePermissions } from "./usePermissions.ts";

interface CollaboratorsSectionProps extends Omit<SharedResource, "resourceTitle" | "resourceId"> {
  /**
   * The result of `useCollaborators` as the caller got it. Typing it by the hook's return type
   * keeps both in step when the hook changes.
   */
  access: ReturnType<typeof useCollaborators>;
}

/** The people with whom the resource is shared by name. */
export function CollaboratorsSection(props: CollaboratorsSectionProps) {
  const { t } = useTranslation("common");
  const { resourceType, organizationId, canManage, access } = props;
  // May be undefined when nobody is signed in; the picker's `known` list then simply goes without
  // it.
  const selfId = useAuthStore(({ user }) => user?.id);
  // `people` is falsy until the list has loaded. What is left over in `changes` are the calls that
  // alter it: `invite`, `updatePermission` and `remove`.
  const { people, error, reload, ...changes } = access;
  // The owner comes first and may be missing. While the list is loading this is empty, so the
  // picker then leaves out just the current user.
  const everybody = people ? [...(people.owner ? [people.owner] : []), ...people.collaborators] : [];
  // Takes a change that is already running, not a function to start one. Click handlers don't wait
  // for it, so the rejection has to be caught here or it would go unhandled.
  const attempt = (change: Promise<void>) =>
    void change.catch((reason: unknown) =>
      toast.error(failureText(reason, t("share.dialog.changeFailed", "更改失败，请稍后重试"))),
    );

  // A failed load replaces the picker as well as the list, as the picker couldn't tell who has
  // access already. The check stands below all hooks, so their order is the same on each render.
  if (error)
    return (
      <EmptyState
        size="sm"
        description={failureText(error, t("share.dialog.collaborators.loadFailed", "协作者加载失败"))}
        action={<Button onClick={() => reload()}>{t("share.dialog.retry", "重试")}</Button>}
      />
    );
  return (
    <section className="flex flex-col gap-3">
      {canManage && (
        <MemberPicker
          isFile={resourceType === "file"}
          organizationId={organizationId}
          known={[...everybody.map(({ user_id }) => user_id), ...(selfId ? [selfId] : [])]}
          onInvite={changes.invite}
        />
      )}
      {!people ? (
        <ListRowsSkeleton count={2} compact leadingShape="avatar" />
      ) : (
        <ul aria-label={t("share.dialog.collaborators.title", "协作者")} className="flex flex-col">
          {everybody.map((person) => (
            <PersonRow
              key={person.user_id}
              person={person}
              isFile={resourceType === "file"}
              canManage={canManage}
              onChange={(permission) => attempt(changes.updatePermission(person.user_id, permission))}
              onRemove={() => attempt(changes.remove(person.user_id))}
            />
          ))}
          {people.project && <ProjectRow name={people.project.name} />}
        </ul>
      )}
    </section>
  );
}

/** The project whose people can open the thing, so that nobody thinks only the people above can. */
function ProjectRow({ name }: { name: string }) {
  const { t } = useTranslation("common");
  // Also serves as the tooltip, since a long project name is cut off in the row.
  const label = t("share.dialog.collaborators.projectMembers", "Project「{{name}}」的成员", { name });
  return (
    <li className="flex h-10 items-center gap-2">
      <span aria-hidden className="flex size-6 items-center justify-center text-muted">
        <Layers size={16} />
      </span>
      <span className="min-w-0 flex-1 truncate" title={label}>
        {label}
      </span>
      <span className="text-muted">{t("share.dialog.collaborators.byProjectRole", "按项目角色")}</span>
    </li>
  );
}

interface PersonRowProps {
  person: Collaborator;
  isFile: boolean;
  canManage: boolean;
  /**
   * Receives the new role alone; the parent has already bound the person's id, as it has for
   * `onRemove`.
   */
  onChange: (permission: SharedRole) => void;
  onRemove: () => void;
}

/**
 * An owner gets a badge and no controls, whoever looks at the row. For others, the role can be
 * chosen only by a manager and only when it isn't a file, whereas the remove button needs just
 * `canManage`.
 */
function PersonRow({ person, isFile, canManage, onChange, onRemove }: PersonRowProps) {
  const { t } = useTranslation("common");
  const { options, labelOf } = usePermissions();
  const { user_id, nickname, avatar, permission } = person;
  // Uses `||` so that an empty nickname also falls back to the id.
  const name = nickname || user_id;
  // The plain text shown where no role can be chosen. For a file it is the same for everybody,
  // whatever `permission` says.
  const right = isFile ? t("share.dialog.collaborators.filePermission", "查看和下载") : labelOf(permission);
  return (
    <li className="flex h-10 items-center gap-2">
      <UserAvatar name={name} avatarUrl={avatar} seed={user_id} decorative />
      <span className="min-w-0 flex-1 truncate" title={name}>
        {name}
      </span>
      {permission === "owner" ? (
        <Badge>{t("share.dialog.collaborators.ownerBadge", "所有者")}</Badge>
      ) : (
        <>
          {canManage && !isFile ? (
            <Select
              quiet
              size="small"
              align="end"
              aria-label={t("share.dialog.collaborators.permissionOf", "{{name}} 的权限", { name })}
              value={permission}
              onValueChange={onChange}
              options={options}
            />
          ) : (
            <span className="text-muted">{right}</span>
          )}
          {canManage && (
            <IconButton
              size="small"
              label={t("share.dialog.collaborators.remove", "移除")}
              onClick={onRemove}
            >
              <X size={14} />
            </IconButton>
          )}
        </>
      )}
    </li>
  );
}
