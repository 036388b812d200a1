/*
 * Lets a person choose groups and contacts, add a note and send one card to them, with or without
 * a file. The dialog component owns the choice, the note and the results; the target list only
 * draws rows and reports toggles, and the result list only draws statuses. Access is settled
 * first, then the targets go to sendToTargets, whose reports fill the results. Once there are
 * results, the picker gives way to the status list and the main button serves as a retry. Full
 * success clears and closes the dialog, while any other outcome leaves it open.
 */
import { FileText, History, Search, Table2 } from "lucide-react";
import { type ReactNode, useEffect, useState } from "react";
import { useTranslation } from "react-i18next";
import { IM_LIMITS } from "#protocol/api/im.ts";
import { useAuthStore } from "#src/accounts/authStore.ts";
import type { TextKey } from "#src/locales/textKey.ts";
import { failureText } from "#src/services/failureText.ts";
import { listed } from "#src/services/phrases.ts";
import { MoreMembersButton } from "#src/sharing/moreMembersButton.tsx";
import { useMemberSearch } from "#src/sharing/useMemberSearch.ts";
import { WritingDialog } from "#src/shell/writingDialog.tsx";
import { Button } from "#src/ui/button.tsx";
import { Checkbox } from "#src/ui/choice.tsx";
import { DialogDescription, DialogFooter, DialogHeader, DialogTitle } from "#src/ui/dialog.tsx";
import { Input, Textarea } from "#src/ui/input.tsx";
import { Spinner } from "#src/ui/progress.tsx";
import { toast } from "#src/ui/toast.tsx";
import { useForwardTargets } from "../actions/forwardTargets.ts";
import { isGroup } from "../model/conversations.ts";
import { offerCardAccess } from "../pickers/offerCardAccess.ts";
import { IMAvatar } from "../people/avatar.tsx";
import type { CardToSend } from "../sendToHost.tsx";
import { useIMStore } from "../useIMStore.ts";
import { type SendToIMResult, sendToTargets, type SendToIMTarget } from "./sendToConversations.ts";

interface SendToDialogProps {
  sent: CardToSend;
  isOpen: boolean;
  onClose: () => void;
}

