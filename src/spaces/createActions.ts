import type { TFunction } from "i18next";
import { useRef, useState } from "react";
import { useTranslation } from "react-i18next";
import { ApiError } from "#src/services/api.ts";
import { failureText } from "#src/services/failureText.ts";
import { createLogger } from "#src/services/log.ts";
import { showBillingErrorToast } from "#src/shell/billingToast.ts";
import { toast } from "#src/ui/toast.tsx";

const log = createLogger("useCreateHandlers");

export interface CreateAction<Created> {
  /** Shared by the actions of one screen: only one of them runs at a time. */
  creatingRef: { current: boolean };
  appId: string;
  appLabel: string;
  isAppEnabled(appId: string): boolean;
  t: TFunction;
  setBusy?(busy: boolean): void;
  /** Creates the thing. Answers nothing when the user changed their mind. */
  create(): Promise<Created | null | undefined>;
  onSuccess(created: Created): void | Promise<void>;
  /** Called for an error; without it the user is told. */
  onError?(error: unknown): void;
}

/** Creates something in an app, unless a creation is under way or the app is switched off. Never fails. */
export async function runCreateAction<Created>(action: CreateAction<Created>): Promise<void> {
  const { creatingRef, appId, appLabel, isAppEnabled, t, setBusy, create, onSuccess, onError } = action;
  if (creatingRef.current || !ensureAppEnabled(appId, appLabel, isAppEnabled, t)) return;
  creatingRef.current = true;
  setBusy?.(true);
  try {
    const created = await create();
    if (created != null) await onSuccess(created);
  } catch (error) {
    if (onError) onError(error);
    else tellFailure(appId, appLabel, error, t);
  } finally {
    creatingRef.current = false;
    setBusy?.(false);
  }
}

/** Sees to it that an app is on; false when it is switched off, which the user is told. */
function ensureAppEnabled(
  appId: string,
  appLabel: string,
  isAppEnabled: (appId: string) => boolean,
  t: TFunction,
): boolean {
  if (isAppEnabled(appId)) return true;
  toast({
    title: t("context:apps.disabledActionTitle", "App 已禁用"),
    description: t("context:apps.disabledActionDescription", "启用 {{appName}} 后即可使用该功能。", {
      appName: appLabel,
    }),
  });
  return false;
}

export interface CreatableApp {
  appId: string;
  appLabel: string;
  create(): Promise<unknown>;
  onSuccess(created: unknown): void | Promise<void>;
}

interface CreateHandlers {
  isCreating: boolean;
  /** The handlers by app id. */
  createHandlers: Readonly<Record<string, () => Promise<void>>>;
}

/** The "new" buttons of a screen, one an app. */
export function useCreateHandlers(
  apps: readonly CreatableApp[],
  isAppEnabled: (appId: string) => boolean,
): CreateHandlers {
  const { t } = useTranslation("context");
  const creatingRef = useRef(false);
  const [isCreating, setBusy] = useState(false);

  const handlerOf = (app: CreatableApp) => () =>
    runCreateAction({ ...app, creatingRef, isAppEnabled, t, setBusy });
  return {
    isCreating,
    createHandlers: Object.fromEntries(apps.map((app) => [app.appId, handlerOf(app)])),
  };
}

function tellFailure(appId: string, appLabel: string, error: unknown, t: TFunction): void {
  log.error(`create ${appId} failed:`, error);
  if (showBillingErrorToast(error)) return;
  const reason = error instanceof ApiError ? failureText(error, "") : error instanceof Error && error.message;
  toast({
    title: t("context:apps.createFailed", "无法在 {{appName}} 中新建", { appName: appLabel }),
    description: reason || undefined,
    variant: "destructive",
  });
}
