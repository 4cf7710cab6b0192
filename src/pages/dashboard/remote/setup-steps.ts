/** How a phone gets to the agents: the code for its camera, and the address to type instead. */
import { copyButtonElement } from "../../design/copy-button.ts";
import { h } from "../../design/elements.ts";
import { iconElement } from "../../design/icons.ts";

export interface SetupParts {
  page: string;
  pageQr: string;
  account: string;
  /** Whether a phone is connected already. The steps are then folded away. */
  hasPhones: boolean;
  copy(button: HTMLElement, page: string): unknown;
}

export function setupSteps(parts: SetupParts): Node[] {
  const steps = parts.page ? [...codeCard(parts), linkRow(parts)] : [h("p", {}, NO_PAGE)];
  if (!parts.hasPhones) return steps;
  const summary = h("summary", {}, iconElement("chevron-right", 14), "Add another phone");
  return [h("details", { class: "t-fold" }, summary, ...steps)];
}

const NO_PAGE = "This build doesn't name the page that a phone opens, so no further phone can be added.";

function codeCard({ pageQr, account }: SetupParts): Node[] {
  if (!pageQr) return [];
  const steps = [
    "Scan with your phone's camera",
    account ? `Sign in as ${account}` : "Sign in with your Tamsel account",
    "Press Allow here when your phone asks",
  ];
  return [
    h(
      "div",
      { class: "t-card remote-setup" },
      h("img", { src: pageQr, alt: "QR code that opens the Tamsel agents page on a phone" }),
      h("ol", {}, ...steps.map((step) => h("li", {}, step))),
    ),
  ];
}

function linkRow({ page, copy }: SetupParts): HTMLElement {
  const button = copyButtonElement({ tip: "Copy address" });
  button.addEventListener("click", () => copy(button, page));
  const address = page.replace(/^https?:\/\//, "").replace(/\/+$/, "");
  return h("p", { class: "remote-link" }, "Or open ", h("strong", {}, address), button);
}
