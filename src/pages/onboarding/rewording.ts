/** This page's bridge doesn't name the system, so the browser is asked. */
export const onMac = (): boolean => navigator.platform.startsWith("Mac");

/** The app's texts speak of a Mac. On other systems they speak of a computer. */
export function forThisComputer(text: string): string {
  return onMac() ? text : text.replaceAll(/\b(this|your) Mac\b/g, "$1 computer");
}

/** Local accounts get no emails, so the texts mustn't speak of any. */
export function forTheseAccounts(text: string): string {
  if (!window.zp.cloudIsLocal) return text;
  return text
    .replace(" from your email", "")
    .replace("Check your email or request", "Request")
    .replace("Sending code…", "Creating account…");
}
