/**
 * What copied words take along into a mail or a document. The browser writes the page's colours into them, so from a dark
 * window they came white on white. They are copied from a light one. Links have an address only for this moment.
 */
import { openableAddress } from "../turns/markdown/links.ts";

export function bindCopying(): void {
  document.addEventListener("copy", () => {
    const links = [...document.querySelectorAll<HTMLAnchorElement>("a[data-agent-href]")].filter(
      ({ dataset }) => openableAddress(dataset.agentHref!),
    );
    for (const link of links) link.href = openableAddress(link.dataset.agentHref!);
    document.body.dataset.themeSample = "light";
    // The browser copies right after this event, and draws nothing before the next frame.
    requestAnimationFrame(() => {
      for (const link of links) link.removeAttribute("href");
      delete document.body.dataset.themeSample;
    });
  });
}
