/** What follows an answer of Wren's: the tools that it called, and then the next answer. */
import { type Fields, fieldsOf, parseJson, recordsOf, textOf } from "../../../../common/rules/loose-json.ts";
import type { TalkContext as ToolTalk } from "../talk-tools.ts";
import type { Announcements } from "./announcements.ts";
import type { TalkContext } from "./context.ts";
import { HUSH_MS } from "./hearing.ts";
import type { ScreenLine } from "./screen-line.ts";
import type { Switches } from "./switches.ts";

const LOOK_SHOWN_MS = 4000;

export interface AnswerParts {
  screen: ScreenLine;
  switches: Switches;
  announcements: Announcements;
}

/** Handles each finished answer. Every tool call in it gets exactly one output. */
export function createAnswers(talk: TalkContext, { screen, switches, announcements }: AnswerParts) {
  const { actions } = talk.parts.tools;
  const forTools: ToolTalk = {
    tamselFront: screen.isFront,
    heardSince: (time) => talk.flags.lastHeardAt > time,
    lastExchange: () => talk.lastExchange(),
    hasOthersWords: () => talk.flags.hasOthersWords,
    othersWordsCame() {
      talk.flags.hasOthersWords = true;
    },
    lastWords: () => talk.lastWords(),
    note: (text) => talk.redraw(text),
    looked() {
      talk.flags.lookedUntil = talk.now() + LOOK_SHOWN_MS;
      talk.redraw();
      talk.parts.clock.after(LOOK_SHOWN_MS + 100, () => talk.redraw());
    },
  };

  const output = ({ call_id }: Fields, result: object) => talk.tellResult(textOf(call_id), result);

  async function runTool(name: string, args: Fields): Promise<object> {
    const result = await actions.run(name, { ...args }, forTools);
    // The tool may have changed what is on the screen.
    screen.sync();
    const onScreen = actions.screenLabel(screen.now());
    const fields = fieldsOf(result);
    const text = (field: string) => textOf(args[field]);
    talk.log({
      kind: "action",
      action: name,
      sub: text("action"),
      chat: text("chat"),
      page: text("page"),
      project: text("project"),
      schedule: text("schedule"),
      account: text("account"),
      app: text("app"),
      ok: fields.ok !== false,
      error: textOf(fields.error),
      matches: Array.isArray(fields.matches) ? fields.matches.map(textOf) : [],
      onScreen,
    });
    talk.redraw();
    const isRecord = typeof result === "object" && result !== null && !Array.isArray(result);
    return isRecord ? { ...result, onScreen } : { result, onScreen };
  }

  async function runCall(call: Fields): Promise<object> {
    try {
      const written = textOf(call.arguments);
      const args = written ? parseJson(written) : {};
      if (typeof args !== "object" || args === null) throw new Error("The arguments could not be read.");
      return await runTool(textOf(call.name), fieldsOf(args));
    } catch (error) {
      return { ok: false, error: error instanceof Error ? error.message : "The action failed." };
    }
  }

  return async function answerDone(response: Fields): Promise<void> {
    const { flags } = talk;
    const calls = recordsOf(response.output).filter(({ type }) => type === "function_call");
    const skip = (why: string) => {
      for (const call of calls) output(call, { ok: false, skipped: why });
    };

    if (flags.quietAfterCancel) {
      flags.quietAfterCancel = false;
      flags.responding = false;
      skip("The user asked you to be quiet.");
      talk.redraw();
      return announcements.drain(HUSH_MS);
    }
    if (flags.replyAfterCancel) {
      flags.replyAfterCancel = false;
      skip("The user spoke over this answer.");
      if (!switches.sayNote()) talk.ask();
      return;
    }
    if (flags.switchNote) {
      skip("The app already switched the chat.");
      switches.sayNote();
      return;
    }
    if (calls.length === 0) {
      flags.responding = false;
      talk.redraw();
      return announcements.drain();
    }

    const isSame = talk.sameTalk();
    flags.working = true;
    for (const call of calls) {
      const result = await runCall(call);
      if (!isSame()) return;
      output(call, result);
    }
    flags.working = false;
    if (!switches.sayNote()) talk.ask();
  };
}
