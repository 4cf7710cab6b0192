/** Requests that the app recognises itself, before the speech model has answered them. */
import type { Named } from "./find-named.ts";
import { linesOf, normalise, wordsOf } from "./normal-form.ts";

const LEADS = [
  "ok",
  "okay",
  "alright",
  "hey",
  "wren",
  "marin",
  "please",
  "now",
  "so",
  "and",
  "can you",
  "could you",
  "would you",
  "let s",
  "lets",
  "i want to",
  "i d like to",
  "i would like to",
];
/** The first one that fits counts, so longer ones come before their beginnings. */
const MOVES = [
  "switch over to",
  "switch back to",
  "switch to",
  "go back to",
  "go to",
  "jump to",
  "move to",
  "take me to",
  "open up",
  "open",
  "show me",
  "bring up",
  "pull up",
];
const ENDINGS = linesOf("please|chat|now|thanks|wren|marin");
/** Words that ask for more than a switch, or for something that is no chat. */
const OTHER_REQUESTS = linesOf(
  "and|then|tell|ask|send|say|what|why|how|new|file|folder|preview|dashboard|home|settings|scheduler|schedules|" +
    "connectors|link|url",
);
const MAX_NAME_WORDS = 6;

/** The words that name the chat in a plain "switch to ...", or empty. */
export function switchRequest(transcript: string, chats: readonly Named[] = []): string {
  let line = normalise(transcript);
  let lead: string | undefined;
  do {
    lead = LEADS.find((words) => line.startsWith(`${words} `));
    if (lead) line = line.slice(lead.length + 1);
  } while (lead);

  const move = MOVES.find((words) => line.startsWith(`${words} `));
  if (!move) return "";
  const rest = wordsOf(line.slice(move.length));
  while (ENDINGS.has(rest.at(-1) ?? "")) rest.pop();

  const name = (rest[0] === "the" ? rest.slice(1) : rest).join(" ");
  if (name && chats.some((chat) => normalise(chat.name) === name)) return name;
  const isPlain = rest.length <= MAX_NAME_WORDS && !rest.some((word) => OTHER_REQUESTS.has(word));
  return isPlain ? rest.join(" ") : "";
}

const WHICH = "which|what|whats|kaun|kaunsa|kaunsi|kaunse|konsa|konsi|konse|kon|kis";
const WHICH_HINDI = "कौन|कौनसा|कौनसी|कौनसे|किस";
const PLACE = "chat|chats|project|page|folder|worktree|चैट|प्रोजेक्ट|पेज";

/** Wide on purpose: one check of the screen too many does no harm. */
const WHERE = [
  `(${WHICH}|${WHICH_HINDI}|किसी) (\\S+ ){0,3}(${PLACE})`,
  "where (am i|are we|is this)",
  "name of (this|the|my) (current )?(chat|project)",
  "(this|current|my) (chat|project) (s )?name",
  "am i (in|on) (\\S+ ){0,4}(chat|project|page)",
  "(kaha|kahan|kahaan) (hu|hun|hoon|hain|hai)",
  "(कहां|कहा) (हूं|हू|हैं|है)",
  `(${WHICH}) (screen|app|application|window)`,
  `(${WHICH_HINDI}) ((सी|से|सा) )?(स्क्रीन|ऐप|विंडो)`,
].map((pattern) => new RegExp(` ${pattern} `));

/** Whether the user asks which chat, project, page or app they are in. */
export function asksWhere(transcript: string): boolean {
  const line = ` ${normalise(transcript)} `;
  return WHERE.some((pattern) => pattern.test(line));
}
