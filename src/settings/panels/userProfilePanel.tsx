/*
 * Lets the signed-in user change picture, nickname and user name, and shows the contact data and
 * id as plain text. The picture is saved as soon as it is uploaded or removed, while the names
 * wait for the form's button. Both go through updateProfile of the auth store. The form keeps only
 * what was typed and lays it over the stored user, so a change from elsewhere shows up without
 * wiping the input.
 */
import type { TFunction } from "i18next";
import { type FormEvent, useEffect, useState } from "react";
import { useTranslation } from "react-i18next";
import type { AccountUser } from "#protocol/api/auth.ts";
import { useAuthStore } from "#src/accounts/authStore.ts";
import { Button } from "#src/ui/button.tsx";
import { Field, Input } from "#src/ui/input.tsx";
import { StatusNotice } from "#src/ui/notices.tsx";
import { Card, Page } from "#src/ui/page.tsx";
import { toast } from "#src/ui/toast.tsx";
import { AvatarCropUploader } from "../avatarCropUploader.tsx";
import { UserIdEntry } from "./userIdEntry.tsx";

/** How others see the signed-in user. */
export default function UserProfilePanel() {
  const { t } = useTranslation("profile");
  const user = useAuthStore((state) => state.user);
  const updateProfile = useAuthStore((state) => state.updateProfile);
  // Stands after the hooks, which must run in the same order on each render. Below it the user is
  // certain to be there.
  if (!user) return null;
  // Also serves removal, which saves an empty string as the picture. A failure isn't caught here:
  // it goes back to the caller, and the success message doesn't appear.
  const saveAvatar = async (avatar: string) => {
    await updateProfile({ avatar });
    toast.success(t("avatar.saved", "头像已保存"));
  };
  return (
    <Page title={t("title", "个人资料")}>
      <Card className="flex flex-col gap-6 p-4">
        <AvatarCropUploader
          currentAvatar={user.avatar}
          label={user.nickname || user.username}
          seed={user.id}
          uploadOptions={{ module: "profile", folder: "avatars", isPublic: true }}
          onUploadComplete={saveAvatar}
          onRemove={() => saveAvatar("")}
        />
        <ProfileForm user={user} />
      </Card>
    </Page>
  );
}

function ProfileForm({ user }: { user: AccountUser }) {
  const { t } = useTranslation("profile");
  const { updateProfile, error, setError } = useAuthStore();
  // apart from the profile, which may change meanwhile: with a new picture, or in another window
  const [typed, setTyped] = useState<Partial<Record<"nickname" | "username", string>>>({});
  // Typed fields win and the others follow the store. With just a nickname typed, a user name
  // changed in another window still appears here.
  const { nickname, username } = { ...user, ...typed };
  const [isSaving, setIsSaving] = useState(false);
  const isChanged = nickname !== user.nickname || username !== user.username;
  // Worked out on each render, so the messages follow every keystroke and save can rely on the
  // same result.
  const problems = {
    nickname: checkNickname(nickname, t),
    username: checkUsername(username, user.username, t),
  };
  // a failure of some other form is not this one's
  useEffect(() => () => setError(null), [setError]);

  // Saves both names in one request. The form is noValidate, so the checks above decide and not
  // the browser's.
  const save = async (event: FormEvent) => {
    event.preventDefault();
    if (problems.nickname || problems.username) return;
    setIsSaving(true);
    try {
      // The user name is sent only if it differs, so one that breaks today's rules doesn't get in
      // the way of a new nickname. Spreading false adds no field.
      await updateProfile({ nickname: nickname.trim(), ...(username !== user.username && { username }) });
      // Forgets the input only after success, so the fields show the stored user again. After a
      // failure the typed text stays for another try.
      setTyped({});
      toast.success(t("saved", "个人资料已更新"));
    } catch {
      // the store holds the reason, which shows below
    }
    // Reached after success and failure alike, as the catch above swallows the error.
    setIsSaving(false);
  };
  return (
    <form noValidate onSubmit={(event) => void save(event)} className="flex flex-col gap-4 [&>div]:max-w-90">
      <Field label={t("labels.nickname", "昵称")} error={problems.nickname}>
        <Input
          value={nickname}
          autoComplete="nickname"
          placeholder={t("placeholders.nickname", "请输入昵称")}
          onChange={({ target }) => setTyped({ ...typed, nickname: target.value })}
        />
      </Field>
      <Field label={t("labels.username", "用户名")} error={problems.username}>
        <Input
          value={username}
          spellCheck={false}
          autoComplete="off"
          placeholder={t("placeholders.username", "请输入用户名")}
          onChange={({ target }) => setTyped({ ...typed, username: target.value })}
        />
      </Field>
      <dl className="grid grid-cols-[auto_1fr] gap-x-4 gap-y-1">
        <Contact label={t("labels.email", "邮箱")} value={user.email} />
        <Contact label={t("labels.phone", "手机号")} value={user.phone} />
        <UserIdEntry userId={user.id} />
      </dl>
      {error && <StatusNotice tone="danger" description={error} />}
      <Button type="submit" variant="primary" loading={isSaving} disabled={!isChanged} className="self-start">
        {t("actions.save", "保存")}
      </Button>
    </form>
  );
}

/**
 * Gives a term and its description for the surrounding list, or nothing at all when the account
 * lacks the value, so no label stands without one.
 */
function Contact({ label, value }: { label: string; value: string | undefined }) {
  if (!value) return null;
  return (
    <>
      <dt className="text-muted">{label}</dt>
      <dd className="truncate">{value}</dd>
    </>
  );
}

const MAX_NICKNAME = 50;

/**
 * Measures the trimmed text, just as save sends it: 50 letters with a space after them pass, 51
 * letters don't. Length counts UTF-16 units, so many emoji count as two.
 */
function checkNickname(nickname: string, t: TFunction<"profile">): string | undefined {
  if (!nickname.trim()) return t("placeholders.nickname");
  return nickname.trim().length > MAX_NICKNAME ? t("validation.nicknameLength") : undefined;
}

/** Checks a user name. One from before these rules stays as it is until somebody changes it. */
function checkUsername(username: string, current: string, t: TFunction<"profile">): string | undefined {
  // Comes first, so an old name such as "ab" raises no error until it is edited.
  if (username === current) return undefined;
  // Both ends are allowed: 3 and 20 characters pass, 2 and 21 don't. Length is checked before
  // form, so "1" gets the message about length.
  if (username.length < 3 || username.length > 20) return t("validation.usernameLength");
  // A letter first, then ASCII letters, digits or underscores: "a_1" passes, "1ab" and "a-b"
  // don't.
  return /^[A-Za-z]\w*$/.test(username) ? undefined : t("validation.usernameFormat");
}
