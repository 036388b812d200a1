/*
 * Lists the person's stored keys and lets them add one, import several or delete one. The list
 * comes from the useApiKeys query, and the functions that add or delete keys invalidate that
 * query, so this page never edits the list itself. Local state only decides which dialog is open
 * and which entry waits for confirmation.
 */
import { ClipboardPaste, KeyRound, Plus, Trash2 } from "lucide-react";
import { useState } from "react";
import { useTranslation } from "react-i18next";
import type { VaultEntry } from "#protocol/api/vault.ts";
import { failureText } from "#src/services/failureText.ts";
import { Button, IconButton } from "#src/ui/button.tsx";
import { ConfirmDialog } from "#src/ui/confirmDialog.tsx";
import { EmptyState } from "#src/ui/emptyState.tsx";
import { LoadFailure } from "#src/ui/notices.tsx";
import { Card, ListCard, Page } from "#src/ui/page.tsx";
import { Spinner } from "#src/ui/progress.tsx";
import { toast } from "#src/ui/toast.tsx";
import { AddKeyDialog } from "./addKeyDialog.tsx";
import { deleteApiKey, useApiKeys } from "./apiKeys.ts";
import { EnvImportDialog } from "./envImportDialog.tsx";
import { serviceDisplayName } from "./services.ts";

/** The page with the keys that the person's skills use for other services. */
export default function CredentialsAiPanel() {
  const { t } = useTranslation("settings");
  // The page tests these in order: failure, no data yet, empty list, list. So a failed reload
  // shows the failure even if earlier keys are still cached.
  const { data: keys, isError, refetch } = useApiKeys();
  // One value for both dialogs, so they can't be open together. Undefined means neither, and since
  // a closed dialog is unmounted, its typed text is gone the next time it opens.
  const [dialog, setDialog] = useState<"add" | "env">();
  // The entry that the person is asked about. It also opens the confirmation: null means closed.
  const [deleted, setDeleted] = useState<VaultEntry | null>(null);
  const add = (
    <Button variant="primary" icon={<Plus size={16} />} onClick={() => setDialog("add")}>
      {t("credentialVault.toolbar.sync", "添加")}
    </Button>
  );
  return (
    <Page
      title={t("credentialsAi.title", "AI 服务密钥")}
      subtitle={t("credentialsAi.subtitle", "Agent 使用 AI 服务所需的 API Key")}
      actions={
        <>
          <Button icon={<ClipboardPaste size={16} />} onClick={() => setDialog("env")}>
            {t("credentialVault.aiSync.envPaste", "从 .env 粘贴导入")}
          </Button>
          {add}
        </>
      }
    >
      {isError ? (
        <LoadFailure title={t("credentialVault.loadFailed", "密钥加载失败")} onRetry={refetch} />
      ) : !keys ? (
        <Spinner late className="mx-auto text-muted" />
      ) : keys.length === 0 ? (
        <Card>
          <EmptyState
            className="py-8"
            icon={<KeyRound size={28} strokeWidth={1.5} aria-hidden />}
            title={t("credentialVault.aiEmpty.title", "还没有任何 AI 服务密钥")}
            description={t("credentialVault.usedBySkills", "Skill 需要密钥时，会从这里选择。")}
          />
        </Card>
      ) : (
        <ListCard title={t("credentialsAi.title", "AI 服务密钥")}>
          {keys.map((key) => (
            <li key={key.id} className="flex items-center gap-3 px-4 py-2.5">
              <div className="min-w-0 flex-1">
                <div className="truncate font-semibold">{key.display_name}</div>
                <div className="truncate text-sm text-muted">
                  {[serviceDisplayName(key.service_name), ...Object.values(key.masked_data)].join(" · ")}
                </div>
              </div>
              <IconButton label={t("credentialVault.detail.delete", "删除")} onClick={() => setDeleted(key)}>
                <Trash2 size={16} />
              </IconButton>
            </li>
          ))}
        </ListCard>
      )}
      {dialog === "add" && <AddKeyDialog onClose={() => setDialog(undefined)} />}
      {dialog === "env" && <EnvImportDialog onClose={() => setDialog(undefined)} />}
      <ConfirmDialog
        open={deleted !== null}
        onOpenChange={() => setDeleted(null)}
        variant="destructive"
        title={t("credentialVault.deleteKey.title", "删除「{{name}}」？", {
          name: deleted?.display_name ?? "",
        })}
        description={t("credentialVault.deleteKey.description", "使用它的 Skill 需要换一个密钥。")}
        confirmText={t("credentialVault.detail.delete", "删除")}
        onConfirm={async () => {
          // The whole step runs inside the confirmation, which gets a promise that settles when
          // the deletion does.
          try {
            // The assertion holds because the confirmation is open only while deleted is set.
            // Besides the keys, deleteApiKey refreshes the skills, since some may have used this
            // one.
            await deleteApiKey(deleted!.id);
          } catch (error) {
            toast.error(failureText(error, t("credentialVault.deleteKey.failed", "密钥删除失败")));
            // Thrown again so that the promise given to ConfirmDialog rejects. Without this, a
            // failed deletion would look to it like a finished one.
            throw error;
          }
        }}
      />
    </Page>
  );
}
