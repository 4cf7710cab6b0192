/**
 * The checks that are made before the cloud service is asked, and the texts for its errors. A check that
 * passes answers "".
 */

export const TRY_AGAIN = "Something went wrong. Try again.";

const SHORT_PASSWORD = "Password must be at least 8 characters.";

export const checkName = (name: string) => (name.trim() ? "" : "Enter your name.");
export const checkEmail = (email: string) =>
  /^[^\s@]+@[^\s@]+\.[^\s@]+$/.test(email.trim()) ? "" : "Enter a valid email.";
export const checkPassword = (password: string) => (password.length >= 8 ? "" : SHORT_PASSWORD);
export const checkCode = (code: string) =>
  /^\d{6}$/.test(code.trim()) ? "" : "Enter the 6-digit code from your email.";

export function prettyAuthError(error?: string): string {
  return reword(error, [
    [/already registered/i, "That email already has an account. Sign in instead."],
    [/invalid email or password/i, "Wrong email or password."],
    [/8 characters/i, SHORT_PASSWORD],
    // A Google sign-in that the user never finishes times out, which counts as cancelled. A request that
    // timed out doesn't.
    [/cancelled|(?<!request )timed out/i, "Sign-in cancelled. Try again."],
  ]);
}

/** Rewords an error for the forms that take a code. */
export function prettyResetError(error?: string): string {
  return reword(error, [
    [/expired|invalid/i, "That code is wrong or expired. Check your email or request a new one."],
    [/too many/i, "Too many tries. Go back and request a new code."],
    [/8 characters/i, SHORT_PASSWORD],
  ]);
}

function reword(error: string | undefined, rules: [RegExp, string][]): string {
  if (!error) return TRY_AGAIN;
  return rules.find(([pattern]) => pattern.test(error))?.[1] ?? error;
}
