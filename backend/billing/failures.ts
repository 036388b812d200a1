/*
 * Lists the ways in which billing refuses a request, each under a code with an HTTP status and a
 * text in Chinese and English. The code reaches the client along with the status, so renaming a
 * key changes what clients see.
 */
import { failuresOf } from "../core/failure.ts";

/**
 * The statuses follow a pattern that new entries should keep: 402 where a budget, credits or cash
 * have run out, 409 where the state of an order, a plan or the installation stands in the way, 403
 * for a service switched off, and 502 when the payment service can't be reached. Texts with
 * {limit} need that value from whoever raises the failure, and both languages have to carry the
 * same placeholder.
 */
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
  ORGANIZATION_INSUFFICIENT_CREDITS: {
    status: 402,
    zh: "组织的 credits 已用完",
    en: "Your organization has no credits left.",
  },
  PAYMENTS_OFF: {
    status: 409,
    zh: "此处未开通支付",
    en: "Payments are off on this installation.",
  },
  PAYMENT_UNREACHABLE: {
    status: 502,
    zh: "支付服务暂时无法访问，请稍后重试",
    en: "The payment service can’t be reached. Please try again later.",
  },
  CASH_INSUFFICIENT: {
    status: 402,
    zh: "现金钱包余额不足",
    en: "There isn’t enough money in the cash wallet.",
  },
  ORDER_PAID: { status: 409, zh: "订单已支付", en: "This order is paid already." },
  ORDER_ENDED: { status: 409, zh: "订单已结束，请重新下单", en: "This order has ended. Please order again." },
  QUOTE_OUTDATED: {
    status: 409,
    zh: "报价已失效，请重新获取",
    en: "This price no longer holds. Please look at the new one.",
  },
  PLAN_CHANGE_UNAVAILABLE: {
    status: 409,
    zh: "当前套餐不支持此变更",
    en: "Your plan can’t be changed this way.",
  },
  BILLING_NOT_SETTLED: {
    status: 409,
    zh: "组织还有未完成的订单或现金余额，暂时不能删除",
    en: "The organization has an open order or money in its wallet, so it can’t be deleted yet.",
  },
  ENTITLEMENT_MEMBER_LIMIT_EXCEEDED: {
    status: 409,
    zh: "套餐最多允许 {limit} 名成员",
    en: "Members that your plan allows: {limit}.",
  },
  ENTITLEMENT_DOCUMENT_LIMIT_EXCEEDED: {
    status: 409,
    zh: "套餐最多允许 {limit} 篇文档",
    en: "Documents that your plan allows: {limit}.",
  },
  ENTITLEMENT_TABLE_LIMIT_EXCEEDED: {
    status: 409,
    zh: "套餐最多允许 {limit} 个表格",
    en: "Tables that your plan allows: {limit}.",
  },
  ENTITLEMENT_GROUP_LIMIT_EXCEEDED: {
    status: 409,
    zh: "套餐最多允许 {limit} 个群组",
    en: "Groups that your plan allows: {limit}.",
  },
  ENTITLEMENT_STORAGE_LIMIT_EXCEEDED: {
    status: 409,
    zh: "套餐的存储空间（{limit} GB）已用完",
    en: "The storage of your plan ({limit} GB) is full.",
  },
});
