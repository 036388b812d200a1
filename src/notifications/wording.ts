/*
 * Turns a notice into the title and body that the window shows, translated through i18next.
 * `wordsOf` branches on the notice's type and picks the names it needs out of loosely typed
 * metadata; billing, project and tracker notices go on to helpers of their own. Where a type isn't
 * known here, and in several branches where its event or action isn't, the title and body that
 * came with the notice are shown instead. No state is kept between calls.
 */
import type { TFunction } from "i18next";
import type { ProjectNotice } from "#protocol/api/project.ts";
import type { ResourceSharedMetadata } from "#protocol/api/resource.ts";
import type { TrackerNoticeMetadata } from "#protocol/api/tracker.ts";
import { text } from "#src/bridge/values.ts";
import { formatCredits, formatYuan } from "#src/services/figures.ts";
import type { LocalNotification } from "./useNotificationStore.ts";

/**
 * A notice's words in the language of the window. What the server keeps bears its own, for types that aren't known
 * here.
 */
export function wordsOf(notification: Noticed, t: TFunction): { title: string; body: string } {
  // The default lets a notice without metadata pass through the lookups below, which then find
  // nothing and take their fallbacks.
  const { type, title, body, metadata = {} } = notification;
  // Values for the {{name}} and {{title}} placeholders, shared by most sentences below. A missing
  // actor becomes an empty string, a missing resource title the translated word for "untitled".
  // Branches about conversations, projects and agents take their title or name from other keys.
  const about = {
    name: text(metadata["by_name"]) ?? "",
    title: text(metadata["resource_title"]) ?? t("common:share.dialog.untitled", "未命名"),
  };
  // Only the exact role "editor" reads as a request to edit; another role, or none, reads as one
  // to view. The body is left empty because the title says it all.
  if (type === "resource_access_request")
    return {
      title:
        metadata["role"] === "editor"
          ? t("common:notification.accessRequest.edit", "{{name}} 申请编辑「{{title}}」", about)
          : t("common:notification.accessRequest.view", "{{name}} 申请查看「{{title}}」", about),
      body: "",
    };
  // Tests the raw title and not `about.title`, which is already filled with the word for
  // "untitled". So a mention without a resource title gets the sentence that names no place.
  if (type === "comment_mention")
    return {
      title: metadata["resource_title"]
        ? t("common:notification.comments.mention", "{{name}} 在「{{title}}」的评论中提到了你", about)
        : t("common:notification.comments.mentionSomewhere", "{{name}} 在评论中提到了你", about),
      body,
    };
  if (type === "im_mention")
    return {
      title: t("common:notification.messages.mention", "{{name}} 在「{{title}}」中提到了你", {
        name: about.name,
        title: text(metadata["conversation_name"]) ?? "",
      }),
      body,
    };
  if (type === "organization.invitation.external_contact")
    return { title: t("common:notification.contacts.invited", "{{name}} 想与你建立联系", about), body };
  if (type === "organization.invitation.external_contact.accepted")
    return { title: t("common:notification.contacts.accepted", "{{name}} 接受了你的邀请", about), body };
  // Unlike the two types before it, this sentence doesn't name the other person.
  if (type === "organization.invitation.external_contact.rejected")
    return { title: t("common:notification.contacts.rejected", "联系人邀请被拒绝"), body };
  // Takes every type with this prefix, so a new billing type never reaches the checks below;
  // `billingWords` gives unknown ones their own title and body back.
  if (type.startsWith("billing.")) return billingWords(notification, t);
  if (type === "project_invitation")
    return {
      title: t("common:notification.project.invited", "{{name}} 邀请你加入 Project「{{title}}」", {
        name: about.name,
        title: text(metadata["project_name"]) ?? "",
      }),
      body,
    };
  if (type === "project_standing") return { title: standingTitle(metadata as never, t), body };
  // `taskTitle` answers undefined for an event it doesn't know, and the notice's own title steps
  // in.
  if (type === "project_task") return { title: taskTitle(metadata, about.name, t) ?? title, body };
  if (type === "im_agent_waiting") {
    const name = text(metadata["agent_name"]) ?? "";
    return { title: t("common:notification.automation.waiting", "「{{name}}」在等你处理", { name }), body };
  }
  // The switch in `automationTitle` has no default. The cast checks nothing at runtime, so a kind
  // not listed there comes back as undefined, and the notice's own title is used.
  if (type === "tracker_run") return { title: automationTitle(metadata as never, t) ?? title, body };
  // From here on only shared resources remain; whatever type wasn't matched above leaves with the
  // words it brought.
  if (type !== "resource_shared") return { title, body };

  // Worked out before the switch because two of its cases, a new share and a changed permission,
  // use it as their body. Anything but "editor" counts as viewing.
  const right =
    metadata["permission_to"] === "editor"
      ? t("common:notification.sharing.mayEdit", "你可以编辑")
      : t("common:notification.sharing.mayView", "你可以查看");
  // The cast only helps the compiler; an action from outside this list ends in the default and
  // keeps the notice's own words.
  switch (metadata["action"] as ResourceSharedMetadata["action"]) {
    case "shared":
      return {
        title: t("common:notification.sharing.shared", "{{name}} 与你分享了「{{title}}」", about),
        body: right,
      };
    case "permission_changed":
      return {
        title: t("common:notification.sharing.changed", "{{name}} 更改了你对「{{title}}」的权限", about),
        body: right,
      };
    case "removed":
      return {
        title: t("common:notification.sharing.removed", "你已无法访问「{{title}}」", about),
        body: "",
      };
    case "removed_summary":
      // i18next chooses plural forms by the option `count`, which has to be a number: "3" in the
      // metadata becomes 3.
      return {
        title: t("common:notification.sharing.removedMany", "你已无法访问 {{count}} 项内容", {
          count: Number(metadata["count"]),
        }),
        body: "",
      };
    case "auto_removed_summary":
      return {
        title: t("common:notification.sharing.lost", "你已离开组织，无法再访问共享给你的内容"),
        body: "",
      };
    case "owner_reassigned_summary":
      return {
        title: t(
          "common:notification.sharing.inherited",
          "{{name}} 已离开组织，其共享的内容现归你所有",
          about,
        ),
        body: "",
      };
    default:
      return { title, body };
  }
}

