/** Jobs in the user's connected apps, done by Wren's own chat, which may use every account. */
import type { Refusal } from "../../../../common/contract/answers.ts";
import { fieldsOf } from "../../../../common/rules/loose-json.ts";
import { changeStoredFields, readStoredJson } from "../../../shared/page-store.ts";
import { chooseAccounts, texts } from "../../agents/index.ts";
import type { VoiceHost } from "../../agents/voice/index.ts";
import { accountsOf, readAccounts } from "./connectors.ts";
import { type HandOffs, NOTE_FROM, SAY_ON_IT, SAY_ON_IT_LATER } from "./hand-offs.ts";
import { errorOf, refuse } from "./tool-call.ts";

/**
 * The key for the accounts that were once turned on for each chat. One of them that the user has turned off
 * since stays off.
 */
const OFFERED_KEY = "tamsel_wren_apps";

const APPS_NOTE = `${NOTE_FROM} Do this in the user's connected apps with tamsel-connectors. Only do what was asked. End with a short answer in plain words that Wren says aloud: the result, counts first, or what stopped you.`;

const NO_ACCOUNTS = {
  ok: false,
  noAccounts: true,
  say: "No apps are connected yet. Connect them on the Connectors page.",
  note: "Say only the say field. If the user wants to, open the page with connectors and connect_new.",
};

const ALL_OFF =
  "Every connected app is turned off for the chat Wren. The user can turn them on there, with the plug under the message box.";

export function createWrenApps(host: () => VoiceHost | null, { pickChat, handOver }: HandOffs) {
  return {
    async useApps(job: string): Promise<object> {
      if (!job) return refuse("What should I do in your apps?");
      const view = host();
      if (!view) return refuse("The Agents view is not ready.");
      const known = await readAccounts();
      if (!known.ok) return known;
      // Checked first, since without a connected account the chat would be made for nothing.
      if (!known.accounts.some(({ status }) => status === "connected")) return NO_ACCOUNTS;

      const picked = await pickChat(view, "wren_chat");
      if (!picked.ok) return picked;
      const turnedOn = await turnOnNew(view, picked.chatId);
      if (!turnedOn.ok) return turnedOn;
      if (turnedOn.count === 0) return refuse(ALL_OFF);
      const sent = await handOver(view, picked.chatId, job, APPS_NOTE, "apps");
      if (!sent.ok) return errorOf(sent, "Could not send it to the chat.");
      return {
        ok: true,
        queued: sent.queued,
        say: sent.queued ? SAY_ON_IT_LATER : SAY_ON_IT,
        note: "Say only the say field. You will be told the result when it is done.",
      };
    },
  };
}

/** Turns on the accounts that are new to this chat. Returns how many accounts the chat may use. */
async function turnOnNew(view: VoiceHost, chatId: string): Promise<{ ok: true; count: number } | Refusal> {
  const read = await accountsOf(view, chatId);
  if (!read.ok) return read;
  const offered = texts(fieldsOf(readStoredJson(OFFERED_KEY))[chatId]);
  const usable = read.accounts.filter(({ status }) => status === "connected").map(({ id }) => id);
  const fresh = usable.filter((id) => !offered.includes(id));
  const selected = [...new Set([...read.selected, ...fresh])];
  if (fresh.length > 0) {
    const error = await chooseAccounts(read.place, selected);
    if (error) return refuse(error);
    changeStoredFields(OFFERED_KEY, (all) => ({ ...all, [chatId]: [...offered, ...fresh] }));
  }
  return { ok: true, count: selected.filter((id) => usable.includes(id)).length };
}
