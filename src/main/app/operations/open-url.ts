import type { Answer } from "../../../common/contract/answers.ts";
import { programLink } from "../../../common/rules/preview/program-links.ts";
import type { Shell } from "../../../platform/desktop.ts";
import { answerWith } from "../../base/page-registry.ts";

/** An agent may have written the address, and any other scheme could start a program. */
const SCHEMES = ["http:", "https:", "mailto:"];

/** Hands a link to the user's browser or mail program. */
export async function openUrl(shell: Pick<Shell, "openExternal">, url: unknown): Promise<Answer> {
  const text = typeof url === "string" ? url.trim() : "";
  if (!text) return { ok: false, error: "A link is required" };
  const address = URL.parse(text);
  if (!address) return { ok: false, error: "That link is not a valid address" };
  if (!SCHEMES.includes(address.protocol))
    return { ok: false, error: `Tamsel does not open ${address.protocol} links` };
  // Opens the address that was checked, and not the text that came.
  return answerWith(() => shell.openExternal(programLink(address.href)?.url ?? address.href));
}
