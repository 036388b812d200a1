import type { Backend } from "../../core/backend.ts";
import type { ListedQuestion } from "./listed.ts";

/** The numbers of all records that a view shows, each once, in its order: also of boards and calendars. */
export async function listedNumbers(
  { reader }: Pick<Backend, "reader">,
  question: ListedQuestion,
): Promise<Int32Array> {
  const bytes = await reader("tables").ask("listed", question);
  return new Int32Array(bytes.buffer, bytes.byteOffset, bytes.byteLength / Int32Array.BYTES_PER_ELEMENT);
}
