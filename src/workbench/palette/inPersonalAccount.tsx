/*
 * Searches the personal account with the same query and, if something is found there, names a few
 * results beside a button that leads to that account. The request goes out only when a personal
 * account exists and isn't the organisation being searched. Until there are names to show, nothing
 * is rendered.
 */
import { useQuery } from "@tanstack/react-query";
import { useTranslation } from "react-i18next";
import { FTS } from "#protocol/api/search.ts";
import { openOrganization } from "#src/accounts/openOrganization.ts";
import { useOrganizationStore } from "#src/accounts/organizationStore.ts";
import { apiService } from "#src/services/api.ts";
import { listed } from "#src/services/phrases.ts";
import { Button } from "#src/ui/button.tsx";

/** How many of the results are named. */
const MOST_NAMED = 3;

interface InPersonalAccountProps {
  query: string;
  organizationId: string;
  /** The person goes there. */
  onLeave: () => void;
}

/**
 * Offers to search the personal account: whoever finds nothing in an organisation may have made it before there was
 * one.
 */
export function InPersonalAccount({ query, organizationId, onLeave }: InPersonalAccountProps) {
  const { t } = useTranslation("globalSearch");
  const personalId = useOrganizationStore(
    ({ organizations }) => organizations.find(({ type }) => type === "personal")?.id,
  );
  const { data } = useQuery({
    queryKey: ["search-personal", personalId, query],
    // `personalId!` holds because `enabled` keeps the query from starting while the id is
    // undefined.
    queryFn: () =>
      apiService.call(FTS.SEARCH, {
        query: { q: query, organization_id: personalId!, types: "message,resource", limit: MOST_NAMED },
      }),
    enabled: personalId !== undefined && personalId !== organizationId,
    gcTime: 0,
    retry: false,
  });
  // An empty title falls back to that of the session, and the set merges equal names: two messages
  // from one task without titles of their own name it once.
  const names = new Set(
    data?.results.map(({ title, session_title: task }) => title || task).filter((name) => name !== null),
  );
  // Covers a query that is disabled, still loading, failed or without hits: `data` is undefined or
  // yields no names.
  if (names.size === 0) return null;
  return (
    <div role="status" className="flex items-center gap-2 px-4 py-2 text-muted">
      <span className="min-w-0 flex-1 truncate">
        {t("empty.inPersonal", "在你的个人账号中找到：{{names}}", {
          names: listed([...names].slice(0, MOST_NAMED)),
        })}
      </span>
      <Button
        size="small"
        onClick={() => {
          // Called before the switch of account starts; the switch isn't awaited.
          onLeave();
          void openOrganization(personalId!);
        }}
      >
        {t("empty.openPersonal", "打开个人账号")}
      </Button>
    </div>
  );
}
