import type { FormConfig } from "../tables/form.ts";
import type { TableField } from "../tables/model.ts";
import { get, post, remove } from "./path.ts";
import type { LinkableRecords } from "./table.ts";

/**
 * Forms that people fill in who have their address, signed in or not. A password travels with each request, as
 * `encodeURIComponent` writes it: headers take no Chinese.
 */
export const FORM = {
  DETAIL: (shareId: string) => get<SharedForm>`/kivdata/forms/${shareId}`,
  VERIFY: (shareId: string) => post<PasswordCheck, { password: string }>`/kivdata/forms/${shareId}/verify`,
  SUBMIT: (shareId: string) => post<FormSubmitAnswer, FormSubmission>`/kivdata/forms/${shareId}/submit`,
  /** The people to choose from; none unless the form asks for people. */
  COLLABORATORS: (shareId: string) =>
    get<
      { collaborators: FormCollaborator[] },
      { page_size?: number }
    >`/kivdata/forms/${shareId}/collaborators`,
  /** The records that a link field offers, by their titles alone. */
  LINK_RECORDS: (shareId: string, fieldId: string) =>
    get<
      LinkableRecords,
      { search?: string; page?: number; page_size?: number }
    >`/kivdata/forms/${shareId}/link-records/${fieldId}`,
  /** Takes one file for an attachment field, as the field "file" of a form. It goes after a day without a submission. */
  FILES: (shareId: string) => post<FormFileRecord>`/kivdata/forms/${shareId}/files`,
  /** Fills in a view's form, for those who may change the table's records. */
  SUBMIT_VIEW: (tableId: string, viewId: string) =>
    post<FormSubmitAnswer, FormSubmission>`/kivdata/tables/${tableId}/views/${viewId}/form-submit`,
} as const;

export const FORM_PASSWORD_HEADER = "X-Form-Password";

/** How large each file may be that a stranger adds. */
export const FORM_FILE_BYTES = 25 * 1024 * 1024;

/** The address of a form, which those give who may share the table. */
export const FORM_SHARE = {
  DETAIL: (viewId: string) => get<{ share: FormShareRecord | null }>`/kivdata/views/${viewId}/form-share`,
  /** Keeps the address that is there. */
  CREATE: (viewId: string) =>
    post<{ share: FormShareRecord }, FormShareRequest>`/kivdata/views/${viewId}/form-share`,
  /** Ends the public address of a form. */
  DELETE: (viewId: string) => remove`/kivdata/views/${viewId}/form-share`,
  /** Gives a form another address; the old one ends at once. */
  REFRESH: (viewId: string) => post<{ share: FormShareRecord }>`/kivdata/views/${viewId}/form-share/refresh`,
} as const;

/** The page on which a browser shows a form, at the backend's own address. */
export const FORM_PAGE = (shareId: string) => `/shared/forms/${encodeURIComponent(shareId)}`;

export interface FormShareRequest {
  /** The form's password, empty for none; missing, the one that is there stays. */
  password?: string;
}

export interface FormShareRecord {
  share_id: string;
  /** The address where any browser opens the form that reaches this backend. */
  url: string;
  has_password: boolean;
  created_at: string;
}

export interface SharedForm {
  title: string;
  needs_password: boolean;
  needs_login: boolean;
  /** The form itself; missing until the password is there, and where somebody has to sign in first. */
  form_meta?: FormMeta;
}

/** All that those who fill in a form learn about it. */
export interface FormMeta {
  title: string;
  config: FormConfig;
  /** The fields on the form, in its order. */
  fields: FormTableField[];
  cover_url: string | null;
  logo_url: string | null;
}

export type FormTableField = Omit<TableField, "table_id" | "visibility_roles" | "width">;

export interface PasswordCheck {
  ok: boolean;
  form_meta?: FormMeta;
  error?: string;
}

export interface FormSubmission {
  /** The answers by field id. */
  fields: Record<string, unknown>;
}

export interface FormSubmitAnswer {
  message: string;
  redirect_url: string;
}

export interface FormCollaborator {
  id: string;
  name: string;
  avatar_url: string;
}

export interface FormFileRecord {
  file_id: string;
  name: string;
  size: number;
  mime_type: string;
}

/** Why a form is refused, beside what all requests may be refused with. */
export type FormErrorCode =
  | "FORM_PASSWORD_REQUIRED"
  | "FORM_FIELD_REQUIRED"
  | "FORM_CHANGED"
  | "FORM_CELL_REFUSED"
  | "FORM_SUBMITTED_ALREADY";
