/*
 * Lists the person's API tokens and lets them create, switch, renew and delete them. The query
 * cache is the one copy of the list: after the server has answered, each action writes its result
 * there instead of reading the list again. Deleting and regenerating first pass through a question
 * that the confirm dialog shows. A new secret, whether from creation or regeneration, takes the
 * same way into the list and then into the dialog that displays it.
 */
import { useQuery, useQueryClient } from "@tanstack/react-query";
import { KeyRound, Plus, RotateCw, Trash2 } from "lucide-react";
import { useState } from "react";
import { useTranslation } from "react-i18next";
import { API_TOKEN, type ApiTokenRecord, type IssuedTokenRecord } from "#protocol/api/openApi.ts";
import { apiService } from "#src/services/api.ts";
import { failureText } from "#src/services/failureText.ts";
import { useSpaceStore } from "#src/spaces/useSpaceStore.ts";
import { Badge } from "#src/ui/badge.tsx";
import { Button } from "#src/ui/button.tsx";
import { ConfirmDialog } from "#src/ui/confirmDialog.tsx";
import { EmptyState } from "#src/ui/emptyState.tsx";
import { MoreMenu } from "#src/ui/moreMenu.tsx";
import { LoadFailure } from "#src/ui/notices.tsx";
import { Card, ListCard, Page } from "#src/ui/page.tsx";
import { Spinner } from "#src/ui/progress.tsx";
import { Switch } from "#src/ui/switch.tsx";
import { formatDay, formatMoment } from "#src/ui/times.ts";
import { toast } from "#src/ui/toast.tsx";
import { CreateTokenDialog } from "./createTokenDialog.tsx";
import { TokenSecretDialog } from "./tokenSecretDialog.tsx";

/**
 * The query and the cache writes below must share this key, or the page wouldn't show their
 * results.
 */
const TOKENS = ["api-tokens"];

/**
 * What the confirm dialog is asking about: the action, and the token as it was when its menu was
 * used.
 */
type Question = { kind: "delete" | "regenerate"; token: ApiTokenRecord };

/** The page with the tokens by which other programs work on the person's tables. */
export default function ApiTokensPanel() {
  const { t } = useTranslation("settings");
  const queries = useQueryClient();
  const {
    data: tokens,
    dataUpdatedAt,
    isError,
    refetch,
  } = useQuery({
    queryKey: TOKENS,
    queryFn: () => apiService.call(API_TOKEN.LIST),
  });
  const [isCreating, setIsCreating] = useState(false);
  // Holds the plain secret only while its dialog is open; closing sets it back to null.
  const [issued, setIssued] = useState<IssuedTokenRecord | null>(null);
  const [question, setQuestion] = useState<Question | null>(null);

  // Replaces a token with the same id where it stands, or puts an unknown one first. With [a, b]
  // in the cache, a changed b gives [a, b] in the same order, and a new c gives [c, a, b]. If
  // nothing is cached yet, it starts from an empty list.
  const put = (token: ApiTokenRecord) =>
    queries.setQueryData<ApiTokenRecord[]>(TOKENS, (list = []) =>
      list.some(({ id }) => id === token.id)
        ? list.map((one) => (one.id === token.id ? token : one))
        : [token, ...list],
    );
  // The list gets the token record without the secret, which goes to the dialog alone.
  const show = (made: IssuedTokenRecord) => {
    put(made.token);
    setIssued(made);
  };
  // The switch is drawn from the cached token, which changes only once the server has answered. A
  // failed call therefore leaves it in its old position and shows a message.
  const toggle = async (token: ApiTokenRecord, is_active: boolean) => {
    try {
      put(await apiService.call(API_TOKEN.UPDATE(token.id), { method: "PATCH", body: { is_active } }));
    } catch (error) {
      toast.error(failureText(error, t("apiToken.toast.operationFailed", "操作失败")));
    }
  };
  const remove = async ({ id }: ApiTokenRecord) => {
    try {
      await apiService.call(API_TOKEN.DELETE(id), { method: "DELETE" });
      // Runs after the server has confirmed, so a failed deletion keeps its row. With nothing
      // cached the updater returns undefined, and the cache stays unset.
      queries.setQueryData<ApiTokenRecord[]>(TOKENS, (list) => list?.filter((one) => one.id !== id));
    } catch (error) {
      toast.error(failureText(error, t("apiToken.toast.deleteFailed", "删除 Token 失败")));
    }
  };
  // The answer has the same shape as that of a creation, so `show` updates the row and opens the
  // dialog with the new secret.
  const regenerate = async ({ id }: ApiTokenRecord) => {
    try {
      show(await apiService.call(API_TOKEN.REGENERATE(id), { method: "POST" }));
    } catch (error) {
      toast.error(failureText(error, t("apiToken.toast.regenerateFailed", "重新生成密钥失败")));
    }
  };

  // With no question these fall back to an empty name and the wording for regeneration, because
  // the confirm dialog is rendered even while it is closed. Its `onConfirm` checks the question
  // again before it acts.
  const name = question?.token.name ?? "";
  const isDeletion = question?.kind === "delete";
  return (
    <Page
      title={t("apiToken.title", "API Token")}
      subtitle={t("apiToken.subtitle", "管理用于访问 Open API 的访问令牌")}
      actions={
        <Button variant="primary" icon={<Plus size={16} />} onClick={() => setIsCreating(true)}>
          {t("apiToken.createButton", "创建 Token")}
        </Button>
      }
    >
      {isError ? (
        <LoadFailure title={t("apiToken.toast.loadFailed", "加载 Token 失败")} onRetry={refetch} />
      ) : !tokens ? (
        <Spinner late className="mx-auto text-muted" />
      ) : tokens.length === 0 ? (
        <Card>
          <EmptyState
            className="py-8"
            icon={<KeyRound size={28} strokeWidth={1.5} />}
            title={t("apiToken.empty", "还没有 API Token")}
          />
        </Card>
      ) : (
        <ListCard
          title={t("apiToken.title", "API Token")}
          aside={t("apiToken.created", "已创建 {{count}} 个", { count: tokens.length })}
        >
          {tokens.map((token) => (
            <TokenRow
              key={token.id}
              token={token}
              now={dataUpdatedAt}
              onToggle={(isOn) => void toggle(token, isOn)}
              onAsk={(kind) => setQuestion({ kind, token })}
            />
          ))}
        </ListCard>
      )}
      {isCreating && <CreateTokenDialog onClose={() => setIsCreating(false)} onCreated={show} />}
      {issued && <TokenSecretDialog secret={issued.plain_token} onClose={() => setIssued(null)} />}
      <ConfirmDialog
        open={question !== null}
        onOpenChange={() => setQuestion(null)}
        variant="destructive"
        title={
          isDeletion
            ? t("apiToken.confirm.deleteTitle", "删除 Token")
            : t("apiToken.confirm.regenerateTitle", "重新生成 Token")
        }
        description={
          isDeletion
            ? t(
                "apiToken.confirm.deleteDescription",
                '确定要删除 "{{name}}" 吗？使用此 Token 的所有集成将立即失效。',
                { name },
              )
            : t(
                "apiToken.confirm.regenerateDescription",
                '确定要重新生成 "{{name}}" 的密钥吗？旧密钥将立即失效。',
                { name },
              )
        }
        confirmText={
          isDeletion
            ? t("apiToken.confirm.deleteConfirm", "删除")
            : t("apiToken.confirm.regenerateConfirm", "重新生成")
        }
        onConfirm={() => question && (isDeletion ? remove(question.token) : regenerate(question.token))}
      />
    </Page>
  );
}

