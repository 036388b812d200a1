import { Building2 } from "lucide-react";
import { type FormEvent, type ReactNode, type RefObject, useEffect, useId, useRef, useState } from "react";
import { WritingDialog } from "#src/shell/writingDialog.tsx";
import { Button } from "#src/ui/button.tsx";
import { DialogDescription, DialogFooter, DialogHeader, DialogTitle } from "#src/ui/dialog.tsx";
import { Field, Input, Textarea } from "#src/ui/input.tsx";
import { useKitTexts } from "#src/ui/kitTexts.ts";
import { StatusNotice } from "#src/ui/notices.tsx";

export interface OrganizationFormValues {
  name: string;
  description?: string;
}

export interface CreateOrganizationDialogProps {
  isOpen: boolean;
  /** Whether the caller's request is running. */
  isLoading?: boolean;
  /** The caller's message, shown in place of the dialog's own. */
  error?: string | null;
  onClose: () => void;
  /** Creates the organization; the caller closes the dialog and tells of failures through `error`. */
  onSubmit: (values: OrganizationFormValues) => unknown;
  /** What stands above the name: a logo picker. */
  avatarSlot?: ReactNode;
}

const NAME_LENGTH = 100;
const DESCRIPTION_LENGTH = 500;

/** The form for a new organisation. `CreateOrganizationDialogHost` creates it. */
export function CreateOrganizationDialog({
  isOpen,
  isLoading = false,
  onClose,
  onSubmit,
  ...rest
}: CreateOrganizationDialogProps) {
  const t = useKitTexts();
  const nameInput = useRef<HTMLInputElement>(null);
  const [isSubmitting, setIsSubmitting] = useState(false);
  const [isDescribed, setDescribed] = useState(false);
  // from the first press on, also while the caller is still checking: a second one would create a second organisation
  const isBusy = isLoading || isSubmitting;
  const close = () => {
    if (!isBusy) onClose();
  };
  const submit = async (values: OrganizationFormValues) => {
    if (isBusy) return;
    setIsSubmitting(true);
    try {
      await onSubmit(values);
    } finally {
      setIsSubmitting(false);
    }
  };
  return (
    <WritingDialog
      open={isOpen}
      onClose={close}
      isWritten={isDescribed}
      isBusy={isBusy}
      closeClassName={isBusy ? "pointer-events-none opacity-50" : undefined}
      className="max-w-[440px]"
      onOpenAutoFocus={(event) => {
        // what has to be filled in comes before the logo
        event.preventDefault();
        nameInput.current?.focus();
      }}
    >
      <DialogHeader icon={<Building2 />}>
        <DialogTitle>{t("organizationDialog.title")}</DialogTitle>
        <DialogDescription>{t("organizationDialog.subtitle")}</DialogDescription>
      </DialogHeader>
      <OrganizationForm
        {...rest}
        nameInput={nameInput}
        isBusy={isBusy}
        onDescribed={setDescribed}
        onCancel={close}
        onSubmit={submit}
      />
    </WritingDialog>
  );
}

interface OrganizationFormProps extends Pick<CreateOrganizationDialogProps, "error" | "avatarSlot"> {
  nameInput: RefObject<HTMLInputElement | null>;
  isBusy: boolean;
  /** Whether there are words that closing would cost. */
  onDescribed: (isDescribed: boolean) => void;
  onCancel: () => void;
  onSubmit: (values: OrganizationFormValues) => Promise<void>;
}

/** Lives as long as the dialog is open, so that each opening starts empty. */
function OrganizationForm({
  error,
  avatarSlot,
  nameInput,
  isBusy,
  onDescribed,
  onCancel,
  onSubmit,
}: OrganizationFormProps) {
  const t = useKitTexts();
  const formId = useId();
  const [name, setName] = useState("");
  const [description, setDescription] = useState("");
  const [ownError, setOwnError] = useState("");
  const message = error || ownError;
  const isDescribed = description.trim() !== "";
  useEffect(() => {
    onDescribed(isDescribed);
    return () => onDescribed(false);
  }, [isDescribed, onDescribed]);

  const submit = (event?: FormEvent) => {
    event?.preventDefault();
    setOwnError("");
    if (!name.trim()) return setOwnError(t("organizationDialog.errors.nameRequired"));
    void onSubmit({ name: name.trim(), description: description.trim() || undefined });
  };
  return (
    <>
      <form
        id={formId}
        onSubmit={submit}
        className="-m-0.5 flex min-h-0 flex-col gap-3 overflow-y-auto p-0.5"
      >
        {avatarSlot}
        <Field
          required
          label={t("organizationDialog.nameLabel")}
          aside={t("organizationDialog.charCount", { count: name.length, max: NAME_LENGTH })}
        >
          <Input
            ref={nameInput}
            value={name}
            maxLength={NAME_LENGTH}
            // disabled it would lose the focus, and whoever has to choose another name their place
            readOnly={isBusy}
            // our own message asks for it, in the kit's language
            required={false}
            aria-required
            placeholder={t("organizationDialog.namePlaceholder")}
            onChange={(event) => setName(event.target.value)}
            onEnter={() => {
              // the browser itself sends nothing while the button is disabled
              if (!name.trim()) submit();
            }}
          />
        </Field>
        <Field
          label={t("organizationDialog.descriptionLabel")}
          aside={t("organizationDialog.charCount", { count: description.length, max: DESCRIPTION_LENGTH })}
        >
          <Textarea
            rows={3}
            value={description}
            maxLength={DESCRIPTION_LENGTH}
            readOnly={isBusy}
            placeholder={t("organizationDialog.descriptionPlaceholder")}
            onChange={(event) => setDescription(event.target.value)}
          />
        </Field>
        {message && <StatusNotice tone="danger" description={message} />}
      </form>
      <DialogFooter>
        <Button disabled={isBusy} onClick={onCancel}>
          {t("common.cancel")}
        </Button>
        <Button type="submit" form={formId} variant="primary" loading={isBusy} disabled={!name.trim()}>
          {t(isBusy ? "organizationDialog.creating" : "organizationDialog.create")}
        </Button>
      </DialogFooter>
    </>
  );
}