type Noticed = Pick<LocalNotification, "type" | "title" | "body" | "metadata">;

function billingWords({ type, title, body, metadata = {} }: Noticed, t: TFunction) {
  // Shared by the four cases that speak of money; a missing amount is formatted as 0. The low
  // balance case reads `credits` instead.
  const amount = formatYuan(text(metadata["amount"]) ?? 0);
  switch (type) {
    case "billing.low_balance":
      return {
        title: metadata["is_critical"]
          ? t("common:notification.billing.critical", "组织的 credits 即将用完")
          : t("common:notification.billing.low", "组织的 credits 不多了"),
        body: t("common:notification.billing.left", "剩余 credits：{{credits}}", {
          credits: formatCredits(text(metadata["credits"]) ?? 0),
        }),
      };
    case "billing.to_wallet":
      return {
        title: t("common:notification.billing.toWallet", "付款已存入现金钱包"),
        body: t(
          "common:notification.billing.toWalletHint",
          "订单 {{order}} 付款时已无法开通，{{amount}} 已存入组织的现金钱包。",
          { order: text(metadata["order_no"]), amount },
        ),
      };
    case "billing.to_nobody":
      return {
        title: t("common:notification.billing.toNobody", "你的付款可以退回"),
        body: t(
          "common:notification.billing.toNobodyHint",
          "订单 {{order}} 付款时，组织已被删除。请联系服务方退回 {{amount}}。",
          { order: text(metadata["order_no"]), amount },
        ),
      };
    // `amount` is the new price and `before` the old one: with 30 and 20, the body says that the
    // next automatic payment takes 30 and that it used to be 20.
    case "billing.price_raised":
      return {
        title: t("common:notification.billing.priceRaised", "「{{name}}」涨价了", {
          name: text(metadata["name"]),
        }),
        body: t(
          "common:notification.billing.priceRaisedHint",
          "下次自动付款将从现金钱包支付 {{amount}}，原价 {{before}}。",
          { amount, before: formatYuan(text(metadata["before"]) ?? 0) },
        ),
      };
    case "billing.renewed":
      return {
        title: t("common:notification.billing.renewed", "「{{name}}」已续期", {
          name: text(metadata["name"]),
        }),
        body: t("common:notification.billing.renewedHint", "已从现金钱包支付 {{amount}}。", { amount }),
      };
    default:
      return { title, body };
  }
}

