/*
 * Handles a press on a notice about a shared resource or a comment that mentions the person, and
 * opens the resource in the right Drive. Both kinds of notice pass through one function that reads
 * the loose metadata, then through openInDrive, which changes organisation if needed before it
 * routes the resource. A notice that leads nowhere ends in a message.
 */
import { openOrganization } from "#src/accounts/openOrganization.ts";
import { text } from "#src/bridge/values.ts";
import { registerNotificationTarget } from "#src/notifications/useNotificationStore.ts";
import { parseResourcePointer, serializeSelfFormat } from "#src/opening/resourcePointer.ts";
import { resourceRouter } from "#src/opening/resourceRouter.ts";
import { accounts } from "#src/services/accountsPort.ts";
import i18n from "#src/services/i18n.ts";
import { contextRegistry } from "#src/shell/contextRegistry.ts";
import { toast } from "#src/ui/toast.tsx";
import { driveScopeKey } from "#src/resources/driveScope.ts";

/** What somebody shared, or mentioned the person in, opens from the bell, in the Drive where it stands. */
export function registerSharedNotices(): void {
  registerNotificationTarget("resource_shared", async ({ organizationId }, { metadata = {} }) => {
    // Access is gone in this case, so it ends with a message and does not try to open anything.
    if (metadata["action"] === "removed")
      return void toast.info(i18n.t("common:share.toast.noLongerAccessible", "你已无访问权限"));
    await openFromBell(organizationId, metadata);
  });
  registerNotificationTarget("comment_mention", ({ organizationId }, { metadata = {} }) =>
    openFromBell(organizationId, metadata, {
      commentId: text(metadata["comment_id"]),
      recordId: text(metadata["record_id"]),
      // also when its tab shows that comment already
      opened_at: String(Date.now()),
    }),
  );
}

async function openFromBell(
  organizationId: string | null | undefined,
  metadata: Readonly<Record<string, unknown>>,
  place: Readonly<Record<string, string | undefined>> = {},
): Promise<void> {
  const id = text(metadata["resource_id"]);
  const type = contextRegistry.normalizeBackendType(text(metadata["resource_type"]) ?? "");
  if (!id || !organizationId)
    return void toast.info(i18n.t("common:share.toast.summaryNoNavigate", "汇总通知，详情见列表"));
  const facts = Object.entries({ ...place, title: text(metadata["resource_title"]) });
  // Missing and empty values are dropped, as meta takes strings only: a commentId of "c1" with no
  // recordId and an empty title leaves just the commentId.
  const meta = Object.fromEntries(facts.flatMap(([name, value]) => (value ? [[name, value]] : [])));
  await openInDrive(organizationId, { type, id, meta });
}

/** Goes to the organisation first where the person is in another one, unless they want to stay. */
export async function openInDrive(
  organizationId: string,
  resource: { type: string; id: string; meta?: Record<string, string> },
): Promise<void> {
  // openOrganization runs only when the organisation differs, and a refusal ends everything before
  // a tab is opened.
  if (organizationId !== accounts().organizationId() && !(await openOrganization(organizationId))) return;
  const pointer = parseResourcePointer(serializeSelfFormat(resource));
  // The scope is built from the organisation that was asked for, so the tab lands in its Drive.
  const outcome = await resourceRouter.open(null, pointer, { tabScopeKey: driveScopeKey(organizationId) });
  if (outcome.outcome === "error") toast.error(outcome.errorMessage);
}
