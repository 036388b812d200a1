/*
 * Lets a person decide who may open a resource without being named, and set the terms of the link
 * that does it. The `share` from `useShareSettings` is what the controls show; they send a
 * `LinkChoice` with just the settings that were touched and take their new values from the next
 * `share`. Which lines appear depends on the scope: a role for the organisation, copying, password
 * and address for the public, and an end for both. Two steps ask first, namely opening a table to
 * everybody and replacing the address. Types with no entry in `LINK_SCOPES` can only choose
 * "nobody".
 */
import { RefreshCw } from "lucide-react";
import { useState } from "react";
import { useTranslation } from "react-i18next";
import type { ShareLink } from "#protocol/api/resource.ts";
import { getShareBaseUrl, IS_BACKEND_HERE } from "#src/services/apiConfig.ts";
import { failureText } from "#src/services/failureText.ts";
import { Button, IconButton } from "#src/ui/button.tsx";
import { ConfirmDialog } from "#src/ui/confirmDialog.tsx";
import { CopyButton } from "#src/ui/copy.tsx";
import { isLeft } from "#src/ui/focus.ts";
import { Input } from "#src/ui/input.tsx";
import { Select } from "#src/ui/select.tsx";
import { Switch } from "#src/ui/switch.tsx";
import { formatMoment } from "#src/ui/times.ts";
import { toast } from "#src/ui/toast.tsx";
import { LINK_SCOPES, type LinkChoice, type LinkScope, shareTypeToScope } from "./linkSettings.ts";
import type { SharedResource } from "./shareDialog.tsx";
import { usePermissions } from "./usePermissions.ts";
import { useShareSettings } from "./useShareSettings.ts";

/**
 * The periods offered, in days. They are sent as hours, so 7 becomes 168.
 */
const DAYS = [1, 7, 30] as const;

/** Who gets in without being named: nobody, the organisation, or whoever has the link. */
export function PublicLinkSection({
  resourceType,
  resourceId,
}: Pick<SharedResource, "resourceType" | "resourceId">) {
  const { t } = useTranslation("common");
  // `share` is undefined until it has been loaded, which keeps the scope select disabled;
  // afterwards an empty value means that there is no link.
  const { share, error, busy, ...link } = useShareSettings(resourceType, resourceId);
  const scopes: Record<LinkScope | "nobody", { label: string; description: string }> = {
    nobody: {
      label: t("share.dialog.link.nobody", "仅以上成员"),
      description: t("share.dialog.link.nobodyHint", "其他人无法打开"),
    },
    organization: {
      label: t("share.dialog.link.organization", "组织全体成员"),
      description: t("share.dialog.link.organizationHint", "显示在大家云文档的「共享」中"),
    },
    public: {
      label: t("share.dialog.link.public", "知道链接的任何人"),
      description: t("share.dialog.link.publicHint", "无需登录即可查看"),
    },
  };
  // Waits for a change that is already running and shows its failure as a toast. Handlers can
  // therefore drop the promise with `void` without leaving a rejection unhandled.
  const attempt = async (change: Promise<void>) => {
    try {
      await change;
    } catch (reason) {
      toast.error(failureText(reason, t("share.dialog.changeFailed", "更改失败，请稍后重试")));
    }
  };
  const change = (choice: LinkChoice) => attempt(link.enableShare(choice));
  // Comes from the stored link and not from local state, so the select moves only when the link
  // has changed. A public table has the type "data", which counts as "public" here.
  const scope = share ? shareTypeToScope(share.share_type) : "nobody";
  // Whether the question about opening a table to everybody is on the screen.
  const [isAsking, setIsAsking] = useState(false);
  // "nobody" takes the link away, while the other scopes create or alter it. A public table is the
  // exception: nothing is sent until the dialog is confirmed, and that call carries
  // `acknowledgePublicExposure`. If the person cancels, the select still shows the old scope,
  // because `share` hasn't changed.
  const choose = (next: LinkScope | "nobody") => {
    if (next === "nobody") void attempt(link.disableShare());
    // it shows more than its owner sees at a glance
    else if (next === "public" && resourceType === "kivdata") setIsAsking(true);
    else void change({ scope: next });
  };

  // Without the stored settings there is nothing to show or alter, so the retry button takes the
  // place of the whole section. All hooks have run by this point, as React requires.
  if (error)
    return (
      <p className="flex items-center justify-between gap-2 text-muted">
        {failureText(error, t("share.dialog.link.loadFailed", "链接设置加载失败"))}
        <Button size="small" onClick={() => link.fetchShare()}>
          {t("share.dialog.retry", "重试")}
        </Button>
      </p>
    );
  return (
    <section className="flex flex-col gap-3 border-t border-line pt-4">
      <Line label={t("share.dialog.link.title", "谁可以打开")}>
        <Select
          aria-label={t("share.dialog.link.title", "谁可以打开")}
          align="end"
          disabled={share === undefined || busy}
          value={scope}
          onValueChange={choose}
          options={(["nobody", ...LINK_SCOPES[resourceType]] as const).map((value) => ({
            value,
            ...scopes[value],
          }))}
        />
      </Line>
      {share && scope === "organization" && <PermissionLine {...{ share, busy, change }} />}
      {share && <ExpiryLine {...{ share, busy, change }} />}
      {share && scope === "public" && (
        <>
          <Line label={t("share.dialog.link.allowCopy", "允许复制文字")}>
            <Switch
              aria-label={t("share.dialog.link.allowCopy", "允许复制文字")}
              checked={share.allow_copy}
              disabled={busy}
              onCheckedChange={(allowCopy) => void change({ allowCopy })}
            />
          </Line>
          <PasswordLine {...{ share, busy, change }} />
          <AddressLine
            address={`${getShareBaseUrl(resourceType === "kivdata" ? "table" : "doc") ?? ""}${share.share_id}`}
            busy={busy}
            onRefresh={() => attempt(link.refreshLink())}
          />
        </>
      )}
      <ConfirmDialog
        open={isAsking}
        onOpenChange={setIsAsking}
        container={null}
        title={t("share.dialog.link.openTable", "向所有人公开这个表格？")}
        description={t(
          "share.dialog.link.openTableHint",
          "知道链接的任何人都能看到第一个视图中的所有记录，包括以后添加的。仅部分成员可见的字段不会显示。",
        )}
        confirmText={t("share.dialog.link.openTableConfirm", "公开")}
        onConfirm={() => change({ scope: "public", acknowledgePublicExposure: true })}
      />
    </section>
  );
}