/**
 * Reads the fields directly, without `text`, so the empty name stands in only where `by_name` is
 * undefined.
 */
function standingTitle({ event, project_name: title, by_name: name = "" }: ProjectNotice, t: TFunction) {
  switch (event) {
    case "removed":
      return t("common:notification.project.removed", "{{name}} 将你移出了项目「{{title}}」", {
        name,
        title,
      });
    case "role_changed":
      return t("common:notification.project.roleChanged", "{{name}} 更改了你在项目「{{title}}」中的权限", {
        name,
        title,
      });
    case "archived":
      return t("common:notification.project.archived", "{{name}} 归档了项目「{{title}}」", { name, title });
    case "trashed":
      return t("common:notification.project.trashed", "{{name}} 删除了项目「{{title}}」", { name, title });
    case "inherited":
      return t(
        "common:notification.project.inherited",
        "项目「{{title}}」已永久删除，其中属于你的内容在云文档里",
        { title },
      );
  }
}

/**
 * `name` arrives from `wordsOf` with its fallback applied; only the task's title is looked up
 * here.
 */
function taskTitle(metadata: Record<string, unknown>, name: string, t: TFunction) {
  const about = { name, title: text(metadata["task_title"]) ?? "" };
  switch (metadata["event"]) {
    case "assigned":
      return t("common:notification.projectTask.assigned", "{{name}} 请你负责任务「{{title}}」", about);
    case "passed_on":
      return t("common:notification.projectTask.passedOn", "{{name}} 接替你负责任务「{{title}}」", about);
    case "accepted":
      return t("common:notification.projectTask.accepted", "{{name}} 接受了任务「{{title}}」", about);
    case "rejected":
      return t("common:notification.projectTask.rejected", "{{name}} 拒绝了任务「{{title}}」", about);
    case "completed":
      return t("common:notification.projectTask.completed", "{{name}} 完成了任务「{{title}}」", about);
    case "mentioned":
      return t(
        "common:notification.projectTask.mentioned",
        "{{name}} 在任务「{{title}}」的评论中提到了你",
        about,
      );
    default:
      // Tells `wordsOf` to keep the title that came with the notice.
      return undefined;
  }
}

/**
 * `about` is what happened to the tracker, not the placeholder values that go by this name in
 * `wordsOf`.
 */
function automationTitle({ about, tracker_name: name }: TrackerNoticeMetadata, t: TFunction) {
  switch (about) {
    case "completed":
      return t("common:notification.automation.completed", "「{{name}}」执行完成", { name });
    case "failed":
      return t("common:notification.automation.failed", "「{{name}}」执行失败", { name });
    case "waiting":
      // Uses the same key as the "im_agent_waiting" branch of `wordsOf`, so a change of wording
      // has to suit both.
      return t("common:notification.automation.waiting", "「{{name}}」在等你处理", { name });
    // The 12 hours are part of the text and not read from the metadata.
    case "unanswered":
      return t("common:notification.automation.unanswered", "「{{name}}」等了 12 小时无人处理，已停止", {
        name,
      });
    case "paused":
      return t("common:notification.automation.paused", "「{{name}}」连续失败，已暂停", { name });
  }
}
