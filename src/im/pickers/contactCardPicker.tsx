/*
 * Searches an organisation's members by the typed words and hands the chosen one to the caller.
 * usePick holds the words, useMemberSearch answers them, and the results become rows of
 * PickDialog. The dialog gives back an id, which is looked up in the current results, so that
 * onPick gets the whole member; an id no longer among them gives undefined, which pick ignores.
 */
import { useEffect } from "react";
import { useTranslation } from "react-i18next";
import type { OrganizationMember } from "#src/accounts/memberApi.ts";
import { createLogger } from "#src/services/log.ts";
import { useMemberSearch } from "#src/sharing/useMemberSearch.ts";
import { toast } from "#src/ui/toast.tsx";
import { IMAvatar } from "../people/avatar.tsx";
import { PickDialog } from "./pickDialog.tsx";
import { usePick } from "./usePick.ts";
import { shownUsername } from "../model/username.ts";

const log = createLogger("KivChat");

export interface ContactCardPickerProps {
  isOpen: boolean;
  onClose: () => void;
  organizationId: string | null;
  onPick: (member: OrganizationMember) => Promise<unknown>;
}

/** Somebody of the organisation, to be recommended in a conversation. */
export function ContactCardPicker({ isOpen, onClose, organizationId, onPick }: ContactCardPickerProps) {
  const { t } = useTranslation("kivchat");
  const { search, setSearch, isBusy, pick } = usePick({
    onPick,
    onClose,
    failure: ["send contact card failed:", t("contactShareFailed", "发送名片失败")],
  });
  // The last argument is true only while the dialog is open and an organisation is known; the
  // empty id merely fills the place of a missing one.
  const { results, loading, error } = useMemberSearch(
    organizationId ?? "",
    search,
    isOpen && organizationId !== null,
  );
  // Runs in an effect keyed on the error, so typing and other redraws don't repeat the toast for
  // the same failure.
  useEffect(() => {
    if (!error) return;
    log.error("load members failed:", error);
    toast({ title: t("contactPickerLoadFailed", "加载成员失败"), variant: "destructive" });
  }, [error, t]);
  return (
    <PickDialog
      open={isOpen}
      onClose={onClose}
      title={t("contactPickerTitle", "发送名片")}
      search={search}
      onSearch={setSearch}
      searchLabel={t("contactPickerSearch", "搜索成员")}
      isLoading={loading}
      emptyText={t("contactPickerEmpty", "没有可发送的成员")}
      rows={results.map(({ user_id: id, user }) => {
        // Empty strings fall through as well as null: nickname "" with username "ann" shows "ann".
        const name = user.nickname || user.username || t("contactCardFallback", "用户");
        return {
          id,
          icon: <IMAvatar name={name} seed={id} imageUrl={user.avatar} size={28} className="self-center" />,
          name,
          about: shownUsername(user.username),
        };
      })}
      isBusy={isBusy}
      onPick={(id) => void pick(results.find(({ user_id }) => user_id === id))}
    />
  );
}
