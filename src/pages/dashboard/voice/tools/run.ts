/** Carries out what the speech model calls. Every failure is a record with a sentence that it can say or act on. */
import type { Fields } from "../../../../common/rules/loose-json.ts";
import { answerOf } from "../../../shared/main-answers.ts";
import type { VoiceHost } from "../../agents/voice/index.ts";
import type { TalkContext } from "../talk-tools.ts";
import type { createWrenApps } from "./apps.ts";
import { chatTools } from "./chat-tools.ts";
import { createConfirmations } from "./confirmations.ts";
import { connectors } from "./connectors.ts";
import type { createWrenAct } from "./control.ts";
import type { HandOffs } from "./hand-offs.ts";
import type { createWrenMemory } from "./memory.ts";
import { mustBeAgreed, tellsOthersWords } from "./outside-words.ts";
import { panelTools } from "./panel-tools.ts";
import { placeTools } from "./place-tools.ts";
import { podcastTool } from "./podcast.ts";
import { schedules } from "./schedules.ts";
import { screenLine, screenNow } from "./screen-line.ts";
import { createSettingsDriver } from "./settings-driver.ts";
import { argsText, numberIn, refuse, type Tool, type ToolCall } from "./tool-call.ts";

export interface RunParts {
  host(): VoiceHost | null;
  look: HandOffs;
  apps: ReturnType<typeof createWrenApps>;
  memory: ReturnType<typeof createWrenMemory>;
  control: ReturnType<typeof createWrenAct>;
}

export function createRun({ host, look, apps, memory, control }: RunParts) {
  const confirmations = createConfirmations();

  /** These tools need no Agents view, or check themselves whether it is ready. */
  const handOffs: Record<string, (call: Omit<ToolCall, "host">) => object | Promise<object>> = {
    look: ({ args, text, talk, confirmations }) =>
      look.look({ request: text("request"), to: text("to"), allow: args.allow }, talk, confirmations),
    use_mac: ({ text, talk }) => control.whyStopped(talk) ?? look.useMac(text("task")),
    ask_web: ({ text }) => look.askWeb(text("question")),
    apps: ({ text }) => apps.useApps(text("job")),
    remember: ({ text }) => memory.remember(text("note")),
    memory: ({ text }) => memory.memory(text("action"), text("about")),
    control: control.run,
    reminders,
  };

  const tools: Record<string, Tool> = {
    ...chatTools(look.track),
    ...panelTools,
    ...placeTools(createSettingsDriver()),
    on_screen,
    schedules,
    connectors,
    podcast: podcastTool(),
  };

  return async function run(name: string, args: Fields, talk: TalkContext): Promise<object> {
    const question = mustBeAgreed(name, args, talk, confirmations, host());
    if (question) return question;
    if (tellsOthersWords(name)) talk.othersWordsCame();
    const call = { args, talk, confirmations, text: argsText(args) };
    if (Object.hasOwn(handOffs, name)) return handOffs[name]!(call);
    const tool = Object.hasOwn(tools, name) ? tools[name] : undefined;
    if (!tool) return refuse(`Unknown action ${name}.`);
    const view = host();
    return view ? tool({ ...call, host: view }) : refuse("The Agents view is not ready.");
  };
}

const ACTIONS = ["add", "list", "cancel"] as const;

function reminders({ args, text }: Omit<ToolCall, "host">): object | Promise<object> {
  const asked = text("action");
  const action = ACTIONS.find((known) => known === asked);
  if (!action) return refuse(`Unknown reminders action ${asked}.`);
  const inMinutes = numberIn(args, "in_minutes");
  return answerOf(
    window.zpVoice.reminders.call({
      action,
      text: text("text"),
      time: text("time"),
      date: text("date"),
      about: text("about"),
      ...(inMinutes !== undefined && { inMinutes }),
    }),
  );
}

/** Where the user is, read at this moment. */
const on_screen: Tool = ({ host, talk }) => {
  const now = screenNow(host, talk.tamselFront());
  const { page, chat, chatShown, front } = now;
  const facts = chat && {
    name: chat.name,
    project: chat.project ?? "",
    agent: chat.agent ?? "",
    status: chat.status ?? "",
  };
  return {
    ok: true,
    page,
    summary: screenLine(now),
    ...(!front && { tamselInFront: false }),
    ...(facts && { [chatShown ? "chat" : "lastChat"]: facts }),
  };
};
