/*
 * Collects the name, rights, place and lifetime of a new API token and sends them in one request.
 * The rights come either from a preset or from a list ticked by hand, and `scopes` is the one
 * value that both the check and the request use. On success the dialog closes itself and hands the
 * issued token to its parent; on failure it stays open with what was typed.
 */
import { useState } from "react";
import { useTranslation } from "react-i18next";
import {
  API_TOKEN,
  type IssuedTokenRecord,
  SCOPE_PRESETS,
  TOKEN_SCOPES,
  type TokenScope,
} from "#protocol/api/openApi.ts";
import { useSelectedOrganizationId } from "#src/accounts/organizationStore.ts";
import { apiService } from "#src/services/api.ts";
import { failureText } from "#src/services/failureText.ts";
import { WritingDialog } from "#src/shell/writingDialog.tsx";
import { useSpaceStore, workspacesOf } from "#src/spaces/useSpaceStore.ts";
import { Button } from "#src/ui/button.tsx";
import { Checkbox, RadioGroup } from "#src/ui/choice.tsx";
import {
  DialogDescription,
  DialogFooter,
  DialogHeader,
  DialogScrollBody,
  DialogTitle,
} from "#src/ui/dialog.tsx";
import { Field, Input } from "#src/ui/input.tsx";
import { Select } from "#src/ui/select.tsx";
import { toast } from "#src/ui/toast.tsx";

/**
 * "custom" isn't a key of the presets, so it has to be told apart before `SCOPE_PRESETS` is looked
 * up.
 */
type Preset = keyof typeof SCOPE_PRESETS | "custom";

/**
 * 86,400,000 milliseconds.
 */
const DAY_MS = 24 * 60 * 60 * 1000;
/**
 * Stands among the day counts as an option of the same select; `create` turns it into a null end
 * date instead of a number.
 */
const NEVER = "never";
/**
 * Strings, because the select works with string values; `create` converts them.
 */
const DAYS = ["30", "90", "365"];
/**
 * The option for no particular space, sent as a null `space_id`.
 */
const EVERYWHERE = "";

interface CreateTokenDialogProps {
  onClose: () => void;
  /**
   * Called after `onClose`, with the answer that carries the secret.
   */
  onCreated: (issued: IssuedTokenRecord) => void;
}

