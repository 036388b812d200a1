/*
 * Edits an organization's profile as a draft over its saved values. Typing and choosing a logo
 * change the draft held by useTyped; nothing reaches the store until the form is submitted. Saving
 * sends the parts that apply, then drops the draft, while a failure keeps it for another try. The
 * saved values are derived anew in each render and decide whether there is anything to save.
 */
import { UserRound } from "lucide-react";
import { type FormEvent, useState } from "react";
import { useTranslation } from "react-i18next";
import { type Organization, useOrganizationStore } from "#src/accounts/organizationStore.ts";
import { failureText } from "#src/services/failureText.ts";
import { useTyped } from "#src/shell/useTyped.ts";
import { NewerText } from "#src/spaces/newerText.tsx";
import { Button } from "#src/ui/button.tsx";
import { Field, Input, Textarea } from "#src/ui/input.tsx";
import { StatusNotice } from "#src/ui/notices.tsx";
import { toast } from "#src/ui/toast.tsx";
import { OrganizationLogoField } from "./logoField.tsx";
import { isNameTaken } from "./nameTaken.ts";

/**
 * Limits what can be typed into the field; save itself doesn't check the length again.
 */
const NAME_LENGTH = 100;
const DESCRIPTION_LENGTH = 500;
/** The notice that a new logo still has to be saved, which is no longer true once it is. */
const NOTICE = "organization-profile";

interface Profile {
  name: string;
  description: string;
  /** The logo's address; empty: none any more. */
  logoUrl: string;
}

/** Name, description and logo. A personal account has no name of its own, only the logo in the rail. */
export function ProfileForm({ organization }: { organization: Organization }) {
  const { t } = useTranslation(["organization", "settings"]);
  const [isSaving, setIsSaving] = useState(false);
  const [failure, setFailure] = useState("");
  // Both the base of the draft and the measure for isChanged, so it has to have the same shape as
  // the draft.
  const saved = profileOf(organization);
  // The id in the key keeps drafts of different organizations apart.
  const { values, change, forget, newer } = useTyped(`organization-profile:${organization.id}`, saved);
  const { name, description, logoUrl } = values;
  const isTeam = organization.type === "team";
  // Compared as typed, before trimming: "Acme " instead of "Acme" enables the button, though save
  // then sends "Acme".
  const isChanged = name !== saved.name || description !== saved.description || logoUrl !== saved.logoUrl;

  const save = async (event: FormEvent) => {
    event.preventDefault();
    setFailure("");
    // Returns before isSaving is set; after it, the fields would stay locked, since nothing on
    // this path resets it.
    if (!name.trim()) return setFailure(t("settings.validation.nameRequired"));
    setIsSaving(true);
    try {
      // A personal account sends no name or description. The logo is compared rather than tested
      // for being there, so a removal goes out as well: from "a.png" to "" sends logo_url as an
      // empty string.
      await useOrganizationStore.getState().updateOrganization(organization.id, {
        ...(isTeam && { name: name.trim(), description: description.trim() }),
        ...(logoUrl !== saved.logoUrl && { settings: { logo_url: logoUrl } }),
      });
      // Comes after the awaited request, so a failed save leaves the typed texts in place.
      forget();
      toast.success(t("settings.actions.saved"), { id: NOTICE });
    } catch (error) {
      setFailure(
        isNameTaken(error)
          ? t("settings.errors.nameConflict")
          : failureText(error, t("settings.errors.updateFailed")),
      );
    }
    // Reached after a failure too, as the catch above doesn't throw again.
    setIsSaving(false);
  };
  // An empty next stands for removal. The message has to say that the change waits for saving,
  // because the preview already shows it.
  const changeLogo = (next: string, whatFollows: string) => {
    change({ logoUrl: next });
    toast.info(whatFollows, { id: NOTICE });
  };
  return (
    <form noValidate onSubmit={(event) => void save(event)} className="flex flex-col gap-4">
      <OrganizationLogoField
        organizationId={organization.id}
        organizationName={name}
        currentLogo={logoUrl || null}
        disabled={isSaving}
        // as the rail shows it
        emptyPreview={
          isTeam ? undefined : (
            <span className="flex size-12 shrink-0 items-center justify-center rounded-card bg-hover">
              <UserRound size={24} strokeWidth={1.6} aria-hidden />
            </span>
          )
        }
        onLogoUploaded={(url) =>
          changeLogo(url, t("settings:settings.avatar.pendingSave", "头像已裁剪，保存组织资料后生效"))
        }
        onLogoRemoved={() =>
          changeLogo("", t("settings:settings.avatar.pendingRemove", "头像将在保存后移除"))
        }
      />
      {isTeam && (
        <>
          <Field
            label={t("settings.fields.name")}
            aside={t("settings.fields.nameHint", { count: name.length })}
          >
            <Input
              value={name}
              maxLength={NAME_LENGTH}
              readOnly={isSaving}
              placeholder={t("settings.fields.namePlaceholder")}
              onChange={({ target }) => change({ name: target.value })}
            />
          </Field>
          <NewerText text={newer.name} />
          <Field
            label={t("settings.fields.description")}
            aside={t("settings.fields.descriptionHint", { count: description.length })}
          >
            <Textarea
              value={description}
              maxLength={DESCRIPTION_LENGTH}
              readOnly={isSaving}
              placeholder={t("settings.fields.descriptionPlaceholder")}
              onChange={({ target }) => change({ description: target.value })}
            />
          </Field>
          <NewerText text={newer.description} />
        </>
      )}
      {failure && <StatusNotice tone="danger" description={failure} />}
      <Button type="submit" variant="primary" loading={isSaving} disabled={!isChanged} className="self-start">
        {t("settings.actions.save")}
      </Button>
    </form>
  );
}

/**
 * Fills each gap with an empty string. A description that is undefined in the store would
 * otherwise differ from an untouched empty field and count as a change.
 */
function profileOf({ name, description = "", settings }: Organization): Profile {
  // The setting may be absent or of another type; anything but a string is treated as no logo.
  const logo = settings?.["logo_url"];
  return { name, description, logoUrl: typeof logo === "string" ? logo : "" };
}
