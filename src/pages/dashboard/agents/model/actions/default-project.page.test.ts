import { DEFAULT_FOLDER } from "../../../../../../test/pages/agents/bridge.ts";
import { project } from "../../../../../../test/pages/agents/records.ts";
import {
  bridge,
  openAgentsView,
  reloadAgentsView,
  toastText,
} from "../../../../../../test/pages/agents/view.ts";
import { assert, person, test, until } from "../../../../../../test/pages/harness.ts";
import { chat, find, linesOf, messageBox } from "../../sidebar/sidebar.fixture.ts";
import { draftOf } from "../chats/message-box.ts";
import { openChat } from "../chats/open-chat.ts";
import { WELCOME_DONE_KEY } from "../chats/welcome-state.ts";
import { state } from "../state.ts";
import { bringBackDefaultFor, ensureDefaultSpace } from "./default-project.ts";
import { listFolderOfChat } from "./unlisted-folders.ts";

const REMOVED = { tamsel_agent_default_removed: '["default"]' };
const TEAM = "a".repeat(32);
const WITH_TEAM = { "tamsel.workspace.local": JSON.stringify([{ id: TEAM, name: "Acme" }]) };

test("a first start opens the Default project; a user with projects gets it at the end, once", async () => {
  await openAgentsView();
  assert.deepEqual([linesOf("agentSpacesList"), state.activeSpaceId], [["Default"], "default"]);

  await openAgentsView({ projects: [project("shop")] });
  await reloadAgentsView();
  assert.deepEqual([linesOf("agentSpacesList"), state.activeSpaceId], [["shop", "Default"], "space-shop"]);
});

test("a renamed Default keeps its name and follows its folder", async () => {
  await openAgentsView({ projects: [project("Scratch", { id: "default", renamed: true })] });
  assert.deepEqual(
    state.spaces.map(({ name, path }) => [name, path]),
    [["Scratch", DEFAULT_FOLDER]],
  );
});

test("a deleted Default stays away until New agent, of which a double click makes one chat", async () => {
  await openAgentsView({ projects: [project("shop")], stored: REMOVED });
  assert.deepEqual(linesOf("agentSpacesList"), ["shop"]);

  const release = bridge.hold("defaultProject");
  await person.click(find("#agentNewAgentBtn"));
  await person.click(find("#agentNewAgentBtn"));
  release();
  await until(() => state.activeChatId && find("#agentNewAgentBtn").ariaDisabled === "false");
  assert.deepEqual(
    bridge.calls("chatCreate").map(([request]) => request.repoPath),
    [DEFAULT_FOLDER],
  );
  assert.deepEqual(
    [linesOf("agentSpacesList"), linesOf("agentNavList")],
    [["shop", "Default"], ["Untitled"]],
  );
  assert.equal(toastText(), "Default project added back, empty.");
  assert.equal(localStorage.getItem("tamsel_agent_default_removed"), null);
  assert.equal(document.activeElement, messageBox());
});

test("what is typed and sent while New agent still makes the Default project goes to the new chat", async () => {
  const onScreen = chat("Cart", 1);
  for (const [place, view] of Object.entries({
    "a chat": { projects: [project("shop")], chats: [onScreen], open: "Cart" },
    "a project without chats": { projects: [project("shop")] },
    "no project": {},
  })) {
    await openAgentsView({ ...view, stored: { ...REMOVED, [WELCOME_DONE_KEY]: "1" } });
    const release = bridge.hold("defaultProject");
    await person.click(find("#agentNewAgentBtn"));
    await person.type("go\n");
    await person.type("then");
    release();
    await until(() => bridge.calls("chatSend").length > 0);
    const [{ chatId, text }] = bridge.calls("chatSend")[0]!;
    assert.deepEqual(
      [text, bridge.chats.get(chatId)!.repoPath, state.activeChatId === chatId, messageBox().value],
      ["go", DEFAULT_FOLDER, true, "then"],
      place,
    );
    assert.deepEqual([draftOf("Cart").text, draftOf("new:space-shop").text], ["", ""], place);
  }
});

test("New agent says why the folder could not be made, and can be pressed again", async () => {
  await openAgentsView({ projects: [project("shop")] });
  bridge.answer("defaultProject", () => Promise.reject(new Error("The disk is full.")));
  await person.click(find("#agentNewAgentBtn"));
  await until(
    () => toastText() === "The disk is full." && find("#agentNewAgentBtn").ariaDisabled === "false",
  );
  assert.deepEqual([bridge.calls("chatCreate"), state.activeSpaceId], [[], "space-shop"]);
});

test("a schedule's chat brings the deleted Default back, but only from the Default's own folder", async () => {
  const chats = [chat("Nightly", 1, { repoPath: DEFAULT_FOLDER })];
  const onOpen = (folder: string) => listFolderOfChat(folder, "Nightly");
  for (const bringBack of [bringBackDefaultFor, onOpen]) {
    await openAgentsView({ projects: [project("shop")], chats, stored: REMOVED });
    await bringBack("/work/elsewhere");
    assert.deepEqual(linesOf("agentSpacesList"), ["shop"]);
    await bringBack(DEFAULT_FOLDER);
    assert.deepEqual(
      [linesOf("agentSpacesList"), state.chats.map(({ id }) => id), state.spaces.at(-1)?.id],
      [["shop", "Default"], ["Nightly"], "default"],
    );
  }
});

test("the sidebar shows one workspace, and follows a chat into another", async () => {
  const projects = [
    project("shop"),
    project("crm", { teamWorkspaceId: TEAM }),
    project("web", { parentId: "space-crm" }),
  ];
  const chats = [chat("Cart", 2), chat("Forms", 1, { repoPath: "/work/web" })];
  await openAgentsView({ projects, chats, stored: WITH_TEAM });
  bridge.begin("Forms");
  assert.deepEqual(linesOf("agentSpacesList"), ["shop", "Default"]);
  assert.equal(find("#agentListTab-active").textContent, "Active (0)");

  await openChat("Forms");
  assert.deepEqual([linesOf("agentSpacesList"), state.activeSpaceId], [["crm", "web"], "space-web"]);
  assert.equal(find("#agentListTab-active").textContent, "Active (1)");

  const { workspaces } = state;
  workspaces.select("personal");
  assert.equal(state.activeChatId, "Cart");
  workspaces.select(TEAM);
  assert.equal(state.activeChatId, "Forms");
  workspaces.create("Empty");
  assert.deepEqual([state.activeSpaceId, state.activeChatId], [null, null]);
  assert.equal(find("#agentSpacesList").textContent, "No projects in Empty yet");
  assert.equal(find("#agentNavList").textContent, "No projects yet");
});

test("the Default of a deleted workspace is told apart from the other by that workspace's last name", async () => {
  await openAgentsView({ stored: WITH_TEAM });
  bridge.answer("defaultProject", (team) => ({
    ok: true,
    id: `default:${team}`,
    name: "Default",
    path: `/teams/${team}`,
  }));
  await ensureDefaultSpace(TEAM);
  state.workspaces.rename(TEAM, "Acme Ltd");
  state.workspaces.remove(TEAM);
  assert.deepEqual(linesOf("agentSpacesList"), ["Default", "Default (Acme Ltd)"]);
});
