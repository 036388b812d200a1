import { failuresOf } from "../core/failure.ts";

export const billingFailure = failuresOf({
  SERVICE_DISABLED: {
    status: 403,
    zh: "组织已关闭此服务",
    en: "Your organization has switched this service off.",
  },
  MEMBER_MONTHLY_LIMIT: {
    status: 402,
    zh: "你在本组织的本月预算已用完",
    en: "Your budget for this month is used up.",
  },
  MEMBER_DAILY_LIMIT: {
    status: 402,
    zh: "你在本组织的今日预算已用完",
    en: "Your budget for today is used up.",
  },
});
