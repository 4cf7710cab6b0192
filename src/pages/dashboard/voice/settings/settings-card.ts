/** Settings > Wren: who it is, how it sounds, and the key that pays for it. Every change is saved at once. */
import { capitalised } from "../../../../common/rules/capitalised.ts";
import "./settings.css";
import type { TalkModel, TalkPause, VoiceSettings } from "../../../../common/contract/records/voice.ts";
import {
  DEFAULT_NAME,
  MODELS,
  NAME_CHARS,
  PAUSES,
  STYLE_CHARS,
  VOICES,
} from "../../../../common/rules/voice/voice-choices.ts";
import { h, setText } from "../../../design/elements.ts";
import { inlineResult } from "../../../design/hud.ts";
import { here, onMac } from "../../../shared/platform-words.ts";
import type { CreateCard } from "../../../shared/settings-card.ts";
import { group, groups, row, switchButton } from "../../../shared/settings-rows.ts";
import { WREN_ENABLED } from "../wren-events.ts";
import { choiceList } from "./choice-list.ts";
import { createKeyRow } from "./key-row.ts";
import { createSamples } from "./samples.ts";
import { createSettingsModel, hintOf, NOT_SAVED, SAVED } from "./settings-model.ts";
import { createVoiceLockCard } from "./voice-lock-card.ts";

const TYPING_WAIT_MS = 800;
const BEST: readonly string[] = ["marin", "cedar"];
const MODEL_INFO: Record<TalkModel, { name: string; tag: string; cost: string }> = {
  "gpt-realtime-mini": { name: "GPT Realtime Mini", tag: "Default", cost: "Lowest cost" },
  "gpt-realtime-2.1-mini": { name: "GPT Realtime 2.1 Mini", tag: "Newer", cost: "Same cost as Mini" },
  "gpt-realtime-2.1": { name: "GPT Realtime 2.1", tag: "Smartest", cost: "About 3 times Mini" },
};
const PAUSE_NAMES: Record<TalkPause, string> = { short: "Short", normal: "Normal", long: "Long" };

