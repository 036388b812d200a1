/*
 * Ties message types to payload types at compile time only: the imports are all `import type`, so
 * nothing here loads the api modules or leaves code at run time. The event constants serve as
 * computed keys, and the two extended interfaces add their own entries to the same map. Code that
 * knows a key can look up its payload by indexing the interface. `GatewayMessage` in `gateway.ts`
 * has a plain string as `type` and an optional, untyped `payload`, so an entry here checks nothing
 * about a frame that arrives.
 */
import type { AGENT_EVENT, AgentsChangedPayload } from "./api/agent.ts";
import type { BILLING_EVENT, MemberLimitPayload } from "./api/billing.ts";
import type { ChatGatewayEvents } from "./api/chat.ts";
import type { CONNECTOR_EVENT, ConnectorsChangedPayload } from "./api/connector.ts";
import type { DEVICE_EVENT, DeviceStatusPayload, DeviceUnboundPayload } from "./api/device.ts";
import type {
  DOCUMENT_EVENT,
  DocumentCommentPayload,
  DocumentEditorPayload,
  DocumentSavePayload,
} from "./api/document.ts";
import type { FEISHU_EVENT, FeishuSignedInPayload } from "./api/feishu.ts";
import type { LLM_EVENT, ModelsChangedPayload } from "./api/llm.ts";
import type { MEMORY_EVENT, MemoryChangedPayload } from "./api/memory.ts";
import type {
  InvitationPayload,
  MembersChangedPayload,
  MembershipChangedPayload,
  ORGANIZATION_EVENT,
  OrganizationUpdatedPayload,
} from "./api/organization.ts";
import type { NIMLET_EVENT, NimletsChangedPayload } from "./api/nimlet.ts";
import type {
  NOTIFICATION_EVENT,
  NotificationCreatedPayload,
  NotificationGonePayload,
  NotificationReadPayload,
} from "./api/notifications.ts";
import type { PROJECT_EVENT, ProjectInvitationPayload, ProjectMembersPayload } from "./api/project.ts";
import type { PROJECT_TASK_EVENT, ProjectTaskInvalidatedPayload } from "./api/projectTask.ts";
import type { SessionShareEvents } from "./api/sessionShare.ts";
import type { SKILL_EVENT, SkillsChangedPayload } from "./api/skills.ts";
import type { BillingChangedPayload, PAYMENT_EVENT } from "./api/payment.ts";
import type {
  TABLE_EVENT,
  TableDeltaPayload,
  TableFieldPayload,
  TableImportPayload,
  TableViewPayload,
} from "./api/table.ts";
import type { TRACKER_EVENT, TrackerChangedPayload } from "./api/tracker.ts";
import type { SPACE_EVENT, SpaceListChangedPayload } from "./api/workspace.ts";

/**
 * What the backend tells the windows over the gateway: the payload by the type of the message. What happens in
 * conversations between people comes by a connection of its own: `IMEvents` in `api/im.ts`.
 */
export interface GatewayEvents extends ChatGatewayEvents, SessionShareEvents {
  /**
   * A computed key in an interface must have a literal type, so the constant can't be widened to
   * `string` without breaking this map. Keys count by their value: the many `CHANGED` constants
   * need different strings, or they would name one and the same property.
   */
  [AGENT_EVENT.CHANGED]: AgentsChangedPayload;
  [BILLING_EVENT.MEMBER_LIMIT]: MemberLimitPayload;
  [CONNECTOR_EVENT.CHANGED]: ConnectorsChangedPayload;
  /**
   * `GATEWAY_MESSAGE` takes its `DEVICE_STATUS` from the same constant, so a lookup by either name
   * finds this payload.
   */
  [DEVICE_EVENT.DEVICE_STATUS]: DeviceStatusPayload;
  [DEVICE_EVENT.DEVICE_UNBOUND]: DeviceUnboundPayload;
  [DOCUMENT_EVENT.EDITOR]: DocumentEditorPayload;
  [DOCUMENT_EVENT.SAVE]: DocumentSavePayload;
  [DOCUMENT_EVENT.COMMENT]: DocumentCommentPayload;
  [FEISHU_EVENT.SIGNED_IN]: FeishuSignedInPayload;
  [ORGANIZATION_EVENT.MEMBERSHIP_CHANGED]: MembershipChangedPayload;
  [ORGANIZATION_EVENT.UPDATED]: OrganizationUpdatedPayload;
  /**
   * Not to be mixed up with `MEMBERSHIP_CHANGED` above, which has a payload type of its own.
   */
  [ORGANIZATION_EVENT.MEMBERS_CHANGED]: MembersChangedPayload;
  [ORGANIZATION_EVENT.INVITATION]: InvitationPayload;
  /**
   * Shares its payload type with `INVITATION`, so only the message's type tells the two apart.
   */
  [ORGANIZATION_EVENT.INVITATION_SYNC]: InvitationPayload;
  [LLM_EVENT.CHANGED]: ModelsChangedPayload;
  [MEMORY_EVENT.CHANGED]: MemoryChangedPayload;
  [NIMLET_EVENT.CHANGED]: NimletsChangedPayload;
  [NOTIFICATION_EVENT.CREATED]: NotificationCreatedPayload;
  [NOTIFICATION_EVENT.READ]: NotificationReadPayload;
  [NOTIFICATION_EVENT.GONE]: NotificationGonePayload;
  [PROJECT_EVENT.MEMBERS_CHANGED]: ProjectMembersPayload;
  [PROJECT_EVENT.INVITATION]: ProjectInvitationPayload;
  [PROJECT_TASK_EVENT.INVALIDATED]: ProjectTaskInvalidatedPayload;
  /**
   * Despite its name, this payload is declared beside its event in `api/payment.ts`, not in
   * `api/billing.ts`.
   */
  [PAYMENT_EVENT.CHANGED]: BillingChangedPayload;
  [SKILL_EVENT.CHANGED]: SkillsChangedPayload;
  [SPACE_EVENT.LIST_CHANGED]: SpaceListChangedPayload;
  /**
   * The table events have a payload type for each key, so a handler must pick by the message's
   * type before it reads fields.
   */
  [TABLE_EVENT.DELTA]: TableDeltaPayload;
  [TABLE_EVENT.FIELD]: TableFieldPayload;
  [TABLE_EVENT.VIEW]: TableViewPayload;
  [TABLE_EVENT.IMPORT]: TableImportPayload;
  [TRACKER_EVENT.CHANGED]: TrackerChangedPayload;
}
