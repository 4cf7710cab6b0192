/** The sheets of the Connectors screen. */
import type { ConnectorConnection, ConnectorToolSwitch } from "../../../common/contract/connectors.ts";
import { type DialogApi, dialog } from "../../design/dialog.ts";
import { h, setText } from "../../design/elements.ts";
import { askConnectors } from "../../shared/connector-calls.ts";
import { row, switchButton } from "../../shared/settings-rows.ts";
import { showToast } from "../../shared/toast.ts";

/** The dialog stays open while the user signs in, so that a mistyped address can still be corrected. */
export function askForServer(): void {
  const status = h("p", { class: "t-field-msg", role: "status" });
  const name = field("Name", "connectorServerName", "notes");
  const address = field("Address", "connectorServerAddress", "https://example.com/mcp");
  let isWaiting = false;

  async function add(_: HTMLButtonElement, { buttons }: DialogApi): Promise<boolean> {
    const button = buttons.at(-1)!;
    isWaiting = true;
    button.disabled = true;
    say("If the server wants you to sign in, your browser opens now.");
    const answer = await askConnectors("connect", { name: name.input.value, address: address.input.value });
    isWaiting = false;
    button.disabled = false;
    if (!answer.ok) say(answer.error, true);
    else showToast(`${answer.connection.name} is connected.`);
    return answer.ok;
  }

  function say(text: string, isError = false): void {
    setText(status, text);
    status.classList.toggle("is-error", isError);
  }

  dialog.open({
    title: "Add a server",
    text: "A remote MCP server gives agents further tools. Claude Code and Codex can use it.",
    body: h("div", { class: "connectors-form" }, name.element, address.element, status),
    buttons: [
      { spacer: true },
      { label: "Cancel", cancel: true },
      { label: "Add", primary: true, default: true, act: add },
    ],
    onClose: () => isWaiting && askConnectors("cancelConnect"),
  });
}

export function askToRename({ id, name, label }: ConnectorConnection): void {
  const typed = field("Name", "connectorLabel", name, label);
  async function rename(): Promise<void> {
    const answer = await askConnectors("rename", { connectionId: id, label: typed.input.value });
    if (!answer.ok) showToast(answer.error, "error");
  }
  dialog.open({
    title: "Rename account",
    text: "The name helps you tell several accounts of one app apart.",
    body: typed.element,
    buttons: [
      { spacer: true },
      { label: "Cancel", cancel: true },
      { label: "Rename", primary: true, default: true, act: rename },
    ],
  });
  typed.input.select();
}

export function askToDisconnect({ id, name, label, identity }: ConnectorConnection): void {
  const which = label || identity.displayName;
  async function disconnect(): Promise<void> {
    const answer = await askConnectors("disconnect", { connectionId: id });
    if (!answer.ok) showToast(answer.error, "error");
    else if (answer.warning) showToast(answer.warning, "error");
    else showToast(`${name} is disconnected.`);
  }
  dialog.open({
    kind: "alert",
    icon: "connectors",
    // The user may have several accounts of the app.
    title: `Disconnect ${which ? `${name} (${which})` : name}?`,
    text: "Chats can’t use it any more, and schedules that need it stop until you choose another account.",
    buttons: [
      // The account is gone at once. Only its server may take long to hear of it.
      { label: "Disconnect", danger: true, act: () => void disconnect() },
      { label: "Cancel", primary: true, default: true, cancel: true },
    ],
  });
}

export async function openTools({ id, name }: ConnectorConnection): Promise<void> {
  const answer = await askConnectors("permissionCatalog", { connectionId: id });
  if (!answer.ok) return showToast(answer.error, "error");
  const off = new Set(answer.tools.filter(({ isOn }) => !isOn).map((tool) => tool.name));

  function toolRow({ name: tool, description }: ConnectorToolSwitch): HTMLElement {
    const button = switchButton(tool, !off.has(tool), async (wanted) => {
      const undo = () => off[wanted ? "add" : "delete"](tool);
      off[wanted ? "delete" : "add"](tool);
      button.ariaChecked = String(wanted);
      const saved = await askConnectors("permissions", { connectionId: id, offTools: [...off] });
      if (saved.ok) return;
      undo();
      button.ariaChecked = String(!wanted);
      showToast(saved.error, "error");
    });
    return row({ title: tool, description }, button);
  }

  const list = h("div", { class: "t-group connectors-tools" }, ...answer.tools.map(toolRow));
  const none = h("p", {}, "The account has told of no tools. Reconnect it to ask again.");
  dialog.open({
    title: `Tools of ${name}`,
    text: "What you switch off, no agent can use.",
    body: answer.tools.length > 0 ? list : none,
    buttons: [{ spacer: true }, { label: "Done", primary: true, default: true, cancel: true }],
  });
}

function field(label: string, id: string, placeholder: string, value = "") {
  const input = h("input", {
    id,
    placeholder,
    value,
    class: "t-field",
    autocomplete: "off",
    spellcheck: "false",
  });
  return { input, element: h("div", {}, h("label", { class: "t-label", for: id }, label), input) };
}
