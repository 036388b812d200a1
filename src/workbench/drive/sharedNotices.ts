import { openOrganization } from "#src/accounts/openOrganization.ts";
import { text } from "#src/bridge/values.ts";
import { registerNotificationTarget } from "#src/notifications/useNotificationStore.ts";
import { parseResourcePointer, serializeSelfFormat } from "#src/opening/resourcePointer.ts";
import { resourceRouter } from "#src/opening/resourceRouter.ts";
import { accounts } from "#src/services/accountsPort.ts";
import i18n from "#src/services/i18n.ts";
import { contextRegistry } from "#src/shell/contextRegistry.ts";
import { toast } from "#src/ui/toast.tsx";
import { driveScopeKey } from "./driveScope.ts";

/** What somebody shared opens from the bell, in the Drive where it stands. */
export function registerSharedNotices(): void {
  registerNotificationTarget("resource_shared", async ({ organizationId }, { metadata = {} }) => {
    const id = text(metadata["resource_id"]);
    const type = contextRegistry.normalizeBackendType(text(metadata["resource_type"]) ?? "");
    if (!id || !organizationId)
      return void toast.info(i18n.t("common:share.toast.summaryNoNavigate", "汇总通知，详情见列表"));
    if (metadata["action"] === "removed")
      return void toast.info(i18n.t("common:share.toast.noLongerAccessible", "你已无访问权限"));
    if (organizationId !== accounts().organizationId() && !(await openOrganization(organizationId))) return;
    const title = text(metadata["resource_title"]);
    const pointer = parseResourcePointer(
      serializeSelfFormat({ type, id, meta: title === undefined ? {} : { title } }),
    );
    const tabScopeKey = driveScopeKey(organizationId);
    const outcome = await resourceRouter.open(null, pointer, { tabScopeKey });
    if (outcome.outcome === "error") toast.error(outcome.errorMessage);
  });
}
