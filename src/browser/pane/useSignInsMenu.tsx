/*
 * Builds the menu entry that picks a workspace's sign-in environment, and the dialog that creates
 * a new one. Both end in change, which binds the workspace and reports the outcome in a toast. The
 * caller has to render the entry and the dialog, since the entry opens the dialog only through the
 * shared name state.
 */
import { useQuery } from "@tanstack/react-query";
import { KeyRound } from "lucide-react";
import { type ReactNode, useState } from "react";
import { useTranslation } from "react-i18next";
import { SHARED_ENVIRONMENT } from "#protocol/host/browserView.ts";
import { ConfirmDialog } from "#src/ui/confirmDialog.tsx";
import { Input } from "#src/ui/input.tsx";
import type { MenuEntry } from "#src/ui/menuEntries.tsx";
import { toast } from "#src/ui/toast.tsx";
import { browserEnvironments, type EnvironmentChoice, useBindSpaceBrowserEnv } from "../environments.ts";

/** Which sign-ins the pages of a workspace have: those of all, or some of their own. */
export function useSignInsMenu(spaceId: string | null): { entry: MenuEntry; dialog: ReactNode } {
  const { t } = useTranslation("space");
  const { data: environments = [] } = useQuery(browserEnvironments);
  const { mutateAsync: bind } = useBindSpaceBrowserEnv();
  // Null means the dialog is shut; an empty string means it is open with nothing typed yet.
  const [name, setName] = useState<string | null>(null);
  // Stands after the hooks, which must run in the same order on every render, also when the
  // workspace comes or goes.
  if (!spaceId) return { entry: null, dialog: null };

  const choices = environments.filter(({ isOfAgents }) => !isOfAgents);
  // A workspace that no environment lists uses the shared one. That also holds while the query has
  // no data yet.
  const current = choices.find(({ space_ids }) => space_ids.includes(spaceId))?.id ?? SHARED_ENVIRONMENT;
  const shared = t("browserEnv.section.shared", "共享登录环境");
  const change = async (choice: Omit<EnvironmentChoice, "spaceId">) => {
    try {
      const chosen = await bind({ spaceId, ...choice });
      toast.success(t("browserEnv.section.switchSuccess", { name: chosen.name || shared }));
    } catch (error) {
      toast.error(t("browserEnv.section.switchFailed", "登录环境切换失败"));
      // Thrown on after the toast so that the dialog's onConfirm rejects as well and a failure
      // doesn't pass for success.
      throw error;
    }
  };
  return {
    entry: {
      label: t("browserEnv.section.title", "浏览器登录环境"),
      icon: <KeyRound />,
      entries: [
        ...choices.map((choice) => ({
          label: choice.name || shared,
          checked: choice.id === current,
          exclusive: true,
          // Choosing the current environment binds nothing. The toast has already told of a
          // failure, so the rejection is swallowed here.
          onSelect: () =>
            void (choice.id === current || change({ environmentId: choice.id }).catch(() => undefined)),
        })),
        "separator",
        { label: t("browserEnv.section.createNewItem", "+ 新建登录环境"), onSelect: () => setName("") },
      ],
    },
    dialog: (
      <ConfirmDialog
        open={name !== null}
        onOpenChange={(isOpen) => isOpen || setName(null)}
        title={t("browserEnv.section.createPromptTitle", "新建登录环境")}
        description={t("browserEnv.section.createPromptDesc")}
        confirmText={t("browserEnv.section.createConfirm", "创建并切换")}
        onConfirm={async () => {
          // A name of blanks alone counts as none, and nothing is bound.
          if (!name?.trim()) throw new Error("An environment needs a name.");
          await change({ name });
        }}
      >
        <Input
          value={name ?? ""}
          aria-label={t("browserEnv.section.createPromptLabel", "环境名称")}
          placeholder={t("browserEnv.section.createPromptPlaceholder", "例如：工作账号")}
          onChange={({ target }) => setName(target.value)}
        />
      </ConfirmDialog>
    ),
  };
}
