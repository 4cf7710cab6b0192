/** Once after an update: what the version that runs now has brought. */
import "./whats-new.css";
import type { ReleaseNotes } from "../../../common/contract/records/app.ts";
import { dialog } from "../../design/dialog.ts";
import { h } from "../../design/elements.ts";
import { iconElement } from "../../design/icons.ts";

export function showWhatsNew({ version, headline, highlights }: ReleaseNotes): void {
  const rows = highlights.map((text) => h("li", {}, iconElement("check"), h("span", {}, text)));
  dialog.open({
    title: headline || "What's new",
    icon: "sparkle",
    body: h("ul", { class: "whats-new" }, ...rows),
    buttons: [{ label: "Got it", primary: true, default: true, cancel: true }],
    dismissible: true,
    onOpen({ el }) {
      const eyebrow = version ? `What's new · v${version}` : "What's new";
      el.querySelector("h2")?.before(h("p", { class: "whats-new__version" }, eyebrow));
    },
  });
}
