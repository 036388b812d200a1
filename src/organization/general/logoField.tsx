import { useTranslation } from "react-i18next";
import { AvatarCropUploader, type AvatarCropUploaderProps } from "#src/settings/avatarCropUploader.tsx";

export interface OrganizationLogoFieldProps extends Pick<AvatarCropUploaderProps, "emptyPreview"> {
  /** The organisation's id; for one that doesn't exist yet, an id that nothing else has. */
  organizationId: string;
  /** The organisation whose initials stand in until there is a logo. */
  organizationName: string;
  currentLogo: string | null;
  disabled?: boolean;
  onLogoUploaded: (url: string) => void;
  onLogoRemoved: () => void;
}

/** Chooses an organisation's logo. It holds once the form around it is saved. */
export function OrganizationLogoField({
  organizationId,
  organizationName,
  currentLogo,
  disabled = false,
  onLogoUploaded,
  onLogoRemoved,
  emptyPreview,
}: OrganizationLogoFieldProps) {
  const { t } = useTranslation("settings");
  return (
    <AvatarCropUploader
      currentAvatar={currentLogo}
      disabled={disabled}
      label={organizationName}
      seed={organizationId}
      hint={t("settings.avatar.hint")}
      cropTitle={t("settings.avatar.cropTitle")}
      previewSize={48}
      previewRounded={false}
      emptyPreview={emptyPreview}
      uploadOptions={{
        module: "norvanespace",
        folder: "org-logos",
        contextType: "organization",
        contextId: organizationId,
        fileNamePrefix: `org-${organizationId}`,
        isPublic: true,
      }}
      onUploadComplete={onLogoUploaded}
      onRemove={onLogoRemoved}
    />
  );
}
