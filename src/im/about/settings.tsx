/*
 * Draws the settings at the end of the pane: name and picture for those who may manage the group,
 * then mute, pin, labels, clearing the history and leaving. Values are read from the conversation
 * passed in, and changes go out through useOwnActions or the store's changeConversation. Local
 * state covers only what is passing: an open dialog, a name being typed, a picture on its way.
 * Clearing and leaving ask first, while the switches act at once.
 */
import { BellOff, Eraser, ImageUp, LogOut, PencilLine, Pin, Tag } from "lucide-react";
import { type ReactNode, useRef, useState } from "react";
import { useTranslation } from "react-i18next";
import { IM_LIMITS } from "#protocol/api/im.ts";
import { directUpload } from "#src/services/directUpload.ts";
import { listed } from "#src/services/phrases.ts";
import { ConfirmDialog } from "#src/ui/confirmDialog.tsx";
import { toastFailure } from "#src/ui/failureToast.ts";
import { Input } from "#src/ui/input.tsx";
import { Menu, MenuContent, MenuTrigger } from "#src/ui/menu.tsx";
import { MenuEntries } from "#src/ui/menuEntries.tsx";
import { SidebarRow } from "#src/ui/sidebarRow.tsx";
import { Switch } from "#src/ui/switch.tsx";
import { toast } from "#src/ui/toast.tsx";
import { type IMConversation, isGroup } from "../model/conversations.ts";
import { mayManage } from "../people/memberRights.ts";
import { renderSquarePng } from "../people/squarePicture.ts";
import { useLabelEntries } from "../sidebar/labelEntries.tsx";
import { LabelManager } from "../sidebar/labelManager.tsx";
import { useOwnActions } from "../sidebar/ownActions.ts";
import { useIMStore } from "../useIMStore.ts";
import { LeaveDialog } from "./leaveDialog.tsx";
import { AboutSection } from "./section.tsx";

/** Rows reach a little beyond their heading, so that their signs stand below it. */
const ROW = "-mx-2 w-[calc(100%+16px)]";

interface SettingsProps {
  conversation: IMConversation;
}

/** What people set for themselves in a conversation; whoever manages a group also sets its name and picture. */
export function ConversationSettings({ conversation }: SettingsProps) {
  const { t } = useTranslation("kivchat");
  const { is_muted: isMuted, pinned } = conversation;
  // Names the question that is open, or null for none; with one value for both, the two dialogs
  // can't be open together.
  const [asks, setAsks] = useState<"clear" | "leave" | null>(null);
  // Leaving isn't taken from here, since LeaveDialog calls the same hook for itself.
  const { setMuted, setPinned, clearHistory } = useOwnActions(conversation);
  return (
    <AboutSection title={t("settings", "会话设置")}>
      {mayManage(conversation) && (
        <>
          <GroupName conversation={conversation} />
          <GroupPicture conversation={conversation} />
        </>
      )}
      <SwitchRow
        icon={<BellOff size={16} />}
        label={t("muteNotifications", "消息免打扰")}
        isOn={isMuted}
        onChange={setMuted}
      />
      <SwitchRow
        icon={<Pin size={16} />}
        label={t("pinConversation", "置顶会话")}
        isOn={pinned}
        onChange={setPinned}
      />
      <Labels conversation={conversation} />
      <SidebarRow
        leading={<Eraser />}
        label={t("clearHistory", "清空消息记录")}
        onClick={() => setAsks("clear")}
        className={ROW}
      />
      {isGroup(conversation) && !conversation.space_id && (
        <SidebarRow
          leading={<LogOut className="text-danger" />}
          label={t("leaveGroup", "退出群组")}
          onClick={() => setAsks("leave")}
          className={`${ROW} text-danger`}
        />
      )}
      {asks === "leave" && <LeaveDialog conversation={conversation} onClose={() => setAsks(null)} />}
      {asks === "clear" && (
        <ConfirmDialog
          open
          onOpenChange={() => setAsks(null)}
          title={t("clearHistory", "清空消息记录")}
          description={t("clearHistoryConfirm", "清空消息记录吗？此操作无法撤销。")}
          confirmText={t("clearHistory", "清空消息记录")}
          variant="destructive"
          onConfirm={async () => {
            // Clearing reports failure by a falsy result, which has to become a rejection for
            // onConfirm to count as failed.
            if (!(await clearHistory())) throw new Error("The history could not be cleared.");
          }}
        />
      )}
    </AboutSection>
  );
}

interface SwitchRowProps {
  icon: ReactNode;
  /**
   * Has to be a string, as it also serves as the tooltip and as the switch's accessible name,
   * where other nodes wouldn't do.
   */
  label: ReactNode & string;
  isOn: boolean;
  onChange: (isOn: boolean) => void;
}

/**
 * Keeps no state of its own: the switch shows isOn, and onChange receives the state that is
 * wanted. It therefore moves for good only once the conversation carries the new value.
 */
function SwitchRow({ icon, label, isOn, onChange }: SwitchRowProps) {
  return (
    <div className="flex h-7 items-center gap-2">
      <span aria-hidden className="shrink-0 text-muted">
        {icon}
      </span>
      <span title={label} className="min-w-0 flex-1 truncate">
        {label}
      </span>
      <Switch aria-label={label} checked={isOn} onCheckedChange={onChange} />
    </div>
  );
}

/**
 * The row shows the names of the labels that the conversation holds, while the menu offers the
 * entries from useLabelEntries and, after a separator, the way to manage them. The manager is
 * drawn beside the menu, not in it, so it doesn't depend on the menu staying open.
 */
