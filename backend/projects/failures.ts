/*
 * Defines the failures that project code throws, each with a status and its text in Chinese and
 * English.
 */
import type { ProjectErrorCode } from "#protocol/api/project.ts";
import { failuresOf } from "../core/failure.ts";

/**
 * All are 409: the project's present state, not the form of the request, rules the change out.
 */
export const projectFailure = failuresOf<ProjectErrorCode>({
  LAST_OWNER: {
    status: 409,
    zh: "Project 至少需要一位所有者，请先将所有权交给其他成员",
    en: "A project needs an owner. Make another member its owner first.",
  },
  ALREADY_PROJECT_MEMBER: {
    status: 409,
    zh: "对方已经是该 Project 的成员",
    en: "This person is already a member of the project.",
  },
  PROJECT_ARCHIVED: {
    status: 409,
    zh: "Project 已归档，恢复后才能更改",
    en: "This project is archived. Restore it to change anything.",
  },
});
