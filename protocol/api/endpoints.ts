import { AGENT, APPROVAL_MEMO, ORGANIZATION_AGENT } from "./agent.ts";
import { ATTACHMENT } from "./attachment.ts";
import { AUTH } from "./auth.ts";
import { BILLING_ORGANIZATION, MEMBER_BUDGET } from "./billing.ts";
import { CHAT } from "./chat.ts";
import { SPACE_CHECKPOINT } from "./checkpoint.ts";
import { INTEGRATION, MCP_CONNECTION } from "./connector.ts";
import { DEVICE } from "./device.ts";
import { FEISHU } from "./feishu.ts";
import { FORM, FORM_SHARE } from "./form.ts";
import { EXTERNAL_CONTACT, IM } from "./im.ts";
import { LLM_CATALOG, LLM_ORGANIZATION, LLM_MODEL, LLM_SEARCH_MODELS, LLM_VALIDATE } from "./llm.ts";
import { NOTIFICATIONS } from "./notifications.ts";
import { API_TOKEN, OPEN_API_INFO } from "./openApi.ts";
import { ORGANIZATION, ORGANIZATION_INVITATION, ORGANIZATION_MEMBER } from "./organization.ts";
import { MEMBERSHIP, PAYMENT, WALLET } from "./payment.ts";
import { PROJECT } from "./project.ts";
import { PROJECT_TASK } from "./projectTask.ts";
import { MEMORY } from "./memory.ts";
import { SITE } from "./site.ts";
import { SKILLS } from "./skills.ts";
import { SLIDE } from "./slide.ts";
import {
  ACCESS_REQUEST,
  COLLECTION,
  CONTEXT_ITEM,
  RESOURCE_SHARING,
  RESOURCE_TRASH,
  SHARED_PLACEMENT,
  SHARED_WITH_ME,
} from "./resource.ts";
import { FTS } from "./search.ts";
import { SPACE } from "./space.ts";
import { SSH } from "./ssh.ts";
import { STORAGE } from "./storage.ts";
import { LLM, MARKETPLACE, SYSTEM } from "./system.ts";
import {
  FIELD,
  IMPORT_EXPORT,
  LINK_FIELD,
  RECORD,
  RECORD_COMMENT,
  TABLE,
  TABLE_QUERY,
  UNDO_REDO,
  VIEW,
} from "./table.ts";
import { TRACKER } from "./tracker.ts";
import { VAULT } from "./vault.ts";
import { VERSION } from "./version.ts";
import { WORKSPACE } from "./workspace.ts";

/** Every path below the API base, by group and entry. */
export const ENDPOINTS = {
  ACCESS_REQUEST,
  AGENT,
  API_TOKEN,
  APPROVAL_MEMO,
  ATTACHMENT,
  AUTH,
  BILLING_ORGANIZATION,
  CHAT,
  COLLECTION,
  CONTEXT_ITEM,
  DEVICE,
  EXTERNAL_CONTACT,
  FEISHU,
  FIELD,
  FORM,
  FORM_SHARE,
  FTS,
  IM,
  IMPORT_EXPORT,
  LINK_FIELD,
  LLM,
  LLM_CATALOG,
  LLM_MODEL,
  LLM_ORGANIZATION,
  LLM_SEARCH_MODELS,
  LLM_VALIDATE,
  MARKETPLACE,
  INTEGRATION,
  MCP_CONNECTION,
  MEMBER_BUDGET,
  MEMBERSHIP,
  MEMORY,
  NOTIFICATIONS,
  OPEN_API_INFO,
  ORGANIZATION,
  ORGANIZATION_AGENT,
  ORGANIZATION_INVITATION,
  ORGANIZATION_MEMBER,
  PAYMENT,
  PROJECT,
  PROJECT_TASK,
  RECORD,
  RECORD_COMMENT,
  RESOURCE_SHARING,
  RESOURCE_TRASH,
  SHARED_PLACEMENT,
  SHARED_WITH_ME,
  SITE,
  SKILLS,
  SLIDE,
  SPACE,
  SPACE_CHECKPOINT,
  SSH,
  STORAGE,
  SYSTEM,
  TABLE,
  TABLE_QUERY,
  TRACKER,
  UNDO_REDO,
  VAULT,
  VERSION,
  VIEW,
  WALLET,
  WORKSPACE,
} as const;
