/** Vectors for matching by meaning, from the backend's model. Whenever it has none, lessons are matched by words. */

import type { Answer } from "../../../common/contract/answers.ts";
import { fieldsOf, textOf } from "../../../common/rules/loose-json.ts";
import type { BackendRequester } from "../../backend/index.ts";

/** A vector of one model means nothing beside another's. */
export const EMBED_MODEL_ID = "bge-small-en-v1.5-q8@ea104dacec62";
export const DIMENSION = 384;
const TIMEOUT_MS = { query: 1500, passage: 8000 };

/** The error is a reason such as "no-answer". */
export async function embedTexts(
  request: BackendRequester,
  given: string[],
  kind: keyof typeof TIMEOUT_MS,
  timeoutMs = TIMEOUT_MS[kind],
): Promise<Answer<{ vectors: Float32Array[] }>> {
  const texts = given.map((text) => text.trim()).filter(Boolean);
  if (texts.length === 0) return { ok: false, error: "no-text" };
  const { data } = await request("POST", "/api/agent-memory/embed", { texts, kind }, timeoutMs);
  const { ok, vectors, reason, model = EMBED_MODEL_ID } = fieldsOf(data);
  if (ok !== true || !Array.isArray(vectors)) return { ok: false, error: textOf(reason) || "no-answer" };
  if (model !== EMBED_MODEL_ID) return { ok: false, error: "model-mismatch" };
  const decoded = vectors.map((vector) => new Uint8Array(Buffer.from(textOf(vector), "base64")));
  if (decoded.length !== texts.length || decoded.some(({ length }) => length !== DIMENSION * 4))
    return { ok: false, error: "bad-vectors" };
  return { ok: true, vectors: decoded.map(({ buffer }) => new Float32Array(buffer)) };
}
