/*
 * Holds the two steps that connect people to Feishu: FeishuSetUp stores the organisation's app
 * with the server, and FeishuSignIn gets an authorisation address and opens it outside the window.
 * Both ask for the admin role to decide what they show. Neither fetches the connection's state:
 * FeishuSetUp reports a change through onChanged, and FeishuSignIn stays at "waiting" once the
 * page was opened, until its parent shows something else or the person tries again.
 */
import { type FormEvent, useState } from "react";
import { useTranslation } from "react-i18next";
import { FEISHU, type FeishuRegion, type FeishuState } from "#protocol/api/feishu.ts";
import { useHasRole } from "#src/accounts/ownRole.ts";
import { norvane } from "#src/bridge/host.ts";
import { apiService } from "#src/services/api.ts";
import { failureText } from "#src/services/failureText.ts";
import { Button } from "#src/ui/button.tsx";
import { RadioGroup } from "#src/ui/choice.tsx";
import { ConfirmDialog } from "#src/ui/confirmDialog.tsx";
import { CopyButton } from "#src/ui/copy.tsx";
import { DialogFooter, DialogScrollBody } from "#src/ui/dialog.tsx";
import { Field, Input } from "#src/ui/input.tsx";
import { toast } from "#src/ui/toast.tsx";

interface ConnectionProps {
  organizationId: string;
  /**
   * Its `app` may be missing when none is entered yet; the fields then start with defaults, and
   * the button for removing isn't shown.
   */
  state: FeishuState;
  /**
   * Called only after the server has accepted a save or a removal.
   */
  onChanged: () => void;
}

/** Norvane as Feishu knows it, which an admin enters once for everybody. */
export function FeishuSetUp({ organizationId, state, onChanged }: ConnectionProps) {
  const { t } = useTranslation("context");
  const mayChange = useHasRole("admin");
  // This and the app id take their first value from `state` and then belong to the form: a later
  // `state` doesn't change them while the component stays mounted.
  const [region, setRegion] = useState<FeishuRegion>(state.app?.region ?? "feishu");
  const [appId, setAppId] = useState(state.app?.app_id ?? "");
  // Starts empty even where an app is stored. Changing just the region therefore means entering
  // the secret again, as the save button needs both the id and the secret.
  const [secret, setSecret] = useState("");
  const [error, setError] = useState("");
  const [isBusy, setIsBusy] = useState(false);
  const [isRemoving, setRemoving] = useState(false);
  // Stands below all the hooks, since React needs them in the same order at each rendering, also
  // when the role changes in between.
  if (!mayChange)
    return (
      <p className="text-muted">
        {t("feishu.askAdmin", "此组织尚未连接飞书。请组织管理员在这里填写飞书应用的信息。")}
      </p>
    );

  const save = async (event: FormEvent) => {
    // Without this the browser would submit the form itself and load the page anew.
    event.preventDefault();
    setIsBusy(true);
    setError("");
    try {
      // Trimmed just as in the check on the save button, so blanks around a pasted value aren't
      // sent, and a field of blanks alone counts as empty.
      const body = { region, app_id: appId.trim(), app_secret: secret.trim() };
      await apiService.call(FEISHU.SET_APP(organizationId), { method: "PUT", body });
      onChanged();
    } catch (failure) {
      setError(failureText(failure, t("feishu.saveFailed", "保存失败，请稍后重试")));
    }
    // Reached after success and failure alike, as the catch above doesn't throw on.
    setIsBusy(false);
  };
  const remove = async () => {
    try {
      await apiService.call(FEISHU.REMOVE_APP(organizationId), { method: "DELETE" });
    } catch (failure) {
      toast.error(failureText(failure, t("feishu.removeFailed", "移除失败，请稍后重试")));
      // The toast tells the person; throwing on tells the caller of onConfirm, and also keeps
      // onChanged from running for an app that is still there.
      throw failure;
    }
    onChanged();
  };
  return (
    <form onSubmit={(event) => void save(event)} className="flex min-h-0 flex-col gap-4">
      <DialogScrollBody className="flex flex-col gap-4">
        <p className="text-muted">
          {t(
            "feishu.setUpHint",
            "在飞书开放平台创建一个企业自建应用，开通下列权限，并把重定向地址加入应用的安全设置。",
          )}
        </p>
        <CopiedValue label={t("feishu.returnAddress", "重定向地址")} value={state.return_address} />
        <CopiedValue label={t("feishu.scopes", "权限")} value={state.scopes.join(" ")} />
        <Field label={t("feishu.region", "服务")}>
          <RadioGroup
            value={region}
            onValueChange={setRegion}
            orientation="horizontal"
            aria-label={t("feishu.region", "服务")}
            options={[
              { value: "feishu", label: t("feishu.regionFeishu", "飞书（中国）") },
              { value: "lark", label: t("feishu.regionLark", "Lark（国际）") },
            ]}
          />
        </Field>
        <Field label="App ID" required>
          <Input value={appId} maxLength={200} onChange={({ target }) => setAppId(target.value)} />
        </Field>
        <Field label="App Secret" required error={error}>
          <Input
            type="password"
            autoComplete="off"
            value={secret}
            maxLength={500}
            onChange={({ target }) => setSecret(target.value)}
          />
        </Field>
      </DialogScrollBody>
      <DialogFooter>
        {state.app && (
          <Button variant="danger" className="mr-auto" disabled={isBusy} onClick={() => setRemoving(true)}>
            {t("feishu.remove", "移除应用")}
          </Button>
        )}
        <Button type="submit" variant="primary" loading={isBusy} disabled={!appId.trim() || !secret.trim()}>
          {t("feishu.save", "保存")}
        </Button>
      </DialogFooter>
      <ConfirmDialog
        open={isRemoving}
        onOpenChange={setRemoving}
        variant="destructive"
        title={t("feishu.removeTitle", "移除这个飞书应用？")}
        description={t("feishu.removeHint", "组织成员将无法再从飞书导入，已导入的内容会保留。")}
        confirmText={t("feishu.remove", "移除应用")}
        onConfirm={remove}
      />
    </form>
  );
}