/** A card to several people and groups at once. */
export function SendToIMDialog({
  sent: { card, title, organizationId, file },
  isOpen,
  onClose,
}: SendToDialogProps) {
  const { t } = useTranslation("kivchat");
  const [search, setSearch] = useState("");
  // Whole targets are kept rather than ids, so a choice outlives a search that no longer lists it,
  // and its label is at hand when a group is named after its people.
  const [chosen, setChosen] = useState<readonly SendToIMTarget[]>([]);
  const [note, setNote] = useState("");
  // Null while the person is still choosing. A list, once the send has reported one, swaps the
  // picker for the statuses, hides the new group button and turns the next send into a retry.
  const [results, setResults] = useState<readonly SendToIMResult[] | null>(null);
  const [isSending, setSending] = useState(false);

  // The host can keep this component mounted while closed, under a key made from the card, so the
  // fields are cleared by hand. Without that, opening the same card again would show the last
  // choice, note and results.
  const close = () => {
    setSearch("");
    setChosen([]);
    setNote("");
    setResults(null);
    onClose();
  };
  // Compares by id because the rows build new target objects at each render; comparing the objects
  // themselves would add the same target twice instead of taking it out.
  const toggle = (target: SendToIMTarget) =>
    setChosen((now) =>
      now.some(({ id }) => id === target.id) ? now.filter(({ id }) => id !== target.id) : [...now, target],
    );
  // Answers whether the send may go on; both callers stop at a falsy answer. A file passes at
  // once. Otherwise the targets are split by kind: a group g1 and a contact u1 become
  // conversationIds [g1] and userIds [u1]. Without a card the answer is undefined, which also
  // stops the send.
  const offer = (targets: readonly SendToIMTarget[]) => {
    const idsOf = (kind: SendToIMTarget["kind"]) =>
      targets.filter((target) => target.kind === kind).map(({ id }) => id);
    // what goes along needs no leave
    return file
      ? true
      : card && offerCardAccess(card, { conversationIds: idsOf("group"), userIds: idsOf("contact") });
  };
  // Does not ask about access itself, so callers settle that first. It takes the targets as an
  // argument because a choice set in the same run is not yet visible in the state.
  const send = async (targets: readonly SendToIMTarget[]) => {
    if (!card || targets.length === 0) return;
    setSending(true);
    // On a first send there are no earlier results and an empty list goes along; on a retry the
    // last round's statuses do. Each report through onChange replaces the whole list on screen.
    const sent = await sendToTargets(targets, { card, file }, note, {
      organizationId,
      previous: results ?? [],
      onChange: setResults,
    });
    // Cleared before the outcome is looked at, so that a round with failures leaves the buttons
    // usable for the next try.
    setSending(false);
    // One target short of success is enough to stay: success, success, partial keeps the dialog
    // open with its statuses, and neither the toast nor the closing happens.
    if (sent.some(({ status }) => status !== "success")) return;
    toast.success(t("sendToIMSuccessToast", "已发送"));
    close();
  };
  // A retry skips the access question, which was answered before the first round. It passes the
  // full choice again, not just the failures, and relies on the earlier results to tell them
  // apart.
  const sendToChosen = async () => {
    if (results || (await offer(chosen))) await send(chosen);
  };
  const people = chosen.filter(({ kind }) => kind === "contact");
  // True for at least two contacts and nothing else. Two contacts give 2 > 1 and 2 === 2; two
  // contacts and a group give 2 against 3, so no group is offered.
  const isNewGroup = !results && people.length > 1 && people.length === chosen.length;
  // Access is asked for the people before the group is made, so that a refusal leaves no empty
  // group behind. Sending is marked here already, as making the group takes time before the send
  // marks it again.
  const sendToNewGroup = async () => {
    if (!(await offer(people))) return;
    setSending(true);
    try {
      const id = await useIMStore.getState().createConversationAndActivate({
        organizationId,
        kind: "group",
        memberIds: people.map((person) => person.id),
        activate: false,
      });
      const group: SendToIMTarget = { kind: "group", id, label: listed(people.map(({ label }) => label)) };
      // From here on the group stands in for its people, so a retry goes to this group and neither
      // makes a second one nor writes to each person.
      setChosen([group]);
      await send([group]);
    } catch (error) {
      // When making the group fails, the people are still chosen and there are no results, so the
      // picker stays for another try. The busy mark has to be cleared here because the send that
      // would clear it was not reached.
      toast.error(failureText(error, t("createFailed", "创建会话失败，请稍后重试")));
      setSending(false);
    }
  };
  const Icon = file ? History : card?.type === "table" ? Table2 : FileText;

  return (
    <WritingDialog
      open={isOpen}
      onClose={close}
      isWritten={!results && note.trim() !== ""}
      isBusy={isSending}
      className="flex w-110 flex-col gap-3"
    >
      <DialogHeader>
        <DialogTitle>
          {results ? t("sendToIMResultsTitle", "发送结果") : t("sendToIMTitle", "发送给联系人或群组")}
        </DialogTitle>
        <DialogDescription>
          {results
            ? !isSending && t("sendToIMResultsDescriptionFailed", "部分发送失败，可以重试")
            : t("sendToIMDescription", "选择联系人或群组，也可以附上留言")}
        </DialogDescription>
      </DialogHeader>
      <div className="flex items-center gap-2 rounded-card border border-line px-3 py-2">
        <Icon size={16} aria-hidden className="shrink-0 text-muted" />
        <span className="min-w-0 flex-1 truncate font-semibold">
          {card
            ? title || t("common:share.dialog.untitled", "未命名")
            : t("sendToIMUnsupportedResource", "此内容无法通过消息发送")}
        </span>
      </div>
      {results ? (
        <Results results={results} />
      ) : (
        <>
          <Input
            type="search"
            icon={<Search />}
            aria-label={t("sendToIMSearchPlaceholder", "搜索联系人或群组")}
            placeholder={t("sendToIMSearchPlaceholder", "搜索联系人或群组")}
            value={search}
            onChange={({ target }) => setSearch(target.value)}
          />
          <Targets
            organizationId={organizationId}
            search={search}
            chosen={chosen}
            onToggle={toggle}
            isOpen={isOpen}
          />
          <Textarea
            rows={1}
            autoGrow
            maxLength={IM_LIMITS.content}
            aria-label={t("sendToIMNoteLabel", "留言")}
            placeholder={t("sendToIMNotePlaceholder", "添加留言（可选）")}
            value={note}
            onChange={({ target }) => setNote(target.value)}
          />
        </>
      )}
      <DialogFooter>
        <Button disabled={isSending} onClick={close}>
          {results ? t("close", "关闭") : t("cancel", "取消")}
        </Button>
        {isNewGroup && (
          <Button disabled={!card || isSending} onClick={() => void sendToNewGroup()}>
            {t("sendToIMCreateGroupAndSend", "建群并发送")}
          </Button>
        )}
        <Button
          variant="primary"
          loading={isSending}
          disabled={!card || chosen.length === 0}
          onClick={() => void sendToChosen()}
        >
          {results && !isSending ? t("sendToIMRetryFailed", "重试失败项") : t("sendToIMSend", "发送")}
        </Button>
      </DialogFooter>
    </WritingDialog>
  );
}

/**
 * The choice belongs to the dialog; this list only reads it and reports presses. One search text
 * narrows both groups and members.
 */
