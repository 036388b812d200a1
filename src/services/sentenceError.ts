/** An error whose message is a sentence for people, which `failureText` passes on. */
export class SentenceError extends Error {
  override name = "SentenceError";
}
