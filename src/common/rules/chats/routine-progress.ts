const LONGEST_LINE = 400;

const oneOf = (words: string) => `(?:${words.trim().split(/,\s+/).join("|")})`;

const NEEDS_ATTENTION = new RegExp(
  `\\?|\\b${oneOf(`
    error, failed, failure, blocked, cannot, can't, approval, permission, password, passcode, credential, sign in,
    log in, logging in, 2fa, otp, verification code, please, your input, your reply, your decision, your response,
    your approval, enter your, on your screen, dialog will appear, dialog will now`)}\\b`,
  "i",
);

/** A heading, a bullet, a numbered step, a quote, a table's row. */
const DELIVERABLE = /^(?:(?:#{1,6}|[-*+>]|\d+[.)])\s|\|)/;

const OPENER = oneOf(`
  let me, let['’]s, i['’]ll, i will, i am going to, i['’]m going to, i['’]m about to, i need to`);
const FILLER = oneOf("first, then, now, also, quickly, next, just, go ahead and");
const ACTION = oneOf(`
  read, check, spot-?check, look, see, write, run, add, install, verify, inspect, fix, confirm, prepare, compute, build,
  generate, reconcile, examine, find, search, open, review, test, trace, gather, pull, restore, retry, start, wire,
  update, scan, map, create, connect, disconnect, set`);
const ACTING = oneOf(`
  installing, running, connecting, reading, writing, building, checking, verifying, generating, inspecting, fixing,
  adding, computing, reconciling, disconnecting, retrying, restoring, preparing, examining, searching, looking,
  reviewing, testing, tracing, gathering, pulling, starting, scanning, mapping, updating, wiring, creating`);

const PROGRESS = [
  /^(?:I am |I'm )?waiting for [^.!?]+ to (?:finish|finish packaging|complete|conclude)\.$/i,
  /^I have (?:launched|scheduled) [^.!?]+ and (?:am waiting for [^.!?]+ to (?:finish|complete|conclude)|will proceed as soon as it finishes)\.$/i,
  new RegExp(`\\b${OPENER}\\s+(?:${FILLER}\\s+){0,2}(?:re-?)?${ACTION}\\b`, "i"),
  new RegExp(`(?:^|[.;]\\s+)(?:now,?\\s+)?${ACTING}\\b`, "i"),
];

/** Whether a line only tells what the agent is about to do. It goes by what the line says, never by where it stands. */
export function routineProgress(line: string): boolean {
  const said = line.trim();
  if (said.length > LONGEST_LINE || NEEDS_ATTENTION.test(said) || DELIVERABLE.test(said)) return false;
  return PROGRESS.some((pattern) => pattern.test(said));
}