function Labels({ conversation }: SettingsProps) {
  const { t } = useTranslation("kivchat");
  const { labels: held, organization_id: organizationId } = conversation;
  const entries = useLabelEntries(conversation);
  const [isManaging, setManaging] = useState(false);
  return (
    <>
      <Menu>
        <MenuTrigger>
          <SidebarRow
            leading={<Tag />}
            label={t("labels", "标签")}
            trailing={<span className="block max-w-32 truncate">{listed(held.map(({ name }) => name))}</span>}
            onClick={() => undefined}
            className={ROW}
          />
        </MenuTrigger>
        <MenuContent align="end">
          <MenuEntries
            entries={[
              ...entries,
              "separator",
              { label: t("labelManage", "管理标签"), onSelect: () => setManaging(true) },
            ]}
          />
        </MenuContent>
      </Menu>
      {isManaging && <LabelManager organizationId={organizationId} onClose={() => setManaging(false)} />}
    </>
  );
}

function GroupName({ conversation: { id, name } }: SettingsProps) {
  const { t } = useTranslation("kivchat");
  // Null means that nobody is editing and the row is shown. An empty string is a field that has
  // been emptied, so compare with null, not by truthiness.
  const [typed, setTyped] = useState<string | null>(null);
  const save = async () => {
    const next = typed?.trim();
    // Closes the field before anything is sent, whatever the outcome; next already holds the
    // trimmed text.
    setTyped(null);
    // Nothing is sent for an empty or unchanged name: with the name "Team", typing " Team " trims
    // to the same and only closes the field. Escape skips this function altogether.
    if (!next || next === name) return;
    try {
      await useIMStore.getState().changeConversation(id, { name: next });
    } catch (error) {
      toastFailure(error, t("updateNameFailed", "更改群组名称失败，请稍后重试"));
    }
  };
  if (typed === null)
    return (
      <SidebarRow
        leading={<PencilLine />}
        label={t("editGroupName", "更改群组名称")}
        onClick={() => setTyped(name)}
        className={ROW}
      />
    );
  return (
    <Input
      // the person has just asked for it
      // oxlint-disable-next-line jsx-a11y/no-autofocus
      autoFocus
      value={typed}
      maxLength={IM_LIMITS.name}
      aria-label={t("groupNameLabel", "群组名称")}
      onFocus={({ target }) => target.select()}
      onChange={({ target }) => setTyped(target.value)}
      onBlur={() => void save()}
      onEnter={() => void save()}
      onEscape={() => setTyped(null)}
    />
  );
}

/**
 * Without a picture, the row opens the file chooser directly. With one, it becomes the trigger of
 * a menu that offers choosing or removing, and its own click does nothing. Both ways lead to the
 * one hidden input through chooser.
 */
function GroupPicture({ conversation: { id, avatar_url: picture } }: SettingsProps) {
  const { t } = useTranslation("kivchat");
  const chooser = useRef<HTMLInputElement>(null);
  const [isBusy, setBusy] = useState(false);

  // Sets a new picture, or removes the present one when source is null. The row is disabled
  // meanwhile, so a second change can't be started from it.
  const change = async (source: File | null) => {
    setBusy(true);
    try {
      // Null passes straight through the &&, so a removal uploads nothing and sends avatar_file_id
      // as null. A file has to be uploaded first, because the conversation is given only its id.
      const fileId = source && (await upload(source, id));
      await useIMStore.getState().changeConversation(id, { avatar_file_id: fileId });
      toast.success(source ? t("avatarUpdated", "群组头像已更换") : t("avatarRemoved", "群组头像已移除"));
    } catch (error) {
      toastFailure(error, t("avatarUpdateFailed", "更换群组头像失败，请稍后重试"));
    }
    // Reached after success and failure alike, as the catch above doesn't throw again; otherwise
    // the row would stay disabled.
    setBusy(false);
  };
  const row = (
    <SidebarRow
      leading={<ImageUp />}
      label={t("changeGroupAvatar", "更换群组头像")}
      disabled={isBusy}
      onClick={picture ? () => undefined : () => chooser.current?.click()}
      className={ROW}
    />
  );
  return (
    <>
      {picture ? (
        <Menu>
          <MenuTrigger>{row}</MenuTrigger>
          <MenuContent align="end">
            <MenuEntries
              entries={[
                { label: t("choosePicture", "选择图片…"), onSelect: () => chooser.current?.click() },
                { label: t("removePicture", "移除头像"), danger: true, onSelect: () => void change(null) },
              ]}
            />
          </MenuContent>
        </Menu>
      ) : (
        row
      )}
      <input
        ref={chooser}
        hidden
        type="file"
        accept="image/*"
        aria-label={t("changeGroupAvatar", "更换群组头像")}
        onChange={({ target }) => {
          // Take the file before the input is reset, since resetting empties its list. With
          // nothing chosen, file is undefined and nothing changes.
          const [file] = target.files ?? [];
          // Browsers fire no change event when the same file is picked again, so without this a
          // failed upload couldn't be retried with it.
          target.value = "";
          if (file) void change(file);
        }}
      />
    </>
  );
}

/**
 * Turns the chosen image into a square PNG, uploads that in place of the original and returns the
 * id under which it is stored. Failures of either step reach the caller, which shows them.
 */
async function upload(source: File, conversationId: string): Promise<string> {
  // Drops only the last extension: "team.photo.jpg" becomes "team.photo", and a name without a dot
  // stays as it is.
  const picture = await renderSquarePng(source, source.name.replace(/\.[^.]+$/, ""));
  const { fileId } = await directUpload(picture, picture.name, {
    folder: "im/groups",
    module: "kivchat",
    contextType: "im-picture",
    contextId: conversationId,
  });
  return fileId;
}
