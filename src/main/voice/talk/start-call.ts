/**
 * Joins the page's microphone to the speech service. The user's key buys a short-lived secret that carries all of the
 * talk's settings, and only that secret goes with the page's offer.
 */
import type {
  TalkPause,
  Voice,
  VoiceCallAnswer,
  VoiceSettings,
} from "../../../common/contract/records/voice.ts";
import { fieldsOf, parseJson, textOf } from "../../../common/rules/loose-json.ts";
import { sentenceOf } from "../../../common/rules/plain-error.ts";
import { PAUSES, VOICES } from "../../../common/rules/voice/voice-choices.ts";
import { errorOf, type OpenAi, UNREACHABLE } from "../openai.ts";

export const TRANSCRIBE_MODEL = "gpt-4o-mini-transcribe";

const REALTIME = "/v1/realtime";
const SECRET_MS = 15_000;
const CALL_MS = 20_000;
/** A safety net far above the word limits of the instructions: what is spoken counts too. */
const MAX_ANSWER_TOKENS = 1500;
/** No language is pinned, since the user may change it at any moment. */
const TRANSCRIBE_HINT = "The speaker talks in English or in Hindi. Write Hindi in Devanagari.";

export interface CallOffer {
  sdp: string;
  voice?: Voice | undefined;
  /** The microphone's label. */
  mic: string;
}

export interface CallParts {
  openAi: OpenAi;
  key: string;
  settings: VoiceSettings;
  /** The talk's instructions for the voice that it will have. */
  instructions(voice: Voice): string;
}

export async function startCall(offer: CallOffer, parts: CallParts): Promise<VoiceCallAnswer> {
  const { openAi, key, settings } = parts;
  if (!key) return { ok: false, needsKey: true, error: "Add your OpenAI API key first." };
  if (!textOf(offer.sdp).startsWith("v="))
    return { ok: false, error: "The microphone link could not be set up." };

  const voice = VOICES.find((known) => known === offer.voice) ?? settings.voice;
  const instructions = parts.instructions(voice);
  const session = sessionFor({ ...settings, voice }, instructions, textOf(offer.mic));
  try {
    const bought = await openAi.post(`${REALTIME}/client_secrets`, {
      token: key,
      type: "application/json",
      body: JSON.stringify({ session }),
      timeoutMs: SECRET_MS,
    });
    const secret = textOf(fieldsOf(parseJson(bought.text)).value);
    if (!bought.ok || !secret) return { ok: false, needsKey: bought.status === 401, error: errorOf(bought) };

    const joined = await openAi.post(`${REALTIME}/calls`, {
      token: secret,
      type: "application/sdp",
      body: offer.sdp,
      timeoutMs: CALL_MS,
    });
    if (!joined.ok || !joined.text.startsWith("v=")) return { ok: false, error: errorOf(joined) };
    return { ok: true, sdp: joined.text, model: settings.model, voice, name: settings.name, instructions };
  } catch (error) {
    return { ok: false, error: sentenceOf(error, UNREACHABLE) };
  }
}

/** The page decides when Wren answers and when it falls silent, so the service does neither by itself. */
function sessionFor({ model, voice, pause }: VoiceSettings, instructions: string, mic: string) {
  return {
    type: "realtime",
    model,
    instructions,
    max_output_tokens: MAX_ANSWER_TOKENS,
    audio: {
      input: {
        noise_reduction: { type: noiseFilterFor(mic) },
        transcription: { model: TRANSCRIBE_MODEL, prompt: TRANSCRIBE_HINT },
        turn_detection: turnDetection(pause),
      },
      output: { voice },
    },
  };
}

function turnDetection(pause: TalkPause) {
  return {
    type: "server_vad",
    // Above the service's own value: only real, loud speech begins a turn.
    threshold: 0.8,
    prefix_padding_ms: 300,
    silence_duration_ms: PAUSES[pause],
    interrupt_response: false,
    create_response: false,
  };
}

/** A computer's own microphone also hears the voice from its speakers. */
function noiseFilterFor(mic: string): "far_field" | "near_field" {
  return /built-?in|macbook|imac/i.test(mic) ? "far_field" : "near_field";
}