/** Says what another program may do, where, and for how long. It never may more than the person. */
export function CreateTokenDialog({ onClose, onCreated }: CreateTokenDialogProps) {
  const { t } = useTranslation("settings");
  const organizationId = useSelectedOrganizationId();
  const spaces = useSpaceStore((state) => state.spaces);
  const current = useSpaceStore((state) => state.selectedSpace);
  const workspaces = organizationId ? workspacesOf(spaces, organizationId) : [];
  const [name, setName] = useState("");
  const [description, setDescription] = useState("");
  const [preset, setPreset] = useState<Preset>("readonly");
  // Starts as the very array of the read-only preset. `isWritten` below compares by identity, so
  // this must not become a copy.
  const [chosen, setChosen] = useState<readonly TokenScope[]>(SCOPE_PRESETS.readonly);
  const [days, setDays] = useState("90");
  // Preselects the current space only if it is among the selected organization's workspaces,
  // otherwise no particular one. The value is taken at the first render and doesn't follow a later
  // change of space.
  const [spaceId, setSpaceId] = useState(
    workspaces.some(({ id }) => id === current?.id) ? current!.id : EVERYWHERE,
  );
  const [error, setError] = useState<"name" | "scopes" | null>(null);
  const [isCreating, setIsCreating] = useState(false);
  // `chosen` counts only under "custom"; a preset leaves it untouched in the background.
  const scopes = preset === "custom" ? chosen : SCOPE_PRESETS[preset];

  const create = async () => {
    // The name is checked first, so if both are missing, only the name is reported. A null result
    // also clears the error of an earlier try.
    const missing = !name.trim() ? "name" : scopes.length === 0 ? "scopes" : null;
    setError(missing);
    if (missing) return;
    setIsCreating(true);
    try {
      // The end is counted from the moment of sending: "90" gives 90 × 86,400,000 = 7,776,000,000
      // ms from now, written as an ISO time in UTC.
      const issued = await apiService.call(API_TOKEN.CREATE, {
        body: {
          name: name.trim(),
          description: description.trim(),
          scopes,
          space_id: spaceId || null,
          expired_at: days === NEVER ? null : new Date(Date.now() + Number(days) * DAY_MS).toISOString(),
        },
      });
      // The form goes before the parent shows the secret, so the two dialogs don't stand over each
      // other. The busy state isn't reset here because the dialog is done; only a failure needs
      // the form usable again.
      onClose();
      onCreated(issued);
    } catch (failure) {
      toast.error(failureText(failure, t("apiToken.toast.createFailed", "创建 Token 失败")));
      setIsCreating(false);
    }
  };

  // without what this backend doesn't have
  const descriptions = {
    readonly: t(
      "apiToken.scopePresets.readonly.description",
      "仅读取表格、字段、记录、视图与文件，支持 SQL 只读查询",
    ),
    readwrite: t("apiToken.scopePresets.readwrite.description", "读写表格、记录与文件，支持导入导出和 SQL"),
    full: t("apiToken.create.fullDescription", "还可以删除表格，更改字段和视图"),
  };
  // The label's key is built from the preset's name and has no fallback text, so a preset added
  // here needs its translation as well as an entry in `descriptions`.
  const presets = (["readonly", "readwrite", "full"] as const).map((value) => ({
    value,
    label: t(`apiToken.scopePresets.${value}.label`),
    description: descriptions[value],
  }));
  // Ticking or unticking a scope makes a new array, so the form counts as written from then on,
  // even if the same scopes are ticked again in the end. Going from read-only to "custom" passes
  // the same array on and doesn't count yet.
  return (
    <WritingDialog
      onClose={onClose}
      isWritten={description.trim() !== "" || chosen !== SCOPE_PRESETS.readonly}
      isBusy={isCreating}
      className="flex flex-col overflow-hidden"
    >
      <DialogHeader>
        <DialogTitle>{t("apiToken.create.title", "创建 API Token")}</DialogTitle>
        <DialogDescription>
          {t(
            "apiToken.create.description",
            "Token 用于通过 Open API 访问你被授权的工作空间数据入口。创建后请妥善保管密钥。",
          )}
        </DialogDescription>
      </DialogHeader>
      <DialogScrollBody className="flex flex-col gap-4">
        <Field
          label={t("apiToken.create.name", "名称")}
          error={error === "name" && t("apiToken.toast.nameRequired", "请输入 Token 名称")}
        >
          <Input
            value={name}
            maxLength={100}
            placeholder={t("apiToken.create.namePlaceholder", "例如：报表同步")}
            onChange={(event) => setName(event.target.value)}
          />
        </Field>
        <Field label={t("apiToken.create.descriptionLabel", "说明")}>
          <Input
            value={description}
            maxLength={500}
            placeholder={t("apiToken.create.descriptionPlaceholder", "这个 Token 用来做什么？（可选）")}
            onChange={(event) => setDescription(event.target.value)}
          />
        </Field>
        <Field
          label={t("apiToken.create.permissions", "权限")}
          error={error === "scopes" && t("apiToken.toast.scopeRequired", "至少选择一个权限")}
        >
          <RadioGroup<Preset>
            look="rows"
            value={preset}
            onValueChange={(next) => {
              // one's own choice begins with what was there
              if (next === "custom") setChosen(scopes);
              // `scopes` above still belongs to the render before this change. Going from
              // "readwrite" to "custom" thus begins with the readwrite scopes, and an earlier
              // choice of one's own is replaced by them.
              setPreset(next);
            }}
            options={[...presets, { value: "custom", label: t("apiToken.create.custom", "自定义") }]}
          />
        </Field>
        {preset === "custom" && <ScopeChoice chosen={chosen} onChange={setChosen} />}
        <div className="grid grid-cols-2 gap-4">
          <Field label={t("apiToken.create.scopeTargetTitle", "默认授权范围")}>
            <Select
              value={spaceId}
              onValueChange={setSpaceId}
              options={[
                { value: EVERYWHERE, label: t("apiToken.row.globalScoped", "全局") },
                ...workspaces.map((space) => ({ value: space.id, label: space.name })),
              ]}
            />
          </Field>
          <Field label={t("apiToken.create.expiryLabel", "有效期")}>
            <Select
              value={days}
              onValueChange={setDays}
              options={[
                ...DAYS.map((value) => ({
                  value,
                  label: t("apiToken.create.expiryDays", "{{days}} 天", { days: value }),
                })),
                { value: NEVER, label: t("apiToken.create.expiryNever", "永不过期") },
              ]}
            />
          </Field>
        </div>
      </DialogScrollBody>
      <DialogFooter>
        <Button onClick={onClose}>{t("apiToken.create.cancel", "取消")}</Button>
        <Button variant="primary" loading={isCreating} onClick={() => void create()}>
          {t("apiToken.create.submit", "创建")}
        </Button>
      </DialogFooter>
    </WritingDialog>
  );
}

interface ScopeChoiceProps {
  chosen: readonly TokenScope[];
  /**
   * Gets the whole new list, not the single change.
   */
  onChange: (scopes: readonly TokenScope[]) => void;
}

/**
 * Checkboxes for the scopes, grouped as the protocol groups them. The parent owns the list:
 * ticking c in [a, b] reports [a, b, c], and unticking a reports [b]. An empty list is allowed
 * here; `create` refuses it.
 */
function ScopeChoice({ chosen, onChange }: ScopeChoiceProps) {
  const { t } = useTranslation("settings");
  // `Object.keys` is typed as plain strings, so the cast restores the group names that the lookup
  // and the translation keys need.
  const groups = Object.keys(TOKEN_SCOPES) as (keyof typeof TOKEN_SCOPES)[];
  return (
    <div className="grid grid-cols-2 gap-x-4 gap-y-3">
      {groups.map((group) => (
        <fieldset key={group} className="flex flex-col gap-1.5">
          <legend className="mb-1.5 text-sm text-muted">{t(`apiToken.scopeGroups.${group}`)}</legend>
          {TOKEN_SCOPES[group].map((scope: TokenScope) => (
            <Checkbox
              key={scope}
              checked={chosen.includes(scope)}
              onCheckedChange={(isOn) =>
                onChange(isOn ? [...chosen, scope] : chosen.filter((one) => one !== scope))
              }
            >
              {t(`apiToken.scopeLabels.${scope}`)}
            </Checkbox>
          ))}
        </fieldset>
      ))}
    </div>
  );
}
