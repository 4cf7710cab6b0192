import "./onboarding.css";
import { assertAccessible } from "../../../test/pages/accessibility.ts";
import { assert, person, picture, test, until } from "../../../test/pages/harness.ts";
import { one } from "../design/page.fixture.ts";
import { startOnboarding } from "./onboarding.ts";
import { checkCode, checkEmail, prettyAuthError, prettyResetError } from "./sign-in-checks.ts";

type Answers = Partial<Record<keyof Window["zp"], unknown>>;

/** An answer is a value, a promise of one, or an error that the call fails with. Gives the calls that change something. */
async function open(answers: Answers = {}): Promise<unknown[][]> {
  const calls: unknown[][] = [];
  const all: Answers = {
    cloudIsLocal: false,
    dictationSupported: true,
    authStatus: { authenticated: false },
    isOnboarded: true,
    isUpdateMode: false,
    enterDashboard: { enteredDashboard: true },
    signupEmail: { ok: true, pending: true, code: "" },
    ...answers,
  };
  const member = (_: object, name: keyof Answers) => {
    if (name === "cloudIsLocal" || name === "dictationSupported") return all[name];
    return async (...values: unknown[]) => {
      if (!["track", "authStatus", "isOnboarded", "isUpdateMode", "onUpdateMode"].includes(name))
        calls.push([name, ...values]);
      if (all[name] instanceof Error) throw all[name];
      return all[name] ?? { ok: true };
    };
  };
  Object.assign(window, { zp: new Proxy({}, { get: member }) });
  document.body.replaceChildren();
  await startOnboarding();
  return calls;
}

const button = (name: string) =>
  [...document.querySelectorAll("button")].find((one) => (one.ariaLabel ?? one.textContent.trim()) === name)!;
const says = (text: string) => until(() => one(".auth-message").textContent === text, `"${text}"`);
const titled = (text: string) => until(() => one("h1").textContent === text, `"${text}"`);

async function press(name: string): Promise<void> {
  button(name).focus();
  await person.press("Enter");
}

/** Fills the form's fields from the first, and presses Enter. */
async function submit(...texts: string[]): Promise<void> {
  const inputs = [...document.querySelectorAll("input")].filter((input) => input.checkVisibility());
  for (const [at, text] of texts.entries()) inputs[at]!.value = text;
  inputs[0]!.focus();
  await person.press("Enter");
}

test("addresses, codes and refusals", () => {
  const taken = (check: (text: string) => string, texts: string[]) => texts.filter((text) => !check(text));
  assert.deepEqual(taken(checkEmail, [" a@b.c ", "a@b", "a b@c.d", "a@b@c.d", "@b.c", "a@.c", "a@b."]), [
    " a@b.c ",
  ]);
  assert.deepEqual(taken(checkCode, [" 012345 ", "12345", "1234567", "12345a"]), [" 012345 "]);
  assert.equal(prettyAuthError("Google sign-in timed out"), "Sign-in cancelled. Try again.");
  assert.equal(
    prettyAuthError("Account request timed out. Try again."),
    "Account request timed out. Try again.",
  );
  assert.equal(prettyAuthError(), "Something went wrong. Try again.");
  assert.match(prettyResetError("TOO MANY attempts"), /^Too many tries/);
});

test("the screen leads with creating an account only where none can exist", async () => {
  for (const [answers, title] of [
    [{ cloudIsLocal: true, isOnboarded: false }, "Create your account"],
    [{ cloudIsLocal: true, isOnboarded: true }, "Sign in to Tamsel"],
    [{ cloudIsLocal: true, isOnboarded: new Error("No answer") }, "Sign in to Tamsel"],
    [{ cloudIsLocal: false, isOnboarded: false }, "Sign in to Tamsel"],
  ] as const) {
    await open(answers);
    assert.equal(one("h1").textContent, title, JSON.stringify(answers));
  }
});

test("only who creates an account is told that any address will do", async () => {
  await open({ cloudIsLocal: true, isOnboarded: true });
  const note = one(".auth-local");
  const shared = "Projects belong to this computer: every account here sees them.";
  assert.equal(note.textContent, `Accounts stay on this computer. ${shared}`);
  await press("Create an account");
  assert.equal(note.textContent, `Accounts stay on this computer, so any address will do. ${shared}`);
  await picture("sign-in-note");
});

test("every view of the panel is accessible, also with an error", async () => {
  await open({ cloudIsLocal: true });
  await submit("x", "");
  await assertAccessible("signing in");
  await press("Forgot password?");
  await submit("s@x.y");
  await titled("Enter your code");
  await assertAccessible("a new password");
  await press("Back to sign in");
  await press("Create an account");
  await assertAccessible("a new account");

  await open();
  await press("Create an account");
  await submit("Sam", "s@x.y", "12345678");
  await titled("Verify your email");
  await assertAccessible("the code");
});

test("the first thing wrong is said until it is typed anew, and gets the cursor, and nothing is sent", async () => {
  const calls = await open();
  await press("Create an account");
  for (const [typed, sentence, id, corrected] of [
    [[" ", "x", ""], "Enter your name.", "authName", " y"],
    [["Sam", "x", ""], "Enter a valid email.", "authEmail", "xy"],
    [["Sam", "s@x.y", "1234567"], "Password must be at least 8 characters.", "authPassword", "y"],
  ] as const) {
    await submit(...typed);
    await says(sentence);
    assert.deepEqual(
      [document.activeElement?.id, document.querySelectorAll("[aria-invalid]").length],
      [id, 1],
    );
    await person.type("y");
    await says("");
    assert.equal(one<HTMLInputElement>(`#${id}`).value, corrected);
  }
  assert.deepEqual(calls, []);
});

