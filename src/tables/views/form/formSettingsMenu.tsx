/*
 * Offers a form's settings in a popover and writes them through updateFormConfig, a single key at
 * a time. There is no save button: the switches save when they are flipped, and the two texts are
 * handed to KeptText with a function that saves them. What is shown comes from the form's config
 * and not from state held here, so a switch turns once the config has changed.
 */
import { SlidersHorizontal } from "lucide-react";
import { useTranslation } from "react-i18next";
import { normalizeOpenableUrl } from "#src/tables/data/openableUrl.ts";
import { Button } from "#src/ui/button.tsx";
import { Popover, PopoverContent, PopoverTrigger } from "#src/ui/popover.tsx";
import { Switch } from "#src/ui/switch.tsx";
import { KeptText } from "./keptText.tsx";
import type { FormViewController } from "./useFormView.ts";

/** Who may fill in the form, how often, and what comes afterwards. */
export function FormSettingsMenu({ form }: { form: FormViewController }) {
  const { t } = useTranslation("view");
  // Settings that were never made have a meaning too: a missing allow_multiple counts as on, a
  // missing login_required as off.
  const { formConfig: config, updateFormConfig } = form;
  // These two texts are used twice, as the visible heading and as the label of the input below it.
  const after = t("editor.form.successMessageLabel", "提交后显示的文字");
  const next = t("form.redirectLabel", "提交后可以前往的网址");
  // Looks at the stored address and not at what is being typed. An empty one is fine, as the
  // redirect is optional. Text that can't be normalized is passed on trimmed by finish and not
  // dropped, so it can end up in the config, and this is what then brings up the warning.
  const isNoAddress = Boolean(config.redirect_url) && !normalizeOpenableUrl(config.redirect_url!);
  return (
    <Popover>
      <PopoverTrigger>
        <Button
          variant="ghost"
          aria-label={t("form.settings", "表单设置")}
          icon={<SlidersHorizontal size={16} />}
        >
          <span className="@max-[520px]/form:hidden">{t("form.settings", "表单设置")}</span>
        </Button>
      </PopoverTrigger>
      <PopoverContent align="end" className="flex w-80 flex-col gap-3">
        <label className="flex items-center justify-between gap-2">
          {t("editor.form.allowMultipleSubmit", "允许多次提交")}
          <Switch
            size="sm"
            checked={config.allow_multiple !== false}
            onCheckedChange={(allow_multiple) => void updateFormConfig({ allow_multiple })}
          />
        </label>
        <label className="flex items-center justify-between gap-2">
          {t("editor.form.loginRequired", "登录后才能填写")}
          <Switch
            size="sm"
            checked={config.login_required === true}
            onCheckedChange={(login_required) => void updateFormConfig({ login_required })}
          />
        </label>
        <div>
          <p className="text-sm font-semibold">{after}</p>
          <KeptText
            label={after}
            placeholder={t("form.defaultSuccessMessage", "提交成功！感谢您的填写。")}
            value={config.success_message ?? ""}
            onSave={(success_message) => updateFormConfig({ success_message })}
            className="mx-0 mt-1 w-full border-line-strong"
          />
        </div>
        <div>
          <p className="text-sm font-semibold">{next}</p>
          <KeptText
            isLine
            label={next}
            placeholder="https://"
            value={config.redirect_url ?? ""}
            onSave={(redirect_url) => updateFormConfig({ redirect_url })}
            finish={(text) => normalizeOpenableUrl(text) ?? text.trim()}
            className="mx-0 mt-1 w-full border-line-strong"
          />
          {isNoAddress && (
            <p role="alert" className="text-sm text-danger">
              {t("form.invalidUrl", "请输入有效的网址")}
            </p>
          )}
        </div>
      </PopoverContent>
    </Popover>
  );
}
