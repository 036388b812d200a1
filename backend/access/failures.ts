import { failuresOf } from "../core/failure.ts";

export const accessFailure = failuresOf({
  ACCESS_DENIED: {
    status: 403,
    zh: "你没有访问权限，可以向所有者申请",
    en: "You don’t have access to this. You can ask its owner.",
  },
  RESOURCE_ARCHIVED: {
    status: 409,
    zh: "内容已归档，恢复后才能修改",
    en: "This is archived. Restore it to change it.",
  },
  WRONG_PASSWORD: { status: 403, zh: "密码不正确", en: "That’s not the right password." },
});
