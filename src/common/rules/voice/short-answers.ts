/** Lines that say one thing only: be quiet, or yes. `name` is what the user calls the voice. */
import { linesOf, normalise, wordsOf } from "./normal-form.ts";

const HUSHES = linesOf(
  "hold on|hold on a second|hold on a sec|hang on|wait|wait a second|wait a sec|one second|one sec|stop|stop it|" +
    "stop talking|stop there|shut up|be quiet|quiet|silence|enough|that is enough|thats enough|never mind|" +
    "nevermind|pause|ok stop|okay stop|please stop|shh|shush|" +
    "रुको|रुकिए|रुक जाओ|एक सेकंड|एक मिनट|चुप|चुप रहो|बस|बस करो|रहने दो|छोड़ो|" +
    "ruko|rukiye|ruk jao|ek second|ek minute|chup|chup raho|bas|bas karo|rehne do|chhodo",
);
const HUSH_EXTRAS = linesOf("wren|marin|please|ok|okay|just|now|अभी|abhi|ज़रा|zara");

const YESES = linesOf(
  "yes|yeah|yep|yup|yes please|of course|sure|ok|okay|go|go ahead|do it|please do|switch|switch to it|switch over|open it|" +
    "show me|show it|take me there|lets see|let s see|yes switch|" +
    "हाँ|हाँ जी|जी|जी हाँ|ठीक है|कर दो|हाँ कर दो|चलो|खोलो|दिखाओ|" +
    "haan|han|haa|haan ji|ji|ji haan|theek hai|thik hai|kar do|haan kar do|chalo|kholo|dikhao",
);
const YES_EXTRAS = linesOf("please|thanks|now|अभी|abhi");

/** The order said once more. That is a yes if the question was about this very order. */
const AGAIN = /^(?:(?:ok|okay|of course) )?(close|delete|run) (?:it|them)$/;
const YES_STARTS = linesOf("yes|yeah|yep|yup|of course|sure|go ahead|do it|हाँ|जी हाँ|haan|ji haan");
const NO_WORDS = linesOf(
  "no|nope|not|don|dont|wait|cancel|stop|never|keep|hold|hang|but|instead|" +
    "नहीं|नही|ना|मत|रुको|लेकिन|पर|बल्कि|nahi|nahin|na|mat|ruko|lekin|par|balki",
);

/** "Stop the billing chat" is a request, and no hush. */
export function isHush(transcript: string, name = ""): boolean {
  return isAmong(HUSHES, transcript, name, HUSH_EXTRAS);
}

/** Yes to an offer, and nothing else: "yes, and ask it to run the tests" is for the voice to answer. */
export function isYes(transcript: string, name = ""): boolean {
  return isAmong(YESES, transcript, name, YES_EXTRAS);
}

/** Yes to something that can't be undone: "yes, delete it", but not "okay, open billing" or "yes, but wait". */
export function saysYes(transcript: string, name = "", asked = ""): boolean {
  const words = withoutName(transcript, name);
  const [, verb] = AGAIN.exec(words.join(" ")) ?? [];
  if (isYes(transcript, name) || (verb && wordsOf(asked).includes(verb))) return true;
  const line = `${words.join(" ")} `;
  return (
    [...YES_STARTS].some((start) => line.startsWith(`${start} `)) && !words.some((word) => NO_WORDS.has(word))
  );
}

function isAmong(lines: Set<string>, transcript: string, name: string, extras: Set<string>): boolean {
  const words = withoutName(transcript, name);
  const core = words.filter((word) => !extras.has(word));
  return [words, core].some((line) => line.length > 0 && lines.has(line.join(" ")));
}

function withoutName(transcript: string, name: string): string[] {
  const called = normalise(name);
  return wordsOf(transcript).filter((word) => word !== called);
}
