/** This page's bridge doesn't name the system, so the browser is asked. */
export const onMac = (): boolean => navigator.platform.startsWith("Mac");

/** Texts are written for a Mac. */
export function forThisComputer(text: string): string {
  return onMac() ? text : text.replaceAll(/\b(this|your) Mac\b/g, "$1 computer");
}

/** No mail comes for the accounts of this computer. */
export function forTheseAccounts(text: string): string {
  if (!window.zp.cloudIsLocal) return text;
  return text
    .replace(" from your email", "")
    .replace("Check your email or request", "Request")
    .replace("Sending code…", "Creating account…");
}
