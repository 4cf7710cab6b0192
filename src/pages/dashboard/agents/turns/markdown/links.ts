/** A link's target is never an address that the page could follow: it is kept as data, and opened in the preview column. */

import { firstLineOf, withoutLines } from "../../../../../common/rules/answers/file-names.ts";
import { dialog } from "../../../../design/dialog.ts";
import { h } from "../../../../design/elements.ts";
import { menu } from "../../../../design/menu.ts";
import { copyText } from "../../../../shared/clipboard.ts";
import { menuSpot } from "../../model/controls.ts";
import { flashNote } from "../../model/notes.ts";
import { previewColumn } from "../../model/preview/column.ts";

/** Only web pages, mail and local files can be opened. Any other target is just named, on hover. */
export function answerLink(target: string, label: Node | string): HTMLElement {
  if (!openableAddress(target) && !localPath(target))
    return h("span", { class: "agent-md-ref", "data-tip": target }, label);
  return h(
    "a",
    {
      class: "agent-md-link",
      // With an `href`, the browser would show the page's own address in a corner of the window.
      role: "link",
      tabindex: "0",
      "data-agent-href": target,
      "data-local-path": !openableAddress(target) && localPath(target),
      "data-tip": target,
      click: follow,
      keydown: followOnEnter,
      auxclick: (event: MouseEvent) => event.button === 1 && follow(event),
      contextmenu: openLinkMenu,
    },
    label,
  );
}

/** The full address that a link's target stands for; empty when it is no web page. */
function webLinkAddress(target: string): string {
  const address = target.trim().replace(/^(?=www\.)/i, "https://");
  return /^https?:\/\//i.test(address) ? (URL.parse(address)?.href ?? "") : "";
}

/** Makes a code span that holds nothing but a web address open it. */
export function addressCode(code: HTMLElement, address: string): HTMLElement {
  if (!webLinkAddress(address)) return code;
  code.classList.add("agent-md-path");
  Object.assign(code, { role: "link", tabIndex: 0 });
  Object.assign(code.dataset, { agentHref: address, tip: address });
  code.addEventListener("click", follow);
  code.addEventListener("keydown", followOnEnter);
  return code;
}

/** The address that a program outside can open, too: of a web page, or of mail. Empty for any other target. */
export function openableAddress(target: string): string {
  return /^\s*mailto:/i.test(target) ? target.trim() : webLinkAddress(target);
}

/**
 * The path in a link's target, without a line reference such as ":12-40" or a section such as "#install".
 * Empty for a target that has a scheme or a host, or is an anchor.
 */
function localPath(target: string): string {
  const path = withoutLines(target).replace(/(?<=\.\w+)#[^./]*$/, "");
  return /^(?:[a-z][a-z\d+.-]+:|[/\\]{2}|#)/i.test(path) ? "" : path;
}

async function follow(event: Event): Promise<void> {
  event.preventDefault();
  const link = linkOf(event);
  const { agentHref: target = "", file } = link.dataset;
  const address = openableAddress(target);
  if (/^mailto:/i.test(address)) await openAddress(address);
  else if (address) (await previewColumn()).openUrl(address);
  else
    await (await previewColumn()).openPath(file ?? localPath(target), {
      line: lineOf(target, link.textContent),
    });
}

/** The line is often named in the label alone: [cart.ts:12](src/cart.ts). */
function lineOf(target: string, label: string): number {
  const names = withoutLines(target).endsWith(withoutLines(label));
  return firstLineOf(target) || (names ? firstLineOf(label) : 0);
}

function followOnEnter(event: KeyboardEvent): void {
  if (event.key === "Enter") void follow(event);
}

function openLinkMenu(event: MouseEvent): void {
  const link = linkOf(event);
  const url = webLinkAddress(link.dataset.agentHref ?? "");
  if (!url) return;
  event.preventDefault();
  menu.open({
    ...menuSpot(event, link),
    items: [
      { label: "Copy link", icon: "copy", analyticsId: "chat_link_copy", act: () => copyLink(url) },
      {
        label: "Show QR code for phone",
        icon: "phone",
        analyticsId: "chat_link_qr",
        act: () => showLinkQr(url),
      },
      "-",
      {
        label: "Open in default browser",
        icon: "external",
        analyticsId: "chat_link_open_browser",
        act: () => openAddress(url),
      },
    ],
  });
}

function linkOf(event: Event): HTMLElement {
  return event.currentTarget as HTMLElement;
}

async function openAddress(url: string): Promise<void> {
  const answer = await window.zpAgent.openUrl(url).catch(() => null);
  if (!answer?.ok) flashNote(answer?.error || "Could not open that link", "error");
}

async function copyLink(url: string): Promise<void> {
  if (await copyText(url)) flashNote("Link copied.");
  else flashNote("The link could not be copied.", "error");
}

async function showLinkQr(address: string): Promise<void> {
  const answer = await window.zpAgent.linkQr(address).catch(() => null);
  if (!answer?.ok) return flashNote(answer?.error || "The QR code could not be made.", "error");
  const { url, qr } = answer;
  dialog.open({
    kind: "alert",
    title: "Open on your phone",
    text: "Point your phone camera at the code, then tap the link it shows.",
    body: h(
      "figure",
      { class: "agent-link-qr" },
      h("img", { src: qr, alt: "QR code of the link" }),
      h("figcaption", { "data-tip": url }, url),
    ),
    buttons: [
      { label: "Copy link", analyticsId: "chat_link_qr_copy", act: () => copyLink(url).then(() => false) },
      { label: "Done", analyticsId: "chat_link_qr_done", primary: true, default: true, cancel: true },
    ],
  });
}
