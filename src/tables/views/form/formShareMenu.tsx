/*
 * Lets people copy a form's share link and lets managers create, renew, protect or remove it.
 * FormShare reads the share with a query, and its actions go through change, which puts the
 * server's answer into that query's cache; the popover then redraws from there without asking
 * again. PasswordSwitch keeps only what is being typed and whether its field is open, and saves
 * through the same path as creating a link.
 */
import { Link, RefreshCw } from "lucide-react";
import { useQuery, useQueryClient } from "@tanstack/react-query";
import { useState } from "react";
import { useTranslation } from "react-i18next";
import { FORM_SHARE, type FormShareRecord } from "#protocol/api/form.ts";
import { apiService } from "#src/services/api.ts";
import { failureText } from "#src/services/failureText.ts";
import { useTable } from "#src/tables/data/scope.tsx";
import { Button, IconButton } from "#src/ui/button.tsx";
import { copyText } from "#src/ui/copy.tsx";
import { isLeft } from "#src/ui/focus.ts";
import { Field, Input } from "#src/ui/input.tsx";
import { Popover, PopoverContent, PopoverTrigger } from "#src/ui/popover.tsx";
import { Switch } from "#src/ui/switch.tsx";
import { toast } from "#src/ui/toast.tsx";

/** The address by which anybody fills in the form, also without Norvane. */
export function FormShareMenu({ viewId }: { viewId: string }) {
  const { t } = useTranslation("view");
  return (
    <Popover>
      <PopoverTrigger>
        <Button variant="primary" icon={<Link size={14} />}>
          {t("form.share", "分享表单")}
        </Button>
      </PopoverTrigger>
      <PopoverContent align="end" className="flex w-88 flex-col gap-3">
        <FormShare viewId={viewId} />
      </PopoverContent>
    </Popover>
  );
}

/**
 * Has four outcomes: nothing while loading, an error, an offer to create a link, or the link with
 * its controls. Those who aren't managers can copy an existing link but get no controls to change
 * it.
 */
function FormShare({ viewId }: { viewId: string }) {
  const { t } = useTranslation("view");
  const client = useQueryClient();
  const isManager = useTable(({ table }) => table?.current_user_role === "manager");
  const [isBusy, setIsBusy] = useState(false);
  // The same key serves the query and the write to its cache in change; if they differed, the
  // popover wouldn't follow an action.
  const queryKey = ["form-share", viewId];
  const { data, isPending, error } = useQuery({
    queryKey,
    queryFn: () => apiService.call(FORM_SHARE.DETAIL(viewId)),
  });
  const share = data?.share;
  // Takes a request that is already running and sees it through: busy state, cache and toast. It
  // doesn't throw when the request fails but returns false, so a caller can decide whether to keep
  // its input.
  const change = async (
    request: Promise<{ share: FormShareRecord } | null>,
    done: string,
    failed: string,
  ): Promise<boolean> => {
    setIsBusy(true);
    try {
      // An answer of null, as after a removal, is stored as { share: null }, which leads back to
      // the offer to create a link. On a failure this line isn't completed and the cache keeps the
      // old share.
      client.setQueryData(queryKey, (await request) ?? { share: null });
      toast.success(done);
      return true;
    } catch (failure) {
      toast.error(failureText(failure, failed));
      return false;
    } finally {
      setIsBusy(false);
    }
  };
  // Creates the link and also changes its password. Without an argument the body is {}, which says
  // nothing about a password; with "" it is { password: "" }, which takes the password away. That
  // is why the test is for undefined and not for emptiness.
  const create = (password?: string) =>
    change(
      apiService.call(FORM_SHARE.CREATE(viewId), { body: password === undefined ? {} : { password } }),
      share ? t("form.configSaved", "表单设置已保存") : t("form.shareCreated", "分享链接已创建"),
      t("form.shareCreateFailed", "创建分享链接失败"),
    );

  if (isPending) return null;
  if (error)
    return (
      <p className="text-danger">{failureText(error, t("form.shareCreateFailed", "创建分享链接失败"))}</p>
    );
  if (!share)
    return (
      <>
        <p className="text-muted">{t("form.shareTooltip", "创建填写此表单的链接")}</p>
        {isManager ? (
          <Button variant="primary" loading={isBusy} onClick={() => void create()}>
            {t("form.createShareLink", "创建分享链接")}
          </Button>
        ) : (
          <p className="text-muted">{t("form.shareByManagers", "只有表格的管理者可以创建链接。")}</p>
        )}
      </>
    );
  const isLocal = /^(localhost|127\.|\[::1\])/.test(URL.parse(share.url)?.hostname ?? "");
  return (
    <>
      <div className="flex gap-1">
        <Input
          readOnly
          aria-label={t("form.shareLinkReady", "分享链接已就绪")}
          value={share.url}
          onFocus={({ target }) => target.select()}
        />
        <Button onClick={() => void copyText(share.url, { done: t("form.linkCopied", "链接已复制") })}>
          {t("form.copyLink", "复制链接")}
        </Button>
        {isManager && (
          <IconButton
            label={t("form.refreshShareTooltip", "生成新链接，旧链接将失效")}
            disabled={isBusy}
            onClick={() =>
              void change(
                apiService.call(FORM_SHARE.REFRESH(viewId), { method: "POST" }),
                t("form.shareRefreshed", "链接已轮换，旧链接已失效"),
                t("form.shareRefreshFailed", "轮换链接失败"),
              )
            }
          >
            <RefreshCw size={14} />
          </IconButton>
        )}
      </div>
      {isLocal && (
        <p className="text-sm text-muted">
          {t("form.onlyHere", "此链接目前只能在这台电脑上打开。要让其他人填写，请连接到服务器上的 Norvane。")}
        </p>
      )}
      {isManager && (
        <>
          <PasswordSwitch key={String(share.has_password)} share={share} isBusy={isBusy} save={create} />
          <Button
            variant="danger"
            disabled={isBusy}
            title={t("form.disableShareTooltip", "关闭分享，所有链接将失效")}
            onClick={() =>
              void change(
                apiService.call(FORM_SHARE.DELETE(viewId), { method: "DELETE" }),
                t("form.shareDisabled", "已关闭分享"),
                t("form.shareDisableFailed", "关闭分享失败"),
              )
            }
            className="self-start"
          >
            {t("form.disableShare", "关闭分享")}
          </Button>
        </>
      )}
    </>
  );
}