interface TokenRowProps {
  token: ApiTokenRecord;
  /** When the list was read. */
  now: number;
  onToggle: (isOn: boolean) => void;
  /**
   * Asks for the action only; the panel runs it after the confirmation.
   */
  onAsk: (kind: Question["kind"]) => void;
}

/**
 * One token with its limits in a line of text. It keeps no state: the switch and the menu report
 * to the panel, and the row changes when the cached token does.
 */
function TokenRow({ token, now, onToggle, onAsk }: TokenRowProps) {
  const { t, i18n } = useTranslation("settings");
  const { name, description, token_prefix: prefix, scopes, space_ids, table_ids } = token;
  // Compares with the time the list was last updated, not with the running clock, so rendering
  // gives the same result for the same data. A cache write after an action moves that time, too. A
  // token without an end date doesn't expire, and one that ends exactly at `now` hasn't expired
  // yet.
  const hasExpired = token.expired_at !== null && Date.parse(token.expired_at) < now;
  // A name is worth showing only for a single space. For none, for several, or for one that isn't
  // in the store this is undefined, and the row falls back to a count.
  const space = useSpaceStore(({ spaces }) =>
    space_ids?.length === 1 ? spaces.find(({ id }) => id === space_ids[0])?.name : undefined,
  );
  // A null list means no limit of that kind and drops out. One space named "Sales" and three
  // tables give "Sales" and the count 3; if the space isn't known here, the count 1 takes the
  // place of its name.
  const places = [
    space_ids &&
      (space ?? t("apiToken.row.spaceScoped", "{{count}} 个工作空间", { count: space_ids.length })),
    table_ids && t("apiToken.row.tableScoped", "{{count}} 张表", { count: table_ids.length }),
  ].filter(Boolean);
  // Joined with dots into the row's second line, after the conditions that came out empty are
  // filtered away. If `places` is empty, the token is shown as global. The end date is left out
  // once it has passed, since the badge beside the name then tells of it.
  const facts = [
    t("apiToken.row.scopeCount", "{{count}} 个权限", { count: scopes.length }),
    places.join(" · ") || t("apiToken.row.globalScoped", "全局"),
    token.last_used_at
      ? t("apiToken.row.lastUsed", "上次使用：{{time}}", {
          time: formatMoment(token.last_used_at, i18n.language),
        })
      : t("apiToken.row.neverUsed", "从未使用"),
    token.expired_at &&
      !hasExpired &&
      t("apiToken.row.expires", "有效期至 {{date}}", { date: formatDay(token.expired_at, i18n.language) }),
  ].filter(Boolean);
  return (
    <li className="flex items-center gap-3 px-4 py-2.5">
      <div className="min-w-0 flex-1">
        <div className="flex items-center gap-2">
          <span className="truncate font-semibold" title={description || name}>
            {name}
          </span>
          <code className="text-sm text-muted">{prefix}…</code>
          {hasExpired && <Badge>{t("apiToken.row.expired", "已过期")}</Badge>}
          {!token.is_active && <Badge>{t("apiToken.row.disabled", "已禁用")}</Badge>}
        </div>
        <p className="text-sm text-muted">{facts.join(" · ")}</p>
      </div>
      <Switch
        aria-label={t("apiToken.row.toggleActive", "启用或禁用 Token")}
        checked={token.is_active}
        onCheckedChange={onToggle}
      />
      <MoreMenu
        entries={[
          {
            label: t("apiToken.row.regenerate", "重新生成密钥"),
            icon: <RotateCw size={16} />,
            onSelect: () => onAsk("regenerate"),
          },
          {
            label: t("apiToken.row.delete", "删除 Token"),
            icon: <Trash2 size={16} />,
            danger: true,
            onSelect: () => onAsk("delete"),
          },
        ]}
      />
    </li>
  );
}
