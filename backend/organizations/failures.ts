/*
 * Holds the failures that organisation and invitation requests can answer with, each as an HTTP
 * status and a text in Chinese and English. The two tables are turned into functions by
 * failuresOf; the invitation store and the invitation routes call theirs with a code and throw the
 * result. The invitation page catches such a failure, takes over its status and looks up its own
 * wording by the code.
 */
import type { InvitationErrorCode, OrganizationErrorCode } from "#protocol/api/organization.ts";
import { failuresOf, type CommonCode } from "../core/failure.ts";

/**
 * The type argument leaves out the codes that CommonCode already covers. A text may carry a
 * placeholder in braces, such as {max}, which has to stay the same in both languages.
 */
export const organizationFailure = failuresOf<Exclude<OrganizationErrorCode, CommonCode>>({
  ORGANIZATION_ACCESS_DENIED: {
    status: 403,
    zh: "该组织不存在，或你已不在该组织中",
    en: "This organization doesn’t exist, or you no longer belong to it.",
  },
  // the forms recognise these two texts
  ORGANIZATION_NAME_CONFLICT: {
    status: 409,
    zh: "已存在同名组织",
    en: "An organization with this name already exists.",
  },
  ORGANIZATION_LIMIT_EXCEEDED: {
    status: 409,
    zh: "每个用户最多可拥有 {max} 个组织，你已达到上限",
    en: "You can own up to {max} organizations.",
  },
  ORGANIZATION_FULL: { status: 409, zh: "该组织的成员已满", en: "This organization is full." },
  PERSONAL_ORGANIZATION: {
    status: 409,
    zh: "个人账号不支持此操作，请创建组织以邀请协作者",
    en: "Your personal account is for you alone. Create an organization to work with others.",
  },
  OWNER_MUST_TRANSFER: {
    status: 409,
    zh: "所有者不能退出组织，请先转让所有权",
    en: "Owners can’t leave. Transfer ownership first.",
  },
  USER_NOT_FOUND: { status: 404, zh: "找不到该用户", en: "This user doesn’t exist." },
  MEMBER_NOT_FOUND: { status: 404, zh: "该用户不是组织成员", en: "This person is not a member." },
  INVITE_INSTEAD: {
    status: 403,
    zh: "只能直接添加与你同在某个组织的人，请改为发送邀请",
    en: "You can only add people who share an organization with you. Send an invitation instead.",
  },
  ALREADY_MEMBER: {
    status: 409,
    zh: "对方已经是该组织的成员",
    en: "This person is already a member of the organization.",
  },
});

/**
 * Only the codes that invitations add to those of organisations. Status 410 marks an invitation
 * that existed but can no longer be used, 404 one that was not found, and 403 one that belongs to
 * another account.
 */
export const invitationFailure = failuresOf<Exclude<InvitationErrorCode, OrganizationErrorCode>>({
  INVITATION_NOT_FOUND: { status: 404, zh: "邀请不存在", en: "This invitation doesn’t exist." },
  INVITATION_EXPIRED: { status: 410, zh: "邀请已过期", en: "This invitation has expired." },
  INVITATION_CANCELLED: { status: 410, zh: "邀请已被撤回", en: "This invitation was withdrawn." },
  INVITATION_USED_UP: {
    status: 410,
    zh: "邀请链接的使用次数已用完",
    en: "This invitation link has reached its limit.",
  },
  INVITATION_ANSWERED: { status: 410, zh: "该邀请已处理", en: "This invitation was already answered." },
  INVITATION_NOT_FOR_YOU: {
    status: 403,
    zh: "该邀请属于另一个账号",
    en: "This invitation is for another account.",
  },
});
