/*
 * Renders the button that fetches a member search's next results.
 */
import { useTranslation } from "react-i18next";
import { Button } from "#src/ui/button.tsx";
import type { useMemberSearch } from "./useMemberSearch.ts";

type MemberSearch = ReturnType<typeof useMemberSearch>;

/** Loads more members, below those that a search has found. */
export function MoreMembersButton({ search }: { search: MemberSearch }) {
  const { t } = useTranslation("common");
  // With nothing left to load the button vanishes; while a load runs, it stays and shows that
  // through loading.
  if (!search.hasMore) return null;
  return (
    <Button variant="quiet" size="small" loading={search.loadingMore} onClick={() => void search.loadMore()}>
      {t("share.dialog.collaborators.more", "显示更多")}
    </Button>
  );
}