/**
 * Shows and copies the same text. The scopes arrive joined by blanks, so the two scopes x and y
 * are copied as "x y".
 */
function CopiedValue({ label, value }: { label: string; value: string }) {
  return (
    <div className="flex flex-col gap-1">
      <span className="text-sm font-semibold">{label}</span>
      <div className="flex items-start gap-2 rounded-control border border-line bg-sunken px-2 py-1">
        <code className="min-w-0 flex-1 text-sm break-words">{value}</code>
        <CopyButton text={value} />
      </div>
    </div>
  );
}

/** Asks a person to sign in, as each lets Norvane read what they may read themselves. */
export function FeishuSignIn({ organizationId, onSetUp }: { organizationId: string; onSetUp: () => void }) {
  const { t } = useTranslation("context");
  const mayChange = useHasRole("admin");
  // Goes from "idle" over "asking" to "waiting", and back to "idle" when something fails. The
  // button is busy only while "asking", so from "waiting" the page can be opened again, with an
  // address newly asked for.
  const [step, setStep] = useState<"idle" | "asking" | "waiting">("idle");
  const [error, setError] = useState("");
  const signIn = async () => {
    setStep("asking");
    setError("");
    try {
      const { authorize_url } = await apiService.call(FEISHU.SIGN_IN(organizationId), { method: "POST" });
      // Awaited within the try, so a rejected opening is shown like a failed request, and
      // "waiting" isn't reached.
      await norvane()?.openExternal?.(authorize_url);
      setStep("waiting");
    } catch (failure) {
      setError(failureText(failure, t("feishu.signInFailed", "无法连接飞书，请稍后重试")));
      setStep("idle");
    }
  };
  return (
    <>
      <p className="text-muted">
        {step === "waiting"
          ? t("feishu.waiting", "请在浏览器中完成授权，完成后会自动继续。")
          : t("feishu.signInHint", "连接后，Norvane 只读取你在飞书中有权限查看的内容。")}
      </p>
      {error && (
        <p role="alert" className="text-danger">
          {error}
        </p>
      )}
      <DialogFooter>
        {mayChange && (
          <Button variant="ghost" onClick={onSetUp}>
            {t("feishu.changeApp", "更改应用")}
          </Button>
        )}
        <Button variant="primary" loading={step === "asking"} onClick={() => void signIn()}>
          {step === "waiting" ? t("feishu.openAgain", "重新打开授权页") : t("feishu.signIn", "连接飞书")}
        </Button>
      </DialogFooter>
    </>
  );
}
