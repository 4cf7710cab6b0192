/** The phones that ask to come in, and those that may. */
import type { RemoteStatus } from "../../../common/contract/remote.ts";
import { h } from "../../design/elements.ts";
import { iconElement } from "../../design/icons.ts";
import { monthDay } from "../../shared/formats.ts";
import { here } from "../../shared/platform-words.ts";

type Asking = RemoteStatus["pending"][number];

export function phoneCards(
  pending: Asking[],
  decide: (button: HTMLElement, phone: Asking, allow: boolean) => void,
): Node[] {
  const button = (phone: Asking, allow: boolean) =>
    h(
      "button",
      {
        type: "button",
        class: allow ? "t-btn t-btn--primary" : "t-btn",
        click: ({ currentTarget }: MouseEvent) => decide(currentTarget as HTMLElement, phone, allow),
      },
      allow ? "Allow" : "Deny",
    );
  return pending.map((phone) =>
    h(
      "div",
      { class: "t-card remote-card" },
      iconElement("phone", 20),
      h(
        "div",
        {},
        h("p", {}, h("strong", {}, phone.name || "A browser"), " wants to use your agents"),
        h(
          "p",
          { class: "remote-quiet" },
          here("It will see and run the agents this Mac shares. Allow it only if it is yours."),
        ),
      ),
      h("div", { class: "remote-card__buttons" }, button(phone, false), button(phone, true)),
    ),
  );
}

export function phoneRows(
  approved: RemoteStatus["approved"],
  remove: (button: HTMLElement, browserId: string) => unknown,
): Node[] {
  if (approved.length === 0) return [];
  const rows = approved.map(({ browserId, name, approvedAt }) =>
    h(
      "li",
      { class: "t-set-row" },
      iconElement(/\bMac\b|Windows/.test(name) ? "mac" : "phone"),
      h(
        "div",
        { class: "t-set-row__text" },
        name || "Browser",
        approvedAt !== undefined && h("div", { class: "t-set-row__sub" }, `Allowed ${dayOf(approvedAt)}`),
      ),
      h(
        "button",
        {
          type: "button",
          class: "t-btn t-btn--sm",
          "aria-label": `Remove ${name || "browser"}`,
          click: ({ currentTarget }: MouseEvent) => remove(currentTarget as HTMLElement, browserId),
        },
        "Remove",
      ),
    ),
  );
  return [
    h("h3", { class: "t-group-label" }, "Allowed phones and browsers"),
    h("ul", { class: "t-group remote-phones" }, ...rows),
  ];
}

const dayOf = (at: number | string) => monthDay(new Date(at).getTime());