interface TargetsProps {
  organizationId: string;
  search: string;
  chosen: readonly SendToIMTarget[];
  onToggle: (target: SendToIMTarget) => void;
  isOpen: boolean;
}

/** Where something can be sent: groups first, as there are fewer of them. */
function Targets({ organizationId, search, chosen, onToggle, isOpen }: TargetsProps) {
  const { t } = useTranslation("kivchat");
  const ownId = useAuthStore((state) => state.user?.id);
  const conversations = useIMStore((state) => state.conversations);
  // Reads the conversations on each opening and when the organization changes, as the groups below
  // come from the store. A closed dialog asks for nothing.
  useEffect(() => {
    if (isOpen) void useIMStore.getState().loadConversations(organizationId);
  }, [isOpen, organizationId]);
  // One-to-one conversations are dropped, because people are listed from the member search instead
  // and would otherwise appear twice.
  const groups = useForwardTargets(conversations, organizationId, search, false).filter(({ conversation }) =>
    isGroup(conversation),
  );
  const members = useMemberSearch(organizationId, search, isOpen);
  // The person's own entry is left out. The emptiness test below counts what remains, so a search
  // that finds only oneself says that nothing matches.
  const people = members.results.filter(({ user_id }) => user_id !== ownId);
  const isEmpty = groups.length === 0 && people.length === 0;
  // Shared by groups and contacts, so both compare by id and look alike. The label's
  // pseudo-element is stretched over the whole row, which makes a press anywhere on it count.
  const row = (target: SendToIMTarget, icon: ReactNode, about: string) => (
    <Checkbox
      key={target.id}
      checked={chosen.some(({ id }) => id === target.id)}
      onCheckedChange={() => onToggle(target)}
      description={about}
      className="relative shrink-0 rounded-control px-2 py-1 hover:bg-hover [&_label]:after:absolute [&_label]:after:inset-0"
    >
      <span className="flex items-center gap-1.5">
        {icon}
        <span className="truncate">{target.label}</span>
      </span>
    </Checkbox>
  );
  return (
    <div className="flex h-64 flex-col overflow-y-auto rounded-card border border-line p-1">
      {groups.length > 0 && <Heading>{t("sendToIMGroupsHeading", "群组")}</Heading>}
      {groups.map(({ conversation: { id, member_count: count }, displayName, avatarUrl }) =>
        row(
          { kind: "group", id, label: displayName },
          <IMAvatar name={displayName} seed={id} imageUrl={avatarUrl} group size={20} />,
          t("sendToIMGroupSubtitle", "成员：{{count}}", { count }),
        ),
      )}
      {people.length > 0 && <Heading>{t("sendToIMContactsHeading", "联系人")}</Heading>}
      {people.map(({ user_id: id, user }) => {
        // Empty names are passed over like missing ones: a nickname of "" with the username "li"
        // gives "li", and with neither the id is shown.
        const label = user.nickname || user.username || id;
        return row(
          { kind: "contact", id, label },
          <IMAvatar name={label} seed={id} imageUrl={user.avatar} size={20} />,
          user.email ?? "",
        );
      })}
      <MoreMembersButton search={members} />
      {isEmpty && (
        <p role="status" className="m-auto text-muted">
          {members.loading ? (
            <Spinner late />
          ) : members.error ? (
            failureText(members.error, t("contactPickerLoadFailed", "加载成员失败"))
          ) : (
            t("sendToIMNoMatches", "没有匹配的联系人或群组")
          )}
        </p>
      )}
    </div>
  );
}

const Heading = ({ children }: { children: ReactNode }) => (
  <h3 className="flex h-6 shrink-0 items-center px-2 text-xs font-semibold text-muted">{children}</h3>
);

/**
 * The keys carry their namespace. A status without an entry here fails the type check, while the
 * literal types keep the keys usable for translation.
 */
const STATUS = {
  pending: "kivchat:sendToIMStatusPending",
  sending: "kivchat:sendToIMStatusSending",
  success: "kivchat:sendToIMStatusSuccess",
  partial: "kivchat:sendToIMStatusPartial",
  failed: "kivchat:sendToIMStatusFailed",
} as const satisfies Record<SendToIMResult["status"], TextKey>;

/**
 * Partial is coloured like failed, since either one keeps the dialog open for a retry. Changes are
 * announced politely to screen readers as the statuses move on.
 */
function Results({ results }: { results: readonly SendToIMResult[] }) {
  const { t } = useTranslation("kivchat");
  return (
    <ul aria-live="polite" className="max-h-64 overflow-y-auto">
      {results.map(({ target: { id, label }, status }) => (
        <li key={id} className="flex h-7 items-center gap-2">
          <span className="min-w-0 flex-1 truncate">{label}</span>
          <span className={status === "failed" || status === "partial" ? "text-danger" : "text-muted"}>
            {t(STATUS[status])}
          </span>
        </li>
      ))}
    </ul>
  );
}