interface LinkPartProps {
  share: ShareLink;
  busy: boolean;
  /**
   * Takes only what should differ, for example `{ allowCopy: false }`, and shows a failure itself.
   */
  change: (choice: LinkChoice) => Promise<void>;
}

/**
 * Translates between the link's "view" and "edit" and the roles "viewer" and "editor", which
 * `usePermissions` offers. It is shown for the organisation alone, since `linkSettings` turns
 * every public link into "view".
 */
function PermissionLine({ share, busy, change }: LinkPartProps) {
  const { t } = useTranslation("common");
  const { options } = usePermissions();
  const label = t("share.dialog.collaborators.permission", "权限");
  return (
    <Line label={label}>
      <Select
        aria-label={label}
        align="end"
        disabled={busy}
        value={share.permission === "edit" ? "editor" : "viewer"}
        onValueChange={(role) => void change({ permission: role === "editor" ? "edit" : "view" })}
        options={options}
      />
    </Line>
  );
}

/**
 * An existing end is a moment that needn't match any of the periods offered. It gets an option of
 * its own, "kept", which shows that moment and is there only while the link has an end.
 */
function ExpiryLine({ share, busy, change }: LinkPartProps) {
  const { t, i18n } = useTranslation("common");
  const label = t("share.dialog.link.expiry", "有效期");
  const { expires_at } = share;
  return (
    <Line label={label}>
      <Select
        aria-label={label}
        align="end"
        disabled={busy}
        value={expires_at ? "kept" : "never"}
        onValueChange={(next) => {
          // Choosing "kept" again sends nothing, so the end stays as it is. "never" becomes null,
          // and a number of days becomes hours counted from now: "30" gives 720.
          if (next !== "kept") void change({ expireHours: next === "never" ? null : Number(next) * 24 });
        }}
        options={[
          ...(expires_at
            ? [
                {
                  value: "kept",
                  label: t("share.dialog.link.until", "至 {{moment}}", {
                    moment: formatMoment(expires_at, i18n.language),
                  }),
                },
              ]
            : []),
          { value: "never", label: t("share.dialog.link.never", "长期有效") },
          ...DAYS.map((count) => ({
            value: String(count),
            label: t("share.dialog.link.days", "{{count}} 天", { count }),
          })),
        ]}
      />
    </Line>
  );
}

