/** Whose turns Home counts: everybody's, or one account's. */
import type { SignedInLogin, UsageLogin } from "../../../common/contract/records/usage.ts";
import { AGENT_CLIS } from "../../../common/rules/clis/agent-clis.ts";
import { fieldsOf, textOf } from "../../../common/rules/loose-json.ts";
import { accountKey, loginFilter } from "../../../common/rules/usage/usage-keys.ts";
import { h, setText } from "../../design/elements.ts";
import { iconElement } from "../../design/icons.ts";
import { type MenuItem, menu } from "../../design/menu.ts";
import { readStoredJson, writeStored } from "../../shared/page-store.ts";
import { cliName, dotted } from "./formats.ts";

const HOME_LOGIN_KEY = "tamsel_home_login";
const EVERYBODY = "All accounts";

type Picked = UsageLogin & { name: string };
/**
 * `label` is empty if the user has not named the login. `now` is false for a login that is only known from
 * past turns.
 */
type Entry = UsageLogin & { label: string; now: boolean };

export function createAccountPicker(onChoice: () => void) {
  let picked = storedChoice();
  let entries = new Map<string, Entry>();
  const name = h("span", { class: "home-cut" }, picked?.name ?? EVERYBODY);
  const element = h(
    "button",
    {
      type: "button",
      class: "t-btn t-btn--secondary t-btn--sm home-account",
      "data-tip": "Show one account's stats",
      click: open,
    },
    name,
    iconElement("chevron-updown", 12),
  );

  function open({ detail }: MouseEvent): void {
    menu.toggle(element, () =>
      menu.open({ anchor: element, items: items(), placement: "over", keyboard: detail === 0 }),
    );
  }

  function items(): MenuItem[] {
    const groups = AGENT_CLIS.flatMap((cli): MenuItem[] => {
      const ofCli = [...entries.values()].filter((entry) => entry.cli === cli);
      return ofCli.length > 0 ? ["-", { header: true, label: cliName(cli) }, ...ofCli.map(itemOf)] : [];
    });
    return [{ label: EVERYBODY, checked: !picked, act: () => choose(null) }, ...groups];
  }

  function itemOf(entry: Entry): MenuItem {
    const { account, label, now } = entry;
    return {
      label: account || label || "Signed-in account",
      sub: (account && label) || (now ? undefined : "Past turns only"),
      checked: accountKey(entry) === accountKey(picked),
      act: () => choose(entry),
    };
  }

  function choose(entry: Entry | null): void {
    const isOther = accountKey(entry) !== accountKey(picked);
    picked = entry && {
      cli: entry.cli,
      id: entry.id,
      account: entry.account,
      name: dotted(cliName(entry.cli), entry.account || entry.label),
    };
    writeStored(HOME_LOGIN_KEY, picked && JSON.stringify(picked));
    setText(name, picked?.name ?? EVERYBODY);
    if (isOther) onChoice();
  }

  /**
   * Takes the logins that are signed in, and those of past turns. Each account is listed once, by its
   * signed-in login if it has one. A picked account that has left the list is no longer picked.
   */
  function setList(logins: SignedInLogin[], past: UsageLogin[]): void {
    entries = new Map();
    const all = [
      ...logins.map((one) => ({ ...one, now: true })),
      ...past.map((one) => ({ ...one, label: "", now: false })),
    ];
    for (const { label, now, ...given } of all) {
      const login = loginFilter(given);
      if (login && !entries.has(accountKey(login)))
        entries.set(accountKey(login), { ...login, label: label === "Default" ? "" : label, now });
    }
    if (picked) choose(entries.get(accountKey(picked)) ?? null);
  }

  return { element, picked: () => picked, setList };
}

function storedChoice(): Picked | null {
  const stored = readStoredJson(HOME_LOGIN_KEY);
  const login = loginFilter(stored);
  return login && { ...login, name: textOf(fieldsOf(stored).name) || login.account || login.id };
}
