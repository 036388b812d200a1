import { errorCodeOf } from "#src/services/failureText.ts";

/** Whether an organisation of this name is there already. Servers say it in a code or in words. */
export function isNameTaken(error: unknown): boolean {
  const { message = "" } = error as { message?: string };
  return /ORGANIZATION_NAME_CONFLICT|已存在同名组织|organization with this name already exists/i.test(
    `${errorCodeOf(error)} ${message}`,
  );
}