interface PasswordSwitchProps {
  share: FormShareRecord;
  isBusy: boolean;
  /** Saves the password, empty for none. */
  save: (password: string) => Promise<boolean>;
}

/**
 * Turning the switch on only opens the field; nothing is saved until a password is written. The
 * parent gives this component a key made from has_password, so it starts afresh when a password is
 * first set or taken away.
 */
function PasswordSwitch({ share, isBusy, save }: PasswordSwitchProps) {
  const { t } = useTranslation("common");
  const [isOn, setIsOn] = useState(share.has_password);
  const [typed, setTyped] = useState("");
  const submit = async () => {
    // Enter, the button and leaving the area all lead here, so a save under way must block the
    // next. The text is cleared only after success; after a failure it stays for another try.
    if (typed && !isBusy && (await save(typed))) setTyped("");
  };
  return (
    // whoever has written a password takes the form for protected
    <div className="flex flex-col gap-2" onBlur={(event) => isLeft(event) && void submit()}>
      <label className="flex items-center justify-between">
        {t("share.dialog.link.password", "需要密码")}
        <Switch
          size="sm"
          checked={isOn}
          onCheckedChange={(next) => {
            setIsOn(next);
            // Turning it off saves at once, but only if there is a password to remove.
            if (!next && share.has_password) void save("");
          }}
        />
      </label>
      {isOn && (
        <Field label={t("share.dialog.link.newPassword", "链接密码")}>
          <Input
            type="password"
            autoComplete="new-password"
            maxLength={200}
            // oxlint-disable-next-line jsx-a11y/no-autofocus -- the switch was pressed to write one
            autoFocus={!share.has_password}
            value={typed}
            onChange={({ target }) => setTyped(target.value)}
            onEnter={() => void submit()}
            trailing={
              <Button size="small" disabled={!typed} loading={isBusy} onClick={() => void submit()}>
                {t("share.dialog.link.savePassword", "保存")}
              </Button>
            }
          />
        </Field>
      )}
    </div>
  );
}