export const wrenSettings: CreateCard = () => {
  const model = createSettingsModel(draw);
  const { save } = model;

  const enabled = savedSwitch("enabled", {
    title: "Turn on Wren",
    description: "Shows Wren's orb in Agents. Off hides it and ends a talk.",
    id: "swWrenEnabled",
    saved(on) {
      window.dispatchEvent(new CustomEvent(WREN_ENABLED, { detail: { enabled: on } }));
      return on ? "Wren is on. Its orb is back in Agents." : "Wren is off. Its orb is hidden.";
    },
  });
  const seeScreen = savedSwitch("seeScreen", {
    title: "Let Wren see your screen",
    description: onMac() ? "" : "Works only on a Mac.",
    id: "swWrenScreen",
    saved: () => "Saved.",
  });
  seeScreen.button.disabled = !onMac();
  const names = [
    nameField("name", "Agent's name", "What it calls itself. Say it to get its attention.", DEFAULT_NAME),
    nameField("userName", "Your name", "What it calls you. Leave it empty for no name.", "Your name"),
  ];

  const key = createKeyRow(model);
  const samples = createSamples({
    say: (error) =>
      error ? inlineResult(voices.result, error, { error: true }) : voices.result.replaceChildren(),
    needsKey: key.open,
  });
  const voices = choiceList(
    { id: "voiceSetList", label: "Voice" },
    VOICES.map((value) => {
      const name = capitalised(value);
      const tag = BEST.includes(value) ? "Best quality" : undefined;
      return { value, name, tag, aside: samples.button(value, name) };
    }),
    (voice) => save({ voice }),
    ({ name }) => `${name} saved. Used the next time you start talking.`,
  );
  const models = choiceList(
    { id: "voiceSetModelList", label: "Voice model" },
    MODELS.map((value) => ({ value, ...MODEL_INFO[value], aside: MODEL_INFO[value].cost })),
    (chosen) => save({ model: chosen }),
    ({ name }) => `${name} saved. Used the next time you start talking.`,
  );
  const pauses = choiceList(
    { id: "voiceSetPauseList", label: "Pause before Wren answers" },
    (Object.keys(PAUSES) as TalkPause[]).map((value) => ({
      value,
      name: PAUSE_NAMES[value],
      tag: value === "normal" ? "Default" : undefined,
      aside: `${PAUSES[value] / 1000} seconds`,
    })),
    (pause) => save({ pause }),
    ({ name }) => `${name} pause saved. Used the next time you start talking.`,
  );
  const style = createStyle();
  const lock = createVoiceLockCard();

  function draw(): void {
    const { status } = model;
    if (!status) return;
    enabled.show(status.enabled);
    seeScreen.show(onMac() && status.seeScreen);
    for (const { show } of names) show(status);
    voices.show(status.voice);
    models.show(status.model);
    pauses.show(status.pause);
    style.show(status.style);
    key.draw();
  }

  /**
   * Gives each card an id. By these, `settings-driver.ts` finds the cards that Wren must leave to the user.
   */
  const card = (id: string, element: HTMLElement) => Object.assign(element, { id });
  const intro = (text: string) => h("p", { class: "voice-intro" }, here(text));
  return {
    element: groups(
      card("voiceEnabledCard", group("Wren", enabled.element)),
      card("voiceNamesCard", group("Names", ...names.map(({ element }) => element))),
      card(
        "voiceVoicesCard",
        group(
          { title: "Voice", words: "sound speak accent" },
          intro("Play one to hear it say your names. Samples use your OpenAI key and stay on this Mac."),
          voices.element,
          voices.result,
        ),
      ),
      card(
        "voiceModelCard",
        group(
          { title: "Voice model", words: "openai realtime cost" },
          intro("The OpenAI model Wren listens, thinks and talks with. It runs on your OpenAI key."),
          models.element,
          models.result,
        ),
      ),
      card(
        "voiceStyleCard",
        group({ title: "How it talks to you", words: "tone manner style" }, style.element),
      ),
      card(
        "voicePauseCard",
        group(
          { title: "Pause before Wren answers", words: "silence wait interrupt" },
          intro(
            "How long Wren waits after you stop talking. Pick a longer pause if Wren cuts in while you think.",
          ),
          pauses.element,
          pauses.result,
        ),
      ),
      card("voiceScreenCard", group("Screen", seeScreen.element)),
      card("voiceLockCard", lock.element),
      card("voiceKeyCard", group("OpenAI key", key.element)),
    ),
    show() {
      void model.refresh();
      void lock.refresh();
    },
    hide() {
      samples.stop();
      lock.closeTeaching();
    },
  };

  interface SavedSwitch {
    title: string;
    description: string;
    id: string;
    /** Called after saving. Returns the text to show. */
    saved(on: boolean): string;
  }

  function savedSwitch(name: "enabled" | "seeScreen", { title, description, id, saved }: SavedSwitch) {
    const button = Object.assign(switchButton(title, false, flip), { id });
    const element = row({ title, description }, button);
    const hint = hintOf(element, () => description);

    async function flip(wanted: boolean): Promise<void> {
      button.ariaChecked = String(wanted);
      const refusal = (await save({ [name]: wanted })) || (model.status?.[name] === wanted ? "" : NOT_SAVED);
      button.ariaChecked = String(model.status?.[name] ?? !wanted);
      if (refusal) hint.flash(refusal, { error: true });
      else hint.flash(saved(wanted));
    }

    const show = (on: boolean) => {
      button.ariaChecked = String(on);
    };
    return { element, button, show };
  }

  function nameField(name: "name" | "userName", title: string, description: string, placeholder: string) {
    const field = h("input", {
      id: name === "name" ? "voiceSetName" : "voiceSetUser",
      class: "t-field",
      "aria-label": title,
      maxlength: NAME_CHARS,
      placeholder,
      autocomplete: "off",
      keydown: ({ key }: KeyboardEvent) => key === "Enter" && field.blur(),
      input: typed,
      change: () => void saveName(),
    });
    let wait: number | undefined;
    const element = row({ title, description }, field);
    const hint = hintOf(element, () => description);

    /** The user may close the window without leaving the field. What is said about the name waits until then. */
    function typed(): void {
      clearTimeout(wait);
      wait = window.setTimeout(() => save({ [name]: field.value }), TYPING_WAIT_MS);
    }

    async function saveName(): Promise<void> {
      clearTimeout(wait);
      const refusal = await save({ [name]: field.value });
      if (refusal) return hint.flash(refusal, { error: true });
      field.value = model.status?.[name] ?? field.value;
      hint.flash(SAVED);
    }

    /** The field isn't changed while the user is typing in it. */
    const show = (status: VoiceSettings) => {
      if (document.activeElement !== field) field.value = status[name];
    };
    return { element, show };
  }

  function createStyle() {
    const result = h("span", { id: "voiceSetStyleResult", role: "status" });
    const count = h("span", { id: "voiceSetStyleCount" }, `0 of ${STYLE_CHARS}`);
    const field = h("textarea", {
      id: "voiceSetStyle",
      class: "t-field",
      rows: 3,
      maxlength: STYLE_CHARS,
      "aria-label": "How it talks to you",
      placeholder: "Casual and brief. Call me boss. Light jokes are fine.",
      input: typed,
      blur: () => void saveStyle(),
    });
    let wait: number | undefined;

    const drawCount = () => setText(count, `${field.value.length} of ${STYLE_CHARS}`);

    function typed(): void {
      drawCount();
      clearTimeout(wait);
      wait = window.setTimeout(saveStyle, TYPING_WAIT_MS);
    }

    async function saveStyle(): Promise<void> {
      clearTimeout(wait);
      const text = field.value.trim();
      if (!model.status || text === model.status.style) return;
      const refusal = await save({ style: text });
      inlineResult(result, refusal || SAVED, { error: refusal !== "" });
    }

    return {
      element: h(
        "div",
        { class: "voice-style" },
        h("p", {}, "A few words on tone and manner. It still asks before deleting anything."),
        field,
        h("div", { class: "voice-style-foot" }, result, count),
      ),
      show(text: string): void {
        if (document.activeElement !== field) field.value = text;
        drawCount();
      },
    };
  }
};
