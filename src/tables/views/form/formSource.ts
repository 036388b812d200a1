import type { FormFileRecord, FormSubmitAnswer } from "#protocol/api/form.ts";
import i18n from "#src/services/i18n.ts";
import type { TablePerson } from "#src/tables/data/members.ts";
import type { LoadRecords } from "#src/ui/linkRecords.tsx";

/** Whom a form asks: the window's own requests, or those of any browser. Its fields know neither. */
export interface FormSource {
  /** Names what is half filled in, which a reload keeps. */
  draftKey: string;
  /** Sends the form. Fails with a `FormRefusal`, or with whatever has kept the answer away. */
  submit(fields: Readonly<Record<string, unknown>>): Promise<FormSubmitAnswer>;
  upload(file: File, options: UploadOptions): Promise<FormFileRecord>;
  /** The people whom a field of people can name. */
  people(): Promise<readonly TablePerson[]>;
  /** What a link field can lead to. */
  loadRecords(fieldId: string): LoadRecords;
}

interface UploadOptions {
  signal: AbortSignal;
  /** Told how much has arrived, from 0 to 1. */
  onProgress: (fraction: number) => void;
}

/** Thrown when the server has read a filled-in form and doesn't take it. */
export class FormRefusal extends Error {
  /** The one that is to blame. */
  readonly fieldId: string | undefined;
  /** Whether nobody can fill the form in any more. */
  readonly isGone: boolean;

  constructor(
    message: string,
    { fieldId, isGone = false }: { fieldId?: string | undefined; isGone?: boolean },
  ) {
    super(message);
    this.fieldId = fieldId;
    this.isGone = isGone;
  }
}

/** Why a form got no answer that helps; a browser says in English that it reached nobody. */
export const formFailureText = (error: unknown): string =>
  error instanceof FormRefusal ? error.message : i18n.t("view:form.networkError", "网络错误，请检查网络连接");
