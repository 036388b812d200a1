/** Tells texts apart without showing them; no secret is safe in it. Over the text's code units. */
export function fnv1aHex(text: string): string {
  let hash = 2_166_136_261;
  for (let at = 0; at < text.length; at++) hash = Math.imul(hash ^ text.charCodeAt(at), 16_777_619);
  return (hash >>> 0).toString(16).padStart(8, "0");
}
