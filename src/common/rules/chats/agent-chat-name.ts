/**
 * An agent names itself only after its first answer, often minutes later. Until then its chat shows a few words of the
 * first message. Those words are for showing only: stored as the name, they would keep the real one from being written.
 */

/** The stored name of an agent that has not named itself yet. */
export const UNTITLED = "Untitled";
/** The title of a chat that nobody has written in. */
export const NEW_CHAT = "New chat";

const SHOWN_WORDS = 3;

const FILLER = new Set(
  `a an the and or but so then also just now please pls plz kindly hey hi hello ok okay can could would will should shall
  may might must you your i i'm im i'd i'll me my we us our let's lets let it its it's this that these those there here
  is are was were be been do does did to of in on at for with from by about into as want wanted need needs like help try
  explain tell how what what's which who why when where`.split(/\s+/),
);

/** From the first letter or digit of a piece of text to its last. */
const WORD = /[\p{L}\p{N}](?:\S*[\p{L}\p{M}\p{N}])?/gu;

export function shownName(chat?: { agentName?: string; title?: string } | null): string {
  const name = chat?.agentName?.trim() ?? "";
  const title = chat?.title?.trim() ?? "";
  if (!isUntitled(name)) return name || title || NEW_CHAT;
  return (title !== NEW_CHAT && quickName(title)) || name;
}

/** The leading words of a message that carry its subject. */
function quickName(text?: string | null): string {
  const words = text?.match(WORD) ?? [];
  const telling = words.filter((word) => !FILLER.has(word.toLowerCase().replaceAll("’", "'")));
  return (telling.length > 0 ? telling : words).slice(0, SHOWN_WORDS).join(" ");
}

export function isUntitled(name?: string | null): boolean {
  return name?.trim().toLowerCase() === UNTITLED.toLowerCase();
}
