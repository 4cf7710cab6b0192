/** Fields whose text is kept until it is sent or saved, also when the page or the app ends. */
import { listOf, textOf } from "../../common/rules/loose-json.ts";
import { readStoredJson, writeStored, writeStoredJson } from "./page-store.ts";

/** Fills the fields with what was typed last time. Returns the function that forgets it. */
export function keepTyped(key: string, ...fields: (HTMLInputElement | HTMLTextAreaElement)[]): () => void {
  const kept = listOf(readStoredJson(key));
  const keep = () =>
    writeStoredJson(
      key,
      fields.map(({ value }) => value),
    );
  for (const [at, field] of fields.entries()) {
    field.value = textOf(kept[at]);
    field.addEventListener("input", keep);
  }
  return () => void writeStored(key, null);
}
