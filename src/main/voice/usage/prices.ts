/** What OpenAI asks for its models, in US dollars per million tokens. */
import { type Fields, fieldsOf, numberOf } from "../../../common/rules/loose-json.ts";

/** When the list was made from OpenAI's price pages. */
export const PRICES_READ = "2026-10-15";

interface Rates {
  input: number;
  /** The rate for input that the service still had from earlier in the talk. */
  cached?: number;
  output?: number;
}

interface Prices {
  text: Rates;
  audio?: Rates;
  image?: Rates;
}

const MINI: Prices = {
  text: { input: 0.6, cached: 0.06, output: 2.4 },
  audio: { input: 10, cached: 0.3, output: 20 },
  image: { input: 0.8, cached: 0.08 },
};

/** A model that isn't here counts as free: its price is not known. */
const PRICES: Readonly<Record<string, Prices>> = {
  "gpt-realtime-mini": MINI,
  "gpt-realtime-2.1-mini": MINI,
  "gpt-realtime-2.1": {
    text: { input: 4, cached: 0.4, output: 24 },
    audio: { input: 32, cached: 0.4, output: 64 },
    image: { input: 5, cached: 0.5 },
  },
  "gpt-4o-mini-transcribe": { text: { input: 1.25, output: 5 }, audio: { input: 3 } },
};

const KINDS = ["text", "audio", "image"] as const;

/** The cost of one usage record. Talks, transcriptions and text answers each have a shape of their own. */
export function costOf(model: string, usage: Fields): number {
  const prices = Object.hasOwn(PRICES, model) ? PRICES[model] : undefined;
  if (!prices) return 0;
  const input = fieldsOf(usage.input_token_details ?? usage.input_tokens_details);
  const cached = fieldsOf(input.cached_tokens_details);
  const output = fieldsOf(usage.output_token_details ?? usage.output_tokens_details);
  const inputs = byKind(usage.input_tokens, input);
  const cachedInputs = byKind(input.cached_tokens, cached);
  const outputs = byKind(usage.output_tokens, output);

  const perMillion = KINDS.reduce((sum, kind) => {
    const rates = prices[kind] ?? prices.text;
    // The input count includes what was cached.
    const kept = Math.min(cachedInputs[kind], inputs[kind]);
    return (
      sum +
      (inputs[kind] - kept) * rates.input +
      kept * (rates.cached ?? rates.input) +
      outputs[kind] * (rates.output ?? prices.text.output ?? 0)
    );
  }, 0);
  return perMillion / 1_000_000;
}

/** Splits a count by kind. Tokens without a kind are text. */
function byKind(total: unknown, details: Fields): Record<(typeof KINDS)[number], number> {
  const audio = countOf(details.audio_tokens);
  const image = countOf(details.image_tokens);
  return { audio, image, text: Math.max(countOf(total) - audio - image, countOf(details.text_tokens)) };
}

export const countOf = (value: unknown) => Math.max(numberOf(value), 0);
