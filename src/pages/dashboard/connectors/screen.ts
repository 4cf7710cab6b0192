/** The Connectors screen: the user's accounts in other apps, and the apps and servers that can be connected. */
import "./connectors.css";
import type { Answer } from "../../../common/contract/answers.ts";
import type {
  ConnectorActions,
  ConnectorApp,
  ConnectorConnection,
} from "../../../common/contract/connectors.ts";
import { h, setText } from "../../design/elements.ts";
import { keepingFocus } from "../../design/focus-stops.ts";
import { iconElement } from "../../design/icons.ts";
import { type MenuItem, menu } from "../../design/menu.ts";
import { askConnectors } from "../../shared/connector-calls.ts";
import type { CreateScreen } from "../../shared/screen.ts";
import { searchField } from "../../shared/search-field.ts";
import { row, rowButton } from "../../shared/settings-rows.ts";
import { showToast } from "../../shared/toast.ts";
import { askForServer, askToDisconnect, askToRename, openTools } from "./dialogs.ts";

const signIn = {
  newest: undefined as Promise<Answer> | undefined,
  /** The user has cancelled the sign-in, so its end is no error. */
  isCancelled: false,
  /**
   * Why the last sign-in failed. Shown until the next one begins, since the user was in the browser when it
   * failed.
   */
  failure: "",
  /** Draws the failure. False when the user doesn't see the screen. */
  showFailure: () => false,
};

type State = ReturnType<ConnectorActions["state"]>;

export const createScreen: CreateScreen = (place) => {
  let state: State | undefined;
  let error = "";
  let query = "";
  let isShown = false;

  const waitingFor = h("span");
  const cancel = rowButton("Cancel", () => {
    signIn.isCancelled = true;
    return askConnectors("cancelConnect");
  });
  const close = rowButton("Close", () => {
    signIn.failure = "";
    draw();
    addServer.focus();
  });
  const waiting = h(
    "div",
    { class: "connectors-waiting", role: "status", hidden: true },
    iconElement("globe"),
    waitingFor,
    cancel,
    close,
  );
  const accounts = h("div", { class: "t-group" });
  const apps = h("div", { class: "t-group" });
  const search = searchField({ placeholder: "Search apps" }, (typed) => {
    query = typed.trim().toLowerCase();
    drawApps();
  });
  const offered = section("Apps", search.element, apps);
  const addServer = h(
    "button",
    { type: "button", class: "t-btn", click: () => askForServer() },
    iconElement("plus"),
    "Add a server",
  );
  place.append(
    h(
      "div",
      { class: "page connectors" },
      h(
        "header",
        {},
        h(
          "p",
          { class: "t-page-sub" },
          "Let your agents use your other apps. An agent reaches an account only in the chats where you turn it on, under the message box.",
        ),
        addServer,
      ),
      waiting,
      section("Your accounts", accounts),
      offered,
    ),
  );
  window.zpConnectors.onChanged(() => isShown && load());

  async function load(): Promise<void> {
    const answer = await askConnectors("state");
    error = answer.ok ? "" : answer.error;
    if (answer.ok) state = answer;
    draw();
  }

  function draw(): void {
    const name = state?.signingIn ?? "";
    const { failure } = signIn;
    waiting.hidden = !name && !failure;
    waiting.classList.toggle("is-failed", failure !== "");
    cancel.hidden = failure !== "";
    close.hidden = failure === "";
    setText(waitingFor, failure || `Sign in to ${name} in your browser. Tamsel waits for you.`);
    // Without an account service there are no apps to connect.
    offered.hidden = state?.providers.length === 0 && !state.catalogueError;
    drawAccounts();
    drawApps();
  }

  function drawAccounts(): void {
    const { connections = [] } = state ?? {};
    const begin = offered.hidden ? "Add a server to begin." : "Connect an app below, or add a server.";
    const none = error || (state ? `No account yet. ${begin}` : "");
    keepingFocus(accounts, () =>
      accounts.replaceChildren(...(connections.length > 0 ? connections.map(accountRow) : [note(none)])),
    );
  }

  function drawApps(): void {
    const { providers = [], catalogueError = "" } = state ?? {};
    const found = providers.filter(({ name, description }) =>
      `${name} ${description}`.toLowerCase().includes(query),
    );
    search.element.hidden = providers.length === 0;
    const nothing =
      catalogueError || (state ? (query ? "No app has that name." : "No apps are offered.") : "");
    keepingFocus(apps, () =>
      apps.replaceChildren(...(found.length > 0 ? found.map(appRow) : [note(nothing)])),
    );
  }

  signIn.showFailure = () => {
    draw();
    return isShown;
  };
  void load();
  return {
    show() {
      isShown = true;
      void load();
    },
    hide() {
      isShown = false;
    },
  };
};