/**
 * The link only tells whether it has a password, never which one, so the field starts empty and a
 * new password replaces the old one.
 */
function PasswordLine({ share, busy, change }: LinkPartProps) {
  const { t } = useTranslation("common");
  // True while the field for a new password is open. The switch counts this as on, although the
  // link itself may have no password yet.
  const [isSetting, setIsSetting] = useState(false);
  const [password, setPassword] = useState("");
  const label = t("share.dialog.link.password", "需要密码");
  const save = async () => {
    // An empty password means removing it, so an empty field must not be sent from here. `busy`
    // holds back a save while another change is running, as Enter and leaving the field don't go
    // through the disabled button.
    if (!password || busy) return;
    await change({ password });
    setPassword("");
    setIsSetting(false);
  };
  return (
    // whoever has written a password takes the link for protected
    <div className="contents" onBlur={(event) => isLeft(event) && void save()}>
      <Line label={label}>
        <Switch
          aria-label={label}
          checked={share.has_password || isSetting}
          disabled={busy}
          onCheckedChange={(isOn) => {
            // Switching on only opens the field; the link stays as it is until a password is
            // saved. Switching off closes the field, and sends an empty password only if the link
            // has one to remove.
            setIsSetting(isOn);
            if (!isOn && share.has_password) void change({ password: "" });
          }}
        />
      </Line>
      {isSetting && (
        <div className="flex gap-2">
          <Input
            type="password"
            autoComplete="new-password"
            maxLength={200}
            // oxlint-disable-next-line jsx-a11y/no-autofocus -- the switch was pressed to write one
            autoFocus
            value={password}
            aria-label={t("share.dialog.link.newPassword", "链接密码")}
            placeholder={t("share.dialog.link.newPassword", "链接密码")}
            onChange={({ target }) => setPassword(target.value)}
            onEnter={() => void save()}
          />
          <Button disabled={!password} loading={busy} onClick={() => void save()}>
            {t("share.dialog.link.savePassword", "保存")}
          </Button>
        </div>
      )}
    </div>
  );
}

interface AddressLineProps {
  address: string;
  busy: boolean;
  onRefresh: () => Promise<void>;
}

/**
 * Shows the address for copying; focusing the field selects all of it. Replacing it asks first,
 * because the links already handed out stop working.
 */
function AddressLine({ address, busy, onRefresh }: AddressLineProps) {
  const { t } = useTranslation("common");
  const [isAsking, setIsAsking] = useState(false);
  // One text names the button, the dialog's title and its confirmation, so all three read the
  // same.
  const refresh = t("share.dialog.link.refresh", "更换链接");
  return (
    <div className="flex flex-col gap-1">
      <div className="flex items-center gap-1">
        <Input
          readOnly
          value={address}
          aria-label={t("share.dialog.link.address", "链接")}
          onFocus={({ target }) => target.select()}
        />
        <CopyButton size="medium" text={address} label={t("share.dialog.link.copy", "复制链接")} />
        <IconButton label={refresh} disabled={busy} onClick={() => setIsAsking(true)}>
          <RefreshCw size={14} />
        </IconButton>
      </div>
      {IS_BACKEND_HERE && (
        <p className="text-sm text-muted">
          {t("share.dialog.link.onlyHere", "Norvane 只在这台电脑上运行，此链接在其他电脑上无法打开。")}
        </p>
      )}
      <ConfirmDialog
        open={isAsking}
        onOpenChange={setIsAsking}
        container={null}
        title={refresh}
        description={t("share.dialog.link.refreshQuestion", "原来的链接将立即失效，其他设置不变。")}
        confirmText={refresh}
        onConfirm={onRefresh}
      />
    </div>
  );
}

/**
 * The visible label is hidden from screen readers because the control beside it carries the same
 * text as its `aria-label`. Whoever puts a new control in here has to name it that way too, or it
 * will have no name.
 */
function Line({ label, children }: { label: string; children: React.ReactNode }) {
  return (
    <div className="flex min-h-8 items-center justify-between gap-3">
      <span aria-hidden>{label}</span>
      {children}
    </div>
  );
}
