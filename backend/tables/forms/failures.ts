/*
 * Defines the refusals that concern forms, with status and text in two languages, keyed by the
 * codes of the protocol's FormErrorCode.
 */
import type { FormErrorCode } from "#protocol/api/form.ts";
import { failuresOf } from "../../core/failure.ts";

/**
 * FORM_CELL_REFUSED has no words of its own: the caller's reason is the whole message in either
 * language.
 */
export const formFailure = failuresOf<FormErrorCode>({
  FORM_PASSWORD_REQUIRED: {
    status: 403,
    zh: "此表单需要密码才能访问",
    en: "This form is protected by a password.",
  },
  FORM_FIELD_REQUIRED: { status: 400, zh: "请填写“{name}”", en: "Fill in “{name}”." },
  FORM_CHANGED: {
    status: 409,
    zh: "表单刚刚有改动。请检查你填写的内容，然后再次提交。",
    en: "This form has just been changed. Check your answers, then submit it again.",
  },
  FORM_CELL_REFUSED: { status: 400, zh: "{reason}", en: "{reason}" },
  FORM_SUBMITTED_ALREADY: {
    status: 409,
    zh: "你已经提交过此表单",
    en: "You’ve already submitted this form.",
  },
});