function section(title: string, ...content: HTMLElement[]): HTMLElement {
  return h("section", {}, h("h2", {}, title), ...content);
}

function note(text: string): HTMLElement {
  return h("p", { class: "t-set-row connectors-note" }, text);
}

function accountRow(account: ConnectorConnection): HTMLElement {
  const { id, name, label, identity, status, wantsRights } = account;
  const trouble = status !== "connected" ? "Sign in again" : wantsRights ? "Wants more rights" : "";
  const more: HTMLElement = h(
    "button",
    {
      type: "button",
      class: "t-icon-btn",
      "aria-haspopup": "menu",
      "aria-label": `More for ${name}`,
      "data-focus": `more ${id}`,
      click: ({ detail }: MouseEvent) =>
        menu.toggle(more, () =>
          menu.open({
            anchor: more,
            items: actionsFor(account),
            placement: "bottom-end",
            keyboard: detail === 0,
          }),
        ),
    },
    iconElement("more"),
  );
  const badge = trouble
    ? h("span", { class: "t-badge t-badge--amber" }, trouble)
    : h("span", { class: "t-badge t-badge--accent" }, "Connected");
  const reconnectButton =
    trouble !== "" &&
    keyed(
      rowButton("Reconnect", () => reconnect(account)),
      `again ${id}`,
    );
  const description = [label, identity.displayName].filter(Boolean).join(" · ");
  return row({ title: name, description }, badge, reconnectButton, more);
}

function actionsFor(account: ConnectorConnection): MenuItem[] {
  return [
    { label: "Tools…", icon: "hammer", act: () => openTools(account) },
    { label: "Rename…", icon: "pencil", act: () => askToRename(account) },
    { label: "Reconnect", icon: "retry", act: () => reconnect(account) },
    "-",
    { label: "Disconnect…", icon: "trash", danger: true, act: () => askToDisconnect(account) },
  ];
}

function appRow({ id, name, description }: ConnectorApp): HTMLElement {
  const connect = rowButton("Connect", () => tell(name, askConnectors("connect", { providerId: id })));
  connect.ariaLabel = `Connect ${name}`;
  return row({ title: name, description }, keyed(connect, `connect ${id}`));
}

const reconnect = ({ id, name }: ConnectorConnection) =>
  tell(name, askConnectors("reconnect", { connectionId: id }));

async function tell(name: string, asked: Promise<Answer>): Promise<void> {
  Object.assign(signIn, { newest: asked, isCancelled: false, failure: "" });
  const answer = await asked;
  if (answer.ok) showToast(`${name} is connected.`);
  // Only the newest sign-in is reported. An older one ended because it was started again or another app's
  // took its place.
  if (answer.ok || signIn.newest !== asked) return;
  if (signIn.isCancelled) return showToast(answer.error);
  signIn.failure = `${name}: ${answer.error}`;
  // Not both, since a screen reader would read out the same sentence twice.
  if (!signIn.showFailure()) showToast(signIn.failure, "error");
}

function keyed(button: HTMLButtonElement, key: string): HTMLButtonElement {
  button.dataset.focus = key;
  return button;
}
