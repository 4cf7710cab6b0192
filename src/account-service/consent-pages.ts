/** What the user's browser shows in Google's place. */
export const CONSENT_PATH = "/google/consent";
export const CALLBACK_PATH = "/google/auth/callback";

export const EXAMPLE_PERSON = { name: "Sam Lee", email: "sam.lee@example.com" };

/** The state is the one text from outside, and only the letters that an app's state has get into the page. */
export function consentPage(state: string): string {
  return page(
    "Sign in to Tamsel",
    `<p>This page stands in for Google. It is served from your own computer, and nothing leaves it. Be whoever you like.</p>
    <form action="${CALLBACK_PATH}">
      <input type="hidden" name="state" value="${state.replaceAll(/[^\w-]/g, "")}">
      <label>Name <input name="name" value="${EXAMPLE_PERSON.name}" autocomplete="off"></label>
      <label>Email <input name="email" type="email" value="${EXAMPLE_PERSON.email}" autocomplete="off" required></label>
      <button autofocus>Continue</button>
    </form>`,
  );
}

export function hasPasswordPage(): string {
  return page(
    "This address has a password",
    "<p>Nobody checks who you are on this page, so it opens no account that a password guards. Sign in with the password in Tamsel, or go back and choose another address.</p>",
  );
}

export function finishedPage(): string {
  return page("Back to Tamsel", "<p>That is all here. You can close this tab and go back to Tamsel.</p>");
}

export function page(title: string, content: string): string {
  return `<!doctype html>
<html lang="en">
<meta charset="utf-8">
<meta name="viewport" content="width=device-width">
<title>${title}</title>
<style>
  :root { color-scheme: light dark; font: 14px/22px system-ui, sans-serif; }
  body { display: grid; place-items: center; min-height: 100vh; margin: 0; background: light-dark(#faf8f5, #141110); }
  main { width: 320px; }
  h1 { margin: 0; font-size: 24px; line-height: 32px; font-weight: 500; }
  p { margin: 8px 0 24px; opacity: 0.7; }
  form { display: grid; gap: 14px; }
  label { display: grid; gap: 4px; }
  input, button { height: 40px; box-sizing: border-box; padding: 0 12px; border-radius: 8px; font: inherit; }
  input { border: 1px solid #8886; background: none; }
  button { margin-top: 6px; border: 0; background: #537f62; color: #fff; }
  :focus-visible { outline: 2px solid #7db391; outline-offset: 2px; }
</style>
<main><h1>${title}</h1>${content}</main>
</html>`;
}