test("a sign-in is sent once however often Enter is pressed, and its refusal is shown as text", async () => {
  const answer = Promise.withResolvers();
  const calls = await open({ loginEmail: answer.promise });
  await submit("s@x.y", " 2345678");
  await person.press("Enter");
  assert.ok(button("Signing in…"));
  answer.resolve({ ok: false, error: "<b>Closed</b>" });
  await says("<b>Closed</b>");
  assert.deepEqual([calls, button("Sign in").ariaDisabled], [[["loginEmail", "s@x.y", " 2345678"]], "false"]);
});

test("a code can be sent again and pasted with its whole line, and Back keeps what was typed", async () => {
  const calls = await open({ verifyEmail: { ok: false, error: "Invalid code" } });
  await press("Create an account");
  await submit(" Sam ", "s@x.y", "12345678");
  await titled("Verify your email");
  assert.match(one(".auth").textContent, /We sent a code to s@x\.y\./);
  assert.ok(!one(".auth").textContent.includes("terminal"));

  await press("Resend code");
  await says("New code sent. Check your email.");
  const clipboardData = new DataTransfer();
  clipboardData.setData("text/plain", "  Your Tamsel code for s@x.y is 012345\n");
  document.activeElement!.dispatchEvent(new ClipboardEvent("paste", { clipboardData, cancelable: true }));
  await person.press("Enter");
  await says("That code is wrong or expired. Check your email or request a new one.");
  const signUp = ["signupEmail", "s@x.y", "12345678", "Sam"];
  assert.deepEqual(calls, [signUp, signUp, ["verifyEmail", "s@x.y", "012345"]]);

  await press("Back");
  assert.deepEqual(
    [...document.querySelectorAll("input")].map(({ value }) => value),
    [" Sam ", "s@x.y", "12345678"],
  );
});

test("an account of this computer needs neither mail nor Google: its code goes on by itself", async () => {
  const calls = await open({
    cloudIsLocal: true,
    isOnboarded: false,
    signupEmail: { ok: true, pending: true, code: "012345" },
  });
  assert.deepEqual([button("Continue with Google"), button("Connectors")], [undefined, undefined]);
  await submit("Sam", "s@x.y", "12345678");
  await until(() => calls.length > 2);
  assert.deepEqual(calls[1], ["verifyEmail", "s@x.y", "012345"]);
  await titled("Set up Tamsel");
});

test("a forgotten password is replaced in two steps, and leads in", async () => {
  const calls = await open();
  await person.type("s@x.y");
  await press("Forgot password?");
  await person.press("Enter");
  await titled("Enter your code");
  await submit("123456", "12345678", "12345679");
  await says("Passwords do not match.");
  await press("Show password");
  assert.deepEqual(
    [one<HTMLInputElement>(":focus").type, button("Hide password").textContent],
    ["text", "Hide"],
  );

  await submit("123456", "12345678", "12345678");
  await until(() => calls.length === 3);
  assert.deepEqual(calls, [
    ["forgotPassword", "s@x.y"],
    ["resetPassword", "s@x.y", "123456", "12345678"],
    ["enterDashboard"],
  ]);
});

test("a double click begins Google's sign-in, and its answer after a cancel changes nothing", async () => {
  const answer = Promise.withResolvers();
  const calls = await open({ signInGoogle: answer.promise });
  await person.click(button("Continue with Google"), { count: 2 });
  await press("Cancel sign-in");
  answer.resolve({ ok: false, error: "Google sign-in cancelled" });
  await person.press("Shift");
  await says("Sign-in cancelled. Try again when you are ready.");
  assert.ok(button("Continue with Google"));
  assert.deepEqual(calls, [["signInGoogle"], ["cancelGoogleSignIn"]]);
});

test("a way on that is blocked is never silent", async () => {
  for (const [answers, sentence] of [
    [{ loginEmail: new Error("gone") }, "Something went wrong. Try again."],
    [{ enterDashboard: { enteredDashboard: false } }, "Tamsel could not open. Sign in again."],
  ] as const) {
    await open(answers);
    await submit("s@x.y", "12345678");
    await says(sentence);
  }
});

test("somebody whose older set-up lacks something is led through set-up again", async () => {
  await open({ authStatus: { authenticated: true }, enterDashboard: { enteredDashboard: false } });
  await titled("Set up Tamsel");
});

test("the showcase has dictation only where it runs, and under reduced motion turns only once asked", async () => {
  const { setInterval } = window;
  const turns: (() => void)[] = [];
  Object.assign(window, { setInterval: (turn: () => void) => turns.push(turn) });
  document.documentElement.dataset.motion = "reduced";
  try {
    await open();
    assert.ok(button("Dictation"));
    await open({ dictationSupported: false });
    assert.deepEqual([button("Dictation"), turns.length], [undefined, 0]);
    await press("Reviewer");
    turns[0]!();
    assert.equal(one("[aria-pressed=true]").ariaLabel, "Agents");
    assert.match(one(".is-current h2").textContent, /^Your agents/);
  } finally {
    Object.assign(window, { setInterval });
    delete document.documentElement.dataset.motion;
  }
});

test("the longest form needs no scrolling in a small window", async () => {
  await person.resize(900, 600);
  await open({ cloudIsLocal: true });
  await press("Create an account");
  const { scrollHeight, scrollWidth, offsetWidth } = one(".auth-side");
  assert.deepEqual([scrollHeight, scrollWidth], [600, offsetWidth]);
});
