/** What a server says when it doesn't know better than the form itself. */
const GENERIC_FAILURES = ["请求失败", "操作失败", "Request failed", "Action failed", "Internal Server Error"];

export function isGenericFailure(text: string): boolean {
  return GENERIC_FAILURES.includes(text.trim());
}
